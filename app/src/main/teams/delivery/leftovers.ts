/** What the end of the application leaves of a document that was being written into the round's folder. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { namesIn } from '../../../system/lenient-files'
import { isUnfinishedWrite } from '../../../system/whole-files'

/** Earlier versions had a script beside the files. */
const EARLIER = /^_dsh_merge_(?:docx\.py|input\.json|output\.tmp)$/

/** For a round of an earlier run. Never fails. */
export async function removeLeftovers(folder: string): Promise<void> {
  const leftovers = (await namesIn(folder)).filter(name => EARLIER.test(name) || isUnfinishedWrite(name))
  await Promise.allSettled(leftovers.map(name => rm(join(folder, name))))
}
