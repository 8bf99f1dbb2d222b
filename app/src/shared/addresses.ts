/** Addresses that came from the user, a model or a server. */

export const isWebAddress = (text: string): boolean => /^https?:\/\//i.test(text)

/** What is joined to it begins with a slash of its own. */
export const withoutEndSlash = (address: string): string => address.replace(/(?<!\/)\/+$/, '')
