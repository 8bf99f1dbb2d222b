/**
 * Controls that show a value of a data part within the file. Company software often fills in the data alone, and Word
 * puts it into the text when it opens the document.
 */
import type { OfficePackage, Relation } from '../office-file/package'
import { attributeOf, childOf, descendants, elementsOf, textOf, type XmlElement } from '../office-file/xml'
import { isOn, settingOf } from './styles'
import { tickOf } from './symbols'

export class BoundControls {
  /** Of a control whose content comes next. */
  private _next: string | undefined

  /** By the ids that controls name. */
  private constructor(private readonly _data: Map<string, XmlElement>) {}

  static async in(file: OfficePackage, relations: Map<string, Relation>): Promise<BoundControls> {
    const data = new Map<string, XmlElement>()
    for (const { type, part } of relations.values()) {
      if (type !== 'customXml') continue
      const properties = [...(await file.relations(part)).values()].find(relation => relation.type === 'customXmlProps')
      const id = attributeOf(await file.root(properties?.part), 'itemID')
      const root = id && (await file.root(part))
      if (root) data.set(id.toUpperCase(), root)
    }
    return new BoundControls(data)
  }

  /** Puts in the values below an element. A control that stands around whole paragraphs comes in parts, first its properties. */
  fill(element: XmlElement): void {
    if (this._data.size === 0) return
    if (element.name === 'w:sdtPr') {
      this._next = this._valueOf(element)
      return
    }
    if (element.name === 'w:p' && this._next !== undefined) replaceText(element, this._next)
    if (element.name === 'w:p' || element.name === 'w:tbl') this._next = undefined
    for (const control of descendants(element, 'w:sdt')) {
      const value = this._valueOf(childOf(control, 'w:sdtPr'))
      const content = childOf(control, 'w:sdtContent')
      if (value !== undefined && content) replaceText(content, value)
      else if (content) this.fill(content)
    }
  }

  private _valueOf(properties: XmlElement | undefined): string | undefined {
    const binding = childOf(properties, 'w:dataBinding')
    const data = this._data.get(attributeOf(binding, 'storeItemID')?.toUpperCase() ?? '')
    const value = data && valueAt(data, attributeOf(binding, 'xpath') ?? '')
    return value && shownValue(properties!, value)
  }
}

/** Paths such as `/ns0:contract[1]/ns0:party[2]/@name`. Nothing for a place that holds more than a text. */
function valueAt(root: XmlElement, path: string): string | undefined {
  let place: XmlElement = { name: '', attributes: '', children: [root] }
  for (const step of path.split('/').filter(Boolean)) {
    const [, isAttribute, name, number = '1'] = /^(@?)(?:[^:]*:)?([^[]*)(?:\[(\d+)\])?/.exec(step) ?? []
    if (isAttribute) return attributeOf(place, name ?? '')
    const next = elementsOf(place).filter(child => child.name.split(':').at(-1) === name)[Number(number) - 1]
    if (!next) return undefined
    place = next
  }
  return elementsOf(place).length === 0 ? textOf(place).trim() : undefined
}

function shownValue(properties: XmlElement, value: string): string | undefined {
  if (childOf(properties, 'w:picture')) return undefined
  if (childOf(properties, 'w14:checkbox')) return tickOf(isOn(value))
  const date = childOf(properties, 'w:date')
  if (date) return shownDate(value, settingOf(date, 'w:dateFormat') ?? 'yyyy-MM-dd')
  const entries = elementsOf(childOf(properties, 'w:dropDownList') ?? childOf(properties, 'w:comboBox'))
  return (
    attributeOf(
      entries.find(entry => attributeOf(entry, 'value') === value),
      'displayText',
    ) ?? value
  )
}

/** Nothing for formats that name the month or the weekday: what stands in the text will do. */
function shownDate(value: string, format: string): string | undefined {
  const [, year = '', month = '', day = ''] = /^(\d{4})-(\d\d)-(\d\d)/.exec(value) ?? []
  const parts: Record<string, string> = {
    yyyy: year,
    MM: month,
    M: String(Number(month)),
    dd: day,
    d: String(Number(day)),
  }
  return year && !/M{3}|d{3}|[hHm]/.test(format)
    ? format.replace(/yyyy|MM?|dd?/g, part => parts[part] ?? '')
    : undefined
}

function replaceText(content: XmlElement, value: string): void {
  const [first, ...others] = descendants(content, 'w:t')
  if (first) first.children = [value]
  for (const other of others) other.children = []
  if (first) return
  const place = descendants(content, 'w:p')[0] ?? content
  const text = { name: 'w:t', attributes: '', children: [value] }
  place.children = [...place.children, { name: 'w:r', attributes: '', children: [text] }]
}
