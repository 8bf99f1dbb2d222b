/** How long a vendor may be silent, in milliseconds. */
export const REQUEST_IDLE_MS = 30_000
/** Some vendors make a picture while its request waits: giving up would lose what is paid for. */
export const SUBMISSION_PATIENCE = 10
export const DOWNLOAD_IDLE_MS = 60_000

export const MAX_REDIRECTS = 5
export const MAX_REFERENCE_BYTES = 80 * 1024 * 1024
