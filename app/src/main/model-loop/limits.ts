/** The loop's limits. The environment is read once; where the settings have a value for a limit, that one wins. */
import type { Settings } from '../../shared/settings'
import { envInteger, envNum } from '../../system/environment'
import { clamp } from '../../system/util'

const MINUTE = 60_000

const MAX_TOOL_ROUNDS = envInteger('DSH_MAX_TOOL_ROUNDS', 30)
const TOOL_RESULT_MAX_CHARS = envInteger('DSH_TOOL_RESULT_MAX_CHARS', 3000, true)
/** Of a result that the model should have whole. */
export const WHOLE_RESULT_MAX_CHARS = 20_000
const TOOL_RESULT_COMPACT_AFTER = envInteger('DSH_TOOL_RESULT_COMPACT_AFTER', 0, true)
/** How long a request of a direct model step may bring nothing. */
export const STANDALONE_SEGMENT_TIMEOUT_MS = envNum('DSH_SEGMENT_TIMEOUT_MS', 20 * MINUTE)
export const AUTO_RESUME_TOTAL_MS = envNum('DSH_AUTO_RESUME_TOTAL_MS', 100 * MINUTE)
/** How long a step waits for a busy provider, in all, before one answer. A class may share one account. */
export const BUSY_PATIENCE_MS = 60 * MINUTE
/** What OpenAI takes; one function beyond it has the whole request refused. */
export const MAX_FUNCTIONS = 128
export const LONGEST_DESCRIPTION = 1024

export type LimitSettings = Pick<Partial<Settings>, 'maxToolRounds' | 'toolResultMaxChars' | 'toolResultCompactAfter'>

/** 0 for a limit that isn't set. */
const setting = (value: unknown): number => Math.max(0, Number(value) || 0)

export const maxToolRounds = (settings: LimitSettings): number =>
  clamp(setting(settings.maxToolRounds) || MAX_TOOL_ROUNDS, 1, 200, MAX_TOOL_ROUNDS)

export const toolResultMaxChars = (settings: LimitSettings): number =>
  clamp(setting(settings.toolResultMaxChars) || TOOL_RESULT_MAX_CHARS, 800, 20_000, TOOL_RESULT_MAX_CHARS)

/** The number of tool rounds after which older results are folded; 0 never folds them. */
export const toolResultCompactAfter = (settings: LimitSettings): number =>
  clamp(setting(settings.toolResultCompactAfter), 0, 100, 0) || TOOL_RESULT_COMPACT_AFTER
