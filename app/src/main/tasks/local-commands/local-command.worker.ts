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
// In one go: to watch over the time of a single pattern costs more than a hundred patterns do.
const search = new Script(`for (match = null; !match && position < patterns.length; position++) {
  try { match = new RegExp(patterns[position], 'di').exec(text) } catch {}
}`)
const found = {
  text,
  patterns: rules.map(({ pattern }) => pattern),
  position: 0,
  match: null as RegExpExecArray | null,
}
const scope = createContext(found)

function searchOn(): void {
  const begin = found.position
  try {
    search.runInContext(scope, { timeout: LONGEST_MATCH_MS })
  } catch {
    // Those before it may have used up the time.
    if (found.position === begin) found.position++
  }
}

function firstFit(): MatchAnswer {
  while (found.position < rules.length) {
    searchOn()
    const position = found.position - 1
    const { match } = found
    const args = match && takesAllFiles(match) && renderLocalArgs(rules[position]!.argsTemplate, match, places)
    if (args) return { position, args }
  }
  return null
}

parentPort!.postMessage(firstFit())
