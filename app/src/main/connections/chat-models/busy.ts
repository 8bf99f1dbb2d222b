/** A provider that is busy is asked again after a pause, unless only money or another day would help. */

/** Too many requests, or a server that is overloaded for the moment. */
export const isBusy = ({ status }: Response): boolean => status === 429 || status === 503

const SPENT = /余额|欠费|额度|资源包|(?<!load )\bbalance\b|credits|(?<!rate)quota/i

/** For the words of somebody who has asked a provider for us. */
export const saysBusy = (message: string): boolean =>
  /\b(429|503)\b|too many requests|rate.?limit|overloaded/i.test(message) && !SPENT.test(message)

/** Google names the pause in its answer, and calls a limit per minute a quota. */
const NAMED_IN_ANSWER = /"retryDelay":\s*"([\d.]+)s"/

const [FIRST_PAUSE_MS, LONGEST_OWN_PAUSE_MS] = [1000, 30_000]

/** How long to wait before asking again, after so many pauses; undefined when asking again won't help. */
export function pauseAfter(response: Response, refusal: string, pauses: number): number | undefined {
  if (!isBusy(response)) return undefined
  const named = NAMED_IN_ANSWER.exec(refusal)?.[1]
  if (!named && SPENT.test(refusal)) return undefined
  const wanted = named ? 1000 * Number(named) : retryAfter(response.headers.get('retry-after'))
  // Some name a pause that is too short, again and again.
  const own = pauses === 0 && wanted !== undefined ? 0 : Math.min(FIRST_PAUSE_MS * 2 ** pauses, LONGEST_OWN_PAUSE_MS)
  return Math.max(wanted ?? 0, own)
}

/** The header holds seconds or a date. */
function retryAfter(header: string | null): number | undefined {
  if (!header) return undefined
  const wanted = Number(header) * 1000
  const pause = Number.isNaN(wanted) ? Date.parse(header) - Date.now() : wanted
  return Number.isNaN(pause) ? undefined : pause
}
