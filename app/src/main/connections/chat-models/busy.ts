/**
 * A provider that is busy is asked again after a pause, unless only money or another day would help.
 *
 * Often a whole class shares one account, which serves a few requests at a time. So the pauses differ from one computer
 * to the next, and stay short: whoever waits for long leaves a place empty that has become free.
 */
import { isSpent } from './provider-words'

/** Too many requests, or a server that is overloaded for the moment. */
export const isBusy = ({ status }: Pick<Response, 'status'>): boolean => status === 429 || status === 503

/** Google names the pause in its answer. */
const NAMED_IN_ANSWER = /"retryDelay":\s*"([\d.]+)s"/

const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [1000, 12_000]

/** How long to wait after so many pauses where the provider names no time. */
export const ownPause = (pauses: number): number =>
  (Math.min(FIRST_PAUSE_MS * 2 ** pauses, LONGEST_PAUSE_MS) * (1 + Math.random())) / 2

/** How long to wait before asking again, after so many pauses; undefined when asking again won't help. */
export function pauseAfter(response: Response, refusal: string, pauses: number): number | undefined {
  if (!isBusy(response) || isSpent(refusal)) return undefined
  const named = NAMED_IN_ANSWER.exec(refusal)?.[1]
  const wanted = named ? 1000 * Number(named) : retryAfter(response.headers.get('retry-after'))
  if (wanted === undefined) return ownPause(pauses)
  // All who were refused together are told the same. And some name a pause that is too short, again and again.
  const spread = wanted * (1 + Math.random() / 2)
  return pauses === 0 ? spread : Math.max(spread, ownPause(pauses))
}

/** The header holds seconds or a date. */
function retryAfter(header: string | null): number | undefined {
  if (!header) return undefined
  const wanted = Number(header) * 1000
  const pause = Number.isNaN(wanted) ? Date.parse(header) - Date.now() : wanted
  return Number.isNaN(pause) ? undefined : Math.max(0, pause)
}
