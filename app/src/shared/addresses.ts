/** Addresses that came from the user, a model or a server. */

export const isWebAddress = (text: string): boolean => /^https?:\/\//i.test(text)
