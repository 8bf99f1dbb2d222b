/** Which of the user's rules a request means, if any. A rule that can't be used fails nothing: it just doesn't fit. */
import type { LocalCommandRule } from '../../../shared/settings'
import { existsInTime } from '../../../system/silent-disks'
import { askWorker } from '../../../system/workers'
import { localPlaces } from './arguments'
import type { MatchAnswer, MatchQuestion } from './local-command.worker'

/** Scripts may lie on a server that hangs. */
const PATIENCE_MS = 1000

export interface LocalCommandMatch {
  rule: LocalCommandRule
  args: string[]
}

export async function matchLocalCommand(
  stored: readonly LocalCommandRule[],
  request: string,
  outDir: string,
): Promise<LocalCommandMatch | undefined> {
  const text = request.trim()
  const enabled = text ? stored.filter(rule => rule.enabled) : []
  const there = await Promise.all(enabled.map(({ script }) => existsInTime(script, PATIENCE_MS)))
  const rules = enabled.filter((_rule, index) => there[index])
  if (rules.length === 0) return undefined
  const question: MatchQuestion = { rules, text, places: localPlaces(outDir) }
  const fit = await askWorker<MatchAnswer>('local-command', question)
  const rule = fit ? rules[fit.position] : undefined
  return fit && rule ? { rule, args: fit.args } : undefined
}
