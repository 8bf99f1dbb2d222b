/** A PDF shows the codes of a font's glyphs. The font's ToUnicode map says which characters they are. */
import { dictOf, type Objects, referenceIn, streamOf } from './objects'

/** From the bytes of a shown string to its text. */
export type Decoder = (bytes: string) => string

export const withoutMap: Decoder = bytes => bytes.replace(/[\u0000-\u0008\u000b-\u001f]/g, '')

/**
 * Codes take two bytes in a Type0 font, or when the map holds one above 255. Otherwise each byte
 * is a code of its own.
 */
export function fontDecoder(objects: Objects, font: number): Decoder {
  const dictionary = dictOf(objects.get(font))
  const mapText = streamOf(objects.get(referenceIn(dictionary, 'ToUnicode') ?? -1))
  const map = parseToUnicode(mapText ?? '')
  if (/\/Subtype\s*\/Type0/.test(dictionary) || [...map.keys()].some(code => code > 255)) {
    // The bytes 01 and 02 make code 258. Pairs that the map doesn't know, and an odd byte at the
    // end, give no text.
    return bytes => bytes.replace(/..?/gs, pair => map.get(pair.charCodeAt(0) * 256 + pair.charCodeAt(1)) ?? '')
  }
  if (!mapText) return withoutMap
  // Printable ASCII that the map leaves out stands for itself; other unknown bytes are dropped.
  return bytes => bytes.replace(/./gs, byte => map.get(byte.charCodeAt(0)) ?? (/[ -~]/.test(byte) ? byte : ''))
}

const codeOf = (hex: string): number => Number.parseInt(hex, 16)

/**
 * Four digits are one UTF-16 unit, so a character beyond the first 65,536 comes as two units that
 * join again here. Fewer digits at the end are ignored.
 */
const charactersOf = (hex: string): string =>
  (hex.replace(/\s/g, '').match(/.{4}/g) ?? []).map(unit => String.fromCharCode(codeOf(unit))).join('')

function parseToUnicode(text: string): Map<number, string> {
  const map = new Map<number, string>()
  for (const [block] of text.matchAll(/beginbfchar.*?endbfchar/gs)) {
    for (const [, code = '', target = ''] of block.matchAll(/<([\da-f]+)>\s*<([\da-f\s]*)>/gi))
      map.set(codeOf(code), charactersOf(target))
  }
  for (const [block] of text.matchAll(/beginbfrange.*?endbfrange/gs)) {
    const entries = block.matchAll(/<([\da-f]+)>\s*<([\da-f]+)>\s*(?:<([\da-f\s]*)>|\[([^\]]*)\])/gi)
    for (const [, low = '', high = '', first = '', list] of entries) {
      // The limit keeps a broken range from filling the memory, and one that runs backwards yields
      // nothing.
      const count = Math.max(0, Math.min(65_536, codeOf(high) - codeOf(low) + 1))
      const targets =
        list === undefined
          ? countingUp(charactersOf(first), count)
          : [...list.matchAll(/<([^>]*)>/g)].slice(0, count).map(([, hex = '']) => charactersOf(hex))
      for (const [index, target] of targets.entries()) map.set(codeOf(low) + index, target)
    }
  }
  return map
}

/**
 * Only the last unit counts up, what stands before it is kept: from "A1", three steps give "A1",
 * "A2" and "A3".
 */
function countingUp(first: string, count: number): string[] {
  const last = first.charCodeAt(first.length - 1) || 0
  return Array.from({ length: count }, (_, step) => first.slice(0, -1) + String.fromCharCode(last + step))
}
