/** The numbers that Word puts before paragraphs, counted as it counts them. */

import { attributeOf, childOf, elementsOf, type XmlElement } from '../office-file/xml'
import type { Paragraph } from './blocks'
import { writtenNumber } from './number-formats'
import { type ParagraphLook, type Styles, settingOf, switchOf } from './styles'
import { symbolText } from './symbols'

interface Level {
  start: number
  format: string
  /** With "%1" to "%9" for the numbers of the levels. */
  text: string
  /** What stands between number and text. */
  gap: string
  isLegal: boolean
  /** Counts anew after a level above this one; 0 for never. */
  restart: number
  style: string | undefined
}

interface List {
  levels: Level[]
  /** Shared by all lists that Word counts on together. */
  counts: (number | undefined)[]
  /** The levels that begin anew where this list first has a paragraph on them, and those that still are to. */
  starts: readonly number[]
  anew: Set<number>
}

export class Numbering {
  private readonly _lists = new Map<string, List>()

  constructor(root: XmlElement | undefined, styles: Styles) {
    const parts = elementsOf(root)
    const patterns = new Map<string, XmlElement>()
    for (const part of parts)
      if (part.name === 'w:abstractNum') patterns.set(attributeOf(part, 'abstractNumId') ?? '', part)
    const nums = parts.filter(({ name }) => name === 'w:num')
    const patternOf = (num: XmlElement | undefined): XmlElement | undefined =>
      patterns.get(settingOf(num, 'w:abstractNumId') ?? '')
    const counts = new Map<XmlElement, List['counts']>()
    for (const num of nums) {
      let pattern = patternOf(num)
      // Some lists only name the style whose list they are.
      const styled = styles.style(settingOf(pattern, 'w:numStyleLink')).paragraph.list
      if (styled) pattern = patternOf(nums.find(other => attributeOf(other, 'numId') === styled)) ?? pattern
      if (!pattern) continue
      if (!counts.has(pattern)) counts.set(pattern, [])
      this._lists.set(attributeOf(num, 'numId') ?? '', listOf(num, pattern, counts.get(pattern)!))
    }
  }

  beginAnew(): void {
    for (const { counts, starts, anew } of this._lists.values()) {
      counts.length = 0
      for (const level of starts) anew.add(level)
    }
  }

  /** Empty for a paragraph in no list. With what stands between the number and the text. */
  next({ list: id = '', depth, listStyle }: ParagraphLook): Pick<Paragraph, 'number' | 'list'> {
    const list = this._lists.get(id)
    const at =
      depth ?? Math.max(0, list?.levels.findIndex(({ style }) => style !== undefined && style === listStyle) ?? 0)
    const level = list?.levels[at]
    if (!list || !level) return { number: '' }
    const { counts, levels } = list
    if (list.anew.delete(at)) counts[at] = undefined
    // A level above counts as begun, although no paragraph stands there: "1.1" is followed by "2".
    for (let above = 0; above < at; above++) counts[above] ??= levels[above]!.start
    counts[at] = (counts[at] ?? level.start - 1) + 1
    for (let below = at + 1; below < levels.length; below++) {
      const { restart } = levels[below]!
      if (restart > at) counts[below] = undefined
    }
    const number = level.text.replace(/%([1-9])/g, (_sign, digit: string) => {
      const place = Number(digit) - 1
      const shown = levels[place]
      if (!shown) return ''
      return writtenNumber(
        counts[place] ?? shown.start,
        level.isLegal && shown.format !== 'none' ? 'decimal' : shown.format,
      )
    })
    return { number: number && number + level.gap, list: { id, depth: at } }
  }
}

function listOf(num: XmlElement, pattern: XmlElement, counts: List['counts']): List {
  const levels: Level[] = []
  const anew = new Set<number>()
  const placeOf = (element: XmlElement) => Number(attributeOf(element, 'ilvl') ?? 0)
  for (const element of elementsOf(pattern)) {
    if (element.name === 'w:lvl') levels[placeOf(element)] = levelOf(element, placeOf(element))
  }
  for (const change of elementsOf(num)) {
    if (change.name !== 'w:lvlOverride') continue
    const place = placeOf(change)
    const changed = childOf(change, 'w:lvl')
    if (changed) levels[place] = levelOf(changed, place)
    const start = settingOf(change, 'w:startOverride')
    if (!start) continue
    anew.add(place)
    levels[place] = { ...(levels[place] ?? levelOf(undefined, place)), start: Number(start) }
  }
  return {
    levels: Array.from(levels, (level, place) => level ?? levelOf(undefined, place)),
    counts,
    starts: [...anew],
    anew,
  }
}

const GAPS: Record<string, string> = { nothing: '' }

function levelOf(element: XmlElement | undefined, place: number): Level {
  const alternative = childOf(element, 'mc:AlternateContent', 'mc:Choice', 'w:numFmt')
  const numFmt = alternative ?? childOf(element, 'w:numFmt')
  const format = attributeOf(numFmt, 'format') ?? attributeOf(numFmt, 'val') ?? 'decimal'
  const written = settingOf(element, 'w:lvlText') ?? ''
  const font = attributeOf(childOf(element, 'w:rPr', 'w:rFonts'), 'ascii')
  return {
    start: Number(settingOf(element, 'w:start') ?? 0),
    format,
    text: format === 'bullet' ? bulletOf(written, font) : written,
    gap: GAPS[settingOf(element, 'w:suff') ?? ''] ?? ' ',
    isLegal: switchOf(element, 'w:isLgl') ?? false,
    restart: Number(settingOf(element, 'w:lvlRestart') ?? place),
    style: settingOf(element, 'w:pStyle'),
  }
}

/** A sign that only its font can show is a point for everybody else. */
const bulletOf = (written: string, font: string | undefined): string =>
  symbolText(written, font).replace(/[\ue000-\uf8ff]/g, '•')
