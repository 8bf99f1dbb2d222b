/** The lists of a Word file: each is a number's pattern, and a list that counts by it. */
import type { ListPlace } from '../word-file/blocks'
import { attributeIn, type PartText } from './part-text'

export const LIST_PARTS = /<w:(abstractNum|num)\b(?:[^<>]*\/>|.*?(?:<\/w:\1>|$))/gs

export function freeListIds({ content }: PartText): { nextPattern: number; nextList: number } {
  const idsIn = (attribute: string) =>
    Array.from(content.matchAll(new RegExp(`<w:(?:abstractNum|num)\\s[^>]*\\b${attribute}="(\\d+)"`, 'g')), ([, id]) =>
      Number(id),
    )
  return {
    nextPattern: Math.max(-1, ...idsIn('w:abstractNumId')) + 1,
    nextList: Math.max(0, ...idsIn('w:numId')) + 1,
  }
}

/** All patterns stand before all lists. */
export function addLists(lists: PartText, patterns: readonly string[], nums: readonly string[]): void {
  const { content } = lists
  const firstList = content.search(/<w:(?:num|numIdMacAtCleanup)\b/)
  const middle = firstList < 0 ? content.length : firstList
  const cleanup = content.search(/<w:numIdMacAtCleanup\b/)
  const end = cleanup < 0 ? content.length : cleanup
  lists.content =
    content.slice(0, middle) + patterns.join('') + content.slice(middle, end) + nums.join('') + content.slice(end)
}

/**
 * Makes a list that looks like another one of its file, begins at 1 there and counts for itself: with a pattern of its
 * own, since Word counts all lists of one pattern on together. Answers its id.
 */
export function newListLike(lists: PartText, { id, depth }: ListPlace): string {
  const parts = Array.from(lists.content.matchAll(LIST_PARTS), ([part]) => part)
  const find = (kind: string, wanted: string) =>
    parts.find(part => attributeIn(part.slice(0, part.indexOf('>')), `w:${kind}`) === wanted) ?? ''
  const valueIn = (part: string, name: string) =>
    attributeIn(new RegExp(`<w:${name}\\b[^<>]*>`).exec(part)?.[0] ?? '', 'w:val')
  const num = parts.find(part => part.startsWith('<w:num ') && attributeIn(part, 'w:numId') === id)
  if (!num) return id
  const own = find('abstractNumId', valueIn(num, 'abstractNumId') ?? '')
  // Some only name the style whose list they are.
  const style = valueIn(own, 'numStyleLink')
  const pattern = (style && parts.find(part => valueIn(part, 'styleLink') === style)) || own
  const { nextPattern, nextList } = freeListIds(lists)
  const fromOne = (part: string) =>
    part.replace(
      new RegExp(`(<w:lvl\\b[^<>]*\\bw:ilvl="${depth}"[^<>]*>\\s*<w:start\\b[^<>]*\\bw:val=")\\d+`),
      (_all, start: string) => `${start}1`,
    )
  addLists(
    lists,
    [
      fromOne(pattern)
        .replace(/\bw:abstractNumId="\d+"/, `w:abstractNumId="${nextPattern}"`)
        .replace(/<w:(?:nsid|tmpl|pStyle|styleLink|numStyleLink)\b[^<>]*\/>/g, ''),
    ],
    [
      fromOne(num)
        .replace(/\bw:numId="\d+"/, `w:numId="${nextList}"`)
        .replace(/(<w:abstractNumId\b[^<>]*\bw:val=")\d+/, `$1${nextPattern}`)
        .replace(/<w:startOverride\b[^<>]*\/>/g, '')
        .replace(/<w:lvlOverride\b[^<>]*>\s*<\/w:lvlOverride>/g, ''),
    ],
  )
  return String(nextList)
}
