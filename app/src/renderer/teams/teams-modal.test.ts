/*
 * Drives the teams dialog in a real page through Playwright, with the app's services behind it,
 * and checks both what the user sees and what gets stored. The tests open a page through openPage
 * and press buttons found by their data attributes. They wait for a toast or an element before the
 * next step, because saving and redrawing run asynchronously. Stored results are read from the
 * services object that openPage returns, so a text on the screen alone doesn't prove a save.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../test/support/chinese-left'
import { openPage } from '../../../test/support/page-window'
import { scratchDir } from '../../../test/support/scratch'
import { staff, startRobot } from '../../../test/support/teams'
import type { Services } from '../../main/services'

/**
 * Matches any toast containing the text, and takes the first because Playwright refuses to wait on
 * a locator that matches several elements.
 */
const told = (page: Page, text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
/**
 * Dispatched rather than clicked, so it works even while an open dialog covers the button.
 */
const openTeams = (page: Page) => page.dispatchEvent('[data-page=teams]', 'click')

/**
 * Each check polls, since the dialog may still be redrawing. The body must not scroll sideways,
 * and no i or u element may exist, which proves that markup typed into names and duties is shown
 * as text.
 */
async function expectTidy(page: Page): Promise<void> {
  await expect.poll(() => chineseLeft(page)).toEqual([])
  await expect.poll(() => page.$eval('.dialog-body', body => body.scrollWidth - body.clientWidth)).toBe(0)
  await expect.poll(() => page.locator('.dialog i, .dialog u').count()).toBe(0)
}

test('a team is made, edited, given memory and a robot, dissolved, restored and deleted', async () => {
  const rules = join(scratchDir(), 'rules.md')
  // The Windows line break is deliberate: read as memory, the file must give exactly two entries
  // without a stray carriage return.
  writeFileSync(rules, '第一条\r\n第二条')
  const robot = await startRobot()
  const { page, services } = await openPage({ lang: 'en', prepare: staff, answers: { pickFile: () => rules } })
  // Reads the team anew at each call, so an assertion never looks at a copy from before the last
  // save.
  const stored = () => services.teams.get(services.teams.list()[0]!.id)
  await openTeams(page)
  await page.click('[data-shows=custom]')
  await page.click('[data-do=custom]')
  // A tag followed by 400 characters without a space, to try both escaping and overflow in
  // expectTidy.
  await page.fill('[name=name]', `<u>${'投标'.repeat(200)}`)
  await page.click('.choose-rules')
  await told(page, 'rules.md')
  await page.click('.save')
  await told(page, 'Add at least one member')
  // Index 1 is chosen twice to provoke the refusal of a double member. Further down the second row
  // moves to index 2, leaving 1, 2 and 3.
  for (const index of [1, 1, 3]) {
    await page.click('.add-member')
    const row = page.locator('.member-row').last()
    await row.locator('select').selectOption({ index })
    await row.locator('[name=duty]').fill('<i>写')
    await row.locator('[name=tasks]').fill('写一章')
  }
  // Zero has to survive as a real value, while the emptied timeout has to fall back to 1,800,000
  // ms.
  await page.fill('[name=maxRevisions]', '0')
  await page.fill('[name=taskTimeoutMs]', '')
  await page.click('.save')
  await told(page, "can't be in the team twice")
  await page.locator('.member-row select').nth(1).selectOption({ index: 2 })
  await page.locator('.toast').evaluateAll(toasts => toasts.map(toast => toast.remove()))
  await expectTidy(page)
  await page.click('.save')
  await told(page, 'The team is created')
  const { members, pm, policy } = stored()
  expect([members.length, pm.roleRulesFile, policy.maxRevisions, policy.taskTimeoutMs]).toEqual([
    3,
    { name: 'rules.md' },
    0,
    1_800_000,
  ])

  await openTeams(page)
  await page.click('[data-do=editPm]')
  await page.click('.add-memory')
  await told(page, 'Memory read from')
  await page.click('.choose-rules')
  await page.selectOption('[name=notifyType]', 'wecom')
  await page.fill('[name=webhookUrl]', robot.address)
  await page.click('.test-robot')
  await told(page, 'The test message is sent')
  await page.fill('[name=roleRules]', '改过的')
  await page.selectOption('[name=bridgeType]', 'feishu')
  await page.click('.test-bridge')
  await told(page, 'type the App ID')
  await expectTidy(page)
  // Takes back the bridge choice whose test just failed for want of an App ID, so that the save
  // goes without one.
  await page.selectOption('[name=bridgeType]', '')
  await page.click('.save')
  await page.waitForSelector('[data-do=edit]')
  // Sets plug-ins behind the dialog's back. The team editor has no part in them, so its save must
  // leave them as they are.
  services.teams.updatePm(stored().id, { ...stored().pm, pluginIds: ['p1'], notify: stored().notify })
  await page.click('[data-do=edit]')
  await page.fill('[name=pmName]', '老李')
  await page.click('.save')
  await told(page, 'The team is updated')
  expect(stored()).toMatchObject({
    members,
    memory: ['第一条', '第二条'],
    notify: { webhookUrl: robot.address },
    pm: { name: '老李', roleRules: '改过的', pluginIds: ['p1'] },
  })

  await openTeams(page)
  await page.click('.dialog [data-do=dissolve]')
  await page.click('.above .main')
  await page.click('[data-do=restore]')
  await page.waitForSelector('.dialog [data-do=dissolve]')
  await expectTidy(page)
  await page.click('.dialog [data-do=remove]')
  await page.click('.above .main')
  await page.locator('.dialog .empty').waitFor()
})

test('each scenario makes a team from the page, but not without its contract’s writer', async () => {
  // The imported team has nothing but a name, to show that the list and the editor cope with
  // missing parts.
  const prepare = (services: Services) => {
    staff(services)
    services.teams.importSystemTeams([{ name: '残缺' }])
  }
  const { page } = await openPage({ lang: 'en', prepare })
  for (const key of ['video', 'engineering', 'bid', 'research', 'general']) {
    await openTeams(page)
    await page.click('[data-shows=preset]')
    await page.click('[data-do=preset]')
    await page.click(`[data-preset=${key}]`)
    // The first press comes with no role filled, and must bring the refusal instead of a team.
    await page.dispatchEvent('.preset-form .save', 'click')
    await told(page, 'it writes the contract')
    await expectTidy(page)
    await page.locator('[name^=role-]').first().selectOption({ index: 1 })
    await page.click('.preset-form .save')
    await page.waitForSelector('.dialog', { state: 'detached' })
    // Without this the refusal toast of one scenario would satisfy the wait in the next.
    await page.locator('.toast').evaluateAll(toasts => toasts.map(toast => toast.remove()))
  }
  await openTeams(page)
  // Five scenarios and the imported team make six rows.
  await expect.poll(() => page.locator('.team-row').count()).toBe(6)
  await expectTidy(page)
  await page.locator('[data-do=editPm]').last().click()
  await page.waitForSelector('[name=pmName]')
})

test('what was removed from a team is given up only by who says so', async () => {
  const { page, services } = await openPage({ prepare: staff })
  const team = services.teams.save(staff(services).input)
  services.teams.updatePm(team.id, { ...team.pm, memory: '第一条' })
  await openTeams(page)
  // Each round removes something, then closes the editor unsaved. The click on the confirm button
  // fails if no question appears, and the next round needs the team list to be back.
  for (const [editor, removal] of [
    ['edit', '.member-row .danger'],
    ['edit', '.forget-rules'],
    ['editPm', '.clear-memory'],
  ]) {
    await page.click(`[data-do=${editor}]`)
    await page.locator(removal!).last().click()
    await page.click('.dialog-foot [data-close]')
    await page.click('.above .main')
  }
})

test('the dialog opens although one of its lists can’t even be asked for', async () => {
  const { page, services } = await openPage()
  services.teams.save(staff(services).input)
  // Rejects outright instead of resolving to an error answer, which is the harsher way for a call
  // to fail.
  await page.evaluate(() => {
    quorAPI.agentList = () => Promise.reject(new Error('gone'))
  })
  await openTeams(page)
  await page.waitForSelector('.team-row')
})

test('a team that waits for its user says so outside its chat', async () => {
  // One object is shared with the teamList answer, so changing isWaiting below changes what the
  // page reads next.
  const team = { id: 't', name: '标书组', isWaiting: false }
  const { page, push } = await openPage({ answers: { teamList: () => [team] } })
  const expectWaiting = (count: string) =>
    expect.poll(() => page.getAttribute('[data-page=teams]', 'data-waiting')).toBe(count)
  await expectWaiting('0')
  // The count must rise to 1 and fall back to 0, so the mark is seen both to appear and to go.
  for (const status of ['awaiting_confirm', 'running'] as const) {
    team.isWaiting = status === 'awaiting_confirm'
    const round = { id: 'r', status, phase: status, startedAt: 0, openQuestions: [] }
    await push('teamState', { teamId: 't', status: 'active', round, members: [] })
    await expectWaiting(team.isWaiting ? '1' : '0')
  }
})
