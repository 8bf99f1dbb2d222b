/** A new document, put together of its chapters as they are. */
import { constants } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { freeFilePath } from '../../../system/free-names'
import { samePath } from '../../../system/paths'
import { errorText } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { changeText, changeWordFile } from '../../documents/changed-document'
import { isCsv } from '../../documents/file-kinds'
import { joinWordFiles } from '../../documents/joined-word-file'
import { withBars } from '../../documents/markdown-table'
import type { Changed } from '../../documents/revision'
import type { TeamContext } from '../context'
import type { TeamRound } from '../round'
import { teamOf } from '../round-home'
import type { Chapters } from './chapters'
import { deliveryName, safeFileName, stemOf, targetDocName, wantsDocx } from './file-names'
import { withLinksFrom } from './relative-links'
import { isWordPackage, renderDocxBuffer } from './texts'
import type { Chapter } from './works'

export interface WrittenDocument {
  path: string
  isTextOnly?: boolean
  /** What has become of changes that weren't all clear. */
  notes?: StepNote[]
}

type Parts = Pick<Chapters, 'chapters' | 'versions'>

/** It stays what Excel opens. */
export const isTableAlone = ({ chapters, versions }: Parts): boolean =>
  chapters.length + versions.length === 1 && isCsv(chapters[0]?.path ?? '')

/** What nobody has reviewed is always a Word file. */
export async function writeDocument(
  context: TeamContext,
  round: TeamRound,
  parts: Parts,
  { isFallback = false } = {},
): Promise<WrittenDocument> {
  const { outDir, userText } = round
  const { name } = teamOf(context, round)
  const { chapters, versions } = parts
  const isWord = isFallback || wantsDocx(userText) || chapters.some(chapter => chapter.isWord)
  const newName = isWord ? targetDocName(userText, name) : `${deliveryName(name)}.md`
  const [only] = chapters
  if (only?.path && only.isWord && chapters.length + versions.length === 1) {
    return { path: await copyTo(only.path, join(outDir, stemOf(newName) + extname(only.path).toLowerCase())) }
  }
  if (isTableAlone(parts) && !isWord) return { path: await copyTo(only!.path!, join(outDir, basename(only!.path!))) }
  const path = await freeFilePath(join(outDir, newName))
  if (!isWord) return writeMarkdown(path, parts)
  return joinToWord(path, parts).catch(async error => {
    context.log(`合并改用纯文字: ${errorText(error)}`)
    await writeWholeFile(path, await renderDocxBuffer(joinedText(path, chapters)))
    return { path, isTextOnly: chapters.some(({ pictures }) => pictures > 0) }
  })
}

function joinedText(path: string, chapters: readonly Chapter[]): string {
  const [first = '', ...others] = chapters.map(chapter => markdownFor(path, chapter).trim())
  return `${[first, ...others.map(text => withoutTitleOf(first, text))].join('\n\n')}\n`
}

/** Many write the whole document's title above that of their own chapter. */
function withoutTitleOf(first: string, text: string): string {
  const [title = ''] = first.split('\n', 1)
  const rest = text.slice(title.length).trim()
  return title.startsWith('#') && text.startsWith(`${title}\n`) && rest.startsWith('#') ? rest : text
}

async function writeMarkdown(path: string, { chapters, versions }: Parts): Promise<WrittenDocument> {
  let text = joinedText(path, chapters)
  const notes: StepNote[] = []
  for (const version of versions) {
    const { content, ...outcome } = await changeText({ text, version: markdownFor(path, version), wish: '' })
    notes.push(...doubtsOn(path, outcome))
    text = content
  }
  await writeWholeFile(path, text)
  return { path, notes }
}

async function joinToWord(path: string, { chapters, versions }: Parts): Promise<WrittenDocument> {
  await joinWordFiles(await Promise.all(chapters.map(chapter => wordFileOf(path, chapter))), path)
  const notes: StepNote[] = []
  for (const version of versions) {
    const outcome = await changeWordFile({ file: path, version: await versionOf(path, version), wish: '' }, path)
    notes.push(...doubtsOn(path, outcome))
  }
  return { path, notes }
}

/** A document of its own stands in the round's folder under its own name, in Word where the user has asked for that. */
export async function writeApart({ outDir, userText }: TeamRound, chapter: Chapter): Promise<string> {
  const source = chapter.path ?? join(outDir, `${safeFileName(chapter.author)}.md`)
  const isAsWanted = chapter.isWord || !wantsDocx(userText)
  if (isAsWanted && !/\.(?:md|markdown)$/i.test(source)) return copyTo(source, join(outDir, basename(source)))
  const path = await freeFilePath(join(outDir, isAsWanted ? basename(source) : `${stemOf(source)}.docx`))
  const text = markdownFor(path, chapter)
  await writeWholeFile(path, isAsWanted ? text : await renderDocxBuffer(text))
  return path
}

/** Beside whatever has that name. */
export async function copyTo(source: string, wanted: string): Promise<string> {
  if (samePath(source, wanted)) return source
  await mkdir(dirname(wanted), { recursive: true })
  const target = await freeFilePath(wanted)
  await copyFile(source, target, constants.COPYFILE_EXCL)
  return target
}

export const markdownFor = (target: string, { path, text, isWord }: Chapter): string =>
  isWord ? withBars(text) : withLinksFrom(text, path, target)

/** A text that only has the ending of a Word file is none. */
export const wordFileOf = async (target: string, chapter: Chapter): Promise<string | Uint8Array> =>
  chapter.path && (await isWordPackage(chapter.path)) ? chapter.path : renderDocxBuffer(markdownFor(target, chapter))

export async function versionOf(target: string, chapter: Chapter): Promise<{ file: string } | { text: string }> {
  const { path } = chapter
  return path && (await isWordPackage(path)) ? { file: path } : { text: markdownFor(target, chapter) }
}

export const doubtsOn = (path: string, { unplaced, kept }: Pick<Changed, 'unplaced' | 'kept'>): StepNote[] => [
  ...(unplaced.length > 0 ? [{ kind: 'not-worked-in' as const, path, texts: unplaced }] : []),
  ...(kept.length > 0 ? [{ kind: 'stayed' as const, path, texts: kept }] : []),
]
