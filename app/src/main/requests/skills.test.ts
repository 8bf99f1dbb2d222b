import { expect, test } from 'vitest'
import { fixed, flowServices, toolNode } from '../../../test/support/flows'
import type { Desktop } from './desktop'
import { skillRequests } from './skills'

test('a skill that gets another name keeps its tool nodes and the tools of its flow', async () => {
  const services = flowServices()
  const { flows, skillTools, echo } = services
  const nodes = [toolNode('a', echo.id, { inputs: [fixed('text', '甲')] })]
  const { skillName } = await flows.exportSkill(flows.save({ name: '流程', nodes }).id)
  skillTools.save(skillName, nodes)
  skillTools.save('renamed', [])
  skillRequests(services, {} as Desktop).skillPromoteSystem({ name: skillName, newName: ' renamed ' })
  expect(skillTools.list()).toMatchObject([{ skillName: 'renamed', nodeCount: 1 }])
  expect(flows.toolsOfSkill('renamed')).toMatchObject([{ id: echo.id }])
})
