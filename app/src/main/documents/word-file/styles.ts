/** What a document's styles say about text and paragraphs. Each counts together with the style that it is based on. */
import { attributeOf, childOf, elementsOf, type XmlElement } from '../office-file/xml'

/** How text looks, as far as that changes what it says. What isn't said stays out. */
export interface TextLook {
  isStruck?: boolean
  isHidden?: boolean
  /** 1 for superscript, -1 for subscript, 0 for neither. */
  raised?: number
  /** Of Latin letters. In some fonts these stand for signs. */
  font?: string
}

export interface ParagraphLook {
  /** 1 to 9, 0 for ordinary text. */
  level?: number
  /** Its list, "0" for none, and how deep in it. */
  list?: string
  depth?: number
  /** The style that gave the list, which then says how deep. */
  listStyle?: string
}

interface Style {
  text: TextLook
  paragraph: ParagraphLook
}

export class Styles {
  private readonly _elements = new Map<string, XmlElement>()
  private readonly _styles = new Map<string, Style>()
  private readonly _defaults: TextLook
  private readonly _usual: string | undefined

  constructor(root: XmlElement | undefined) {
    this._defaults = textLook(childOf(root, 'w:docDefaults', 'w:rPrDefault', 'w:rPr'))
    const styles = elementsOf(root).filter(({ name }) => name === 'w:style')
    for (const style of styles) this._elements.set(attributeOf(style, 'styleId') ?? '', style)
    const usual = styles.find(
      style => attributeOf(style, 'type') === 'paragraph' && isOn(attributeOf(style, 'default')),
    )
    this._usual = attributeOf(usual, 'styleId')
  }

  /** Of a run in a paragraph of that style. */
  textLook(paragraphStyle: string | undefined, properties: XmlElement | undefined): TextLook {
    const inherited = this.style(paragraphStyle ?? this._usual).text
    if (!properties?.children.length) return inherited
    const named = settingOf(properties, 'w:rStyle')
    return { ...inherited, ...(named && this.style(named).text), ...textLook(properties) }
  }

  paragraphLook(properties: XmlElement | undefined): ParagraphLook {
    const { paragraph } = this.style(settingOf(properties, 'w:pStyle') ?? this._usual)
    return properties?.children.length ? { ...paragraph, ...paragraphLook(properties) } : paragraph
  }

  style(id: string | undefined): Style {
    const known = this._styles.get(id ?? '')
    if (known) return known
    // Known at once, though empty, in case that styles are based on each other.
    const element = this._elements.get(id ?? '')
    const isOfCharacters = attributeOf(element, 'type') === 'character'
    const style: Style = { text: isOfCharacters ? {} : { ...this._defaults }, paragraph: {} }
    this._styles.set(id ?? '', style)
    if (!element) return style
    const base = this.style(settingOf(element, 'w:basedOn'))
    Object.assign(style.text, base.text, textLook(childOf(element, 'w:rPr')))
    const [, heading] = /^heading ([1-9])$/i.exec(settingOf(element, 'w:name') ?? '') ?? []
    const own = paragraphLook(childOf(element, 'w:pPr'))
    if (own.list) own.listStyle = id
    Object.assign(style.paragraph, base.paragraph, heading && { level: Number(heading) }, own)
    return style
  }
}

export const settingOf = (parent: XmlElement | undefined, name: string): string | undefined =>
  attributeOf(childOf(parent, name), 'val')

/** A switch that is there without a value is on. */
export const isOn = (value: string | undefined): boolean => !/^(0|false|off|none)$/i.test(value ?? '0')

export const switchOf = (properties: XmlElement | undefined, name: string): boolean | undefined => {
  const element = childOf(properties, name)
  return element && isOn(attributeOf(element, 'val') ?? '1')
}

const RAISED: Record<string, number> = { superscript: 1, subscript: -1, baseline: 0 }

function textLook(properties: XmlElement | undefined): TextLook {
  const look: TextLook = {}
  for (const element of elementsOf(properties)) {
    const { name } = element
    if (name === 'w:strike' || name === 'w:dstrike') look.isStruck ||= isOn(attributeOf(element, 'val') ?? '1')
    else if (name === 'w:vanish') look.isHidden = isOn(attributeOf(element, 'val') ?? '1')
    else if (name === 'w:vertAlign') look.raised = RAISED[attributeOf(element, 'val') ?? ''] ?? 0
    else if (name === 'w:rFonts')
      look.font = attributeOf(element, 'ascii') ?? attributeOf(element, 'hAnsi') ?? look.font
  }
  if (look.font === undefined) delete look.font
  return look
}

function paragraphLook(properties: XmlElement | undefined): ParagraphLook {
  const look: ParagraphLook = {}
  const outline = Number(settingOf(properties, 'w:outlineLvl') ?? Number.NaN)
  if (outline >= 0) look.level = outline < 9 ? outline + 1 : 0
  const numbering = childOf(properties, 'w:numPr')
  const list = settingOf(numbering, 'w:numId')
  const depth = settingOf(numbering, 'w:ilvl')
  if (list) look.list = list
  if (depth) look.depth = Number(depth)
  return look
}
