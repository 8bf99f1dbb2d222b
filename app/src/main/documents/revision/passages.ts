/**
 * Changes as pairs: a passage as it stands, and as it shall read. Whoever has no tools is asked for them, since a model
 * quotes a sentence more surely than it writes a whole text again. Only what differs between its own two passages counts.
 */
import type { NewLine } from './body'
import { type Line, spokenOf } from './lines'
import type { Plan } from './plan'
import { linesIn } from './text-body'
import { differencesIn } from './wording'

export interface Passage {
  old: string
  now: string
}

const OLD = '【原文】'
const NOW = '【改为】'
const END = '【完】'
const GONE = /^[（(]?(?:删除|删去|空|无|deleted?|removed?|empty|nothing)[）)]?[。.]?$/i

/** For the model. */
export const PASSAGES_ASKED =
  `每处改动写成一对，依次写在回答里：${OLD}照抄文档里要改的整段或整句${NOW}改后的样子。` +
  `新增内容时，${OLD}写它前面的那一段，${NOW}写那一段加上新增的内容；删除时${NOW}后面写（删除）。` +
  `全部写完后另起一行写${END}。没有改动的内容不要写，软件会把这些改动写进原文档，其余原样保留。`

export function passagesIn(answer: string): Passage[] {
  const [said = ''] = answer.split(END)
  return said
    .split(OLD)
    .slice(1)
    .flatMap(pair => {
      const [old = '', now] = pair.split(NOW).map(text => text.replace(/^[\s：:*]+|(?<![\s*])[\s*]+$/g, ''))
      return now === undefined || !old ? [] : { old, now: GONE.test(now) ? '' : now }
    })
}

/** What pairs change in a text, in the same form as a whole version's changes. */
export function planOfPassages(
  lines: readonly Line[],
  passages: readonly Passage[],
): { plan: Plan; version: NewLine[] } {
  const version: NewLine[] = []
  const plan: Plan = {
    reworded: new Map(),
    removed: new Set(),
    added: new Map(),
    order: undefined,
    unplaced: [],
    known: 1,
    kept: [],
  }
  const push = (line: NewLine) => version.push(line) - 1
  const letters = lines.map(lettersOf)
  const textOf = (own: number) => {
    const at = plan.reworded.get(own)
    return at === undefined ? lines[own]!.text : version[at]!.text
  }
  const say = (own: number, text: string) => {
    const { cells } = lines[own]!
    plan.reworded.set(own, push({ text, level: 0, ...(cells && { cells: text.split('\t') }) }))
  }
  for (const { old, now } of passages) {
    const [quoted, wanted] = [linesIn(old), linesIn(now)]
    const places = placesOf(quoted, letters)
    // A name may be changed wherever it stands. Of a longer text, two places are one too many.
    const isName = quoted.length === 1 && wanted.length === 1 && old.length <= 16
    if (places.length === 0 || (places.length > 1 && !isName)) {
      plan.unplaced.push(push({ text: now || old, level: 0 }))
      continue
    }
    for (const first of places) {
      for (const [index, line] of quoted.entries()) {
        const other = wanted[index]
        const text = withChange(textOf(first + index), line.text, other?.text ?? '')
        if (text === undefined) plan.unplaced.push(push(other ?? line))
        else if (text.trim()) say(first + index, text)
        else plan.removed.add(first + index)
      }
      const last = first + quoted.length - 1
      const added = wanted.slice(quoted.length).map(push)
      if (added.length > 0) plan.added.set(last, [...(plan.added.get(last) ?? []), ...added])
    }
  }
  return { plan, version }
}

/** Its letters and figures alone, with their places in the text. */
function lettersOf({ text }: Pick<Line, 'text'>): { said: string; places: number[] } {
  const places: number[] = []
  let said = ''
  for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}]/gu)) {
    for (const sign of letter.normalize('NFKC')) {
      said += sign
      for (let unit = 0; unit < sign.length; unit++) places.push(index)
    }
  }
  return { said, places }
}

/** Where a quotation begins: its lines follow each other, the first may begin and the last may end within one. */
function placesOf(quoted: readonly Line[], letters: readonly { said: string }[]): number[] {
  const wanted = quoted.map(line => lettersOf(line).said)
  if (wanted.every(text => text === '')) return []
  return letters.flatMap((_, first) =>
    wanted.every((text, index) => {
      const said = letters[first + index]?.said ?? ''
      return (
        said !== '' &&
        (said.includes(text) || (spokenOf(quoted[index]!).words !== '' && text.endsWith(said) && said.length > 3))
      )
    })
      ? first
      : [],
  )
}

/** The changes from one passage to the other, in the text that holds the first. Nothing where it doesn't. */
function withChange(text: string, old: string, now: string): string | undefined {
  const [whole, part] = [lettersOf({ text }), lettersOf({ text: old })]
  const at = whole.said.indexOf(part.said)
  if (at < 0) return undefined
  /** Of a place in the passage, the one in the text, whose marks may be others. */
  const placeOf = (place: number): number => {
    const next = part.places.findIndex(each => each >= place)
    const count = next < 0 ? part.places.length : next
    const after = (index: number) => (index < 0 ? 0 : whole.places[index]! + 1)
    const end = whole.places[at + count] ?? text.length
    if (count === 0) return Math.max(after(at - 1), end - (part.places[0]! - place))
    return Math.min(end, after(at + count - 1) + place - (part.places[count - 1]! + 1))
  }
  let changed = text
  for (const { start, end, text: words } of differencesIn(old, now).reverse()) {
    const from = placeOf(start)
    const to = Math.max(from, placeOf(end))
    changed = changed.slice(0, from) + words + changed.slice(to)
  }
  return changed
}
