/** Texts that were delivered beside the last document, such as an invitation beside a schedule. */
import { createReadStream } from 'node:fs'
import { extname, join } from 'node:path'
import { statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { replaceFileLater } from '../../../system/whole-files'
import { changedCopy } from '../../documents/changed-document'
import { isChangeable, isOpenElsewhere } from '../../documents/file-kinds'
import { KNOWN } from '../../tasks/files/answered-changes'
import type { TeamRound } from '../round'
import { copyTo, versionOf } from './document'
import { earlierVersion, stemOf } from './file-names'
import { wishOf } from './one-change'
import type { Chapter } from './works'

/**
 * Whoever opens their folder finds the newest ones: a new version of the same name takes the earlier one's place, in its looks.
 * The version from before stays in the round's folder. Answers where it is; nothing for one that is new.
 */
export async function changeEarlierText(round: TeamRound, text: Chapter): Promise<string | undefined> {
  const { path = '' } = text
  const earlier = round.prevHistory?.beside?.find(each => stemOf(each) === stemOf(path) && isChangeable(each))
  if (!earlier || samePath(earlier, path)) return earlier
  if (!(await statOf(earlier)) || (await isOpenElsewhere(earlier))) return undefined
  const wish = { words: wishOf(round).words, isAll: true, isWhole: true } as const
  await using changed = await changedCopy(earlier, { version: await versionOf(earlier, text), wish })
  // A translation may have its name, too.
  if (changed.known < KNOWN) return undefined
  const kept = join(round.outDir, stemOf(earlier) + earlierVersion() + extname(earlier))
  // After a kill it may be there already.
  if (!(await statOf(kept))) await copyTo(earlier, kept)
  if (changed.changes > 0) await replaceFileLater(earlier, createReadStream(changed.file))
  return earlier
}
