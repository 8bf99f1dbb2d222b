/** What a text refers to: pictures and other parts, notes and comments, bookmarks. All get ids that are free in the document. */
import type { NewPackage, SourceFile } from './new-package'
import { attributeIn, changeAttributes, withValue } from './part-text'

type Dress = (text: string) => string

interface NoteKind {
  part: string
  item: string
  marks: string[]
}

const NOTES: NoteKind[] = [
  { part: 'footnotes', item: 'footnote', marks: ['w:footnoteReference'] },
  { part: 'endnotes', item: 'endnote', marks: ['w:endnoteReference'] },
  {
    part: 'comments',
    item: 'comment',
    marks: ['w:commentReference', 'w:commentRangeStart', 'w:commentRangeEnd'],
  },
]

/** `dress` gives a text the styles and lists that it has in the document. */
export async function bringReferences(
  joined: NewPackage,
  source: SourceFile,
  content: string,
  dress: Dress,
): Promise<string> {
  const notes = new Map<string, ReadonlyMap<string, string>>()
  for (const kind of NOTES) {
    const ids = await bringNotes(joined, source, kind, dress)
    for (const mark of kind.marks) notes.set(mark, ids)
  }
  const { text } = await joined.text('document')
  const marked = changeAttributes(withFreeMarks(content, text.content), (name, attributes) => {
    const ids = notes.get(name)
    if (!ids) return attributes
    const id = ids.get(attributeIn(attributes, 'w:id') ?? '')
    return id === undefined ? undefined : withValue(attributes, 'w:id', id)
  })
  return withLinks(joined, joined.main, source, source.main, marked)
}

async function bringNotes(
  joined: NewPackage,
  source: SourceFile,
  { part: type, item }: NoteKind,
  dress: Dress,
): Promise<Map<string, string>> {
  const ids = new Map<string, string>()
  const part = source.partOf(type)
  if (!part) return ids
  const { part: ownPart, text: own } = await joined.text(type)
  const itemsIn = (text: string) =>
    Array.from(text.matchAll(new RegExp(`<w:${item}\\b([^>]*)>.*?</w:${item}>`, 'gs')), ([all, attributes = '']) => ({
      all,
      id: attributeIn(attributes, 'w:id') ?? '',
      // The lines above the notes are items too, and there once.
      isLine: /\sw:type="(?!normal)/.test(attributes),
    }))
  const ownItems = itemsIn(own.content)
  const items = itemsIn(own.adopt(await source.textOf(part))).filter(({ isLine }) => !isLine || ownItems.length === 0)
  let next = Math.max(0, ...[...ownItems, ...items.filter(({ isLine }) => isLine)].map(({ id }) => Number(id))) + 1
  const brought = items.map(({ all, id, isLine }) => {
    if (isLine) return all
    ids.set(id, String(next))
    return all.replace(/\sw:id="[^"]*"/, ` w:id="${next++}"`)
  })
  own.content += await withLinks(
    joined,
    ownPart,
    source,
    part,
    withFreeMarks(dress(brought.join('')), own.content + brought.join('')),
  )
  return ids
}

const LINK = /^(?:r:\w+|o:relid)$/
const LINKS = /\s(?:r:\w+|o:relid)="([^"]+)"/g

async function withLinks(
  joined: NewPackage,
  part: string,
  source: SourceFile,
  sourcePart: string,
  content: string,
): Promise<string> {
  const links = await source.file.links(sourcePart)
  const ids = new Map<string, string>()
  for (const [, id = ''] of content.matchAll(LINKS)) {
    const link = links.get(id)
    if (link && !ids.has(id)) ids.set(id, joined.link(part, await joined.bring(source, link)))
  }
  if (ids.size === 0) return content
  return changeAttributes(content, (_name, attributes) =>
    attributes.replace(/(\s)([\w:]+)="([^"]*)"/g, (all, blank: string, name: string, id: string) =>
      LINK.test(name) && ids.has(id) ? `${blank}${name}="${ids.get(id)}"` : all,
    ),
  )
}

/** Elements with an id of their own among all that mark a place or a change. */
const MARK = /^w:(?:bookmark|perm|move|customXml)\w*(?:Start|End)$|^w:(?:ins|del|moveFrom|moveTo|cell\w+|\w+Change)$/
/** Controls get a new id from Word. Where their content came from has stayed behind, so they keep what they show. */
const FILE_BOUND = /^w:id$|^w(?:15)?:dataBinding$/

function withFreeMarks(content: string, own: string): string {
  const names = freeBookmarks(content, own)
  // One by one: no call takes as many arguments as a long document has ids.
  let next = 0
  for (const [, id] of own.matchAll(/\sw:id="(\d{1,8})"/g)) next = Math.max(next, Number(id))
  const ids = new Map<string, number>()
  const changed = changeAttributes(content, (name, attributes) => {
    if (FILE_BOUND.test(name) && (name !== 'w:id' || attributes.includes('w:val='))) return undefined
    const id = MARK.test(name) ? attributeIn(attributes, 'w:id') : undefined
    if (id !== undefined && !ids.has(id)) ids.set(id, ++next)
    const marked = id === undefined ? attributes : withValue(attributes, 'w:id', String(ids.get(id)))
    const named = name === 'w:bookmarkStart' ? 'w:name' : name === 'w:hyperlink' ? 'w:anchor' : undefined
    const free = named && names.get(attributeIn(marked, named) ?? '')
    // Two paragraphs with the same one would be taken for one.
    return (free ? withValue(marked, named, free) : marked).replace(/\sw14:(?:paraId|textId)="[^"]*"/g, '')
  })
  if (names.size === 0) return changed
  // Tables of contents and references name bookmarks in their instructions.
  return changed.replace(/(<w:instrText\b[^<>]*>|\sw:instr=")([^<"]*)/g, (_all, head: string, instruction: string) => {
    return head + instruction.replace(/[^\s"&;]+/g, word => names.get(word) ?? word)
  })
}

function freeBookmarks(content: string, own: string): Map<string, string> {
  const namesIn = (text: string) =>
    Array.from(text.matchAll(/<w:bookmarkStart\b[^<>]*?\sw:name="([^"]*)"/g), ([, name = '']) => name)
  const taken = new Set(namesIn(own))
  const free = new Map<string, string>()
  for (const name of namesIn(content)) {
    if (!taken.has(name)) continue
    let number = 2
    // Word cuts longer names.
    const numbered = () => `${name.slice(0, 34)}_${number}`
    while (taken.has(numbered())) number++
    taken.add(numbered())
    free.set(name, numbered())
  }
  return free
}

/** Drawings are counted over the whole document, those of `own` first. */
export function numberDrawings(content: string, own = ''): string {
  let number = 0
  for (const [, id] of own.matchAll(/<wp:docPr\b[^<>]*?\sid="(\d{1,9})"/g)) number = Math.max(number, Number(id))
  return content.replace(/(<wp:docPr\b[^<>]*?\sid=)"[^"]*"/g, (_all, head: string) => `${head}"${++number}"`)
}
