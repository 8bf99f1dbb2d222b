/** Requests that the application answers by itself. */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { editionLabel, getEdition, getLang } from '../../system/edition'
import { errorText } from '../../system/util'
import { emptyLeftovers } from '../application/leftovers'
import { usesOf } from '../application/uses'
import type { Services } from '../services'

/** What a reset clears beside the things that it always does. */
export interface ResetScope {
  kb?: boolean
  projects?: boolean
  tasks?: boolean
  /** Nothing but what earlier deletions have left on the disk. */
  onlyLeftovers?: boolean
}

export interface PageError {
  level?: string
  msg: string
  stack?: string
}

export const applicationRequests = (services: Services) => ({
  editionGet: () => {
    const edition = getEdition()
    const lang = getLang()
    return { edition, lang, label: editionLabel(edition, lang) }
  },

  /** When a step fails, those before it stay done and those after it aren't tried. */
  appReset: async ({ kb, projects, tasks, onlyLeftovers }: ResetScope = {}) => {
    if (onlyLeftovers) {
      await emptyLeftovers(services)
      return { ok: true }
    }
    services.skills.reset()
    services.tavrin.layBridge()
    services.agents.reset()
    services.teams.reset()
    // Nobody waits for the default base's index.
    if (kb) services.kb.reset().catch(error => services.log(`[kb] 重置失败: ${errorText(error)}`))
    if (projects) services.projects.reset()
    if (tasks) await services.run.resetTasks()
    return { ok: true }
  },

  usesOf: (id: string) => usesOf(services, id),

  uiLog: ({ level = 'info', msg = '', stack = '' }: Partial<PageError> = {}) => {
    const message = `[${new Date().toISOString()}] ${level} ${String(msg).slice(0, 2000)}`
    const trace = String(stack ?? '').slice(0, 4000)
    try {
      appendFileSync(join(services.userDataDir, 'ui-error.log'), `${message}${trace && `\n${trace}`}\n`)
    } catch {
      // The page has shown the error; a full disk must not add another one.
    }
    return true
  },
})
