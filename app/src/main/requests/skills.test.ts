/*
 * Checks that a skill renamed through skillPromoteSystem takes along what other services store
 * under its name. Both tests fill the services under the old name, rename once, and then read the
 * results back from the same services. The desktop is an empty object, because a promotion doesn't
 * use it.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fixed, flowServices, toolNode } from '../../../test/support/flows'
import { skillText, writeFiles } from '../../../test/support/skills'
import type { Desktop } from './desktop'
import { skillRequests } from './skills'

test('a skill that gets another name keeps its tool nodes and the tools of its flow', async () => {
  const services = flowServices()
  const { flows, skillTools, echo } = services
  const nodes = [toolNode('a', echo.id, { inputs: [fixed('text', '甲')] })]
  const { skillName } = await flows.exportSkill(flows.save({ name: '流程', nodes }).id)
  skillTools.save(skillName, nodes)
  // The new name already has an entry, an empty one. The single entry with one node expected below
  // shows that the moved nodes replace it.
  skillTools.save('renamed', [])
  // The blanks around the new name are deliberate: the expectations look for the name without
  // them.
  skillRequests(services, {} as Desktop).skillPromoteSystem({ name: skillName, newName: ' renamed ' })
  expect(skillTools.list()).toMatchObject([{ skillName: 'renamed', nodeCount: 1 }])
  expect(flows.toolsOfSkill('renamed')).toMatchObject([{ id: echo.id }])
})

test('the tools, local commands and whitelist entries of its scripts follow it, and those of a neighbour stay', async () => {
  const services = flowServices()
  const { skills, skillTools, tools, settings } = services
  const scriptOf = (skill: string) => join(skills.dshSkillsDir(), skill, 'scripts', 'sum.js')
  // The neighbour's name begins with the renamed one, so a rename that compared only the start of
  // names or paths would wrongly carry it along.
  for (const name of ['old', 'old-2']) {
    const files = { 'SKILL.md': skillText(name), 'scripts/sum.js': `console.log('${name} ran')` }
    await skills.installFromDir(writeFiles(join(services.folder, name), files), true)
    await skillTools.programsToTools(name, ['scripts/sum.js'])
    settings.localCommandsSave({ pattern: name, script: scriptOf(name), sourceSkill: name })
    settings.scriptWhitelistAdd({ path: scriptOf(name) })
  }
  // Looked up before the rename, while the tool still has its old name. The id and the function
  // name have to survive, since callers hold on to them.
  const { id, fnName } = tools.list().find(({ name }) => name === '技能脚本 old · sum')!
  skillRequests(services, {} as Desktop).skillPromoteSystem({ name: 'old', newName: 'new' })

  // The script's text was written at installation and still says "old", so this output shows that
  // the tool runs the same script from its new folder.
  expect((await tools.invoke(id)).result).toMatchObject({ ok: true, stdout: expect.stringContaining('old ran') })
  expect(tools.get(id)).toMatchObject({ name: '技能脚本 new · sum', desc: expect.stringContaining('「new」'), fnName })
  // Turning the same script into a tool again must find the existing one and update it; a created
  // entry would mean that the link between tool and script was lost.
  expect(await skillTools.programsToTools('new', ['scripts/sum.js'])).toMatchObject({ created: [], updated: [{ id }] })
  expect(await skillTools.programsToTools('old-2', ['scripts/sum.js'])).toMatchObject({ created: [] })
  expect(settings.localCommandsList()).toMatchObject(
    ['new', 'old-2'].map(name => ({ script: scriptOf(name), sourceSkill: name, exists: true, changed: false })),
  )
  expect(settings.scriptWhitelistList()).toMatchObject(
    ['new', 'old-2'].map(name => ({ path: scriptOf(name), fingerprintOk: true })),
  )
})
