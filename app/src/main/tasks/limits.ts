/**
 * The runner's limits. Most can be changed through the environment, which is read once; where the settings have a value
 * of their own for a limit, that one wins.
 */
const MINUTE = 60_000

/** A number from the environment; anything that makes no sense as a limit gives the default. */
export function envNum(name: string, fallback: number, zeroAllowed = false): number {
  const value = Number(process.env[name])
  if (!Number.isFinite(value) || value < 0 || (value === 0 && !zeroAllowed)) return fallback
  return value
}

function envInteger(name: string, fallback: number, zeroAllowed = false): number {
  const value = Math.round(envNum(name, fallback, zeroAllowed))
  return value === 0 && !zeroAllowed ? fallback : value
}

export const STEP_TIMEOUT_MS = 120 * MINUTE
export const FIRST_TOKEN_TIMEOUT_MS = 10 * MINUTE
export const MAX_TOOL_ROUNDS = envInteger('DSH_MAX_TOOL_ROUNDS', 30)
export const TOOL_RESULT_MAX_CHARS = envInteger('DSH_TOOL_RESULT_MAX_CHARS', 3000, true)
export const TOOL_RESULT_COMPACT_AFTER = envInteger('DSH_TOOL_RESULT_COMPACT_AFTER', 0, true)
/** From this many events on, a step's streamed pieces are merged. */
export const MAX_STEP_EVENTS = envInteger('DSH_MAX_STEP_EVENTS', 1500)
export const EVENT_HEARTBEAT_CHARS = envInteger('DSH_EVENT_HEARTBEAT_CHARS', 4096)
/** Events that a finished step keeps. */
export const KEEP_EVENTS_DONE = envInteger('DSH_KEEP_EVENTS_DONE', 200)
export const SAVE_DEBOUNCE_MS = envInteger('DSH_SAVE_DEBOUNCE_MS', 500, true)
export const TASK_DETAIL_KEEP_COUNT = envInteger('DSH_TASK_DETAIL_KEEP_COUNT', 30)
export const TASK_DETAIL_KEEP_DAYS = envInteger('DSH_TASK_DETAIL_KEEP_DAYS', 30)
/** The longest single request of a direct model step. */
export const STANDALONE_SEGMENT_TIMEOUT_MS = envNum('DSH_SEGMENT_TIMEOUT_MS', 20 * MINUTE)
export const AUTO_RESUME_MAX = envNum('DSH_AUTO_RESUME_MAX', 3, true)
export const AUTO_RESUME_TOTAL_MS = envNum('DSH_AUTO_RESUME_TOTAL_MS', 100 * MINUTE)
export const AUTO_RESUME_WAIT_MS = envNum('DSH_AUTO_RESUME_WAIT_MS', 1200)
export const ASK_TIMEOUT_MS = envNum('DSH_ASK_TIMEOUT_MS', 2 * MINUTE)
