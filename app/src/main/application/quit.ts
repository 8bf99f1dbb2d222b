/** What has to happen before the process ends. */

import type { Log } from '../../system/common'
import { treesEnded } from '../../system/process-trees'
import { errorText } from '../../system/util'
import type { Services } from '../services'

interface QuitStep {
  name: string
  run(): unknown
}

/** In this order. A service that must save or stop something at the end has its line here. */
export const quitSteps = ({
  remote,
  packageService,
  chatBridge,
  teams,
  notify,
  run,
  skillDev,
  tools,
  external,
  videoModels,
  backend,
  store,
}: Services): QuitStep[] => [
  { name: 'remote control', run: () => remote.stop() },
  { name: 'chat bridge', run: () => chatBridge.close() },
  { name: 'teams', run: () => teams.dispose() },
  { name: 'group robots', run: () => notify.settled() },
  { name: 'save tasks', run: () => run.saveAtQuit() },
  { name: 'end work of tasks', run: () => run.dispose() },
  { name: 'skill development', run: () => skillDev.dispose() },
  { name: 'tools', run: () => tools.dispose() },
  { name: 'plug-ins', run: () => Promise.all([run.disposeMcp(), external.dispose()]) },
  { name: 'downloads', run: () => videoModels.removeUnfinishedDownloads() },
  // One that the platform only found keeps running.
  { name: 'agent backend', run: () => backend.stop() },
  { name: 'installer', run: () => packageService.dispose() },
  { name: 'records', run: () => store.settled() },
  { name: 'processes', run: treesEnded },
]

/** Each step is guarded by itself, so that one that fails never keeps the others, or the process, alive. */
export async function runQuitSteps(steps: QuitStep[], log: Log): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await run()
    } catch (error) {
      log(`[main] quit: ${name} failed: ${errorText(error)}`)
    }
  }
}
