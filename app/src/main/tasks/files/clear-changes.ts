/**
 * What isn't clear about a new version of a document is asked of its author, once. In doubt the document keeps what the
 * version lacks.
 */
import { basename } from 'node:path'
import type { Limits } from '../../../system/workers'
import { type ChangedCopy, changedCopy } from '../../documents/changed-document'
import { textOf } from '../../documents/compared-versions'
import { mayShowChanges, passagesIn, wordsOf } from '../../documents/revision'
import type { Change } from '../../documents/revision/word-file'
import { type AskAside, changesMeant } from './what-is-meant'

export interface ClearCopy extends ChangedCopy {
  /** The version has taken the place of the whole text. */
  isWhole: boolean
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
  // A text that was translated, or written anew, has lines that no comparison finds.
  const isLost = first.unplaced.length > 0 && passagesIn(text).length === 0
  const isOpen = first.kept.length > 0 || first.isRetold || isLost
  if (!text) return null
  const file = typeof change.file === 'string' ? change.file : path
  const before = await textOf(file)
  if (!isOpen && !mayShowChanges(text, before)) return null
  const said = await changesMeant(ask, basename(path), before, text)
  const isWhole = said === 'whole'
  // Whoever was written over has changes of his own there.
  const isNothing = said === '' || said === 'none'
  if (isNothing || (isWhole && typeof wish !== 'string' && wish.before !== undefined)) return null
  const words = wordsOf(wish)
  const meant = isWhole
    ? { ...change, wish: { words, isAll: true, isWhole } as const }
    : { ...change, version: { text: said }, wish: { words, isAll: true } as const }
  return { ...(await changedCopy(path, meant, limits)), isWhole }
}
