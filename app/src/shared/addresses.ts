/** Addresses that came from the user, a model or a server. */

export const isWebAddress = (text: string): boolean => /^https?:\/\//i.test(text)

/** What is joined to it begins with a slash of its own. */
export const withoutEndSlash = (address: string): string => address.replace(/(?<!\/)\/+$/, '')

/** As it was typed: some services answer only with a slash at the end, others only without. Behind a host it says nothing. */
export const typedAddress = (text: string): string =>
  /^(?:\w+:\/\/)?[^/]*\/*$/.test(text.trim()) ? withoutEndSlash(text.trim()) : text.trim()

/** Without a path of its own it is the address itself. */
export const addressBelow = (base: string, path: string): string =>
  path.startsWith('/') ? withoutEndSlash(base) + path : base + path
