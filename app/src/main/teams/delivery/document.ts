/** A new document, put together of its chapters as they are. */
import { constants } from 'node:fs'
import { copyFile, mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { errorText } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { changeWordFile } from '../../documents/changed-document'
import { isCsv, isDocx, isPlainText } from '../../documents/file-kinds'
import { joinWordFiles } from '../../documents/joined-word-file'
import { markdownBlocks } from '../../documents/markdown-blocks'
import { withBars } from '../../documents/markdown-table'
import type { Changed } from '../../documents/revision'
import type { TeamContext } from '../context'
import type { TeamRound } from '../round'
import { teamOf } from '../round-home'
import {
  cleanContractFileName,
  deliveryName,
  promisedFiles,
  safeFileName,
  stemOf,
  targetDocName,
  wantsDocx,
  wantsPlainText,
  wantsWord,
} from './file-names'
import { withLinksFrom } from './relative-links'
import { isWordPackage, renderDocxBuffer } from './texts'
import type { Chapter } from './works'

/**
 * Only `writeDocument`'s fallback after a failed join sets `isTextOnly`, and it is true there only
 * if some chapter counted pictures.
 */
export interface WrittenDocument {
  path: string
  isTextOnly?: boolean
  /** What has become of changes that weren't all clear. */
  notes?: StepNote[]
}

/** It stays what Excel opens. */
export const isTableAlone = (chapters: readonly Chapter[]): boolean =>
  chapters.length === 1 && isCsv(chapters[0]!.path ?? '')

/** What nobody has reviewed is always a Word file. */
export async function writeDocument(
  context: TeamContext,
  round: TeamRound,
  chapters: readonly Chapter[],
  { isFallback = false } = {},
): Promise<WrittenDocument> {
  const { outDir, userText } = round
  const { name } = teamOf(context, round)
  // A lone table becomes Word only when the goal's own words ask for it. For anything else,
  // attached Word files count as well.
  const isWordWanted = isTableAlone(chapters) ? wantsDocx(userText) : wantsWord(round)
  // One Word chapter, or one that goes over earlier chapters, is enough to make the whole document
  // Word, even if the goal asks for plain text.
  const isWord = isFallback || isWordWanted || chapters.some(chapter => chapter.isWord || chapter.before)
  const newName = isWord ? targetDocName(userText, name) : `${deliveryName(name)}.md`
  const [only] = chapters
  // A lone Word chapter is copied instead of joined, so its content stays untouched. It takes the
  // new name but keeps its own ending in lower case: `Draft.DOCX` arrives as `<new stem>.docx`.
  if (only?.path && only.isWord && chapters.length === 1) {
    return { path: await copyTo(only.path, join(outDir, stemOf(newName) + extname(only.path).toLowerCase())) }
  }
  if (isTableAlone(chapters) && !isWord) return { path: await copyTo(only!.path!, join(outDir, basename(only!.path!))) }
  // The path has to be settled before any text is built, because `markdownFor` fits relative links
  // to the place where the document will lie.
  const path = await freeFilePath(join(outDir, newName))
  if (!isWord) {
    await writeWholeFile(path, joinedText(path, chapters))
    return { path }
  }
  try {
    // The conversions run side by side, yet `Promise.all` hands them over in chapter order. If a
    // single one fails, the whole document takes the text route below.
    await joinWordFiles(await Promise.all(chapters.map(chapter => wordFileOf(path, chapter))), path)
    return { path }
  } catch (error) {
    context.log(`合并改用纯文字: ${errorText(error)}`)
    await writeWholeFile(path, await renderDocxBuffer(joinedText(path, chapters)))
    return { path, isTextOnly: chapters.some(({ pictures }) => pictures > 0) }
  }
}

function joinedText(path: string, chapters: readonly Chapter[]): string {
  // The first chapter keeps its title and the others are compared with it. Without chapters the
  // result is a single line break.
  const [first = '', ...others] = chapters.map(chapter => markdownFor(path, chapter).trim())
  return `${[first, ...others.map(text => withoutTitleOf(first, text))].join('\n\n')}\n`
}

/** Many write the whole document's title above that of their own chapter. */
function withoutTitleOf(first: string, text: string): string {
  const [title = ''] = first.split('\n', 1)
  const rest = text.slice(title.length).trim()
  // If the first begins with `# Plan`, then `# Plan`, a blank line and `## Costs` shrinks to `##
  // Costs`. The line break in the test keeps `# Plan B` from matching, and a title followed by
  // plain text stays, as it is that chapter's only heading.
  return title.startsWith('#') && text.startsWith(`${title}\n`) && rest.startsWith('#') ? rest : text
}

/** A document of its own stands in the round's folder under its own name. `previous` is the team's last deliverable. */
export async function writeApart(round: TeamRound, chapter: Chapter, previous: string): Promise<string> {
  const { outDir } = round
  // A chapter without a file gets a name made from its author. Nothing needs to exist there: the
  // `.md` ending leads past the copy below, and the text itself is written.
  const source = chapter.path ?? join(outDir, `${safeFileName(chapter.author)}.md`)
  const isAsWanted = chapter.isWord || !isForWord(round, source, chapter.text, previous)
  // Markdown isn't copied even when its form is right, since its relative links must be fitted to
  // the new place.
  if (isAsWanted && !/\.(?:md|markdown)$/i.test(source)) return copyTo(source, join(outDir, basename(source)))
  const path = await freeFilePath(join(outDir, isAsWanted ? basename(source) : `${stemOf(source)}.docx`))
  const text = markdownFor(path, chapter)
  await writeWholeFile(path, isAsWanted ? text : await renderDocxBuffer(text))
  return path
}

/** Nobody sends a letter with raw marks, nor a plain text beside a Word file, unless somebody has asked for one. */
function isForWord(round: TeamRound, source: string, text: string, previous: string): boolean {
  // The order matters: a wish for Word in the goal outweighs even a plan that promises this very
  // file as text.
  if (wantsDocx(round.userText)) return true
  const promised = round.assignments.flatMap(({ deliverables }) => promisedFiles(deliverables))
  // Promised names are cleaned before they are compared, so a promised `a:b.md` matches the file
  // `ab.md`.
  const isNamed = promised.some(name => cleanContractFileName(name) === basename(source))
  if (!isPlainText(source) || isNamed || wantsPlainText(round.userText)) return false
  return isDocx(previous) || hasMarks(text)
}

/**
 * A single table, alignment, heading or emphasised run is enough.
 */
const hasMarks = (text: string): boolean =>
  markdownBlocks(text).some(
    block =>
      'rows' in block ||
      block.alignment !== undefined ||
      block.style?.startsWith('Heading') ||
      block.runs.some(({ bold, italics, isUnderlined }) => bold || italics || isUnderlined),
  )

/** Whoever gets a Word file gets the texts that stand beside it in Word, too. A letter is sent, whatever it stands beside. */
export async function textBeside(round: TeamRound, path: string, chapter: Chapter): Promise<string | undefined> {
  const { path: source, text } = chapter
  if (!source || !/\.(?:md|markdown|txt)$/i.test(source)) return source
  // Past the first test `path` is no Word file, so `isForWord` can only say yes because of the
  // goal's words or the marks in the text.
  if (!isDocx(path) && !isForWord(round, source, text, path)) return source
  const target = join(dirname(source), `${stemOf(source)}.docx`)
  // After a kill it may be there already.
  if (!(await statOf(target))) await writeWholeFile(target, await renderDocxBuffer(markdownFor(target, chapter)))
  return target
}

/** Beside whatever has that name. */
export async function copyTo(source: string, wanted: string): Promise<string> {
  // Without this, a file that is already in its place would be copied beside itself under a second
  // name.
  if (samePath(source, wanted)) return source
  await mkdir(dirname(wanted), { recursive: true })
  const target = await freeFilePath(wanted)
  // Should somebody take the free name in the meantime, the copy fails instead of overwriting that
  // file.
  await copyFile(source, target, constants.COPYFILE_EXCL)
  return target
}

export const markdownFor = (target: string, { path, text, isWord }: Chapter): string =>
  isWord ? withBars(text) : withLinksFrom(text, path, target)

/** A text that only has the ending of a Word file is none. */
export async function wordFileOf(target: string, chapter: Chapter): Promise<string | Uint8Array> {
  // Earlier chapters come first: even if the chapter has a Word file of its own, its text is
  // worked into theirs.
  if (chapter.before) return changedWordFiles(target, chapter, chapter.before)
  return chapter.path && (await isWordPackage(chapter.path))
    ? chapter.path
    : renderDocxBuffer(markdownFor(target, chapter))
}

/** What somebody has gone over in a plain text. */
async function changedWordFiles(target: string, chapter: Chapter, before: readonly Chapter[]): Promise<Uint8Array> {
  // Chapters are converted side by side, so each call needs its own folder for its `before.docx`.
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-joined-'))
  try {
    const file = join(folder, 'before.docx')
    // An earlier chapter may itself have gone over others; `wordFileOf` then comes back here and
    // resolves the innermost first.
    await joinWordFiles(await Promise.all(before.map(each => wordFileOf(target, each))), file)
    const wish = { words: '', isWhole: true as const }
    await changeWordFile({ file, version: { text: markdownFor(target, chapter) }, wish }, file)
    // The `await` must stay: without it the folder would be removed while the file is still being
    // read.
    return await readFile(file)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

export async function versionOf(target: string, chapter: Chapter): Promise<{ file: string } | { text: string }> {
  const { path } = chapter
  return path && (await isWordPackage(path)) ? { file: path } : { text: markdownFor(target, chapter) }
}

/**
 * An empty list gives no note, so a change that was worked in completely yields an empty array.
 */
export const doubtsOn = (path: string, { unplaced, kept }: Pick<Changed, 'unplaced' | 'kept'>): StepNote[] => [
  ...(unplaced.length > 0 ? [{ kind: 'not-worked-in' as const, path, texts: unplaced }] : []),
  ...(kept.length > 0 ? [{ kind: 'stayed' as const, path, texts: kept }] : []),
]
