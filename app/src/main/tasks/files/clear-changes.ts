/**
 * What isn't clear about a new version of a document is asked of its author, once. In doubt the document keeps what the
 * version lacks.
 */
import { basename } from 'node:path'
import type { Limits } from '../../../system/workers'
import { documentIn } from '../../documents/answered-text'
import { type ChangedCopy, changedCopy, isOfWhole, writtenAnew } from '../../documents/changed-document'
import { textOf } from '../../documents/compared-versions'
import { passagesIn, wordsOf } from '../../documents/revision'
import { hasNowLabel } from '../../documents/revision/passage-forms'
import type { Change } from '../../documents/word-revision/word-file'
import { type AskAside, changesMeant, isLessWanted } from './what-is-meant'

export interface ClearCopy extends ChangedCopy {
  /** The version has taken the place of the whole text. */
  isWhole: boolean
  /** Nobody has said what the version is, so that the text stays. */
  isUnclear?: true
}

/** `first` is what the comparison alone has made of it. Nothing where that stays. */
export async function clearCopy(
  ask: AskAside,
  path: string,
  change: Omit<Change, 'file'> & Partial<Change> & { isDraft?: boolean },
  first: ChangedCopy,
  limits: Limits = {},
): Promise<ClearCopy | null> {
  const { version, wish, isDraft } = change
  const text = 'text' in version ? version.text : typeof version.file === 'string' ? await textOf(version.file) : ''
  if (!text) return null
  const file = typeof change.file === 'string' ? change.file : path
  const before = await textOf(file)
  // Whoever goes on from a draft may have written another text.
  const isWritten = isDraft && passagesIn(text).length === 0
  if (!isWritten && !isUnclear(text, before, first)) return null
  const said = await changesMeant(ask, basename(path), before, text)
  const isWhole = said === 'whole'
  // A hasty word takes nobody's document.
  const isHasty = isWhole && !isDraft && isShorter(text, before) && !(await isLessWanted(ask, text))
  const isNothing = !said || said === 'none' || isHasty
  if (isNothing && mayTell(text, before, first) && first.known < 1 && said !== undefined)
    return unchanged(file, first, text)
  // Whoever was written over has changes of his own there.
  if (isNothing || (isWhole && typeof wish !== 'string' && wish.before !== undefined)) return null
  if (isWhole && isDraft && 'text' in version) return { ...(await writtenAnew(path, text)), isWhole }
  const words = wordsOf(wish)
  const meant = isWhole
    ? { ...change, wish: { words, isAll: true, isWhole } as const }
    : { ...change, version: { text: said }, wish: { words, isAll: true } as const }
  return { ...(await changedCopy(path, meant, limits)), isWhole }
}

type Compared = Pick<ChangedCopy, 'changes' | 'unplaced' | 'kept'>

/** Whether the comparison can't say what a version changes. */
export const isUnclear = (version: string, text: string, first: Compared): boolean =>
  first.kept.length > 0 ||
  // A text that was translated, or written anew, has lines that no comparison finds.
  (first.unplaced.length > 0 && passagesIn(version).length === 0) ||
  mayTell(version, text, first)

/** Tables, records and lists may tell of changes in any form, and then stand in no document. */
const mayTell = (version: string, text: string, { changes, unplaced }: Compared): boolean =>
  changes + unplaced.length > 0 &&
  passagesIn(version).length === 0 &&
  (isShorter(version, text) || !isOfWhole(documentIn(version), text)) &&
  seemsToTell(documentIn(version), text)

const isShorter = (version: string, text: string): boolean => 2 * linesIn(version).length < linesIn(text).length

const linesIn = (text: string): string[] => text.split('\n').filter(line => /[\p{L}\p{N}]/u.test(line))

/** As many in a row are no coincidence: Chinese characters, or letters. */
const QUOTED = 5
const QUOTED_LETTERS = 12

/** Whoever tells of a change says some of the text twice, as it stands and as it shall read, or sets labels or an arrow. */
function seemsToTell(version: string, text: string): boolean {
  if ([hasNowLabel, (said: string) => said.includes('→')].some(tells => tells(version) && !tells(text))) return true
  const known = countsOf(text)
  return [...countsOf(version)].some(([piece, count]) => known.has(piece) && count > known.get(piece)!)
}

function countsOf(text: string): Map<string, number> {
  const counts = new Map<string, number>()
  for (const line of text.split('\n')) {
    const letters = line.replace(/[^\p{L}\p{N}]/gu, '')
    const length = /\p{Script=Han}/u.test(letters) ? QUOTED : QUOTED_LETTERS
    for (let at = 0; at + length <= letters.length; at++) {
      const piece = letters.slice(at, at + length)
      counts.set(piece, (counts.get(piece) ?? 0) + 1)
    }
  }
  return counts
}

/** Its reader gets what it says from the note of it. */
const unchanged = (file: string, first: ChangedCopy, text: string): ClearCopy => ({
  ...first,
  file,
  changes: 0,
  unplaced: linesIn(text),
  kept: [],
  isWhole: false,
  isUnclear: true,
  [Symbol.asyncDispose]: async () => {},
})
