/**
 * What somebody has changed under tracking. The text reads as if all of it were accepted; behind it, models read a line for
 * each changed paragraph: "【修订】李明：保密期限为〔删除：2〕〔新增：5〕年。"
 */
import { attributeOf, descendants, elementsOf, textOf, type XmlElement } from '../office-file/xml'

export const REVISION = '【修订】'

type Kind = '删除' | '新增'
const KINDS: Record<string, Kind> = { 'w:del': '删除', 'w:moveFrom': '删除', 'w:ins': '新增', 'w:moveTo': '新增' }
/** What stands in these is no text of the line. */
const ASIDE = new Set(['w:pPr', 'w:rPr', 'w:drawing', 'w:pict', 'w:object', 'mc:AlternateContent', 'w:instrText'])

interface Part {
  text: string
  kind?: Kind
}

export const revisionsIn = (block: XmlElement): string[] =>
  (block.name === 'w:p' ? [block] : descendants(block, 'w:p')).flatMap(paragraph => revisionIn(paragraph) || [])

/** Empty where all words of the paragraph stand as they did. */
export function revisionIn(paragraph: XmlElement): string {
  const parts: Part[] = []
  const authors = new Set<string>()
  const read = (element: XmlElement, kind?: Kind): void => {
    for (const child of elementsOf(element)) {
      if (ASIDE.has(child.name)) continue
      const own = KINDS[child.name]
      const text = TEXTS.has(child.name) ? textOf(child) : child.name === 'w:tab' ? ' ' : ''
      if (own) authors.add(attributeOf(child, 'author') ?? '')
      // Who deletes what another one has inserted leaves the text as it was.
      if (own === '删除' && kind === '新增') continue
      const last = parts.at(-1)
      if (text && last && last.kind === kind) last.text += text
      else if (text) parts.push({ text, ...(kind && { kind }) })
      read(child, own ?? kind)
    }
  }
  read(paragraph)
  if (!parts.some(({ kind, text }) => kind && text.trim())) return ''
  const said = parts.map(({ text, kind }) => (kind ? `〔${kind}：${text}〕` : text)).join('')
  return `${REVISION}${[...authors].filter(Boolean).join('、')}：${said.trim()}`
}

const TEXTS = new Set(['w:t', 'w:delText'])
