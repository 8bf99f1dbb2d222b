/** What the built-in tools need, and what all their calls in one process share. */
import type { ChildProcess } from 'node:child_process'
import type { Settings } from '../../../shared/settings'
import type { Log } from '../../../system/common'

interface ToolDependencies {
  getSettings(): Pick<Partial<Settings>, 'scriptWhitelist'>
  getUserDataDir(): string
  skills: { dshSkillsDir(): string; systemSkillsDir?(): string }
  /** Without any, only the folder of the call counts. */
  projects?: { current(): { dir: string } | null }
  tavrin?: { boundKbs(ids: string[]): { id: string; name: string }[]; rootDir(): string }
}

export interface ToolContext<Dependencies extends ToolDependencies = ToolDependencies> {
  deps: Dependencies
  log: Log
  /** The ids of the callers that are at work in this process. */
  runningTaskIds: Set<string>
  /** Running scripts by the id of whoever started them; '__unknown__' for those without one. */
  scriptChildren: Map<string, Set<ChildProcess>>
  /** How often a path had to be corrected, by tool and folder. */
  pathFixStreak: Map<string, number>
  /** A clean-up of windowless Word processes waits until nobody is at work. */
  wordCleanupDeferred: boolean
}

export const createToolContext = <Dependencies extends ToolDependencies>(
  deps: Dependencies,
  log: Log,
): ToolContext<Dependencies> => ({
  deps,
  log,
  runningTaskIds: new Set(),
  scriptChildren: new Map(),
  pathFixStreak: new Map(),
  wordCleanupDeferred: false,
})

/** A tool's arguments as the model sent them, or as they were picked out of broken JSON. */
export type ToolArguments = Record<string, unknown>
