/** Where a service sends those who call it, and what may be sent on there. */

const REDIRECTS = [301, 302, 303, 307, 308]

/** By these a service says that it has done nothing yet, and wants to be sent the same once more. */
const NOT_TAKEN = [307, 308]

/** Nothing for an answer that is no redirect. */
export function redirectIn(status: number, location: string | null | undefined, from: URL): URL | undefined {
  if (!REDIRECTS.includes(status) || !location) return undefined
  // Each byte of a header is read as a character.
  return URL.parse(Buffer.from(location, 'latin1').toString(), from.href) ?? undefined
}

export const wantsRepetition = (status: number): boolean => NOT_TAKEN.includes(status)

/** Many send those who come without encryption to their encrypted address. */
export const isSameService = (from: URL, to: URL): boolean =>
  from.origin === to.origin || (to.protocol === 'https:' && from.protocol === 'http:' && from.host === to.host)
