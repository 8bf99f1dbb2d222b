/**
 * What is done once the services exist, before the window opens. Each step logs its own failure, and the start goes on.
 */
import type { Log } from './common'
import type { Services } from './services'

export function runStartupWork({ agents }: Pick<Services, 'agents'>, log: Log): void {
  importAgents(agents, log)
}

/** Agents that somebody has put into the import folder. */
function importAgents(agents: Pick<Services['agents'], 'scanImports'>, log: Log): void {
  try {
    const { imported, importedNames, failed } = agents.scanImports()
    if (imported > 0) log(`[main] agent imports: ${imported} → ${importedNames.join(', ')}`)
    if (failed.length > 0) {
      log(`[main] agent import failed: ${failed.map(({ file, error }) => `${file}(${error})`).join('; ')}`)
    }
  } catch (error) {
    log(`[main] agent scanImports failed: ${(error as Error).message}`)
  }
}
