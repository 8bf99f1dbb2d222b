/**
 * Footnotes and endnotes. Models read each behind its paragraph, "[注3] 见第4页。", and its label where its mark stands. Pairs
 * reword notes, take them out and bring new ones.
 */

import type { Changed } from '../revision/body'
import { type Passage, passagesIn } from '../revision/passage-forms'
import { changeBody } from '../word-joining'
import type { NewPackage } from '../word-joining/new-package'
import { linesAboveNotes, noteXml, textXml, withMark } from '../word-writer'
import { paragraphFrom } from './new-paragraph'
import { withWords, wordsIn } from './paragraph-words'
import { elementsIn } from './word-elements'

type Outcome = Omit<Changed, 'content'>

interface Kind {
  label: RegExp
  item: 'footnote' | 'endnote'
}
/** Some write new ones as they do in Markdown. */
const KINDS: Kind[] = [
  { label: /^[ \t]*(\[(?:注|\^)(\d{1,4})\]):?[ \t]+(\S.*)$/gm, item: 'footnote' },
  { label: /^[ \t]*(\[(?:尾注|endnote )(\d{1,4})\]):?[ \t]+(\S.*)$/gm, item: 'endnote' },
]

/** As a model reads and writes it. */
interface Said {
  label: string
  number: string
  words: string
}
interface Wish {
  passage: Passage
  old: Said
  /** Nothing where the note is to go. */
  now: string
}
interface Note {
  id: string
  source: string
}

/** `body` is the document's from before: its notes have the numbers that the model has read. */
export async function withNotes(file: NewPackage, version: string, body: string, outcome: Outcome): Promise<Outcome> {
  const passages = passagesIn(version)
  let now = outcome
  for (const kind of KINDS) {
    await takeOutNotes(file, kind, body)
    const { wishes, added } = wishesIn(passages, kind, now.unplaced)
    if (wishes.length > 0) now = await withOldNotes(file, kind, wishes, body, now)
    if (added.length > 0) now = await withNewNotes(file, kind, added, now)
  }
  return now
}

/** With its mark, a note is gone. Left in the file, anybody could read it there, and LibreOffice shows it in place of another. */
async function takeOutNotes(file: NewPackage, { item }: Kind, body: string): Promise<void> {
  const [part] = await file.texts(`${item}s`)
  if (!part) return
  const idsIn = (text: string) => new Set(Array.from(text.matchAll(markOf(item)), ([, id = '']) => id))
  const gone = idsIn(body)
  await changeBody(file, own => {
    for (const id of idsIn(own)) gone.delete(id)
    return own
  })
  for (const { id, source } of notesIn(part.content, item))
    if (gone.has(id)) part.content = part.content.replace(source, '')
}

function wishesIn(passages: readonly Passage[], { label }: Kind, unplaced: readonly string[]) {
  const notesIn = (text: string): Said[] =>
    Array.from(text.matchAll(label), ([, own = '', number = '', words = '']) => ({
      label: own,
      number,
      words: words.trim(),
    }))
  const wishes: Wish[] = []
  const added: Said[] = []
  for (const passage of passages) {
    const old = passage.isMore ? [] : notesIn(passage.old)
    const now = notesIn(passage.now)
    // New notes further up give the same ones other numbers.
    const isSame = (one: Said, other: Said) =>
      old.length === now.length ? old.indexOf(one) === now.indexOf(other) : one.number === other.number
    added.push(...now.filter(note => !old.some(each => isSame(each, note))))
    for (const note of old) {
      const words = now.find(each => isSame(note, each))?.words ?? ''
      if (words !== note.words) wishes.push({ passage, old: note, now: words })
    }
    // Somebody may quote a note without its label.
    if (old.length + now.length === 0 && !passage.isMore && unplaced.includes(passage.now || passage.old))
      wishes.push({ passage, old: { label: '', number: '', words: passage.old }, now: passage.now })
  }
  return { wishes, added }
}

async function withOldNotes(
  file: NewPackage,
  { item }: Kind,
  wishes: readonly Wish[],
  body: string,
  outcome: Outcome,
): Promise<Outcome> {
  const [part] = await file.texts(`${item}s`)
  if (!part) return outcome
  const mark = markOf(item)
  const ids = Array.from(body.matchAll(mark), ([, id = '']) => id)
  const gone = new Set<string>()
  const placed = new Set<string>()
  for (const { passage, old, now } of wishes) {
    const alike = notesIn(part.content, item).filter(({ source }) => bare(wordsIn(source)).includes(bare(old.words)))
    const [note, other] = alike.length > 1 ? alike.filter(({ id }) => id === ids[Number(old.number) - 1]) : alike
    const reworded = note && !other && (now ? noteWith(note.source, old.words, now) : '')
    if (!note || reworded === undefined) continue
    if (!reworded) gone.add(note.id)
    part.content = part.content.replace(note.source, () => reworded || '')
    placed.add(passage.now || passage.old)
  }
  await changeBody(file, own => own.replace(mark, (all, id: string) => (gone.has(id) ? '' : all)))
  const unplaced = outcome.unplaced.filter(entry => !placed.has(entry))
  return { ...outcome, changes: outcome.changes + placed.size, unplaced }
}

/** Where the text has their labels by now. */
async function withNewNotes(
  file: NewPackage,
  { item }: Kind,
  added: readonly Said[],
  outcome: Outcome,
): Promise<Outcome> {
  const { text } = await file.text(`${item}s`)
  const missing: string[] = []
  await changeBody(file, own => {
    const body = added.reduce((body, { label, words }) => {
      const id = Math.max(0, ...elementsIn(text.content).map(({ source }) => Number(idOf(source)))) + 1
      const marked = withMark(body, label, item, id)
      if (marked) text.content += newNote(text.content, item, id, words)
      else missing.push(`${label} ${words}`)
      return marked ?? body
    }, own)
    const idNow = idsInOrder(body, item)
    text.content = sortedNotes(text.content, item, idNow)
    return body.replace(markOf(item), (mark, id: string) => withId(mark, idNow(id)))
  })
  // Behind another note, the text had no place for it.
  const isAdded = (entry: string) => added.some(({ label, words }) => bare(entry) === bare(label + words))
  const unplaced = [...outcome.unplaced.filter(entry => !isAdded(entry)), ...missing]
  return { ...outcome, changes: outcome.changes + added.length - missing.length, unplaced }
}

const markOf = (item: string) => new RegExp(`<w:${item}Reference\\b[^<>]*\\bw:id="([^"]*)"[^<>]*/>`, 'g')

/** LibreOffice takes the first mark for that of the lowest id. */
function idsInOrder(body: string, item: string): (id: string) => string {
  const ids = [...new Set(Array.from(body.matchAll(markOf(item)), ([, id = '']) => id))]
  const sorted = ids.toSorted((one, other) => Number(one) - Number(other))
  return id => sorted[ids.indexOf(id)] ?? id
}

function sortedNotes(content: string, item: string, idNow: (id: string) => string): string {
  const notes = notesIn(content, item).map(({ id, source }) => ({ id: idNow(id), source: withId(source, idNow(id)) }))
  notes.sort((one, other) => Number(one.id) - Number(other.id))
  const own = new Set(notesIn(content, item).map(({ source }) => source))
  return elementsIn(content)
    .map(({ source }) => (own.has(source) ? notes.shift()!.source : source))
    .join('')
}

const withId = (source: string, id: string): string => source.replace(/\bw:id="[^"]*"/, `w:id="${id}"`)

const bare = (text: string): string => text.replace(/\s/g, '')
const idOf = (source: string): string => /^<[^<>]*\bw:id="([^"]*)"/.exec(source)?.[1] ?? ''

/** Without the lines that Word draws above them. */
const notesIn = (content: string, item: string): Note[] =>
  elementsIn(content).flatMap(({ name, source }) =>
    name === `w:${item}` && !/^<[^<>]*\bw:type="(?!normal)/.test(source) ? { id: idOf(source), source } : [],
  )

function noteWith(source: string, old: string, now: string): string | undefined {
  const read = wordsIn(source)
  return read.includes(old) ? withWords(source, read, read.split(old).join(now)) : withWords(source, old, now)
}

/** With the look of the last one. */
function newNote(content: string, item: string, id: number, words: string): string {
  const like = notesIn(content, item).at(-1)?.source ?? ''
  const [paragraph] = elementsIn(like.slice(like.indexOf('>') + 1))
  const said = paragraph
    ? paragraphFrom(paragraph.source, ` ${words}`)
    : `<w:p><w:r>${textXml(` ${words}`)}</w:r></w:p>`
  const number = elementsIn(paragraph?.source.slice(...paragraph.inner) ?? '').find(({ source }) =>
    source.includes(`<w:${item}Ref/>`),
  )
  return (content ? '' : linesAboveNotes(item)) + noteXml(item, id, said, number?.source)
}
