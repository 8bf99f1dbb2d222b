/**
 * Pairs of passages in Markdown and plain texts. What is quoted sign for sign is just that place, with its code, its marks
 * and its lines of dots, which no comparison of lines would see.
 */
import type { Changed } from './body'
import { numberAt } from './lines'
import type { Passage } from './passage-forms'
import {
  continued,
  Decisions,
  goesOn,
  isAlone,
  isSaid,
  lineBefore,
  placeAmong,
  placesOf,
  type Quotation,
  says,
  withoutDoubleMark,
  withoutHalves,
} from './quoted-places'
import { linesIn, MARKS, textBody } from './text-body'
import type { Wanted } from './wish'
import { type Difference, differencesIn, shifted, withDifferences } from './wording'

/** `changeLines` works in what doesn't stand there so. */
export function withQuoted(
  source: string,
  passages: readonly Passage[],
  wish: Wanted,
  changeLines: (text: string, others: readonly Passage[]) => Changed,
): Changed {
  const isWindows = source.includes('\r\n')
  const text = isWindows ? source.replaceAll('\r\n', '\n') : source
  const quotations = passages.map((passage): Quotation => {
    const quoted = linesIn(passage.old)
    const own = placesOf(text, passage.old).some(at => isLine(text, at, passage.old)) ? quoted[0] : undefined
    return { passage, quoted, now: linesIn(passage.now), own }
  })
  const found = changesIn(text, quotations, new Decisions(wish, passages))
  const isQuoted = withoutHalves(quotations, index => found[index] !== undefined)
  const changes = found.flatMap((each, index) => (isQuoted[index] ? each! : []))
  const others = passages.filter((_, index) => !isQuoted[index])
  // Nobody finds in a new text what is quoted from the old one.
  const masked = changes.map((change, index) => ({
    ...change,
    text: change.text && String.fromCodePoint(MASK + index),
  }))
  const changed = others.length > 0 ? changeLines(withDifferences(text, masked), others) : undefined
  const content = changed
    ? changed.content.replace(/[\u{f0000}-\u{ffffd}]/gu, mask => changes[mask.codePointAt(0)! - MASK]?.text ?? mask)
    : withDifferences(text, changes)
  // Also where its last lines are gone.
  const ended = content.trimEnd() + text.slice(text.trimEnd().length)
  return {
    content: isWindows ? ended.replaceAll('\n', '\r\n') : ended,
    changes:
      changes.filter(({ start, end, text: now }) => text.slice(start, end) !== now).length + (changed?.changes ?? 0),
    unplaced: changed?.unplaced ?? [],
    known: 1,
    kept: changed?.kept ?? [],
  }
}

/** Signs that no text has. */
const MASK = 0xf0000

/** The changes of each passage; nothing for one that doesn't stand there so, or nobody knows where. */
function changesIn(text: string, quotations: readonly Quotation[], decisions: Decisions) {
  const all = quotations.map(({ passage: { old } }) => placesOf(text, old))
  const meant = all.map((places, index) => {
    const lines = places.filter(at => isLine(text, at, quotations[index]!.passage.old))
    return lines.length > 0 ? lines : places
  })
  return quotations.map((quotation, index) => {
    const { passage } = quotation
    const places = all[index]!
    const isEverywhere = decisions.isEverywhere(quotation)
    const at = placeAmong(meant, index)
    const change = decisions.isMore(quotation) ? { ...passage, isMore: true as const } : passage
    const meantPlaces = isEverywhere ? places : at === undefined ? [] : [at]
    // Two changes in one passage may come as two pairs.
    const isShared = places.length === 1 && quotations.filter(other => other.passage.old === passage.old).length > 1
    if (isShared && !change.isMore && passage.now)
      return differencesIn(passage.old, passage.now).map(each => shifted(each, places[0]!))
    const open = isEverywhere ? meantPlaces.filter(place => !isSaid(text, place, passage)) : meantPlaces
    return meantPlaces.length > 0 ? open.map(place => changeAt(text, change, place)) : undefined
  })
}

interface Around {
  /** Of the line that the quotation begins in, and of the one that it ends in. */
  start: number
  end: number
  head: string
  tail: string
}

function around(text: string, at: number, old: string): Around {
  const start = text.slice(0, at).lastIndexOf('\n') + 1
  const next = text.indexOf('\n', at + old.length)
  const end = next < 0 ? text.length : next
  return { start, end, head: text.slice(start, at), tail: text.slice(at + old.length, end) }
}

function isLine(text: string, at: number, old: string): boolean {
  const { head, tail } = around(text, at, old)
  return !says(head) && !says(tail)
}

function changeAt(text: string, passage: Passage, at: number): Difference {
  const { old, now, isMore } = passage
  const { start, end, head, tail } = around(text, at, old)
  const isWhole = isAlone(head, tail)
  if (isMore)
    return isWhole || !goesOn(old, now)
      ? behindLine(text, passage, at + old.length, head)
      : inserted(continued(old, now), at + old.length)
  if (!now) return isWhole ? withoutLines(text, start, end) : { start: at, end: at + old.length, text: '' }
  // Some repeat what stands before the quotation.
  const isRepeated = /[^\s>]/.test(head) && now.startsWith(head.trimStart()) && !old.startsWith(head.trimStart())
  const said = withoutDoubleMark(isRepeated ? now.slice(head.trimStart().length) : now, old, tail[0])
  const isOfLines = old.includes('\n') || isInCode(text, at) || isAmongLines(text, at + old.length)
  return { start: at, end: at + old.length, text: isOfLines ? said : spaced(text, said) }
}

const inserted = (text: string, at: number): Difference => ({ start: at, end: at, text })

/** The wider of the rooms around them stays, so that no paragraph runs into the next one. */
function withoutLines(text: string, start: number, end: number): Difference {
  const before = start - text.slice(0, start).trimEnd().length
  const behind = /^(?:[ \t]*\n)*/.exec(text.slice(end))![0].length
  const isLast = end + behind === text.length
  return start > 0 && (isLast || behind > before)
    ? { start: start - before, end, text: '' }
    : { start, end: end + behind, text: '' }
}

/** Below the line in which the quotation ends, or below all that belongs to it. */
function behindLine(text: string, { old, now, isApart }: Passage, end: number, head: string): Difference {
  const { pieces } = textBody(text)
  const ends: number[] = []
  for (const { source } of pieces) ends.push((ends.at(-1) ?? 0) + source.length)
  const lines = pieces.flatMap((piece, index) => piece.lines.map(line => ({ line, index })))
  const quoted = ends.findIndex(each => each >= end)
  const own = lines.findIndex(({ index }) => index === quoted)
  const [added] = linesIn(now)
  const before =
    added && own >= 0
      ? lineBefore(
          lines.map(({ line }) => line),
          own,
          added,
        )
      : own
  // Code ends with its fence.
  const last =
    before === own ? quoted : pieces.findLastIndex(({ block }) => block === pieces[lines[before]!.index]!.block)
  const { source } = pieces[last]!
  const at = ends[last]! - source.length + source.trimEnd().length
  // Whoever quotes an item without its mark, or without the blanks before its number, adds one like that.
  const isLike =
    /^\s*[-*+•]\s+$/.test(head) || (/^\s+$/.test(head) && kindOf(old) !== '' && kindOf(old) === kindOf(now))
  const said = isLike && !now.includes('\n') && !MARKS.exec(now)![0] ? head + now : now
  const next = isInCode(text, at) ? '' : text.slice(at).trimStart()
  const breaks = [...text.slice(at, text.length - next.length).matchAll(/\n/g)].map(({ index }) => at + index + 1)
  const isOfLines = isAmongLines(text, at) && kindOf(said) === ''
  const isClose = isInCode(text, at) || (isOfLines && !isApart)
  const written = isClose ? `\n${said}` : isOfLines ? `\n\n${said}` : room(text, source, said) + spaced(text, said)
  const least = !next || isClose ? 0 : room(text, said, next).length
  // Above a list without blank lines, the one below its title stands above the new first item now.
  const isFirst = isAlike(said, next) && !isAlike(source, next) && /^.*\n.*\S/.test(next)
  return {
    start: at,
    end: (isFirst && breaks.at(-2)) || at,
    text: written + '\n'.repeat(Math.max(0, least - breaks.length)),
  }
}

const isInCode = (text: string, at: number): boolean => (text.slice(0, at).match(/^[ \t]*```/gm) ?? []).length % 2 > 0

/** Whether others stand right above or below a line. In Markdown they would be one paragraph. */
const isAmongLines = (text: string, end: number): boolean =>
  !/^#{1,6}\s/m.test(text) &&
  [text.slice(0, end).split('\n').at(-2), text.slice(end).split('\n')[1]].some(line => line?.trim())

/** Lines of a new text stand as far apart as those of the old one, unless it shows that itself. */
const spaced = (text: string, now: string): string =>
  /\n[^\S\n]*\n|^[ \t]*(?:```|\$\$)/m.test(now)
    ? now
    : now.split('\n').reduce((said, line, at, lines) => said + room(text, lines[at - 1]!, line) + line)

const kindOf = (line: string): string =>
  /^\s*\|/.test(line) ? '|' : MARKS.exec(line)![2] ? '-' : numberAt(line).number.replace(/\d+/g, '0')

const lastKind = (lines: string): string => kindOf(lines.trimEnd().split('\n').at(-1)!)
/** Items of one list, or rows of one table. */
const isAlike = (one: string, other: string): boolean => lastKind(one) !== '' && lastKind(one) === kindOf(other)

/** The same with lines that begin with a name: "问：…" and "**答：** …". */
const formOf = (line: string): string => kindOf(line) || (/^[\s*]*([^\s：:]{1,12}[：:])/.exec(line)?.[1] ?? '')

/** What stands between two such lines. */
function room(text: string, one: string, other: string): string {
  const [before, behind] = [formOf(one.trimEnd().split('\n').at(-1)!), formOf(other)]
  let last = ''
  let breaks = 0
  for (const line of before || behind ? text.split('\n') : []) {
    breaks++
    if (!line.trim()) continue
    if (last && formOf(last) === before && formOf(line) === behind) return '\n'.repeat(Math.min(2, breaks))
    ;[last, breaks] = [line, 0]
  }
  return isAlike(one, other) || !/\S[^\S\n]*\n[^\S\n]*\n\s*\S/.test(text) ? '\n' : '\n\n'
}
