/**
 * What English mode knows of the texts that the page builds in Chinese: one module for each area, each a list of a
 * Chinese phrase and its English replacement. A sentence with a value inside is given as the pieces around it, with
 * the blanks that the English needs. The English may hold no Chinese character and no full-width sign.
 */

import type { Phrases } from '../phrase'
import { agents } from './agents'
import { chat } from './chat'
import { chatModels } from './chat-models'
import { desktop } from './desktop'
import { documentBases } from './document-bases'
import { documentSteps } from './document-steps'
import { external } from './external'
import { failures } from './failures'
import { flowMessages } from './flow-messages'
import { flows } from './flows'
import { frame } from './frame'
import { mainDocument } from './main-document'
import { managers } from './managers'
import { media } from './media'
import { news } from './news'
import { packages } from './packages'
import { presetRules } from './preset-rules'
import { projects } from './projects'
import { refusals } from './refusals'
import { settings } from './settings'
import { skillDevelopment } from './skill-development'
import { skillTools } from './skill-tools'
import { skills } from './skills'
import { taskExtras } from './task-extras'
import { taskPanel } from './task-panel'
import { teamChat } from './team-chat'
import { teams } from './teams'
import { toolMessages } from './tool-messages'
import { tools } from './tools'
import { triples } from './triples'

export const PHRASES: Phrases = [
  ...agents,
  ...chat,
  ...desktop,
  ...documentSteps,
  ...external,
  ...failures,
  ...flows,
  ...flowMessages,
  ...skillTools,
  ...frame,
  ...documentBases,
  ...mainDocument,
  ...chatModels,
  ...news,
  ...media,
  ...teams,
  ...managers,
  ...packages,
  ...presetRules,
  ...projects,
  ...refusals,
  ...settings,
  ...skills,
  ...skillDevelopment,
  ...taskExtras,
  ...taskPanel,
  ...toolMessages,
  ...tools,
  ...triples,
  ...teamChat,
]
