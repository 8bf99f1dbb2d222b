/**
 * What is done with the services once they exist: first steps before the window opens, and slow ones well after it.
 * Each logs its own failure, and the start goes on.
 */

import { removeBegunFiles } from '../../system/begun-files'
import type { Emit, Log } from '../../system/common'
import { getEdition } from '../../system/edition'
import { endOrphans } from '../../system/orphans'
import { lookForPython } from '../../system/python'
import { lookForUserFolders } from '../../system/user-folders'
import type { Services } from '../services'
import { importAgents } from './agent-imports'
import { runStartupHousekeeping } from './housekeeping'

/** The window comes first, not a burst of child processes. */
const BACKEND_DELAY_MS = 2000
const KB_RESTORE_DELAY_MS = 800
const KB_WARM_UP_DELAY_MS = 2500
const HOUSEKEEPING_DELAY_MS = 8000
const PYTHON_DELAY_MS = 1500
const BACKUPS_KEPT_DAYS = 30

export function runStartupWork(services: Services, log: Log, emit: Emit): void {
  const { userDataDir, skills, store, videoModels } = services
  void lookForUserFolders()
  void endOrphans(userDataDir)
  void removeBegunFiles(userDataDir)
  void store.removeUnfinishedWrites()
  void videoModels.removeUnfinishedDownloads()
  if (skills.isHomeSilent) void fillHomeLater(services, log, emit)
  else fillHome(services, log)
}

/** What comes with this version, and with its installer. */
function fillHome({ packageService, skills, tavrin }: Services, log: Log): void {
  openTripleStore(tavrin, log)
  syncSkills(skills, log)
  packageService.autoImportSystemPackage(log)
}

/** On a busy computer, also a disk of its own may take a while to answer. The window doesn't wait for it. */
async function fillHomeLater(services: Services, log: Log, emit: Emit): Promise<void> {
  log('[main] the home folder does not answer yet: skills and packages come later')
  await services.skills.untilHomeAnswers()
  log('[main] the home folder answers')
  fillHome(services, log)
  importAgents(services.agents, log)
  emit('startCompleted', {})
}

/** With that the agents' tool is in the skills folder. No base is read yet: a large one would hold up the window. */
function openTripleStore(tavrin: Pick<Services['tavrin'], 'store' | 'rootDir'>, log: Log): void {
  const fail = (error: unknown) => log(`[main] tavrin init failed: ${(error as Error).message}`)
  try {
    tavrin.store().ensureIndex().catch(fail)
    log(`[main] tavrin ready, root=${tavrin.rootDir()}`)
  } catch (error) {
    fail(error)
  }
}

/** Skills that come with this version. */
function syncSkills(skills: Pick<Services['skills'], 'syncSystemSkills'>, log: Log): void {
  try {
    const { synced, updated, registry } = skills.syncSystemSkills()
    log(`[main] skills synced: installed=${synced} updated=${updated} total=${registry.length}`)
  } catch (error) {
    log(`[main] sync skills failed: ${(error as Error).message}`)
  }
}

/** First the indexes; the embedding service, which takes the machine for a while, comes later. */
export function scheduleKnowledgeBases({ kb }: Pick<Services, 'kb'>, log: Log): void {
  const fail = (error: Error) => log(`[kb] 预热失败: ${error.message}`)
  const warmUp = async () => {
    await kb.restoreOrBuild()
    kb.warmInBackground()
  }
  setTimeout(() => kb.restoreOrBuild().catch(fail), KB_RESTORE_DELAY_MS)
  setTimeout(() => warmUp().catch(fail), KB_WARM_UP_DELAY_MS)
}

export function scheduleHousekeeping({ userDataDir }: Pick<Services, 'userDataDir'>, log: Log): void {
  setTimeout(() => runStartupHousekeeping(userDataDir, log, { days: BACKUPS_KEPT_DAYS }), HOUSEKEEPING_DELAY_MS)
  setTimeout(() => void lookForPython(), PYTHON_DELAY_MS)
}

/** Whether the agent backend starts by itself. The client edition works without it. */
export function wantsBackend({ settings }: Pick<Services, 'settings'>, log: Log): boolean {
  const { autoStartBackend, backendMode, backendPort } = settings.getRaw()
  const autoStart = autoStartBackend !== false
  log(`[main] backendConfig: autoStart=${autoStart} mode=${backendMode} port=${backendPort}`)
  if (getEdition() !== 'client') return autoStart
  log('[main] 客户版：跳过后台启动（仅独立直连模型）')
  return false
}

export function scheduleBackendStart({ backend }: Pick<Services, 'backend'>, log: Log): NodeJS.Timeout {
  return setTimeout(async () => {
    try {
      const { status, error } = await backend.start()
      log(`[main] backend start result: ${status}${error && ` err=${error}`}`)
    } catch (error) {
      log(`[main] backend start failed: ${(error as Error).message}`)
    }
  }, BACKEND_DELAY_MS)
}
