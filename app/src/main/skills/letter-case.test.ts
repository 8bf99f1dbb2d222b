import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { skillMachine, skillText, writeFiles } from '../../../test/support/skills'
import type * as paths from '../../system/paths'

vi.mock('../../system/paths', async original => ({
  ...(await original<typeof paths>()),
  nameKey: (name: string) => name.toLowerCase(),
}))

test('on Windows, names that differ in letter case only are one skill', () => {
  const { skills, enabled, disabled, named } = skillMachine()
  writeFiles(enabled, { 'Report/SKILL.md': skillText('report') })
  writeFiles(disabled, { 'REPORT/SKILL.md': skillText('report') })
  const [before] = skills.updateRemark(named('Report').id, 'mine')
  renameSync(join(enabled, 'Report'), join(enabled, 'report'))
  expect(skills.list()).toEqual([{ ...before, name: 'report' }])
})
