/** What one member hands in of a document that was delivered before, brought into that. */
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { decodeText } from '../../../system/encodings'
import { replaceFileLater, writeWholeFile } from '../../../system/whole-files'
import { changeText, changeWordFileIf } from '../../documents/changed-document'
import { lossOf, originOf } from '../../documents/compared-versions'
import { forExcel } from '../../documents/csv-file'
import { isCsv, isDocx } from '../../documents/file-kinds'
import { picturesIn } from '../../documents/picture-count'
import type { Changed, Wanted } from '../../documents/revision'
import type { TeamAssignment, TeamRound } from '../round'
import { markdownFor, versionOf } from './document'
import { isSameContent } from './earlier-version'
import { readArtifactText } from './texts'
import type { Chapter } from './works'

type Outcome = Omit<Changed, 'content'>

/** What the user wants changed, and where. */
interface Wish {
  words: string
  places?: string[]
}

export const wishOf = ({ _modifyNote, userText }: TeamRound, { changes }: Partial<TeamAssignment> = {}): Wish => ({
  words: [_modifyNote, userText].join('\n'),
  ...(changes && { places: changes }),
})

export const bringIn = (path: string, document: Chapter, wish: Wish, earlier: string): Promise<Outcome> =>
  (isDocx(path) ? changeWord : changePlainText)(path, document, wish, earlier)

async function changeWord(path: string, document: Chapter, wish: Wish, earlier: string): Promise<Outcome> {
  const version = await versionOf(path, document)
  const file = 'file' in version ? version.file : undefined
  const origin = file && (await isSameContent(path, earlier)) ? await originOf(earlier, file) : 'anew'
  if (origin === 'same') return { changes: 0, unplaced: [], kept: [], known: 1 }
  const wanted = { file: path, version, wish: await withBefore(wish, path, earlier) }
  const outcome = await changeWordFileIf(path, wanted, ({ changes }) => changes > 0)
  const isClear = outcome.unplaced.length + outcome.kept.length === 0
  if (!file || origin !== 'edited' || !isClear || (await hasLost(earlier, file, wish))) return outcome
  // Its looks may be the whole change.
  await replaceFileLater(path, createReadStream(file))
  return { ...outcome, changes: Math.max(1, outcome.changes) }
}

async function changePlainText(path: string, document: Chapter, wish: Wish, earlier: string): Promise<Outcome> {
  const text = decodeText(await readFile(path))
  const { content, ...outcome } = await changeText({
    text,
    version: markdownFor(path, document),
    wish: await withBefore(wish, path, earlier),
    isCsv: isCsv(path),
  })
  if (content !== text) await writeWholeFile(path, isCsv(path) ? forExcel(content) : content)
  return outcome
}

/** Each member has worked from the deliverable as it was, and another may have changed it since. */
const withBefore = async (wish: Wish, path: string, earlier: string): Promise<Wanted> =>
  (await isSameContent(path, earlier)) ? wish : { ...wish, before: await readArtifactText(earlier) }

export const hasLost = async (earlier: string, now: string, { words }: Wish): Promise<boolean> =>
  (await picturesIn(now)) < (await picturesIn(earlier)) || (await lossOf(earlier, now, words)) === 'more'
