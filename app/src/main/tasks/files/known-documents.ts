/** The documents that a step can change by its answer, as its model knows them: each in its newest version. */
import { existsSync } from 'node:fs'
import { basename, dirname, extname } from 'node:path'
import { versionAt } from '../../../system/file-version'
import { nameKey, pathKey, samePath } from '../../../system/paths'
import { isChangeable, isOtherText } from '../../documents/file-kinds'
import { passagesIn } from '../../documents/revision'
import { withoutNumber } from '../../documents/revision/lines'
import type { Round } from '../round'
import { earlierFiles } from './earlier-files'
import { bodyOf, newestOf } from './versions'

export interface KnownDocument {
  path: string
  /** By which its model calls it. */
  name: string
  /** Of the files whose place it has taken. */
  formerNames: readonly string[]
  /** As it was when the step began. */
  text: string
  state: string
}

/** Of what earlier rounds have made, only the last: a model that reads a whole project for one question costs a lot. */
const MOST_EARLIER = 3
const DRAFT = /\.(?:内容\d*|改动)\.md$/

/** The newest first: a document that was made after the form of another one comes before that. */
export function changeableFiles(
  { task, before }: Pick<Round, 'task' | 'before'>,
  isMeant: (path: string) => boolean = isChangeable,
): string[] {
  const { mainFile, attachments, madeFrom = [] } = task
  const made = madeFrom.filter(each => !each.isVersion).map(({ path }) => path)
  const given = [mainFile?.path ?? '', ...attachments.map(({ path }) => path)]
  const found = [...made.reverse(), ...given, ...earlierFiles(task, before)]
  const newest = found.filter(Boolean).map(path => newestOf(task, path))
  const files = [...new Map(newest.map(path => [pathKey(path), path])).values()]
  return files.filter(path => isMeant(path) && !isDraft(path, files) && existsSync(path))
}

/** The Markdown that a Word file was made of. */
const isDraft = (path: string, files: readonly string[]): boolean =>
  DRAFT.test(path) && files.includes(path.replace(DRAFT, '.docx'))

/** What the reader refuses isn't changed either. */
export async function knownDocuments(round: Pick<Round, 'task' | 'before'>): Promise<KnownDocument[]> {
  const { task, before } = round
  const given = [...task.attachments, ...(task.madeFrom ?? [])].map(({ path }) => pathKey(newestOf(task, path)))
  if (task.mainFile) given.push(pathKey(task.mainFile.path))
  const isGiven = (path: string) => given.includes(pathKey(path))
  const all = changeableFiles(round, path => isChangeable(path) || (isOtherText(path) && isGiven(path)))
  const timeOf = (path: string) => before.get(pathKey(path))?.mtimeMs ?? 0
  const others = all.filter(path => !isGiven(path))
  const last = others.sort((one, other) => timeOf(other) - timeOf(one)).slice(0, MOST_EARLIER)
  const files = all.filter(path => isGiven(path) || last.includes(path))
  const found = await Promise.all(
    files.map(async path => ({
      path,
      name: nameAmong(path, files),
      formerNames: formerNames(round.task, path),
      state: await versionAt(path),
      text: await bodyOf(path).catch(() => ''),
    })),
  )
  return found.filter(({ text }) => text.trim() !== '')
}

const formerNames = (task: Round['task'], path: string): string[] =>
  (task.madeFrom ?? []).flatMap(({ from }) => (samePath(newestOf(task, from), path) ? basename(from) : []))

const nameAmong = (path: string, files: readonly string[]): string => {
  const isOnly = files.filter(other => nameKey(basename(other)) === nameKey(basename(path))).length === 1
  return isOnly ? basename(path) : `${basename(dirname(path))}/${basename(path)}`
}

const said = (name: string): string =>
  nameKey(name.normalize('NFKC').replace(/[\s《》"“”'‘’「」`*]/g, '')).replaceAll('\\', '/')
const stemOf = (name: string): string => name.slice(0, name.length - extname(name).length)

/** The one that a model has named. Nothing for a new name. */
export function documentNamed(documents: readonly KnownDocument[], name: string): KnownDocument | undefined {
  const wanted = said(name)
  if (!wanted) return documents.length === 1 ? documents[0] : undefined
  const isMeantBy = (names: readonly string[]) =>
    names.map(said).some(each => each === wanted || (extname(wanted) === '' && stemOf(each) === wanted))
  const alike = documents.filter(({ name: each }) => extname(wanted) === '' && said(each).includes(wanted))
  return (
    documents.find(document => isMeantBy([document.name, document.path, basename(document.path)])) ??
    documents.find(document => isMeantBy(document.formerNames)) ??
    (alike.length === 1 ? alike[0] : undefined)
  )
}

/** Its name, its title or a passage that stands in it. */
export const isSpokenOf = (document: KnownDocument, answer: string): boolean =>
  [stemOf(basename(document.name)), document.text.trim().split('\n', 1)[0]!.trim()].some(title =>
    answer.includes(title),
  ) || passagesIn(answer).some(({ old }) => holdsPassage(document, old))

/** Whoever quotes may set other marks. */
export const holdsPassage = ({ text }: KnownDocument, passage: string): boolean =>
  lettersOf(text).includes(lettersOf(passage))

/** Of an answer for several documents, each text may stand below a name. */
export function withoutName({ name, text }: KnownDocument, part: string): string {
  const [first = '', ...rest] = part.split('\n')
  const isFirst = (words: string) => lettersOf(words) === lettersOf(withoutNumber(first))
  const isName = isFirst(basename(name)) || isFirst(stemOf(basename(name)))
  return isName && !text.split('\n').some(isFirst) ? rest.join('\n') : part
}

const lettersOf = (words: string): string => words.replace(/[^\p{L}\p{N}]/gu, '')
