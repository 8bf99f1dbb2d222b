/*
 * Leads one page through the life of system items: a team becomes a system team, a skill is
 * renamed, a package is exported, everything is reset, and the package is imported again. The
 * steps build on each other: the later ones need the skill name "renamed" and the folder "pack"
 * that the export writes. Both pickers answer with the variable picked, which must therefore be
 * set before .choose is clicked. On the way, expectTidy checks that the open dialogs are in
 * English and keep their layout.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { chineseLeft } from '../../../test/support/chinese-left'
import { leaveDialogs } from '../../../test/support/dialogs'
import { startModelServer } from '../../../test/support/model-server'
import { openPage } from '../../../test/support/page-window'
import { skillText, writeFiles } from '../../../test/support/skills'
import { STALLS } from '../../../test/support/team-models'
import { staff } from '../../../test/support/teams'
import { quitSteps, runQuitSteps } from '../../main/application/quit'

test('system items are made, edited, exported, reset while they work, and imported again, in English', async () => {
  await using models = await startModelServer(() => STALLS)
  let picked = ''
  // This promise never settles, so the build dialog stays in its progress view while the test
  // looks at it.
  const appBuildPackage = () => new Promise(() => {})
  const window = await openPage({
    lang: 'en',
    live: true,
    answers: { pickFolder: () => picked, pickFile: () => picked, appBuildPackage },
  })
  const { page, services, folder, push } = window
  // Registered before any work starts, so the services are shut down even if a later expectation
  // fails.
  onTestFinished(() => runQuitSteps(quitSteps(services), console.error))
  services.projects.create({ baseDir: folder, name: 'out' })
  // Two hundred skills make the list long, and their text starts with an <i> tag and runs on for
  // 300 characters. Markup that isn't escaped, or text that isn't wrapped or cut, then shows up in
  // expectTidy.
  const skills = Array.from({ length: 200 }, (_, index) => `s${index}`)
  services.skills.importSystemSkills(
    skills.map(name => ({
      name,
      dir: writeFiles(join(folder, name), { 'SKILL.md': skillText(name, `<i>${'长'.repeat(300)}`) }),
    })),
  )
  const { input, modelConfigId } = staff(services, 1, models.baseURL)
  const team = services.teams.save(input)
  const told = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
  // Adds the pixels by which the dialog is too wide to the number of i and u elements in it.
  // Neither can be negative, so a sum of 0 means that both are 0.
  const expectTidy = async () => {
    await expect.poll(() => chineseLeft(page)).toEqual([])
    await expect
      .poll(() =>
        page.$eval('.dialog-body', body => body.scrollWidth - body.clientWidth + body.querySelectorAll('i, u').length),
      )
      .toBe(0)
  }

  await page.click('[data-page=teams]')
  await page.click('[data-shows=system]')
  await page.click('[data-do=system]')
  await expectTidy()
  await page.click('.dialog .main')
  await told('Saved as a system team')
  await leaveDialogs(page)
  await page.getByRole('button', { name: 'System Items' }).click()
  await page.waitForSelector('[data-do=team]')
  await expectTidy()
  await page.locator('[data-do=skill]').first().click()
  // Capitals and blanks aren't allowed in a skill's name. The error must leave the naming dialog
  // open, as the next line fills the same field again.
  await page.fill('[name=name]', 'Not A Name')
  await page.press('[name=name]', 'Enter')
  await page.waitForSelector('.toast.error')
  await page.fill('[name=name]', 'renamed')
  await page.press('[name=name]', 'Enter')
  await page.waitForSelector('[data-id=renamed]')
  await expect.poll(() => page.textContent('#tb-skdev-base')).toContain('renamed')

  await leaveDialogs(page)
  picked = folder
  await push('menuBuildPackage', {})
  await page.click('.choose')
  await expectTidy()
  await page.click('.dialog .main')
  // The message is pushed in Chinese and must appear translated, next to its percentage.
  await push('buildProgress', { phase: 'compress', message: '正在压缩打包…', percent: 85 })
  await expect.poll(() => page.innerText('.build-progress')).toMatch(/Compressing…\s+85%/)
  await push('menuExportPackage', {})
  await page.click('.choose')
  await page.fill('#package-name', 'pack')
  // Clears the whole list through its "all" box before one skill is ticked. If that box did
  // nothing, the export would tell of some 200 skills instead of 1.
  await page.uncheck('[data-group=skillNames] .all')
  await page.check('.dialog [value=renamed]')
  await expectTidy()
  await page.click('.dialog .main')
  await told('skills: 1, agents: 1, teams: 1')
  await leaveDialogs(page)

  // A team run and a single task are both started, so that the reset meets work in progress.
  await services.teams.submit(team.id, { text: 'goal', skipPreReview: true })
  services.run.startTask({ mode: 'manual', modelConfigId, message: 'task' })
  await page.click('[data-page=teams]')
  await page.click('[data-do=enter]')
  await push('menuReset', {})
  await page.check('[name=tasks]')
  await expectTidy()
  await page.click('.dialog .main')
  await told('Everything is reset')
  expect(services.agents.list()).toEqual([])
  // The page must forget too: the team view closes, the task list empties, and the member's name
  // leaves the toolbar.
  await expect.poll(() => page.isVisible('#team-view')).toBe(false)
  await expect.poll(() => page.locator('#task-list .card').count()).toBe(0)
  await expect.poll(() => page.textContent('#tb-agent')).not.toContain('成员')

  // Points at the manifest in the folder named after the package, which the export above has
  // written.
  picked = join(folder, 'pack', '封装清单.json')
  await push('menuImportPackage', {})
  await page.click('.choose')
  await expectTidy()
  await page.click('.dialog .main')
  await told('Imported: skills: 1, agents: 1, teams: 1')
  await expect.poll(() => page.textContent('#tb-agent')).toContain('成员')
})
