/** Which of the user's rules a request means, if any. A rule that can't be used fails nothing: it just doesn't fit. */
import { existsSync } from 'node:fs'
import type { LocalCommandRule } from '../../../shared/settings'
import { askWorker } from '../../../system/workers'
import { localPlaces } from './arguments'
import type { MatchAnswer, MatchQuestion } from './local-command.worker'

export interface LocalCommandMatch {
  rule: LocalCommandRule
  args: string[]
}

export async function matchLocalCommand(
  stored: readonly LocalCommandRule[],
  request: string,
  outDir: string,
): Promise<LocalCommandMatch | undefined> {
  const rules = stored.filter(({ enabled, script }) => enabled && existsSync(script))
  const text = request.trim()
  if (rules.length === 0 || !text) return undefined
  const question: MatchQuestion = { rules, text, places: localPlaces(outDir) }
  const fit = await askWorker<MatchAnswer>('local-command', question)
  const rule = fit ? rules[fit.position] : undefined
  return fit && rule ? { rule, args: fit.args } : undefined
}
