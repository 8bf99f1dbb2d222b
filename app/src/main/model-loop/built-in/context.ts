/** What the built-in tools need. The task runner's own context fits; so does a small object of another caller. */
import type { Settings } from '../../../shared/settings'
import type { RunContext } from '../../tasks/context'
import type { TripleKnowledgeBases } from '../../tasks/dependencies'

export interface ToolContext
  extends Pick<RunContext, 'log' | 'scriptChildren' | 'pathFixStreak' | 'runningTaskIds' | 'wordCleanupDeferred'> {
  deps: {
    getSettings(): Pick<Partial<Settings>, 'scriptWhitelist'>
    getUserDataDir?(): string
    skills?: { dshSkillsDir?(): string; systemSkillsDir?(): string }
    tavrin?: Pick<TripleKnowledgeBases, 'boundKbs'>
  }
}

/** A tool's arguments as the model sent them, or as they were picked out of broken JSON. */
export type ToolArguments = Record<string, unknown>
