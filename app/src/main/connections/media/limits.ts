/** How long a vendor may be silent, in milliseconds. */
export const REQUEST_IDLE_MS = 30_000
export const DOWNLOAD_IDLE_MS = 60_000

export const MAX_REDIRECTS = 5
export const MAX_REFERENCE_BYTES = 80 * 1024 * 1024
