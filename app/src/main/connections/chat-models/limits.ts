import { envNum } from '../../../system/environment'

/** How often a step goes on by itself after an interruption. 0 ends all waiting for a lost network too. */
export const AUTO_RESUME_MAX = envNum('DSH_AUTO_RESUME_MAX', 3, true)
/** Before it goes on. A provider that can't be reached is waited for longer each time. */
export const AUTO_RESUME_WAIT_MS = envNum('DSH_AUTO_RESUME_WAIT_MS', 1200)
