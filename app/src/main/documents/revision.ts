/**
 * A changed version of a document, or of some of its chapters, worked into the document. What was asked for changes, and
 * the rest stays: whoever writes anew, as models do, leaves out pictures and shortens what nobody has spoken of.
 */
import { KeptText, spoken } from './kept-text'

/** A paragraph or table in whatever form the document has. */
export interface Block {
  source: string
  text: string
  /** Of a heading, from 1; 0 for everything else. */
  level: number
  /** Pictures, and what else can't be written down. */
  figures: number
  /** How the pages before it are set. Without it they would lose their paper. */
  isSectionEnd?: boolean
  isTable: boolean
}

interface Section {
  /** Its own title and those of the sections that it is in, without their numbers. The outermost comes first. */
  path: string[]
  /** The numbers of the same titles, where they have any. */
  numbers: string[]
  level: number
  blocks: Block[]
}

const SHORTER = /精简|压缩|缩短|简化|删减|浓缩|重写|改写|重做|shorten|condense|rewrite/i
const MORE = /补充|增加|新增|添加|加上|加入|插入|\badd\b|insert/i
const LESS = /删|去掉|移除|不要|remove|delete/i
/** Whether a version that is shorter may be just what was asked for. */
export const wantsLess = (wish: string): boolean => SHORTER.test(wish) || LESS.test(wish) || /短|只[保留]/.test(wish)

/** "1 概述", "1.1概述" and "（一）概述", but not "1号楼" or "2025年计划". */
const NUMBER =
  /^\s*(?:第[\d一二三四五六七八九十百]+[章节篇条]|[（(][\d一二三四五六七八九十]+[）)]|[\d一二三四五六七八九十]+(?:(?:[.．]\d+)+|(?=[\s.．、])))\s*[.．、]?\s*/

export const withoutNumber = (title: string): string => title.replace(NUMBER, '')

/** `wish` is what the user wants changed. Nothing where the two have no section in common. */
export function revised(base: readonly Block[], version: readonly Block[], wish: string): Block[] | undefined {
  const sections = sectionsIn(base)
  const known = new KeptText(textIn(base))
  const isOfAll = wish.trim() !== '' && !MORE.test(wish) && !sections.some(section => isNamed(section, wish))
  const changes = new Map<Section, Block[]>()
  const added = new Map<Section, Block[]>()
  let last: Section | undefined
  for (const section of sectionsIn(version)) {
    const same = sections.find(other => !changes.has(other) && isSame(other, section, wish, isOfAll))
    if (same) {
      changes.set(same, changedBlocks(same, section, wish, isOfAll))
      last = same
    } else if (known.shareOf(textIn(section.blocks)) < 0.8) {
      const place = last && endOf(sections, last, section.level)
      const before = place ?? sections.at(-1)
      if (before) added.set(before, [...(added.get(before) ?? []), ...section.blocks])
    }
  }
  if (changes.size === 0) return undefined
  return sections.flatMap(section => {
    const isGone = !changes.has(section) && LESS.test(wish) && isNamedWhole(section, wish)
    return [...(isGone ? [] : (changes.get(section) ?? section.blocks)), ...(added.get(section) ?? [])]
  })
}

const textIn = (blocks: readonly Block[]): string => blocks.map(({ text }) => text).join('\n')

function sectionsIn(blocks: readonly Block[]): Section[] {
  const sections: Section[] = []
  const above: Section[] = []
  for (const block of blocks) {
    const current = sections.at(-1)
    if (current && !block.level) current.blocks.push(block)
    else {
      while (above.length > 0 && above.at(-1)!.level >= block.level) above.pop()
      const title = block.level ? block.text.trim() : ''
      const path = [...(above.at(-1)?.path ?? []), spoken(withoutNumber(title)) || spoken(title)]
      const number = withoutBlanks(NUMBER.exec(title)?.[0] ?? '')
      const numbers = [...(above.at(-1)?.numbers ?? []), ...(number.length > 2 ? [number] : [])]
      const section = { path, numbers, level: block.level, blocks: [block] }
      sections.push(section)
      if (block.level) above.push(section)
    }
  }
  return sections
}

/** A chapter that comes alone has lost the titles above it. Many chapters begin with "概述", so the text has to fit too. */
function isSame(old: Section, section: Section, wish: string, isOfAll: boolean): boolean {
  const depth = Math.min(old.path.length, section.path.length)
  if (old.path.slice(-depth).join('\n') !== section.path.slice(-depth).join('\n')) return false
  const [text, newText] = [old, section].map(({ blocks }) => textIn(blocks.slice(1)))
  if (isOfAll && old.path.length === section.path.length) return true
  const isOnlyTitle = !text?.trim() || !newText?.trim()
  return isOnlyTitle || isNamed(old, wish) || new KeptText(newText!).shareOfParagraphs(text!) >= 0.2 || text === newText
}

/** By its own number or title, or by those of a section that it is in. */
const isNamed = (section: Section, wish: string): boolean => wordsAfter(section, wish).length > 0

/** "删除第三章" means all of it, "删除第三章中的表格" doesn't. */
const isNamedWhole = (section: Section, wish: string): boolean =>
  wordsAfter(section, wish).some(words => !/^(?:这?一?(?:[章节篇条]|部分))?[中里内的]/.test(words))

/** What follows each of its names in a wish. */
const wordsAfter = ({ path, numbers }: Section, wish: string): string[] => [
  ...path.filter(name => name.length > 1).flatMap(name => spoken(wish).split(name).slice(1)),
  ...numbers.flatMap(number => withoutBlanks(wish).split(number).slice(1)),
]

const withoutBlanks = (text: string): string => text.replace(/\s/g, '')

/** After all that belongs to a section, for a new one of this level. */
function endOf(sections: readonly Section[], section: Section, level: number): Section {
  let at = sections.indexOf(section)
  while (level > 0 && (sections[at + 1]?.level ?? 0) > level) at++
  return sections[at]!
}

function changedBlocks(old: Section, section: Section, wish: string, isOfAll: boolean): Block[] {
  const kept = new KeptText(textIn(section.blocks))
  const text = textIn(old.blocks)
  // Nobody who asks for a better text means half of it.
  const isRewritten = isOfAll && 2 * textIn(section.blocks).length >= text.length
  const isAsked = SHORTER.test(wish) || isNamed(old, wish) || isRewritten
  if (!isAsked && text.trim() && kept.shareOf(text) < 0.8 && !kept.hasAllOf(text)) return old.blocks
  const blocks = [...section.blocks]
  const figuresIn = (list: readonly Block[]) => list.reduce((sum, { figures }) => sum + figures, 0)
  const isLessWanted = LESS.test(wish) && /[图表]|picture|table/i.test(wish)
  const hasFigures = figuresIn(blocks) >= figuresIn(old.blocks)
  for (const [index, block] of old.blocks.entries()) {
    const isLostTable = block.isTable && kept.shareOf(block.text) < 0.8 && !kept.hasAllOf(block.text)
    const isLost = !isLessWanted && (block.figures > 0 ? !hasFigures : isLostTable)
    if (block.isSectionEnd || isLost) blocks.splice(placeFor(old.blocks.slice(0, index), blocks), 0, block)
  }
  return blocks
}

/** Behind the paragraph that it stood behind, or at the end. */
function placeFor(before: readonly Block[], blocks: readonly Block[]): number {
  const neighbour = before.findLast(({ text }) => text.trim())
  if (!neighbour) return Math.min(1, blocks.length)
  const found = blocks.findLastIndex(block => block === neighbour || new KeptText(block.text).hasAllOf(neighbour.text))
  return found < 0 ? blocks.length : found + 1
}
