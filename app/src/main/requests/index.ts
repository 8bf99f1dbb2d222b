/**
 * Everything that the page can ask of the main process. Each service has a group of handlers in a file beside this
 * one.
 */

import type { ApiOf } from '../../shared/api'
import type { Services } from '../services'
import { agentRequests } from './agents'
import { applicationRequests } from './application'
import { backendRequests } from './backend'
import { type Desktop, desktopRequests } from './desktop'
import { distributionRequests } from './distribution'
import { externalRequests } from './external'
import { flowRequests } from './flows'
import { knowledgeBaseRequests } from './knowledge-bases'
import { managerRequests } from './managers'
import { modelRequests } from './models'
import { projectRequests } from './projects'
import { settingsRequests } from './settings'
import { skillRequests } from './skills'
import { taskRequests } from './tasks'
import { teamRequests } from './teams'
import { toolRequests } from './tools'
import { tripleRequests } from './triples'
import { videoModelRequests } from './video-models'
import { workflowRequests } from './workflows'

export const createRequests = (services: Services, desktop: Desktop) => ({
  ...applicationRequests(services),
  ...desktopRequests(desktop),
  ...settingsRequests(services),
  ...projectRequests(services),
  ...skillRequests(services, desktop),
  ...agentRequests(services, desktop),
  ...workflowRequests(services),
  ...knowledgeBaseRequests(services),
  ...tripleRequests(services, desktop),
  ...backendRequests(services),
  ...modelRequests(services),
  ...videoModelRequests(services),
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
