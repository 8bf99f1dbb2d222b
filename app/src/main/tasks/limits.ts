/** The runner's limits. Most can be changed through the environment, which is read once. */
import { envInteger, envNum } from '../../system/environment'

const MINUTE = 60_000

export const STEP_TIMEOUT_MS = 120 * MINUTE
export const FIRST_TOKEN_TIMEOUT_MS = 10 * MINUTE
/** From this many events on, a step's streamed pieces are merged. */
export const MAX_STEP_EVENTS = envInteger('DSH_MAX_STEP_EVENTS', 1500)
export const EVENT_HEARTBEAT_CHARS = envInteger('DSH_EVENT_HEARTBEAT_CHARS', 4096)
/** Events that a finished step keeps. */
export const KEEP_EVENTS_DONE = envInteger('DSH_KEEP_EVENTS_DONE', 200)
export const SAVE_DEBOUNCE_MS = envInteger('DSH_SAVE_DEBOUNCE_MS', 500, true)
export const TASK_DETAIL_KEEP_COUNT = envInteger('DSH_TASK_DETAIL_KEEP_COUNT', 30)
export const TASK_DETAIL_KEEP_DAYS = envInteger('DSH_TASK_DETAIL_KEEP_DAYS', 30)
export const ASK_TIMEOUT_MS = envNum('DSH_ASK_TIMEOUT_MS', 2 * MINUTE)
