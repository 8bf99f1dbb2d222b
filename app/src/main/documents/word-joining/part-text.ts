/** A part of a Word file as text that can take in the content of others. Its elements keep the form they were written in. */
import { decodeText } from '../../../system/encodings'

const NAME = '[\\w.:-]+'
const ATTRIBUTES = `(?:\\s+${NAME}\\s*=\\s*(?:"[^"]*"|'[^']*'))*`
/** Its name, its attributes, and a slash when it is empty. */
const TAG = new RegExp(`<(${NAME})(${ATTRIBUTES})\\s*(/?)>`, 'g')
const NAMESPACE = /\sxmlns(?::([\w.-]+))?\s*=\s*(?:"([^"]*)"|'([^']*)')/g
const IGNORABLE = /\s[\w.-]+:Ignorable\s*=\s*["']([^"']*)["']/

const SCHEMAS = 'http://schemas.openxmlformats.org'
/** Whoever changes the text may rely on these prefixes. */
const USUAL = new Map([
  [`${SCHEMAS}/wordprocessingml/2006/main`, 'w'],
  [`${SCHEMAS}/officeDocument/2006/relationships`, 'r'],
  [`${SCHEMAS}/drawingml/2006/wordprocessingDrawing`, 'wp'],
  [`${SCHEMAS}/markup-compatibility/2006`, 'mc'],
  ['http://schemas.microsoft.com/office/word/2010/wordml', 'w14'],
])

/** What the stricter form of the format calls its things, in the names that everybody knows. */
export const usualAddresses = (text: string): string =>
  text.replace(/http:\/\/purl\.oclc\.org\/ooxml\/(\w+)\//g, `${SCHEMAS}/$1/2006/`)

export class PartText {
  private constructor(
    private readonly _root: string,
    private readonly _namespaces: Map<string, string>,
    private readonly _ignorable: Set<string>,
    public content: string,
  ) {}

  /** An empty one, for a file that has no such part. */
  static empty(root: string): PartText {
    const [address] = [...USUAL].find(([, prefix]) => prefix === 'w')!
    return new PartText(`w:${root}`, new Map([['w', address]]), new Set(), '')
  }

  static read(bytes: Uint8Array): PartText {
    const text = usualAddresses(decodeText(bytes).replace(/^\ufeff/, ''))
    const found = new RegExp(TAG.source).exec(text)
    const [opening = '', root = '', attributes = '', isEmpty = ''] = found ?? []
    if (!found) throw new Error('文档内部结构异常，无法读取')
    const content = isEmpty ? '' : text.slice(found.index + opening.length, text.lastIndexOf('</'))
    const namespaces = Array.from(attributes.matchAll(NAMESPACE), ([, prefix = '', one, other]) => ({
      prefix,
      address: one ?? other ?? '',
    }))
    const part = new PartText(
      root,
      new Map(namespaces.map(({ prefix, address }) => [prefix, address])),
      new Set(IGNORABLE.exec(attributes)?.[1]?.split(/\s+/).filter(Boolean)),
      // Some programs write "<w:b></w:b>".
      content.replace(/<(w:\w+)(\s[^<>]*)><\/\1>/g, '<$1$2/>'),
    )
    return part._withUsualPrefixes()
  }

  /** The other's content, in the prefixes of this part, which knows them all from now on. */
  adopt(other: PartText): string {
    let { content } = other
    for (const [prefix, address] of other._namespaces) {
      const own = this._namespaces.get(prefix)
      let adopted = prefix
      if (own !== undefined && own !== address) {
        for (let number = 2; this._namespaces.has(adopted); number++) adopted = `${prefix || 'n'}${number}`
        content = withPrefix(content, prefix, adopted)
      }
      this._namespaces.set(adopted, address)
      if (other._ignorable.has(prefix)) this._ignorable.add(adopted)
    }
    return content
  }

  /** Whether a link's id stands in it. */
  names(id: string): boolean {
    return [`"${id}"`, `'${id}'`].some(value => this.content.includes(value))
  }

  toString(): string {
    const declared = Array.from(this._namespaces, ([prefix, address]) => ` xmlns${prefix && `:${prefix}`}="${address}"`)
    const ignorable = [...this._ignorable].filter(prefix => this._namespaces.has(prefix))
    const compatibility = ignorable.length > 0 ? ` mc:Ignorable="${ignorable.join(' ')}"` : ''
    return (
      '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
      `<${this._root}${declared.join('')}${compatibility}>${this.content}</${this._root}>`
    )
  }

  private _withUsualPrefixes(): PartText {
    for (const [prefix, address] of this._namespaces) {
      const usual = USUAL.get(address)
      if (!usual || usual === prefix) continue
      const renamed = new Map([...this._namespaces].filter(([other]) => other !== prefix))
      renamed.set(usual, address)
      const [, local = ''] = /^(?:[^:]*:)?(.*)$/.exec(this._root)!
      const isOfRoot = this._root === (prefix ? `${prefix}:${local}` : local)
      const ignorable = new Set([...this._ignorable].map(other => (other === prefix ? usual : other)))
      return new PartText(
        isOfRoot ? `${usual}:${local}` : this._root,
        renamed,
        ignorable,
        withPrefix(this.content, prefix, usual),
      )._withUsualPrefixes()
    }
    return this
  }
}

/** Gives elements other attributes, where they have any. An empty element for which there are none goes. */
export const changeAttributes = (
  text: string,
  change: (name: string, attributes: string) => string | undefined,
): string =>
  text.replace(TAG, (tag, name: string, attributes: string, slash: string) => {
    if (!attributes) return tag
    const changed = change(name, attributes)
    if (changed === attributes) return tag
    return changed === undefined ? '' : `<${name}${changed}${slash}>`
  })

/** Elements without a prefix belong to the usual one. Attributes without one belong to their element. */
function withPrefix(text: string, from: string, to: string): string {
  if (!from) return text.replace(/<(\/?)(?=[\w.-]+[\s/>])/g, `<$1${to}:`)
  const begins = new RegExp(`^${from}:`)
  const inTag = new RegExp(`(\\s(?:xmlns:)?)${from}(?=[:=])`, 'g')
  return text
    .replaceAll(`</${from}:`, `</${to}:`)
    .replace(TAG, (_tag, name: string, attributes: string, slash: string) => {
      const requires = attributes.replace(/(\sRequires=")([^"]*)/, (_all, head: string, prefixes: string) => {
        return head + prefixes.replace(new RegExp(`\\b${from}\\b`), to)
      })
      return `<${name.replace(begins, `${to}:`)}${requires.replace(inTag, `$1${to}`)}${slash}>`
    })
}

export const attributeIn = (attributes: string, name: string): string | undefined =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`)
    .exec(attributes)
    ?.slice(1)
    .find(value => value !== undefined)

export const withValue = (attributes: string, name: string, value: string): string =>
  attributes.replace(
    new RegExp(`(\\s${name}\\s*=\\s*)(?:"[^"]*"|'[^']*')`),
    (_all, head: string) => `${head}"${value}"`,
  )
