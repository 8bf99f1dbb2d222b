/** Members say that they have written files, and haven't. Nothing that isn't there may pass for their work. */
import type { TeamAssignment } from '../round'
import { asText, cleanContractFileName, isNamedLike, promisedFiles } from './file-names'

/** What a member has worked with is no result, unless it was to write a program. */
export const PROGRAM = /\.(?:py|js|mjs|ts|ps1|sh|bat|cmd)$/i

type Result = Pick<TeamAssignment, 'resultText' | 'artifacts' | 'deliverables'>

/**
 * Names what an assignment lacks. Empty when its work is there, under whatever names: only who hands in fewer files than
 * promised, and speaks of one of the others, hasn't written that. Who has sent a letter needs no file to show for it.
 */
export function missingWork({ resultText, artifacts, deliverables }: Result, { hasActed = false } = {}): string {
  const promised = promisedFiles(deliverables)
  const results = artifacts.filter(({ name }) => promised.length === 0 || !PROGRAM.test(name))
  if (results.length === 0 && !hasActed) return deliverables.join('、') || '任何内容'
  if (results.length >= promised.length) return ''
  const isThere = (wanted: string) => artifacts.some(({ name }) => isNamedLike([wanted], name))
  return promised.filter(name => resultText.includes(cleanContractFileName(name)) && !isThere(name)).join('、')
}

/** Promised files of which there is only the text, such as a workbook's table. Whether that will do is for the goal to say. */
export function onlyAsText({ artifacts, deliverables }: Pick<TeamAssignment, 'artifacts' | 'deliverables'>): string {
  const isThere = (wanted: string) => artifacts.some(({ name }) => name === wanted)
  const names = promisedFiles(deliverables).map(name => cleanContractFileName(name))
  return names.filter(name => !isThere(name) && isThere(asText(name))).join('、')
}
