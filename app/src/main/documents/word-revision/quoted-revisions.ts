/**
 * Changes under tracking that are to be accepted or refused. Models read them behind the text, and quote a line of these or
 * name all of them. The text reads as if they were accepted, so this comes first: what else a model changes is quoted from
 * that text.
 */
import { XmlReader } from '../office-file/xml'
import { REVISION, revisionIn } from '../word-file/revisions'
import { childIn, type Element, elementsIn } from './word-elements'

const SETTLED = /【原文】\s*(【修订】(?:(?!【原文】|【改为】).)*)【改为】\s*[（(]?(接受|拒绝)[）)]?[。\s]*/gs
const ALL = /^【修订】全部$/
const REVISED = /<w:(?:ins|del|move\w+|\w+Change|cellIns|cellDel|cellMerge)\b/
const bare = (text: string): string => text.replace(/\s/g, '')

/** Whether a revision is accepted. Nothing where nobody has said so. */
type Decision = boolean | undefined

export class QuotedRevisions {
  /** What else the version says. */
  readonly rest: string
  private readonly _lines = new Map<string, boolean>()
  private readonly _placed = new Set<string>()
  private _others: Decision

  constructor(version: string) {
    this.rest = version.replace(SETTLED, (_all, quoted: string, decision: string) => {
      for (const line of quoted.split(new RegExp(`(?=${REVISION})`))) {
        if (ALL.test(bare(line))) this._others = decision === '接受'
        else this._lines.set(bare(line), decision === '接受')
      }
      return ''
    })
  }

  get areThere(): boolean {
    return this._others !== undefined || this._lines.size > 0
  }

  /** Lines that the document doesn't have. */
  get unplaced(): string[] {
    return [...this._lines.keys()].filter(line => !this._placed.has(line))
  }

  /** How many lines are settled. All others together count as one. */
  get changes(): number {
    return this._placed.size + (this._others === undefined ? 0 : 1)
  }

  settled(body: string): string {
    return this.areThere && REVISED.test(body) ? this._blocks(elementsIn(body)) : body
  }

  private _blocks(elements: readonly Element[]): string {
    let content = ''
    /** Paragraphs whose ends are gone: the next one goes on with them. */
    let begun: Element[] = []
    const rest = () => begun.map(({ source }) => source).join('')
    for (const [at, element] of elements.entries()) {
      if (element.name !== 'w:p') {
        content += rest() + this._block(element)
        begun = []
        continue
      }
      const decision = this._decisionOn(element, elements[at + 1])
      const paragraph = decision === undefined ? element.source : settledIn(element.source, decision)
      const [now] = elementsIn(paragraph)
      if (decision !== undefined && hasLostEnd(element.source, decision)) {
        if (contentOf(now!)) begun.push(now!)
        continue
      }
      content += begun.length > 0 ? withBefore(now!, begun.map(contentOf).join('')) : paragraph
      begun = []
    }
    return content + rest()
  }

  /** A table, a row, a cell, or what stands around blocks. */
  private _block({ name, source, inner }: Element): string {
    if (!REVISED.test(source)) return source
    if (/Pr$|^w:tblGrid$/.test(name)) return this._others === undefined ? source : settledIn(source, this._others)
    const elements = elementsIn(source.slice(...inner))
    if (name === 'w:tr') {
      const [mark] = /<w:(?:ins|del)\b/.exec(childIn(source, 'w:trPr')) ?? []
      const decision = mark && this._decisionIn(source)
      if (mark && decision !== undefined && decision === (mark === '<w:del')) return ''
    }
    const content = this._blocks(elements)
    const isEmptyCell = name === 'w:tc' && !/<w:p[ >/]/.test(content)
    return source.slice(0, inner[0]) + content + (isEmptyCell ? '<w:p/>' : '') + source.slice(inner[1])
  }

  /** On a whole row. */
  private _decisionIn(source: string): Decision {
    const paragraphs = source.split(/(?=<w:p[ >])/)
    return paragraphs.map(paragraph => this._decisionBy(paragraph)).find(each => each !== undefined) ?? this._others
  }

  /** Who begins a new paragraph behind another splits the end of that one off. */
  private _decisionOn({ source }: Element, next: Element | undefined): Decision {
    if (!REVISED.test(source)) return undefined
    const isOfNext = next?.name === 'w:p' && !lineOf(source)
    return this._decisionBy(source) ?? (isOfNext ? this._decisionBy(next.source) : undefined) ?? this._others
  }

  private _decisionBy(paragraph: string): Decision {
    const line = REVISED.test(paragraph) ? bare(lineOf(paragraph)) : ''
    const decision = this._lines.get(line)
    if (decision !== undefined) this._placed.add(line)
    return decision
  }
}

function lineOf(paragraph: string): string {
  const [element] = new XmlReader().read(paragraph)
  return element ? revisionIn(element) : ''
}

const isAdded = (name: string): boolean => name === 'w:ins' || name === 'w:moveTo'
const isRemoved = (name: string): boolean => name === 'w:del' || name === 'w:moveFrom'

function hasLostEnd(paragraph: string, isAccepted: boolean): boolean {
  const end = childIn(childIn(paragraph, 'w:pPr'), 'w:rPr')
  return partsOf(end).some(({ name }) => (isAccepted ? isRemoved : isAdded)(name))
}

const partsOf = (source: string): Element[] =>
  elementsIn(source).flatMap(({ source: own, inner }) => elementsIn(own.slice(...inner)))

/** Without the marks of tracking, and with the words and looks of one side. */
function settledIn(content: string, isAccepted: boolean): string {
  return elementsIn(content)
    .map(({ name, source, inner }) => {
      if (!REVISED.test(source)) return source
      const own = source.slice(...inner)
      if (isAdded(name) || isRemoved(name)) {
        if (isAdded(name) !== isAccepted) return ''
        return isAccepted ? settledIn(own, true) : asText(settledIn(own, false))
      }
      if (/^w:(?:move|cell(?:Ins|Del|Merge))|Change$/.test(name)) return ''
      const before = isAccepted ? undefined : lookBefore(own)
      return source.slice(0, inner[0]) + (before ?? settledIn(own, isAccepted)) + source.slice(inner[1])
    })
    .join('')
}

const asText = (content: string): string =>
  content.replace(/(<\/?w:)del(Text|InstrText)\b/g, (_all, tag, name) => tag + (name === 'Text' ? 't' : 'instrText'))

/** Of a paragraph, the look of its end and its section aren't among what was noted. */
function lookBefore(properties: string): string | undefined {
  const parts = elementsIn(properties)
  const change = parts.find(({ name }) => name.endsWith('Change'))
  if (!change) return undefined
  const noted = partsOf(change.source).flatMap(({ source }) => partsOf(source).map(part => part.source))
  const own = parts.filter(({ name }) => change.name === 'w:pPrChange' && /^w:(?:rPr|sectPr)$/.test(name))
  return noted.join('') + own.map(({ source }) => settledIn(source, false)).join('')
}

/** All but how the paragraph is set. */
const contentOf = ({ source, inner }: Element): string =>
  elementsIn(source.slice(...inner))
    .flatMap(part => (part.name === 'w:pPr' ? [] : part.source))
    .join('')

const withBefore = (paragraph: Element, before: string): string => {
  const properties = childIn(paragraph.source, 'w:pPr')
  const { source, inner } = paragraph
  // An empty paragraph may have no end of its own.
  if (inner[1] === 0) return `<w:p>${before}</w:p>`
  return source.slice(0, inner[0]) + properties + before + contentOf(paragraph) + source.slice(inner[1])
}
