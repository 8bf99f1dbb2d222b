/** Fields of a Word text, such as dates, links and ticks: each has a code, and most have a result as text. */
import { attributeOf, childOf, elementsOf, type XmlElement } from '../office-file/xml'
import { fieldEquationText } from './equations'
import { settingOf, switchOf } from './styles'
import { tickOf } from './symbols'

interface Field {
  code: string
  isInResult: boolean
  form: XmlElement | undefined
}

export class Fields {
  /** One may stand in another. */
  private readonly _open: Field[] = []

  /** Codes aren't. */
  isShown(): boolean {
    return this._open.every(field => field.isInResult)
  }

  addCode(text: string): void {
    const field = this._open.at(-1)
    if (field) field.code += text
  }

  /** One that nobody has closed must not swallow the rest of the document. */
  endCodes(): void {
    for (const field of this._open) field.isInResult = true
  }

  /** At a field's beginning, middle or end. Answers what it shows where it has no result as text. */
  pass(sign: XmlElement): string {
    const type = attributeOf(sign, 'fldCharType')
    if (type === 'begin') {
      this._open.push({ code: '', isInResult: false, form: childOf(sign, 'w:ffData') })
      return ''
    }
    const field = type === 'end' ? this._open.pop() : this._open.at(-1)
    if (!field) return ''
    const hadResult = field.isInResult
    field.isInResult = true
    if (type !== 'end') return ''
    return formText(field.form) ?? (hadResult ? '' : fieldEquationText(field.code))
  }
}

/** A tick, or the chosen entry of a list. */
function formText(form: XmlElement | undefined): string | undefined {
  const box = childOf(form, 'w:checkBox')
  if (box) return tickOf(switchOf(box, 'w:checked') ?? switchOf(box, 'w:default') ?? false)
  const list = childOf(form, 'w:ddList')
  if (!list) return undefined
  const entries = elementsOf(list).filter(({ name }) => name === 'w:listEntry')
  return attributeOf(entries[Number(settingOf(list, 'w:result') ?? settingOf(list, 'w:default') ?? 0)], 'val') ?? ''
}
