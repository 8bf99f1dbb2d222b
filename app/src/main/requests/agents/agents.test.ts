import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { memoryCommon } from '../../../../test/support/memory-common'
import { scratchDir } from '../../../../test/support/scratch'
import type { AppWindow, SaveDialog } from '../../../shell/contract'
import { AgentsService } from '../../agents'
import { agentRequests } from '.'

test('an agent is written to the file that the user chooses, and to none when the dialog is cancelled', async () => {
  const agents = new AgentsService({
    ...memoryCommon(),
    getSettings: () => ({}),
    getModelById: () => undefined,
    listModels: () => [],
    getActiveModel: () => null,
    knownTools: () => [],
    knownSkills: () => [],
    idOfSkill: name => name,
  })
  const [agent] = agents.save({ name: 'Writer', modelConfigId: 'm' })
  const dialogs: SaveDialog[] = []
  let chosen: string | undefined
  const window: Partial<AppWindow> = {
    saveDialog: async dialog => {
      dialogs.push(dialog)
      return chosen
    },
  }
  const { agentExport } = agentRequests({ agents }, { getWin: () => window as AppWindow })

  await expect(agentExport('unknown')).rejects.toThrow('Agent 不存在')
  expect(dialogs).toEqual([])
  expect(await agentExport(agent!.id)).toEqual({ canceled: true })
  expect(dialogs[0]!.defaultName).toBe('Writer.agent.json')
  chosen = join(scratchDir(), 'w.agent.json')
  expect(await agentExport(agent!.id)).toEqual({ canceled: false, filePath: chosen })
  expect(readFileSync(chosen, 'utf8')).toBe(agents.exportPackage(agent!.id))
})
