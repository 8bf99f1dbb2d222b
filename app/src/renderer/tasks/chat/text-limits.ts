/** How much of its texts the page keeps. */
export const CHAT_TEXT_MAX = 120_000
export const CHAT_REASON_MAX = 60_000

/** Pieces come a few characters at a time, and each cut copies the whole text. So it is cut only once in a while. */
const SLACK = 10_000

/** Of a text that grows too long the end is kept. */
export function appendText(text: string, piece: string, most: number): string {
  const grown = text + piece
  return grown.length > most + SLACK ? grown.slice(-most) : grown
}
