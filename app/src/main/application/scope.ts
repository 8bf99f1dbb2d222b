/** Whose records the services see. Each notices a change by itself; this is what the application does beyond that. */
import { GUEST_SCOPE, type Log } from '../../system/common'
import { errorText } from '../../system/util'
import type { Services } from '../services'

/** Skills first: the others refer to them. */
const GUEST_MERGES = ['skills', 'agents', 'run', 'teams', 'videoModels'] as const

/** Nobody signs in, so nothing in the window leads here. */
export function changeScope(services: Services, name: string, log: Log): void {
  if (name === services.scope.name) return
  services.scope.name = name
  enterScope(services, log)
}

/** At the start, and after each change. No step's failure keeps the next from running. */
export function enterScope(services: Services, log: Log): void {
  if (services.scope.name !== GUEST_SCOPE) mergeFromGuest(services, log)
  importAgents(services.agents, log)
  try {
    // Without a credential this stops it.
    services.remote.start()
  } catch (error) {
    log(`[remote] start/stop failed: ${errorText(error)}`)
  }
}

function mergeFromGuest(services: Services, log: Log): void {
  for (const label of GUEST_MERGES) {
    try {
      services[label].mergeFromGuest()
    } catch (error) {
      log(`[main] mergeFromGuest(${label}) failed: ${errorText(error)}`)
    }
  }
}

/** Agents that somebody has put into the import folder. */
function importAgents(agents: Pick<Services['agents'], 'scanImports'>, log: Log): void {
  try {
    const { imported, importedNames, failed } = agents.scanImports()
    if (imported > 0) log(`[main] agent imports: ${imported} → ${importedNames.join(', ')}`)
    if (failed.length > 0) {
      log(`[main] agent import failed: ${failed.map(({ file, error }) => `${file} (${error})`).join('; ')}`)
    }
  } catch (error) {
    log(`[main] agent scanImports failed: ${(error as Error).message}`)
  }
}
