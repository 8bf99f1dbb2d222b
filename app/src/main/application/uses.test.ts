/*
 * Checks who is named as a user of a record, and how exported skills and steps keep up with what
 * they were made from. The shared start is a flow with one tool, exported as a skill, and an agent
 * that has both. The tests then change or extend that and compare the answer of usesOf, or read
 * the installed SKILL.md from disk. Saving goes through the request handlers where their reply
 * matters, since that reply names edited skills and those who lost a parameter.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addScript, fixed, flowServices, toolNode } from '../../../test/support/flows'
import { writeFiles } from '../../../test/support/skills'
import type { Desktop } from '../requests/desktop'
import { flowRequests } from '../requests/flows'
import { toolRequests } from '../requests/tools'
import { usesOf } from './uses'

async function exportedFlow() {
  const services = flowServices()
  const { flows, skills, agents, echo } = services
  const { id } = flows.save({ name: 'Alpha', nodes: [toolNode('a', echo.id)] })
  const { skillName } = await flows.exportSkill(id)
  const skill = skills.list().find(({ name }) => name === skillName)!
  agents.save({ name: '甲', modelConfigId: 'm', skillIds: [skill.id], toolIds: [echo.id] })
  // Reads the disk anew at each call, so a test sees what the last save wrote. Without a name it
  // reads the skill of the first export, also after the flow is renamed.
  const installed = (name = skillName) => readFileSync(join(skills.dshSkillsDir(), name, 'SKILL.md'), 'utf8')
  return { ...services, id, skill, installed, save: flowRequests(services).flowSave }
}

test('the skills of a flow follow its changes, also under a former name, but not over what somebody has edited', async () => {
  const { flows, skills, id, skill, installed, save, ...services } = await exportedFlow()
  const other = addScript(services, 'other', 'return 1')
  const changed = { ...flows.existing(id), name: 'Beta', nodes: [toolNode('a', other.id)] }
  expect(await save(changed)).toMatchObject({ editedSkills: [] })
  expect(installed()).toContain(`# Beta\n`)
  // The new name gives a second skill, beta-…, beside the first. From here one flow has two skills
  // to keep up to date.
  const { skillName } = await flows.exportSkill(id)
  expect(skillName).toMatch(/^beta-/)
  for (const name of [skill.name, skillName]) {
    expect(installed(name)).toContain(other.fnName)
    expect(flows.toolsOfSkill(name)).toMatchObject([{ id: other.id }])
  }
  // Only the first skill is edited by hand. The next save must name it and leave it alone, yet
  // still bring the new description to the second.
  writeFiles(join(skills.dshSkillsDir(), skill.name), { 'SKILL.md': `${installed()}我的补充` })
  expect(await save({ ...changed, desc: '改了' })).toMatchObject({ editedSkills: [skill.name] })
  expect(installed()).toContain('我的补充')
  expect(installed(skillName)).toContain('改了')
})

test('before anything goes, all who would lose it are named', async () => {
  const services = await exportedFlow()
  const { id, skill, echo } = services
  services.workflows.save({
    name: '乙',
    steps: [{ type: 'manual', modelConfigId: 'm', toolIds: [echo.id], skillIds: [skill.id] }],
  })
  services.skillTools.save(skill.name, [toolNode('n', echo.id, { inputs: [fixed('text', 1)] })])
  const users = [
    { by: 'agent', name: '甲' },
    { by: 'workflow', name: '乙' },
  ]
  expect(usesOf(services, echo.id)).toEqual([
    ...users,
    { by: 'flow', name: 'Alpha' },
    { by: 'skill', name: skill.name },
  ])
  expect(usesOf(services, skill.id)).toEqual(users)
  // No agent or workflow holds the flow's own id. They are found through the exported skill, which
  // is why it comes first and its users follow.
  expect(usesOf(services, id)).toEqual([{ by: 'skill', name: skill.name }, ...users])
  expect(usesOf(services, 'm')).toEqual(users)
  expect(usesOf(services, 'other')).toEqual([])
})

test('who loses a plug-in also loses the tools that were imported from it', async () => {
  const services = flowServices()
  const { external, tools, agents, flows } = services
  const plugin = external.savePlugin({ name: '仓库', command: 'node' }).plugins[0]!
  const input = { pluginId: plugin.id, pluginName: plugin.name, toolName: 'stock', toolDescription: '查库存' }
  const tool = tools.importFromMcp(input)
  const [service] = external.saveHttpService({ name: 'ERP', baseUrl: 'http://a' }).httpServices
  agents.save({ name: '甲', modelConfigId: 'm', toolIds: [tool.id] })
  agents.save({ name: '乙', modelConfigId: 'm', pluginIds: [plugin.id, service!.id] })
  flows.save({ name: '盘点', nodes: [toolNode('a', tool.id)] })
  // 甲 and 盘点 hold only the imported tool, 乙 only the plug-in itself. The tool's id is searched for
  // along with the plug-in's, so all three are found, and the tool is named last.
  expect(usesOf(services, plugin.id).map(({ name }) => name)).toEqual(['甲', '乙', '盘点', tool.name])
  expect(usesOf(services, service!.id)).toEqual([{ by: 'agent', name: '乙' }])
})

test('steps follow the parameters of their tool to new names, and who loses one is named', async () => {
  const { flows, skillTools, installed, id, skill, echo, ...services } = await exportedFlow()
  const { toolSave } = toolRequests({ flows, skillTools, ...services }, {} as Desktop)
  const nodes = [toolNode('a', echo.id, { inputs: [fixed('text', '甲'), fixed('more', '乙')] })]
  await flowRequests({ flows, skillTools, ...services }).flowSave({ ...flows.existing(id), nodes })
  skillTools.save(skill.name, nodes)
  const [text, more] = echo.params
  // Nothing but the name differs, so the value 乙 has to move from "more" to "rest" and nobody
  // loses anything. Leaving the parameter out, as the last step does, names both the flow and the
  // skill.
  const renamed = [text!, { ...more!, name: 'rest' }]
  expect(await toolSave({ ...echo, params: renamed })).toMatchObject({ lostBy: [] })
  const inputs = [fixed('text', '甲'), fixed('rest', '乙')]
  expect([flows.existing(id), skillTools.read(skill.name)]).toMatchObject([
    { nodes: [{ inputs }] },
    { nodes: [{ inputs }] },
  ])
  expect(installed()).toContain('rest=常量「乙」')
  expect(await toolSave({ ...echo, params: [text!] })).toMatchObject({ lostBy: ['Alpha', skill.name] })
})
