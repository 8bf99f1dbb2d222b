/*
 * Drives the page through one long story with real services behind it and scripted models in place
 * of real ones. A management group is made, gets one more team and a goal, its split and its
 * teams' plans are confirmed, and the round runs to its end. Along the way the page is checked for
 * leftover Chinese, for names and goals turning into markup, and for double clicks that confirm
 * twice. Each step builds on the page and the services as the last one left them, so steps can't
 * be reordered or dropped singly. The chats' messages are compared at the end, when both have
 * everything.
 */
import { expect, onTestFinished, test } from 'vitest'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { management, splitOver } from '../../../../test/support/management'
import { openPage } from '../../../../test/support/page-window'
import { agentInput, planOf, startTeamModels, TEAM_CONNECTION } from '../../../../test/support/team-models'
import { quitSteps, runQuitSteps } from '../../../main/application/quit'

/** The lines that hold Chinese besides the test's names, the scripted models' words and the files' names. */
const platformChinese = (text: string): string[] =>
  text
    .replace(/总目标|分三路|分头写|写甲章|已保存|写的正文|都写完了|可以交|最终交付汇总|[甲一二三做外]/g, '')
    .split('\n')
    .filter(line => /[\u3000-\u303f\u4e00-\u9fff\uff00-\uffef]/.test(line))

test('a group is made in its editor, and takes a goal from its split to its end, in English', async () => {
  await using models = await startTeamModels({ manager: splitOver('一二三'), plan: planOf('甲') })
  const saved: { targetId: string }[] = []
  const bridgeSave = (channel: { targetId: string }) => {
    // `push` returns the new length, so the first save throws and each later one succeeds. Both
    // channels are recorded, and the second is therefore `saved[1]`.
    if (saved.push(channel) === 1) throw new Error('disk full')
    return { channels: [channel] }
  }
  const { page, services, folder, asked } = await openPage({
    lang: 'en',
    live: true,
    answers: { bridgeSave },
  })
  onTestFinished(() => runQuitSteps(quitSteps(services), console.error))
  services.projects.create({ baseDir: folder, name: 'out' })
  const { activeId } = await services.models.save({ ...TEAM_CONNECTION, baseURL: models.baseURL })
  services.agents.save(agentInput('甲', activeId!))
  management(services)
  // Polls, since the page may still be drawing when it is called.
  const expectEnglish = () => expect.poll(() => chineseLeft(page)).toEqual([])

  await page.click('[data-page=teams]')
  await page.click('[data-shows=manager]')
  await page.click('[data-do=manager]')
  // The tag would show up as an element if the name became markup, and the 150 letters without a
  // break would widen the chat if nothing clipped them. Both are checked further down.
  await page.fill('[name=name]', `<i>新群${'W'.repeat(150)}`)
  await page.selectOption('[name=modelConfigId]', { index: 1 })
  await page.fill('[name=memory]', '一条\n两条')
  for (const index of [0, 1]) await page.locator('.managed input').nth(index).check()
  await page.selectOption('[name=bridgeType]', 'wecom')
  await page.click('.save')
  await page.locator('.toast', { hasText: 'disk full' }).waitFor()
  await expectEnglish()
  await page.click('.save')
  await page.locator('[data-do=enter]').first().click()
  const { managers } = services.teams.context
  // Exactly two groups: the one that `management` set up and the new one. The save that failed
  // must not have left a third behind. The memory shows that each line of the field becomes an
  // entry.
  expect(managers).toMatchObject([{}, { id: saved[1]!.targetId, memory: ['一条', '两条'] }])

  // The team's chat is only minimised, so it keeps following its round and its messages can be
  // read at the end.
  await page.click('#team-view [data-do=minimize]')
  await page.click('[data-page=teams]')
  await page.locator('[data-do=enterGroup]').last().click()
  const view = page.locator('#manager-view')
  await view.locator('[data-do=add]').first().click()
  await page.selectOption('[name=teamId]', { index: 1 })
  await expectEnglish()
  await page.click('.dialog .main')
  await view.locator('.group-input').fill('<i>总目标')
  await view.locator('.group-send').click()
  // Two quick clicks may send the confirmation only once, which is counted below.
  await view.locator('[data-do=accept-split]').dblclick()
  const cards = view.locator('.team-confirms [data-id]')
  await expect.poll(() => cards.count()).toBe(3)
  await expectEnglish()
  // A difference of 0 means that nothing in the chat sticks out sideways.
  await expect.poll(() => view.locator('.group-chat').evaluate(chat => chat.scrollWidth - chat.clientWidth)).toBe(0)
  // Read now, because the card disappears once it is answered. Its text is checked at the very
  // end.
  const card = await cards.first().locator('.relayed').innerText()
  // Typed into the second card before the first is answered, to see whether the text survives the
  // redraw.
  await cards.nth(1).locator('input').fill('用蓝色')
  await cards.first().locator('[data-do=accept-team]').click()
  await expect.poll(() => cards.count()).toBe(2)
  // The second half of a double click, on the card that has moved up.
  await cards.first().locator('[data-do=accept-team]').hover()
  // A press with a click count of 2 is what the browser reports for the second click of a double
  // one. It lands on a card the user didn't mean, and must not accept it.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await expect.poll(() => cards.first().locator('input').inputValue()).toBe('用蓝色')
  // One confirmation of the split and one of a team, so neither double click got through twice.
  expect(asked.filter(({ name }) => /^manager(ConfirmPlan|TeamConfirm)$/.test(name))).toHaveLength(2)
  await cards.first().locator('[data-do=accept-team]').click()
  await view.locator('[data-do=authorize]').click()
  await view.locator('[data-do=minimize]').click()
  // One chip for the team's chat and one for the group's, both minimised at this point.
  await expect.poll(() => page.locator('#view-chips button:visible').count()).toBe(2)
  await page.click('[data-view=manager-view]')
  await view.locator('.group-tasks .badge.good').waitFor()
  // What was typed into the card has gone all the way to the models working for that team.
  expect(models.askedOf('甲').some(({ text }) => text.includes('用蓝色'))).toBe(true)
  // Neither the tag in the group's name nor the one in the goal has become an element.
  await expect.poll(() => view.locator('i, .text b').count()).toBe(0)
  await expectEnglish()

  // Messages are left out above: the platform's words in them are English, and those of users and models are not.
  const said = async (chat: string) => (await page.locator(`${chat} .group-message .text`).allTextContents()).join('\n')
  await expect.poll(() => said('#team-view')).toContain('Round over')
  const [ofGroup, ofTeam] = [await said('#manager-view'), await said('#team-view')]
  // The closing words of the group's round belong in the group's chat only.
  expect(ofTeam).not.toContain('Every team has reported back')
  expect(ofGroup).toContain('Every team has reported back')
  expect(ofGroup).toContain('<i>总目标')
  expect(ofTeam).toContain('@甲 Your assignment: 写甲章')
  expect(platformChinese(`${card}\n${ofGroup}\n${ofTeam}`)).toEqual([])
})
