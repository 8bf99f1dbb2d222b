/** What one member hands in of a document that was delivered before, brought into that. */
import { createReadStream } from 'node:fs'
import { replaceFileLater } from '../../../system/whole-files'
import { changedCopy } from '../../documents/changed-document'
import { lossOf, originOf } from '../../documents/compared-versions'
import { isDocx } from '../../documents/file-kinds'
import { picturesIn } from '../../documents/picture-count'
import type { Changed, Wanted } from '../../documents/revision'
import { hasAskedPassages } from '../../documents/revision/passage-forms'
import { clearCopy } from '../../tasks/files/clear-changes'
import type { AskAside } from '../../tasks/files/what-is-meant'
import type { TeamAssignment, TeamRound } from '../round'
import { addOnOwnPage, newPartIn } from './added-behind'
import { markdownFor, versionOf } from './document'
import { isSameContent } from './earlier-version'
import { readArtifactText } from './texts'
import type { Chapter } from './works'

type Outcome = Omit<Changed, 'content'>

/** What the user wants changed, and where. */
interface Wish {
  words: string
  places?: string[]
  isNew?: true
}

export const wishOf = ({ _modifyNote, userText }: TeamRound, { changes }: Partial<TeamAssignment> = {}): Wish => ({
  words: [_modifyNote, userText].join('\n'),
  ...(changes && { places: changes }),
})

/** `ask` is for what isn't clear about a version. */
export async function bringIn(
  path: string,
  document: Chapter,
  wish: Wish,
  earlier: string,
  ask: AskAside = async () => '',
): Promise<Outcome> {
  const now = await readArtifactText(path)
  const isAdded = hasAskedPassages(document.text) || (wish.places?.length === 0 && !wish.isNew)
  const added = isAdded ? newPartIn(document, now) : ''
  if (added && (await addOnOwnPage(path, document, added, ask))) return { changes: 1, unplaced: [], kept: [], known: 0 }
  if (added && added === document.text) return bringIn(path, document, { ...wish, isNew: true }, earlier, ask)
  const version = isDocx(path) ? await versionOf(path, document) : { text: markdownFor(path, document) }
  const file = 'file' in version ? version.file : undefined
  const origin = file && (await isSameContent(path, earlier)) ? await originOf(earlier, file) : 'anew'
  if (origin === 'same') return { changes: 0, unplaced: [], kept: [], known: 1 }
  const wanted = await withBefore(wish, path, earlier)
  await using first = await changedCopy(path, { version, wish: wanted })
  await using clear = await clearCopy(ask, path, { version, wish: wanted }, first)
  // The plan has said that it belongs there.
  const { file: changed, changes, unplaced, kept, known } = clear && !clear.isUnclear ? clear : first
  if (changes > 0) await replaceFileLater(path, createReadStream(changed))
  const outcome = { changes, unplaced, kept, known }
  const isClear = unplaced.length + kept.length === 0
  // Whatever the platform writes has the same styles, and a new chapter isn't the document with other looks.
  const isEdited = origin === 'edited' && 2 * known >= 1
  if (!file || !isEdited || !isClear || (await hasLost(earlier, file, wish))) return outcome
  // Its looks may be the whole change.
  await replaceFileLater(path, createReadStream(file))
  return { ...outcome, changes: Math.max(1, changes) }
}

/** Each member has worked from the deliverable as it was, and another may have changed it since. */
const withBefore = async (wish: Wish, path: string, earlier: string): Promise<Exclude<Wanted, string>> =>
  (await isSameContent(path, earlier)) ? wish : { ...wish, before: await readArtifactText(earlier) }

export const hasLost = async (earlier: string, now: string, { words }: Wish): Promise<boolean> =>
  (await picturesIn(now)) < (await picturesIn(earlier)) || (await lossOf(earlier, now, words)) === 'more'
