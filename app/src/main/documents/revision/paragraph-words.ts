/**
 * Other words in a paragraph of a Word file. Only what differs is written, into the runs that hold it; notes, formulas,
 * pictures, fields and comments stay where they stand.
 */
import { decodeEntities, elementsOf, XmlReader } from '../office-file/xml'
import { equationText } from '../word-file/equations'
import { differencesIn } from './wording'

/** A piece of what the paragraph says. Only texts of runs can be changed. */
interface Segment {
  text: string
  isText: boolean
  /** Of the text element in the source. */
  start: number
  end: number
}

const TAG = /<(\/?)([\w:.-]+)(?![\w:.-])((?:"[^"<]*"|'[^'<]*'|[^"'<>])*)>/g
/** What stands in these isn't part of the line. */
const ASIDE = new Set([
  'w:pPr',
  'w:rPr',
  'w:del',
  'w:moveFrom',
  'w:drawing',
  'w:pict',
  'w:object',
  'mc:Fallback',
  'w:rt',
])
const SIGNS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
}

/** Fields whose text somebody has typed. That of others is made anew by Word. */
const TYPED = /^\s*(?:HYPERLINK|FORMTEXT)\b/i

export function segmentsOf(source: string): Segment[] {
  const segments: Segment[] = []
  let aside = ''
  let depth = 0
  const fields: string[] = []
  let formula = -1
  for (const { 0: tag, 1: slash, 2: name = '', 3: attributes = '', index } of source.matchAll(TAG)) {
    const isEmpty = attributes.endsWith('/')
    if (aside) {
      if (name === aside && !isEmpty) depth += slash ? -1 : 1
      if (depth === 0) aside = ''
      continue
    }
    if (ASIDE.has(name) && !slash && !isEmpty) {
      aside = name
      depth = 1
    } else if (name === 'm:oMath' && !isEmpty) {
      if (!slash) formula = index
      else
        segments.push({
          text: formulaText(source.slice(formula, index + tag.length)),
          isText: false,
          start: formula,
          end: index + tag.length,
        })
      if (slash) formula = -1
    } else if (name === 'w:p' && slash) segments.push({ text: '\n', isText: false, start: index, end: index })
    else if (formula >= 0 || slash) continue
    else if (name === 'w:fldChar') {
      if (/begin/.test(attributes)) fields.push('')
      else if (/end/.test(attributes)) fields.pop()
    } else if (name === 'w:instrText')
      fields.push((fields.pop() ?? '') + source.slice(index + tag.length, source.indexOf('<', index + 1)))
    else if (SIGNS[name]) segments.push({ text: SIGNS[name], isText: false, start: index, end: index + tag.length })
    else if (name === 'w:t' && !isEmpty) {
      const start = index + tag.length
      const end = source.indexOf('<', start)
      segments.push({
        text: decodeEntities(source.slice(start, end)),
        isText: fields.every(code => TYPED.test(code)),
        start: index,
        end,
      })
    }
  }
  return segments
}

function formulaText(source: string): string {
  const [element] = new XmlReader().read(source)
  return element ? elementsOf(element).map(equationText).join('') : ''
}

/** Nothing where the new words belong to what no text can hold. */
export function withWords(source: string, now: string): string | undefined {
  const segments = segmentsOf(source)
  const old = segments.map(({ text }) => text).join('')
  const starts: number[] = []
  let length = 0
  for (const { text } of segments) {
    starts.push(length)
    length += text.length
  }
  const texts = segments.map(({ text }) => text)
  for (const { start, end, text } of differencesIn(old, now).reverse()) {
    const touched = segments.flatMap((segment, index) =>
      segment.isText && starts[index]! < end && starts[index]! + segment.text.length > start ? index : [],
    )
    const isNew = !/[\p{L}\p{N}]/u.test(old.slice(start, end))
    const into = touched[0] ?? (isNew && text.trim() ? nearest(segments, starts, start) : undefined)
    if (into === undefined) {
      // A formula or a sign, which the model writes in its own way, or leaves out.
      if (/[\p{L}\p{N}]/u.test(text) && !saysAsMuch(old.slice(start, end), text)) return undefined
      continue
    }
    for (const index of [...touched].reverse()) {
      const [from, to] = [Math.max(0, start - starts[index]!), end - starts[index]!]
      texts[index] = texts[index]!.slice(0, from) + texts[index]!.slice(Math.max(from, to))
    }
    const at = Math.min(Math.max(0, start - starts[into]!), texts[into]!.length)
    texts[into] = texts[into]!.slice(0, at) + text + texts[into]!.slice(at)
  }
  let changed = source
  for (const [index, { text, start, end }] of [...segments.entries()].reverse()) {
    if (texts[index] !== text) changed = changed.slice(0, start) + textXml(texts[index]!) + changed.slice(end)
  }
  return changed
}

/** Where new words go that take no others' place: to those before them, unless these are only a label. */
function nearest(segments: readonly Segment[], starts: readonly number[], at: number): number | undefined {
  const beside = segments.flatMap(({ isText, text }, index) =>
    isText && starts[index]! <= at && starts[index]! + text.length >= at ? index : [],
  )
  return beside.sort((one, other) => segments[other]!.text.length - segments[one]!.text.length)[0]
}

const saysAsMuch = (old: string, now: string): boolean => {
  const figures = (text: string) => (text.normalize('NFKC').match(/[\p{L}\p{N}]/gu) ?? []).sort().join('')
  return figures(now).includes(figures(old)) || figures(old).includes(figures(now))
}

/** The opening tag and the text. */
const textXml = (text: string): string => `<w:t xml:space="preserve">${escaped(text)}`

export const escaped = (text: string): string =>
  text
    .toWellFormed()
    .replace(/[\u0000-\u0008\u000b-\u001f\ufffe\uffff]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
