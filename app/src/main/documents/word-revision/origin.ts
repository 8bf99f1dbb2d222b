/**
 * Whether somebody has edited a Word file or written it anew. Whoever edits one keeps its styles, and may have changed
 * nothing but looks. What was written anew says the same with looks of its own. In workers only.
 */
import { createHash } from 'node:crypto'
import { OfficePackage } from '../office-file/package'
import { attributeOf, childOf, elementsOf, type XmlElement } from '../office-file/xml'

export type Origin = 'same' | 'edited' | 'anew'

export async function originOf(earlier: string, now: string): Promise<Origin> {
  await using first = await OfficePackage.open(earlier)
  await using second = await OfficePackage.open(now)
  const [styles, others] = [await stylesOf(first), await stylesOf(second)]
  if (styles.defaults !== others.defaults || !styles.ids.every(id => others.ids.includes(id))) return 'anew'
  return (await bodyOf(first)) === (await bodyOf(second)) ? 'same' : 'edited'
}

async function stylesOf(file: OfficePackage): Promise<{ defaults: string; ids: string[] }> {
  const styles = await file.root('word/styles.xml')
  const own = elementsOf(styles).filter(({ name }) => name === 'w:style')
  const defaults = childOf(styles, 'w:docDefaults')
  return { defaults: defaults ? looksOf(defaults) : '', ids: own.flatMap(style => attributeOf(style, 'styleId') ?? []) }
}

async function bodyOf(file: OfficePackage): Promise<string> {
  const hash = createHash('sha1')
  for await (const element of file.elements('word/document.xml', ['w:document', 'w:body']))
    hash.update(looksOf(element))
  return hash.digest('hex')
}

/** Programs write the same with its attributes in another order, and with marks of their own. */
function looksOf({ name, attributes, children }: XmlElement): string {
  const said = (attributes.match(/(?<!\S)[^\s=]+=(?:"[^"]*"|'[^']*')/g) ?? []).filter(
    each => !/^(?:w:rsid|w14:|xmlns|xml:)/.test(each),
  )
  return `<${[name, ...said.sort()].join(' ')}>${children.map(child => (typeof child === 'string' ? child : looksOf(child))).join('')}`
}
