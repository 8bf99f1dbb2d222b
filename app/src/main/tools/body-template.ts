/**
 * How a value is written into a body that somebody has written by hand. It fills the place of its placeholder and never
 * gets out of it: whatever a text holds, the service reads one amount and one customer.
 */
import { exactJson } from '../../system/exact-json'
import { inUrl, plain } from './value-styles'

/** `before` is what stands in the template before the placeholder. */
type Writer = (value: unknown, before: string) => string

export const PLACEHOLDER = /\{([^{}]+)\}/g

/** Braces stay as they are where `valueFor` answers nothing for what they hold. */
export function filledBody(
  template: string,
  contentType: string | undefined,
  valueFor: (name: string) => { value: unknown } | undefined,
): string {
  const write = writerFor(template, contentType)
  return template.replace(PLACEHOLDER, (whole, name: string, at: number) => {
    const found = valueFor(name)
    return found ? write(found.value, template.slice(0, at)) : whole
  })
}

function writerFor(template: string, contentType = 'application/json'): Writer {
  if (/x-www-form-urlencoded/i.test(contentType)) return inUrl
  if (/^\s*</.test(template) || /xml|html/i.test(contentType)) return inXml
  return /json/i.test(contentType) ? inJson : plain
}

const textOf = (value: unknown): string => (value === null ? '' : plain(value))

/** Between the quotes of the template stands a text, elsewhere a whole value. */
const inJson: Writer = (value, before) => {
  const isInText = before.replace(/\\./gs, '').split('"').length % 2 === 0
  if (isInText) return JSON.stringify(textOf(value)).slice(1, -1)
  if (typeof value !== 'string') return plain(value) || 'null'
  // Who leaves out the quotes wants the number that a text stands for.
  return exactJson(value) === undefined ? JSON.stringify(value) : value
}

const NOT_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g

const escaped = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** Many services take a document of its own inside of another one, as a text or in a section. */
const inXml: Writer = (value, before) => {
  const text = textOf(value).toWellFormed().replace(NOT_IN_XML, '')
  const section = before.lastIndexOf('<![CDATA[')
  if (section > before.lastIndexOf(']]>')) {
    const holdsDocument = before.indexOf('<', section + 1) > 0
    return holdsDocument ? escaped(text) : text.replaceAll(']]>', ']]]]><![CDATA[>')
  }
  const isInTag = before.lastIndexOf('<') > before.lastIndexOf('>')
  if (isInTag) return escaped(text).replace(/["'\t\n\r]/g, sign => `&#${sign.charCodeAt(0)};`)
  const holdsDocument = before.slice(before.lastIndexOf('>') + 1).includes('&lt;')
  return holdsDocument ? escaped(escaped(text)) : escaped(text)
}
