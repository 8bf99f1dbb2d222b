/**
 * What isn't clear about a new version of a document is asked of its author, once. In doubt the document keeps what the
 * version lacks.
 */
import { basename } from 'node:path'
import type { Limits } from '../../../system/workers'
import { type ChangedCopy, changedCopy, isOfWhole } from '../../documents/changed-document'
import { textOf } from '../../documents/compared-versions'
import { passagesIn, wordsOf } from '../../documents/revision'
import { hasNowLabel } from '../../documents/revision/passage-forms'
import type { Change } from '../../documents/revision/word-file'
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
  change: Omit<Change, 'file'> & Partial<Change>,
  first: ChangedCopy,
  limits: Limits = {},
): Promise<ClearCopy | null> {
  const { version, wish } = change
  const text = 'text' in version ? version.text : typeof version.file === 'string' ? await textOf(version.file) : ''
  if (!text) return null
  const file = typeof change.file === 'string' ? change.file : path
  const before = await textOf(file)
  const isPairs = passagesIn(text).length > 0
  const isShort = 2 * linesIn(text).length < linesIn(before).length
  // Tables, records and lists may tell of changes in any form, and then stand in no document.
  const isNews = first.changes + first.unplaced.length > 0
  const mayTell = !isPairs && isNews && (isShort || !isOfWhole(text, before)) && seemsToTell(text, before)
  // A text that was translated, or written anew, has lines that no comparison finds.
  const isLost = first.unplaced.length > 0 && !isPairs
  if (!mayTell && !isLost && first.kept.length === 0 && !first.isRetold) return null
  const said = await changesMeant(ask, basename(path), before, text)
  const isWhole = said === 'whole'
  // A hasty word takes nobody's document.
  const isHasty = isWhole && isShort && !(await isLessWanted(ask, text))
  const isNothing = !said || said === 'none' || isHasty
  if (isNothing && mayTell && first.known < 1 && said !== undefined) return unchanged(file, first, text)
  // Whoever was written over has changes of his own there.
  if (isNothing || (isWhole && typeof wish !== 'string' && wish.before !== undefined)) return null
  const words = wordsOf(wish)
  const meant = isWhole
    ? { ...change, wish: { words, isAll: true, isWhole } as const }
    : { ...change, version: { text: said }, wish: { words, isAll: true } as const }
  return { ...(await changedCopy(path, meant, limits)), isWhole }
}

const linesIn = (text: string): string[] => text.split('\n').filter(line => /[\p{L}\p{N}]/u.test(line))

/** In letters. As many in a row are no coincidence. */
const QUOTED = 6

/** Whoever tells of a change quotes what stands there, or draws an arrow. So may a new text: its author is asked. */
function seemsToTell(version: string, text: string): boolean {
  if ([hasNowLabel, (said: string) => said.includes('→')].some(tells => tells(version) && !tells(text))) return true
  const piecesOf = (line: string) => {
    const letters = line.replace(/[^\p{L}\p{N}]/gu, '')
    return Array.from({ length: Math.max(0, letters.length - QUOTED + 1) }, (_, at) => letters.slice(at, at + QUOTED))
  }
  const known = new Set(text.split('\n').flatMap(piecesOf))
  return version.split('\n').some(line => piecesOf(line).some(piece => known.has(piece)))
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
