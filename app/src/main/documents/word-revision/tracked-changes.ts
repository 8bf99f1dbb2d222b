/**
 * What has changed in a body, as Word shows changes under tracking: whoever gets the file sees what is gone and what is new,
 * and can accept or refuse each. Looks and what is drawn are as they are now.
 */

import { common, tokensIn } from '../revision/wording'
import { wordsIn } from './paragraph-words'
import { childIn, type Element, elementsIn } from './word-elements'

/** A line that a model writes before its changes. */
const ASKED = /^[ \t*]*【修订模式】[ \t*]*\n?/m

export const isTrackingAsked = (version: string): boolean => ASKED.test(version)
export const withoutTrackingAsked = (version: string): string => version.replace(ASKED, '')

type Mark = 'ins' | 'del'

/** A word of a run, or whatever else stands in a paragraph. */
interface Atom {
  source: string
  key: string
  text: string
  /** Of a word: its run's look. */
  look?: string
}

export const withTracking = (now: string, before: string): string => new Tracking(now).blocks(before, now)

class Tracking {
  private readonly _date = `${new Date().toISOString().slice(0, 19)}Z`
  private _id: number

  constructor(now: string) {
    this._id = Array.from(now.matchAll(/\bw:id="(\d{1,8})"/g)).reduce((most, [, id]) => Math.max(most, Number(id)), 0)
  }

  blocks(before: string, now: string): string {
    const [old, own] = [elementsIn(before), elementsIn(now)]
    let content = ''
    let [from, at] = [0, 0]
    const end: [number, number] = [old.length, own.length]
    for (const [nextOld, nextOwn] of [...common(old.map(asSaid), own.map(asSaid)), end]) {
      content += this._changed(old.slice(from, nextOld), own.slice(at, nextOwn)) + (own[nextOwn]?.source ?? '')
      ;[from, at] = [nextOld + 1, nextOwn + 1]
    }
    return content
  }

  /** Those that are alike are one, in their order. */
  private _changed(old: readonly Element[], own: readonly Element[]): string {
    let content = ''
    let from = 0
    for (const [at, element] of own.entries()) {
      const isOnly = old.length - from === 1 && own.length - at === 1
      const place = old.findIndex(
        (each, index) =>
          index >= from && each.name === element.name && (isOnly || areAlike(each.source, element.source)),
      )
      if (place < 0) content += this._whole(element, 'ins')
      else {
        content += old
          .slice(from, place)
          .map(each => this._whole(each, 'del'))
          .join('')
        content += this._pair(old[place]!, element)
        from = place + 1
      }
    }
    return (
      content +
      old
        .slice(from)
        .map(each => this._whole(each, 'del'))
        .join('')
    )
  }

  private _pair(old: Element, own: Element): string {
    if (own.name === 'w:p') return this._paragraph(old, own)
    if (own.name === 'w:tr') return this._row(old, own)
    return /^w:(?:tbl|tc|sdt|sdtContent)$/.test(own.name)
      ? within(own, this.blocks(old.source.slice(...old.inner), own.source.slice(...own.inner)))
      : own.source
  }

  private _row(old: Element, own: Element): string {
    const [before, parts] = [old, own].map(({ source, inner }) => elementsIn(source.slice(...inner))) as [
      Element[],
      Element[],
    ]
    const [cells, now] = [before, parts].map(each => each.filter(isCell)) as [Element[], Element[]]
    if (cells.length !== now.length) return this._whole(old, 'del') + this._whole(own, 'ins')
    const changed = parts.map(part => (isCell(part) ? this._pair(cells[now.indexOf(part)]!, part) : part.source))
    return within(own, changed.join(''))
  }

  /** A paragraph, a row or a table that is new or gone. */
  private _whole(element: Element, mark: Mark): string {
    const { name, source, inner } = element
    const parts = elementsIn(source.slice(...inner))
    if (name === 'w:p') {
      const properties = childIn(source, 'w:pPr')
      const atoms = parts.flatMap(part => (part.name === 'w:pPr' ? [] : atomsOf(part)))
      return `<w:p>${this._markedEnd(properties, mark)}${this._written(atoms, mark)}</w:p>`
    }
    if (name === 'w:tbl' || name === 'w:tc')
      return within(
        element,
        parts.map(part => (/Pr$|Grid$/.test(part.name) ? part.source : this._whole(part, mark))).join(''),
      )
    if (name === 'w:tr') {
      const look = childIn(source, 'w:trPr').replace(/<w:trPr\/>|<\/?w:trPr>/g, '')
      const cells = parts.map(part =>
        part.name === 'w:tc' ? this._whole(part, mark) : part.name === 'w:trPr' ? '' : part.source,
      )
      return within(element, `<w:trPr>${look}${this._tag(mark, '/')}</w:trPr>${cells.join('')}`)
    }
    return mark === 'ins' ? source : ''
  }

  private _markedEnd(properties: string, mark: Mark): string {
    const parts = elementsIn(properties).flatMap(({ source, inner }) => elementsIn(source.slice(...inner)))
    const look = parts.find(({ name }) => name === 'w:rPr')
    const end = `<w:rPr>${this._tag(mark, '/')}${look ? look.source.slice(...look.inner) : ''}</w:rPr>`
    const isBehind = ({ name }: Element) => name === 'w:sectPr' || name === 'w:pPrChange'
    const others = (wanted: boolean) =>
      parts
        .filter(part => part !== look && isBehind(part) === wanted)
        .map(({ source }) => source)
        .join('')
    return `<w:pPr>${others(false)}${end}${others(true)}</w:pPr>`
  }

  private _paragraph(old: Element, own: Element): string {
    const [before, now] = [old, own].map(({ source, inner }) =>
      elementsIn(source.slice(...inner)).flatMap(part => (part.name === 'w:pPr' ? [] : atomsOf(part))),
    ) as [Atom[], Atom[]]
    let content = ''
    let same: Atom[] = []
    let [from, at] = [0, 0]
    const end: [number, number] = [before.length, now.length]
    for (const [nextOld, nextOwn] of [...common(before, now), end]) {
      if (nextOld > from || nextOwn > at) {
        content += this._written(same) + this._written(before.slice(from, nextOld), 'del')
        content += this._written(now.slice(at, nextOwn), 'ins')
        same = []
      }
      if (now[nextOwn]) same.push(now[nextOwn])
      ;[from, at] = [nextOld + 1, nextOwn + 1]
    }
    return within(own, childIn(own.source, 'w:pPr') + content + this._written(same))
  }

  /** Words of one look are one run again. */
  private _written(atoms: readonly Atom[], mark?: Mark): string {
    let content = ''
    for (let at = 0; at < atoms.length; ) {
      const { look, source } = atoms[at]!
      const start = at++
      while (look !== undefined && atoms[at]?.look === look) at++
      const words = atoms
        .slice(start, at)
        .map(({ text }) => text)
        .join('')
      const run =
        look === undefined ? source : `<w:r>${this._withOwnId(look)}<w:t xml:space="preserve">${words}</w:t></w:r>`
      if (mark === 'del' && OF_NOTE.test(run)) continue
      if (!mark || !/^<w:r[ >]/.test(run)) content += mark === 'del' ? '' : run
      else content += `${this._tag(mark)}${mark === 'del' ? asDeleted(run) : run}</w:${mark}>`
    }
    return content
  }

  /** A run whose look somebody has changed under tracking may be several now. */
  private _withOwnId(look: string): string {
    return look.replace(/(<w:rPrChange\b[^<>]*\bw:id=")[^"]*/, (_all, before: string) => before + ++this._id)
  }

  private _tag(mark: Mark, end = ''): string {
    return `<w:${mark} w:id="${++this._id}" w:author="Oltrane" w:date="${this._date}"${end}>`
  }
}

const isCell = ({ name }: Element): boolean => name === 'w:tc'

const asSaid = ({ source }: Element) => ({ text: source, key: source })

const within = ({ source, inner }: Element, content: string): string =>
  source.slice(0, inner[0]) + content + source.slice(inner[1])

/** Nothing is lost by a wrong guess: the changes only show in another way. */
function areAlike(one: string, other: string): boolean {
  const [own, said] = [one, other].map(source => tokensIn(wordsIn(source))) as [
    ReturnType<typeof tokensIn>,
    ReturnType<typeof tokensIn>,
  ]
  return 2 * common(own, said).length > Math.min(own.length, said.length)
}

const WORDS = /^<w:r(?: [^<>]*)?>(<w:rPr>.*<\/w:rPr>|<w:rPr\/>)?<w:t(?: [^<>]*)?>([^<]*)<\/w:t><\/w:r>\s*$/s

/** Notes and comments may have other ids by now, or be gone: a mark that is gone can't come back. */
const OF_NOTE = /<w:(?:footnote|endnote|comment)Reference\b/

function atomsOf({ source }: Element): Atom[] {
  const [, look = '', text] = WORDS.exec(source) ?? []
  if (text === undefined) {
    const key = OF_NOTE.test(source) ? source.replace(/ w:id="[^"]*"/, '') : source
    return [{ source, key, text: source }]
  }
  // An entity is one sign.
  const words = text.match(/&\w+;|&#\w+;|\s+|\p{Script=Han}|\d+(?:[.,:]\d+)*|[^\P{L}\p{Script=Han}]+|[^\s]/gu) ?? []
  return words.map(word => ({ source: '', key: `${look}${word}`, text: word, look }))
}

const asDeleted = (run: string): string =>
  run.replace(/(<\/?w:)t(?=[ >])/g, '$1delText').replace(/(<\/?w:)instrText(?=[ >])/g, '$1delInstrText')
