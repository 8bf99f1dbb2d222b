/** What a merge keeps in the round's folder while it works, and leaves there when the application ends under it. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { namesIn } from '../../../system/lenient-files'
import { isUnfinishedWrite } from '../../../system/whole-files'

export const MERGE_SCRIPT = '_dsh_merge_docx.py'
export const MERGE_INPUT = '_dsh_merge_input.json'
/** The script chooses this name. */
const MERGE_OUTPUT = '_dsh_merge_output.tmp'
export const MERGE_FILES = [MERGE_SCRIPT, MERGE_INPUT, MERGE_OUTPUT]

/** For a round of an earlier run. Never fails. */
export async function removeLeftovers(folder: string): Promise<void> {
  const names = await namesIn(folder)
  const leftovers = names.filter(name => MERGE_FILES.includes(name) || isUnfinishedWrite(name))
  await Promise.allSettled(leftovers.map(name => rm(join(folder, name))))
}
