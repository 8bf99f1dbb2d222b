/**
 * What of several texts is still in one that somebody has made of them. It may say things otherwise, in another order and
 * under other numbers. So a chapter is there while some of what it alone says is, or its title with as much below it.
 */

import { type Line, likeness, spokenOf, withoutNumber } from './lines'
import { isChapter } from './sections'
import { linesIn } from './text-body'

export interface Kept {
  /** The other text goes over it. What only takes facts from it doesn't. */
  isRepeated: boolean
  /** The titles of chapters that are gone, or how they begin. */
  lost: string[]
}

export interface Comparison {
  /** Text by text. */
  texts: Kept[]
  /** The other one ends in the middle of them. */
  isBrokenOff: boolean
}

/** So much of a chapter's own words is in every text that still has it. */
const THERE = 0.2
/** So much of them is in one that has it almost as it was. */
const COPIED = 0.6
/** A chapter with as little of its length left is none any more: "（略）". */
const SHORTENED = 0.2

export function keptIn(texts: readonly string[], whole: string): Comparison {
  const chapters = texts.map(chaptersIn)
  const counts = new Map<string, number>()
  for (const { words } of chapters.flat())
    for (const group of new Set(groupsOf(words))) counts.set(group, (counts.get(group) ?? 0) + 1)
  const now = new Set([1, 2, GROUP].flatMap(size => groupsOf(wordsIn(whole), size)))
  const groups = texts.map(text => groupsOf(wordsIn(text)))
  const titles = new Map(chaptersIn(whole).map(chapter => [bare(chapter.title), lengthOf(chapter)]))

  const lookAt = (chapter: Chapter) => {
    const { title, words } = chapter
    const groups = groupsOf(words)
    const own = groups.filter(group => counts.get(group) === 1)
    const share = shareOf(own.length > 0 ? own : groups, now)
    const length = title ? titles.get(bare(title)) : undefined
    const isTitled = length !== undefined && length >= SHORTENED * lengthOf(chapter)
    return { isLost: words.length > 0 && share < THERE && !isTitled, isCopied: isTitled && share >= COPIED }
  }
  return {
    texts: chapters.map((own, index) => {
      const looks = own.map(lookAt)
      const lost = own.filter((_, at) => looks[at]!.isLost)
      return {
        // Nobody can tell of mere pictures.
        isRepeated:
          own.length === 0 || looks.some(({ isCopied }) => isCopied) || shareOf(groups[index]!, now) >= COPIED,
        lost: lost.map(({ title, beginning }) => title || beginning),
      }
    }),
    isBrokenOff: endsWithin(chapters.flat(), whole, now),
  }
}

const BEGINNING = 20

interface Chapter {
  title: string
  beginning: string
  words: string[]
}

function chaptersIn(text: string): Chapter[] {
  const chapters: Chapter[] = []
  for (const line of linesIn(text)) {
    const isTitle = line.level > 0 || isChapter(spokenOf(line))
    if (isTitle || chapters.length === 0)
      chapters.push({ title: isTitle ? line.text : '', beginning: line.text.slice(0, BEGINNING), words: [] })
    chapters.at(-1)!.words.push(...wordsIn(line.text))
  }
  // Of a title that only others follow, nothing can be missing.
  return chapters.filter(({ title, words }, at) => at === chapters.length - 1 || words.length > wordsIn(title).length)
}

/** Below its title. */
const lengthOf = ({ title, words }: Chapter): number => words.length - wordsIn(title).length

const bare = (title: string): string => wordsIn(withoutNumber(title) || title).join(' ')

const HAN = '\\p{Script=Han}'
const WORD = new RegExp(`${HAN}|(?:(?!${HAN})[\\p{L}\\p{N}])+`, 'gu')

const wordsIn = (text: string): string[] =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(?<=\d),(?=\d{3})/g, '')
    .match(WORD) ?? []

/** As many words in a row are seldom the same by chance. */
const GROUP = 3

function groupsOf(words: readonly string[], size = Math.min(GROUP, Math.max(1, words.length))): string[] {
  return Array.from({ length: Math.max(0, words.length - size + 1) }, (_, at) => words.slice(at, at + size).join(' '))
}

const shareOf = (groups: readonly string[], now: ReadonlySet<string>): number =>
  groups.filter(group => now.has(group)).length / Math.max(1, groups.length)

/** In words. */
const [ENDING, REST] = [8, 60]

/** Its last words stand in the middle of a chapter, and nothing that follows them is there. */
function endsWithin(chapters: readonly Chapter[], whole: string, now: ReadonlySet<string>): boolean {
  const said = wordsIn(whole)
  const ending = ` ${said.slice(-ENDING).join(' ')} `
  return (
    said.length > ENDING &&
    chapters.some(({ words }, at) => {
      const text = ` ${words.join(' ')} `
      const found = text.lastIndexOf(ending)
      if (found < 0) return false
      const own = wordsIn(text.slice(found + ending.length))
      const rest = groupsOf([...own, ...chapters.slice(at + 1).flatMap(each => each.words)])
      const before = new Set(chapters.slice(0, at).flatMap(each => groupsOf(each.words)))
      for (const group of groupsOf(wordsIn(text.slice(0, found)))) before.add(group)
      const ownGroups = rest.filter(group => !before.has(group))
      return own.length >= REST && ownGroups.length > 0 && shareOf(ownGroups, now) < THERE
    })
  )
}

/** The chapters that a text lacks which was merged of others, or in which it ends. */
export function lostIn(texts: readonly string[], merged: string): string[] {
  const { texts: kept, isBrokenOff } = keptIn(texts, merged)
  const lost = kept.flatMap(each => each.lost)
  return lost.length > 0 || !isBrokenOff ? lost : [texts.at(-1)!.trim().split('\n', 1)[0]!.slice(0, BEGINNING)]
}

export interface ChangedFigures {
  before: string
  now: string
  /** The new ones. */
  figures: string[]
}

/** How much two lines have in common at least that differ in their figures. */
const REWORDED = 0.6

const figuresIn = ({ text }: Line): string[] =>
  withoutNumber(text)
    .normalize('NFKC')
    .replace(/(?<=\d),(?=\d{3})/g, '')
    .match(/\d+(?:\.\d+)?/g) ?? []

/** Lines of some texts that another one has with other figures. */
export function changedFigures(texts: readonly string[], whole: string): ChangedFigures[] {
  const spoken = (text: string) => linesIn(text).map(line => ({ line, said: spokenOf(line) }))
  const known = new Set(texts.flatMap(spoken).map(({ said }) => said.words))
  const lines = spoken(whole)
  const there = new Set(lines.map(({ said }) => said.words))
  const others = lines.filter(({ said }) => !known.has(said.words))
  return texts.flatMap(spoken).flatMap(({ line, said }) => {
    const figures = figuresIn(line)
    if (figures.length === 0 || there.has(said.words)) return []
    const [likest] = others
      .map(other => ({ ...other, common: likeness(said, other.said) }))
      .sort((one, other) => other.common - one.common)
    if (!likest || likest.common < REWORDED) return []
    const now = figuresIn(likest.line)
    const come = now.filter(figure => !figures.includes(figure))
    const isOther = come.length > 0 && figures.some(figure => !now.includes(figure))
    return isOther ? { before: line.text, now: likest.line.text, figures: come } : []
  })
}
