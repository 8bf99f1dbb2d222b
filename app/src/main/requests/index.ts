/**
 * Everything that the page can ask of the main process. Each subject has its handlers in a file or folder of its name
 * beside this one; `desktop.ts` has those that only need the window.
 */

import type { ApiOf } from '../../shared/api'
import type { Services } from '../services'
import { agentRequests } from './agents'
import { workflowRequests } from './agents/workflows'
import { applicationRequests } from './application'
import { backendRequests } from './connections/backend'
import { chatModelRequests } from './connections/chat-models'
import { externalRequests } from './connections/external'
import { mediaRequests } from './connections/media'
import { type Desktop, desktopRequests } from './desktop'
import { distributionRequests } from './distribution'
import { flowRequests } from './flows'
import { documentBaseRequests } from './knowledge/documents'
import { tripleRequests } from './knowledge/triples'
import { settingsRequests } from './settings'
import { projectRequests } from './settings/projects'
import { skillRequests } from './skills'
import { taskRequests } from './tasks'
import { teamRequests } from './teams'
import { managerRequests } from './teams/managers'
import { toolRequests } from './tools'

export const createRequests = (services: Services, desktop: Desktop) => ({
  ...applicationRequests(services),
  ...desktopRequests(desktop),
  ...settingsRequests(services),
  ...projectRequests(services),
  ...skillRequests(services, desktop),
  ...agentRequests(services, desktop),
  ...workflowRequests(services),
  ...documentBaseRequests(services),
  ...tripleRequests(services, desktop),
  ...backendRequests(services),
  ...chatModelRequests(services),
  ...mediaRequests(services),
  ...externalRequests(services),
  ...toolRequests(services, desktop),
  ...flowRequests(services),
  ...taskRequests(services),
  ...teamRequests(services),
  ...managerRequests(services),
  ...distributionRequests(services),
})

export type Requests = ReturnType<typeof createRequests>

/** The type of the page's `quorAPI`. */
export type QuorAPI = ApiOf<Requests>
