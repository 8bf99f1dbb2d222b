/** A scenario: its roles, their contract, and the first memory of its teams. */
import type { PresetRole, TeamPresetView } from '../../../shared/teams'

export interface TeamPreset extends TeamPresetView {
  defaultMemory: string[]
}

export const role = (key: string, name: string, duty: string, tasks: string): PresetRole => ({
  key,
  name,
  contract: false,
  duty,
  tasks,
  suggestedSkills: [],
})

export const author = (...fields: Parameters<typeof role>): PresetRole => ({ ...role(...fields), contract: true })
