/*
 * Takes one goal through the team chat, from the message to the finished Word file. Scripted
 * models hold the order of events: 甲 and 乙 save only once both have been asked, and 丙, which gets
 * their files, stalls at first, so that the application is killed while 丙 is at work. After the
 * restart "继续" takes the round up again. The models outlive the kill, so their list of requests
 * covers both runs and shows what was asked twice.
 */
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { enterTeamChat, foundTeams } from './support/team-chat'
import { planOf, STALLS, saves, startTeamModels } from './support/team-models'
import { paragraphsOf } from './support/word'

test('from the page a goal becomes a file, though the application is killed on the way', async () => {
  const together = Promise.withResolvers<void>()
  await using models = await startTeamModels({
    plan: planOf('甲 乙 丙<甲乙', { openQuestions: ['用哪版封面？'] }),
    // Neither ends unless both are asked at once.
    甲: () => together.promise.then(() => saves('甲.md', '甲写的正文')),
    乙: () => {
      together.resolve()
      return saves('乙.md', '乙写的正文')
    },
    // The stalled first turn keeps the round open for the kill; a later turn saves the file.
    丙: ({ turn }) => (turn === 0 ? STALLS : saves('丙.md', '丙写的正文')),
  })
  const application = await startApplication()
  await foundTeams(application, models.baseURL)
  const send = async (text: string) => {
    await application.page.fill('.group-input', text)
    await application.page.press('.group-input', 'Enter')
  }
  const shown = (selector: string) => expect.poll(() => application.page.innerText(`#team-view ${selector}`))

  let { page } = application
  await enterTeamChat(page)
  await send('写技术标，要 Word')
  await page.click('text=✅ 确认执行')
  await page.locator('.toast', { hasText: '请先在输入框里逐条回复' }).waitFor()
  // The open question has no reply yet, so confirming is turned down and no member of the team has
  // been asked.
  expect(models.asked.map(({ who }) => who)).toEqual(['preReview', 'plan'])
  await page.fill('.group-confirm input', '蓝色的')
  await page.click('text=✅ 确认执行')
  await shown('.team-live').toMatch(/丙[\s\S]*写到一半/)
  await shown('.team-status').toContain('正在执行：丙')
  const { text, folder: own } = models.askedOf('丙')[0]!
  // The parent of 丙's own folder, which also holds those of 甲 and 乙.
  const folder = dirname(own)
  expect(text).toContain(`${join(folder, '甲', '甲.md')}；${join(folder, '乙', '乙.md')}`)
  await page.click('text=📈 汇报进展')
  await shown('.group-messages').toContain('· 乙：done')

  await application.kill()
  await application.start()
  // The restart brings a new page. `send` and `shown` read `application.page` at each call and
  // need no change.
  page = application.page
  await enterTeamChat(page)
  await shown('.group-messages').toContain('上次任务因中断未完成')
  await send('继续')
  await shown('.group-tasks').toMatch(/完成\s+调用 3 个主业务Agent｜模型 4 次/)
  // 甲 and 乙 stand here once, so their work survived the kill, while 丙 was asked again. Sorted,
  // because the two that run side by side may be asked in either order.
  expect(
    models.asked
      .slice(2)
      .map(({ who }) => who)
      .sort(),
  ).toEqual(['again', 'merge', 'review', '丙', '丙', '乙', '甲'])
  await page.getByRole('button', { name: '📎 技术标.docx' }).click()
  const file = join(folder, '技术标.docx')
  await expect.poll(() => application.opened()).toEqual([{ path: file }])
  // Each member's text is in the document exactly once; their order isn't checked.
  expect(
    paragraphsOf(file)
      .join()
      .match(/.写的正文/g)
      ?.sort(),
  ).toEqual(['丙写的正文', '乙写的正文', '甲写的正文'])
})
