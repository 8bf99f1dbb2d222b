/**
 * Styles that both files have look as in the first one. Lists stay those of their own file, so that each counts as it
 * did there: a chapter that begins with 1 goes on doing so.
 */
import { attributeOf, elementsOf, type XmlElement, XmlReader } from '../office-file/xml'
import { Styles, settingOf } from '../word-file/styles'
import { addLists, freeListIds, LIST_PARTS } from './lists'
import type { PartText } from './part-text'
import { attributeIn, changeAttributes } from './part-text'

const STYLE = /<w:style\b.*?(?:<\/w:style>|$)/gs

/** What the ids of one file are in the other. */
export interface Names {
  styles: ReadonlyMap<string, string>
  lists: ReadonlyMap<string, string>
}

interface Looks {
  styles: PartText
  lists: PartText
}

interface ListPlace {
  list: string
  depth: number
}

/** Brings a file's styles and lists into another's. Answers their names there, and how paragraphs keep their numbers. */
export function adoptLooks(own: Looks, other: Looks): Names & { withNumbers(text: string): string } {
  const ownLook = paragraphLists(own)
  const otherLook = paragraphLists(other)
  const { styles, added } = styleNames(own.styles, other.styles)
  const lists = adoptLists(own.lists, other.lists, styles, added)
  const content = own.styles.adopt(other.styles)
  const brought = Array.from(content.matchAll(STYLE), ([style]) => style).filter(style => added.has(idOf(style)))
  own.styles.content += brought.map(style => adoptedStyle(style, { styles, lists })).join('')

  /** Where the first file's style has another list than this one's, or none, the paragraph itself says its own. */
  const withNumbers = (text: string): string =>
    text.replace(STYLED_PARAGRAPH, (all, style: string, between: string, listed = '') => {
      if (added.has(style) || listed.includes('<w:numId')) return all
      const place = otherLook(style)
      if (!place && !ownLook(styles.get(style) ?? '')) return all
      const depth = attributeIn(/<w:ilvl\b[^<>]*>/.exec(listed)?.[0] ?? '', 'w:val') ?? place?.depth ?? 0
      const list = `<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${place?.list ?? 0}"/></w:numPr>`
      return all.slice(0, all.length - between.length - listed.length) + between + list
    })
  return { styles, lists, withNumbers }
}

/** With the properties that stand before that of the list. */
const STYLED_PARAGRAPH = new RegExp(
  '<w:pStyle\\b[^<>]*\\sw:val="([^"]*)"[^<>]*/>' +
    '((?:<w:(?:keepNext|keepLines|pageBreakBefore|framePr|widowControl)\\b[^<>]*/>)*)' +
    '(<w:numPr>.*?</w:numPr>)?',
  'gs',
)

const idOf = (style: string): string => attributeIn(/^<[^>]*>/.exec(style)![0], 'w:styleId') ?? ''

/** One of the same kind and name is the same style, whatever its id. */
function styleNames(own: PartText, other: PartText) {
  const keyOf = (style: string) => {
    const name = attributeIn(/<w:name\b[^<>]*>/.exec(style)?.[0] ?? '', 'w:val') ?? idOf(style)
    return `${attributeIn(style.slice(0, style.indexOf('>')), 'w:type') ?? 'paragraph'} ${name.toLowerCase()}`
  }
  const known = new Map(Array.from(own.content.matchAll(STYLE), ([style]) => [keyOf(style), idOf(style)]))
  const taken = new Set(known.values())
  const styles = new Map<string, string>()
  const added = new Set<string>()
  for (const [style] of other.content.matchAll(STYLE)) {
    const id = idOf(style)
    const key = keyOf(style)
    let name = known.get(key)
    // The list of a numbering style is the file's own.
    if (name === undefined || (key.startsWith('numbering') && key !== 'numbering no list')) {
      name = id
      for (let number = 2; taken.has(name); number++) name = `${id}_${number}`
      taken.add(name)
      added.add(id)
    }
    styles.set(id, name)
  }
  return { styles, added }
}

const adoptedStyle = (style: string, names: Names): string =>
  changeAttributes(withLooks(style, names), (name, attributes) =>
    name === 'w:style'
      ? attributes
          .replace(/(\sw:styleId=)"([^"]*)"/, (_all, head, id) => `${head}"${names.styles.get(id)}"`)
          .replace(/\sw:default="[^"]*"/, '')
      : attributes,
  )

const STYLE_REFERENCES = new Set(
  ['pStyle', 'rStyle', 'tblStyle', 'basedOn', 'next', 'link', 'styleLink', 'numStyleLink'].map(name => `w:${name}`),
)

/** A style that the file itself doesn't have is no loose end any longer. */
export const withLooks = (text: string, { styles, lists }: Names): string =>
  changeAttributes(text, (name, attributes) => {
    if (name !== 'w:numId' && !STYLE_REFERENCES.has(name)) return attributes
    const value = attributeIn(attributes, 'w:val') ?? ''
    const known = name === 'w:numId' ? (lists.get(value) ?? '0') : styles.get(value)
    return known === undefined ? undefined : ` w:val="${known}"`
  })

function adoptLists(
  own: PartText,
  other: PartText,
  styles: Names['styles'],
  added: ReadonlySet<string>,
): Map<string, string> {
  const { nextPattern, nextList } = freeListIds(own)
  const parts = Array.from(own.adopt(other).matchAll(LIST_PARTS), ([part, kind]) => ({ part, kind }))
  const patterns = parts.filter(({ kind }) => kind === 'abstractNum').map(({ part }) => part)
  const nums = parts.filter(({ kind }) => kind === 'num').map(({ part }) => part)
  const idsOf = (list: string[], attribute: string, next: number) =>
    new Map(
      list.map((part, index) => [attributeIn(part.slice(0, part.indexOf('>')), attribute) ?? '', String(next + index)]),
    )
  const patternIds = idsOf(patterns, 'w:abstractNumId', nextPattern)
  const lists = idsOf(nums, 'w:numId', nextList)

  const adopted = (part: string) =>
    withLooks(
      changeAttributes(part, (name, attributes) => {
        if (name === 'w:abstractNum')
          return ` w:abstractNumId="${patternIds.get(attributeIn(attributes, 'w:abstractNumId') ?? '')}"`
        if (name === 'w:num') return ` w:numId="${lists.get(attributeIn(attributes, 'w:numId') ?? '')}"`
        if (name === 'w:abstractNumId') return ` w:val="${patternIds.get(attributeIn(attributes, 'w:val') ?? '') ?? 0}"`
        // Word takes lists with the same one for the same list. A picture as a bullet would be a loose end.
        if (name === 'w:nsid' || name === 'w:lvlPicBulletId') return undefined
        // A style belongs to one list, which is the first file's.
        if (name === 'w:pStyle' && !added.has(attributeIn(attributes, 'w:val') ?? '')) return undefined
        return attributes
      }),
      { styles, lists },
    )
  addLists(own, patterns.map(adopted), nums.map(adopted))
  return lists
}

/** The list that a paragraph is in because of its style alone. */
function paragraphLists({ styles, lists }: Looks): (style: string) => ListPlace | undefined {
  const looks = stylesIn(styles)
  const parts = elementsOf(elementOf(lists))
  const find = (name: string, id: string | undefined) =>
    parts.find(part => part.name === `w:${name}` && attributeOf(part, `${name}Id`) === id)
  const placeOf = (style: string): ListPlace | undefined => {
    const { list, depth, listStyle } = looks.style(style).paragraph
    if (!list || list === '0') return undefined
    const pattern = find('abstractNum', settingOf(find('num', list), 'w:abstractNumId'))
    const levels = elementsOf(pattern).filter(({ name }) => name === 'w:lvl')
    const linked = levels.findIndex(level => settingOf(level, 'w:pStyle') === listStyle)
    return { list, depth: depth ?? Math.max(0, linked) }
  }
  const known = new Map<string, ListPlace | undefined>()
  return style => {
    if (!known.has(style)) known.set(style, placeOf(style))
    return known.get(style)
  }
}

const stylesIn = (part: PartText): Styles => new Styles(elementOf(part))

function elementOf(part: PartText): XmlElement | undefined {
  const [root] = new XmlReader().read(part.toString())
  return root
}
