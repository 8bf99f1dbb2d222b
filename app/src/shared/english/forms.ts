/**
 * Texts in which the platform's words stand among those of users and models: a team's chat, a step's output. Phrases
 * would reach into both, so here only whole lines count, by their form, and whatever has no known form stays as it is.
 */

import { MANAGER_CHAT, type MessageKind, type TeamMessage } from '../teams'
import { withGrammar } from './grammar'
import type { Form, Forms } from './phrase'
import { english, translateText } from './texts'

/** What stands under one of them today may have stood under another when it was written. */
const NOTICES: MessageKind[] = ['system', 'stop', 'error']

/** Only the forms that a message of its kind can have are looked for. */
export function translateMessage({ teamId, kind, text }: Pick<TeamMessage, 'teamId' | 'kind' | 'text'>): string {
  const known = english()
  if (!known) return text
  const { managerMessages, roundEndings, roundMessages, remarks } = known
  const own = teamId.startsWith(MANAGER_CHAT) ? managerMessages : roundEndings
  const kinds = NOTICES.includes(kind) ? NOTICES : [kind]
  const forms = [own, roundMessages].flatMap(byKind =>
    kinds.flatMap(each => (Object.hasOwn(byKind, each) ? byKind[each]! : [])),
  )
  return byForms(text, kind === 'task' ? forms : [...forms, ...remarks])
}

/** What a model has written, with the platform's remarks in it. */
export const translateRemarks = (text: string): string => byForms(text, english()?.remarks)

/** What a phone alone is told. */
export function translatePhoneNotice(text: string): string {
  const known = english()
  return known ? byForms(text, [...known.phoneNotices, ...known.roundMessages.system!]) : text
}

/** What the task list calls the work of a team. The purposes of its manager's calls are the platform's. */
export const translateTeamCall = (title: string): string => byForms(title, english()?.teamCalls)

/** Of a text that stands where somebody's own words mostly do. Those stay as they are. */
export const translateStandIn = (text: string): string => byForms(text, english()?.standIns)

/** Of a text that is all the platform's. What it names stays, as far as it has a form; the phrases know no names. */
export function translateSentence(text: string): string {
  const known = byForms(text, english()?.sentences)
  return known === text ? translateText(text) : known
}

const asItIs = (text: string): string => text

const listed = (text: string): string =>
  text
    .replace(/ 等共 (\d+) 个$/, ' … ($1 in all)')
    .replace(/[「」]/g, '"')
    .replaceAll('、', ', ')
    .replaceAll('；', '; ')

const HOLES: Record<string, [pattern: string, show: (text: string) => string]> = {
  n: ['-?[\\d.]+', asItIs],
  name: ['.*?', asItIs],
  names: ['.*?', listed],
  teams: ['.*?', text => text.replace(/（[^（]*?）(?=、|$)/g, '').replaceAll('、', ', ')],
  text: ['[^]*?', asItIs],
  rest: ['[^]*', asItIs],
  output: ['.*?', translateRemarks],
  word: ['.*?', translateSentence],
  why: ['[^]*', translateSentence],
}

interface Matcher {
  /** Its longest fixed part: most texts are done with by looking for that. */
  mark: string
  pattern: RegExp
  holes: string[]
  english: string
}

const matchers = new Map<Form, Matcher>()

function matcherOf(form: Form): Matcher {
  if (!matchers.has(form)) {
    const parts = form[0].split(/\{(\w+)\}/)
    const source = parts.map((part, index) => (index % 2 ? `(${holeAt(parts, index)})` : literally(part)))
    matchers.set(form, {
      mark: parts.filter((_, index) => index % 2 === 0).sort((one, other) => other.length - one.length)[0]!,
      pattern: new RegExp(`${source.join('')}$`, 'my'),
      holes: parts.filter((_, index) => index % 2),
      english: form[1],
    })
  }
  return matchers.get(form)!
}

const literally = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/**
 * A hole that takes as little as will do ends where the next words of its form begin, and is never tried again with more:
 * a line that repeats these words would keep the window busy for minutes.
 */
function holeAt(parts: readonly string[], place: number): string {
  const [pattern] = HOLES[parts[place]!]!
  return pattern.endsWith('*?') ? `(?:(?!${wordsBehind(parts, place)})${pattern.slice(0, -2)})*?` : pattern
}

/** Up to the next hole for somebody's words, or the end of the line. */
function wordsBehind(parts: readonly string[], place: number): string {
  const next = parts.findIndex((part, index) => index > place && index % 2 === 1 && part !== 'n')
  const words = parts.slice(place + 1, next < 0 ? undefined : next)
  return words.map((part, index) => (index % 2 ? HOLES.n![0] : literally(part))).join('') + (next < 0 ? '$' : '')
}

function byForms(text: string, forms: Forms = []): string {
  const possible = forms.map(matcherOf).filter(({ mark }) => text.includes(mark))
  if (possible.length === 0) return text
  const lines: string[] = []
  for (let start = 0; start <= text.length; ) {
    const [shown, length] = lineAt(text, start, possible)
    // With the line break behind it.
    lines.push(shown, text.charAt(start + length))
    start += length + 1
  }
  return lines.join('')
}

function lineAt(text: string, start: number, possible: readonly Matcher[]): [shown: string, length: number] {
  for (const matcher of possible) {
    matcher.pattern.lastIndex = start
    const [whole, ...values] = matcher.pattern.exec(text) ?? []
    if (whole) return [filled(matcher, values), whole.length]
  }
  const end = text.indexOf('\n', start)
  const line = text.slice(start, end < 0 ? undefined : end)
  return [line, line.length]
}

/** The numbers go in first: grammar must see them, and nothing of the user's. */
function filled({ holes, english }: Matcher, values: string[]): string {
  const counted = english.replace(/\{(\d)\}/g, (hole, place) => (holes[place - 1] === 'n' ? values[place - 1]! : hole))
  return withGrammar(counted).replace(/\{(\d)\}/g, (_, place) => HOLES[holes[place - 1]!]![1](values[place - 1]!))
}
