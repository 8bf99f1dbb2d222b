/** Tries the rules' patterns. They come with skills, and one of them may think about forty letters for ever. */
import { createContext, Script } from 'node:vm'
import { parentPort, workerData } from 'node:worker_threads'
import type { LocalCommand } from '../../../shared/settings'
import { type LocalPlaces, renderLocalArgs, takesAllFiles } from './arguments'

export interface MatchQuestion {
  rules: Pick<LocalCommand, 'pattern' | 'argsTemplate'>[]
  text: string
  places: LocalPlaces
}

/** The first rule that fits. */
export type MatchAnswer = { position: number; args: string[] } | null

const LONGEST_MATCH_MS = 1000

const { rules, text, places }: MatchQuestion = workerData
const search = new Script("new RegExp(pattern, 'di').exec(text)")
const scope = createContext({ text, pattern: '' })

function matchOf(pattern: string): RegExpExecArray | null {
  scope.pattern = pattern
  try {
    return search.runInContext(scope, { timeout: LONGEST_MATCH_MS })
  } catch {
    return null
  }
}

function firstFit(): MatchAnswer {
  for (const [position, { pattern, argsTemplate }] of rules.entries()) {
    const match = matchOf(pattern)
    const args = match && takesAllFiles(match) && renderLocalArgs(argsTemplate, match, places)
    if (args) return { position, args }
  }
  return null
}

parentPort!.postMessage(firstFit())
