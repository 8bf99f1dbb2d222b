/** Whose records the services see. Each notices a change by itself; this is what the application does beyond that. */
import { GUEST_SCOPE, type Log } from '../../system/common'
import { errorText } from '../../system/util'
import type { Services } from '../services'
import { type FailedImports, importAgents } from './agent-imports'

/** Skills first: the others refer to them. */
const GUEST_MERGES = ['skills', 'agents', 'run', 'teams', 'videoModels'] as const

/** Nobody signs in, so nothing in the window leads here. */
export function changeScope(services: Services, name: string, log: Log): void {
  if (name === services.scope.name) return
  services.scope.name = name
  enterScope(services, log)
}

/** At the start, and after each change. No step's failure keeps the next from running. */
export function enterScope(services: Services, log: Log): FailedImports {
  if (services.scope.name !== GUEST_SCOPE) mergeFromGuest(services, log)
  const failedImports = importAgents(services.agents, log)
  try {
    // Without a credential this stops it.
    services.remote.start()
  } catch (error) {
    log(`[remote] start/stop failed: ${errorText(error)}`)
  }
  return failedImports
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
