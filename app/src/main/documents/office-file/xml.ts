/** XML as it arrives: a large document never stands in memory as one tree, only the element that is being read. */

export interface XmlElement {
  /** With the usual prefix of its namespace, whatever the file calls that. */
  name: string
  /** As written; `attributeOf` reads them. */
  attributes: string
  children: (XmlElement | string)[]
}

/** Deeper than any editor writes, and not so deep that the readers' recursion would end. */
const MAX_DEPTH = 1500
/** Old drawings carry whole pictures in an attribute. */
const LONGEST_TAG = 16 * 1024 * 1024
const LONGEST_ENTITY = 12
/** Most elements are empty. */
const NONE: XmlElement['children'] = []
const ODD_STRUCTURE = '文档内部结构异常，无法读取'

const PREFIXES: [RegExp, string][] = [
  [/\/wordprocessingml(\/2006)?\/main$/, 'w'],
  [/\/officeDocument(\/2006)?\/math$/, 'm'],
  [/\/drawingml(\/2006)?\/main$/, 'a'],
  [/\/drawingml(\/2006)?\/wordprocessingDrawing$/, 'wp'],
  [/\/drawingml(\/2006)?\/chart$/, 'c'],
  [/\/drawingml(\/2006)?\/diagram$/, 'dgm'],
  [/\/drawing\/2008\/diagram$/, 'dsp'],
  [/\/spreadsheetml(\/2006)?\/main$/, ''],
  [/\/markup-compatibility\/2006$/, 'mc'],
  [/\/word\/2010\/wordml$/, 'w14'],
  [/\/word\/2010\/wordprocessingShape$/, 'wps'],
  [/^urn:schemas-microsoft-com:vml$/, 'v'],
  [/\/package(\/2006)?\/relationships$/, ''],
]

export class XmlReader {
  private _rest = ''
  private readonly _open: XmlElement[] = []
  private _outer = 0
  private readonly _prefixes = new Map<string, string>()
  private readonly _names = new Map<string, string>()

  /** Elements inside nothing but `containers` come one by one, all others as part of theirs. The first is the root's. */
  constructor(private readonly _containers: readonly string[] = []) {}

  *read(piece: string): Generator<XmlElement> {
    const xml = this._rest + piece
    let at = 0
    for (;;) {
      const start = xml.indexOf('<', at)
      if (start < 0) {
        // A long text is taken as it comes, up to a sign whose name may be cut in two.
        const cut = xml.indexOf('&', Math.max(at, xml.length - LONGEST_ENTITY))
        const end = cut < 0 ? xml.length : cut
        if (end > at) this._addText(decodeEntities(xml.slice(at, end)))
        at = end
        break
      }
      const end = endOfTag(xml, start)
      if (end < 0) break
      if (start > at) this._addText(decodeEntities(xml.slice(at, start)))
      at = end
      const sign = xml[start + 1]
      if (sign === '?') continue
      if (sign === '!') {
        if (xml.startsWith('<![CDATA[', start)) this._addText(xml.slice(start + 9, end - 3))
      } else if (sign === '/') {
        const closed = this._close()
        if (closed) yield closed
      } else {
        const isEmpty = xml[end - 2] === '/'
        this._begin(xml.slice(start + 1, end - (isEmpty ? 2 : 1)), isEmpty ? NONE : [])
        const closed = isEmpty && this._close()
        if (closed) yield closed
      }
    }
    this._rest = xml.slice(at)
    if (this._rest.length > LONGEST_TAG) throw new Error(ODD_STRUCTURE)
  }

  private _addText(text: string): void {
    if (this._open.length > this._outer) this._open.at(-1)!.children.push(text)
  }

  private _begin(tag: string, children: XmlElement['children']): void {
    const space = tag.search(/\s/)
    const attributes = space < 0 ? '' : tag.slice(space)
    if (attributes.includes('xmlns')) this._learnPrefixes(attributes)
    const element = { name: this._nameOf(space < 0 ? tag : tag.slice(0, space)), attributes, children }
    const [root] = this._containers
    if (root && this._open.length === 0 && element.name !== root) throw new Error(ODD_STRUCTURE)
    if (this._open.length === this._outer && this._containers.includes(element.name)) this._outer++
    else if (this._open.length > this._outer) this._open.at(-1)!.children.push(element)
    if (this._open.push(element) > MAX_DEPTH) throw new Error(ODD_STRUCTURE)
  }

  private _close(): XmlElement | undefined {
    const element = this._open.pop()
    if (this._open.length >= this._outer) return this._open.length === this._outer ? element : undefined
    this._outer = this._open.length
    return undefined
  }

  private _learnPrefixes(attributes: string): void {
    for (const [, own = '', , address = ''] of attributes.matchAll(/\sxmlns(?::([^\s=]+))?\s*=\s*(["'])(.*?)\2/gs)) {
      const usual = PREFIXES.find(([pattern]) => pattern.test(address))?.[1] ?? own
      if (this._prefixes.get(own) === usual) continue
      this._prefixes.set(own, usual)
      this._names.clear()
    }
  }

  private _nameOf(written: string): string {
    const known = this._names.get(written)
    if (known) return known
    const [, own = '', local = ''] = /^(?:([^:]*):)?(.*)$/s.exec(written) ?? []
    const prefix = this._prefixes.get(own) ?? own
    const name = prefix ? `${prefix}:${local}` : local
    this._names.set(written, name)
    return name
  }
}

/** Just after the tag; -1 while its end hasn't arrived. */
function endOfTag(xml: string, start: number): number {
  const after = (end: string) => {
    const found = xml.indexOf(end, start)
    return found < 0 ? -1 : found + end.length
  }
  if (xml[start + 1] === '?') return after('?>')
  if (xml[start + 1] === '!') {
    if (xml.length < start + 9) return -1
    return after(xml.startsWith('<!--', start) ? '-->' : xml.startsWith('<![CDATA[', start) ? ']]>' : '>')
  }
  // A value in quotes may hold a ">".
  for (let at = start + 1, quote = 0; at < xml.length; at++) {
    const sign = xml.charCodeAt(at)
    if (quote) {
      if (sign === quote) quote = 0
    } else if (sign === 62) return at + 1
    else if (sign === 34 || sign === 39) quote = sign
  }
  return -1
}

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'", nbsp: ' ' }

export const decodeEntities = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (whole, hex?: string, digits?: string, name = '') => {
        const code = hex ? Number.parseInt(hex, 16) : Number(digits)
        return ENTITIES[name] ?? (code <= 0x10ffff ? String.fromCodePoint(code) : whole)
      })
    : text

/** By its name without a prefix. */
export function attributeOf(element: XmlElement | undefined, name: string): string | undefined {
  const { attributes = '' } = element ?? {}
  for (let at = attributes.indexOf(name); at >= 0; at = attributes.indexOf(name, at + 1)) {
    if (!/[\s:]/.test(attributes[at - 1]!)) continue
    const [, , value] = /^\s*=\s*(["'])(.*?)\1/s.exec(attributes.slice(at + name.length)) ?? []
    if (value !== undefined) return decodeEntities(value)
  }
  return undefined
}

export const elementsOf = (element: XmlElement | undefined): XmlElement[] =>
  element?.children.filter(child => typeof child !== 'string') ?? []

/** Follows a path of names from child to child. */
export const childOf = (element: XmlElement | undefined, ...path: string[]): XmlElement | undefined =>
  path.reduce<XmlElement | undefined>(
    (parent, name) =>
      parent?.children.find((child): child is XmlElement => typeof child !== 'string' && child.name === name),
    element,
  )

export const textOf = (element: XmlElement): string =>
  element.children.map(child => (typeof child === 'string' ? child : textOf(child))).join('')

/** At any depth, in the order of the text. */
export const descendants = (element: XmlElement | undefined, name: string): XmlElement[] =>
  elementsOf(element).flatMap(child => (child.name === name ? child : descendants(child, name)))
