/** The one file that a round hands over, put together of its chapters as they are. */
import { constants } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { freeFilePath } from '../../../system/free-names'
import { samePath } from '../../../system/paths'
import { errorText } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { changeWordFile } from '../../documents/changed-document'
import { joinWordFiles } from '../../documents/joined-word-file'
import { withBars } from '../../documents/markdown-table'
import { changedText } from '../../documents/revision'
import { isDocx, isFileLocked } from '../../tasks/word-files'
import type { TeamContext } from '../context'
import type { TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { type Chapter, isWhole } from './chapters'
import { deliveryName, earlierVersion, stemOf, targetDocName, wantsDocx } from './file-names'
import { isWordPackage, renderDocxBuffer } from './texts'

export interface DocumentParts {
  chapters: readonly Chapter[]
  versions: readonly Chapter[]
  /** What the team has delivered before, if this round changes it. */
  previous?: Chapter
}

export interface WrittenDocument {
  path: string
  /** A copy of the previous one. */
  earlier?: string
  isTextOnly?: boolean
}

const isWordWanted = ({ userText }: TeamRound, { chapters, previous }: DocumentParts): boolean =>
  wantsDocx(userText) || [...chapters, previous].some(chapter => chapter?.isWord)

/**
 * A change replaces the previous deliverable, whose version is kept. What nobody has reviewed replaces nothing, and is
 * always a Word file.
 */
export async function writeDocument(
  context: TeamContext,
  round: TeamRound,
  document: DocumentParts,
  { isFallback = false } = {},
): Promise<WrittenDocument> {
  const { outDir, userText } = round
  const { name } = teamOf(context, round)
  const isWord = isFallback || isWordWanted(round, document)
  const previous = document.previous?.path
  const newName = isWord ? targetDocName(userText, name) : `${deliveryName(name)}.md`
  const only =
    document.chapters.length === 1 && document.versions.length === 0 && !previous && document.chapters[0]?.path
  if (only && isWord && document.chapters[0]?.isWord) {
    return { path: await copyTo(only, join(outDir, stemOf(newName) + extname(only).toLowerCase())) }
  }
  const replaces = !isFallback && previous !== undefined && (isWord ? isDocx(previous) : !document.previous?.isWord)
  const isHeld = replaces && (await isFileLocked(previous))
  const path = replaces && !isHeld ? previous : await freeFilePath(replaces ? previous : join(outDir, newName))
  // First, since the new one may take its place.
  const earlier = replaces && !isHeld ? await copyTo(previous, earlierName(outDir, previous)) : undefined
  const isTextOnly = await write(context, round, path, document, isWord)
  if (isHeld) {
    const notice = `⚠️《${basename(previous)}》正被其它程序（如 Word 或 WPS）打开，无法替换，新版本已另存为《${basename(path)}》。`
    systemSays(context, round, notice)
  }
  return { path, earlier, isTextOnly }
}

const earlierName = (folder: string, path: string): string =>
  join(folder, stemOf(path) + earlierVersion() + extname(path))

async function copyTo(source: string, wanted: string): Promise<string> {
  if (samePath(source, wanted)) return source
  await mkdir(join(wanted, '..'), { recursive: true })
  const target = await freeFilePath(wanted)
  await copyFile(source, target, constants.COPYFILE_EXCL)
  return target
}

async function write(
  context: TeamContext,
  round: TeamRound,
  path: string,
  { chapters, versions, previous }: DocumentParts,
  isWord: boolean,
): Promise<boolean> {
  const wish = previous ? `${round._modifyNote}\n${round.userText}` : ''
  const isNewVersion = previous && chapters.some(chapter => isWhole(chapter, previous))
  const [files, changes] = previous && !isNewVersion ? [[previous], [...chapters, ...versions]] : [chapters, versions]
  const markdown = () =>
    changes.reduce(
      (text, version) => changedText(text, markdownOf(version), wish).content,
      `${files.map(chapter => markdownOf(chapter).trim()).join('\n\n')}\n`,
    )
  if (!isWord) {
    await writeWholeFile(path, markdown())
    return false
  }
  try {
    await joinWordFiles(await Promise.all(files.map(wordFileOf)), path)
    for (const change of changes) {
      const version = change.isWord && change.path ? { file: change.path } : { text: change.text }
      await changeWordFile({ file: path, version, wish }, path)
    }
    return false
  } catch (error) {
    context.log(`合并改用纯文字: ${errorText(error)}`)
    await writeWholeFile(path, await renderDocxBuffer(markdown()))
    return files.concat(changes).some(({ pictures }) => pictures > 0)
  }
}

const markdownOf = ({ text, isWord }: Chapter): string => (isWord ? withBars(text) : text)

/** A text that only has the ending of a Word file is none. */
const wordFileOf = async ({ path, text }: Chapter): Promise<string | Uint8Array> =>
  path && (await isWordPackage(path)) ? path : renderDocxBuffer(text)
