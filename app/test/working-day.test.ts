/** From an empty data folder to a team's Word file, and on to a colleague's machine, all through the page. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { leaveDialogs } from './support/dialogs'
import { scriptedPlugin } from './support/external'
import { callTools, type ModelRequest, type Reply, startModelServer } from './support/model-server'
import { PATIENCE_MS } from './support/patience.mts'
import type { RunningApplication } from './support/running-application'
import { skillText, writeFiles } from './support/skills'
import { json, planOf } from './support/team-models'
import { openTools } from './support/tools-dialog'
import { paragraphsOf } from './support/word'

/**
 * One scripted model server plays every model, for the first machine and for the colleague's. The
 * test builds a skill, a knowledge base, an external tool, two agents and a team through the page,
 * checks the delivered Word file, then packs the team and runs it on a second application.
 * `answer` picks its reply from phrases in the prompt, and `deskOf` ties the page's recurring
 * gestures to one application. This expression takes the shortest stretch up to 米, so it finds the
 * rule itself, but not the goal or the task that merely mention the subject.
 */
const PASSAGE = /脚手架立杆间距不得大于\S+?米/

/** The members know nothing by themselves: each repeats what the platform has given it. */
function answer({ body }: ModelRequest): Reply {
  const text = JSON.stringify(body.messages)
  const last = body.messages.at(-1)!
  // Must come before the checks on roles: the conversation still holds the role and the tool's
  // name, so the price member would otherwise call its tool again and again.
  if (last.role === 'tool') return [`钢管报价：${last.content}`]
  if (text.includes('你是任务预审员')) return json({ ok: true })
  if (text.includes('哪几行是要交出的正文')) return ['1-1']
  if (text.includes('【汇总规则】')) return json({ mergedDoc: '略', verdict: 'delivered', summary: '方案已汇总。' })
  if (text.includes('关于 dependsOn'))
    return planOf(
      '规范员 询价员',
      {},
      { 规范员: { task: '摘录脚手架立杆间距的规定' }, 询价员: { task: '查询钢管报价' } },
    )
  // The rule is repeated only if it stands in the messages. The fallback words therefore show in
  // the file that the knowledge base contributed nothing.
  if (text.includes('【你的角色】规范员')) return [PASSAGE.exec(text)?.[0] ?? '没有找到规定']
  if (text.includes('【你的角色】询价员'))
    return text.includes('tool_echo') ? callTools(['tool_echo', { text: '4200元' }]) : ['没有报价']
  return ['好']
}

function deskOf(application: RunningApplication) {
  const { page } = application
  const press = (name: string) => page.getByRole('button', { name }).first().click()
  const told = (text: string) => page.locator('.toast', { hasText: text }).last().waitFor()
  const close = () => leaveDialogs(page)
  // The last match is filled, because a form can hold the same field several times: in the team's
  // form, this is the row of the member just added.
  const fill = async (values: Record<string, string>, within = '.dialog') => {
    for (const [name, value] of Object.entries(values))
      await page.locator(`${within} [name=${name}]`).last().fill(value)
  }
  return {
    page,
    press,
    told,
    close,
    fill,
    async connectModel(baseURL: string) {
      await page.click('[data-page=models]')
      await fill({ name: '主力模型', provider: 'local', model: 'scripted', baseURL, apiKey: 'sk-day' })
      await page.click('.dialog .test')
      // The dialog is left only once the connection shows as the active card.
      await page.waitForSelector('#saved-models .card.on')
      await close()
    },
    async fromFileMenu(item: string) {
      await page.locator('.menu-title').first().click()
      await page.getByRole('menuitem', { name: item }).click()
    },
    /** In the team's chat. Answers the delivered file's text. */
    async reachGoal() {
      await page.fill('.group-input', '编制脚手架专项方案，包含规范要求和材料报价，输出 Word')
      await page.press('.group-input', 'Enter')
      await press('✅ 确认执行')
      await page.waitForSelector('.group-tasks .badge.good')
      const [team] = answered(await application.request('teamList'))
      // The badge has been awaited by now, so the first entry of the history is taken as the run
      // just finished, and its file can be read.
      return paragraphsOf(answered(await application.request('teamGet', team!.id)).history[0]!.finalFile!).join('\n')
    },
  }
}

test('a working day', { timeout: 8 * PATIENCE_MS }, async () => {
  await using provider = await startModelServer(answer)
  const application = await startApplication()
  const { page, press, told, close, fill, ...desk } = deskOf(application)
  const { documents } = application
  await desk.connectModel(provider.baseURL)

  await page.click('[data-page=skills]')
  await page.click('[data-do=upload]')
  await application.choose(
    join(writeFiles(join(documents, 'writing'), { 'SKILL.md': skillText('writing') }), 'SKILL.md'),
  )
  await told('技能上传成功')
  await close()

  await page.click('[data-page=kb]')
  await press('＋ 新建知识库')
  await fill({
    name: '施工规范',
    root: writeFiles(join(documents, '规范'), { '脚手架.md': '# 脚手架\n脚手架立杆间距不得大于1.8米。' }),
  })
  await press('创建并建立索引')
  await page.locator('.dialog .card[data-id]', { hasText: '施工规范' }).waitFor()
  await close()

  const { plugin } = scriptedPlugin('market')
  await page.click('[data-page=external]')
  await fill({ name: '行情', command: plugin.command, args: plugin.args.join(' ') }, '#external-plugins')
  await press('保存插件')
  await told('插件已保存')
  await close()
  await openTools(page)
  await press('📥 导入外部工具')
  await press('读取工具清单')
  await page.waitForSelector('.plugin-tools input')
  await press('导入选中')
  await page.locator('#dialog-title', { hasText: '导入外部工具' }).waitFor({ state: 'detached' })
  await page.waitForSelector('.tool-list .card')
  await close()

  await page.click('[data-page=agents]')
  for (const name of ['规范员', '询价员']) {
    // The inputs lie in folds that may be closed, so waiting for them to be visible could take
    // forever. Being attached is enough.
    await page.locator('[data-binding=toolIds] input').first().waitFor({ state: 'attached' })
    // The handles are collected before the first click. A locator would be evaluated anew each
    // time, and its matches would shift as opened folds drop out of `:not([open])`.
    for (const fold of await page.locator('.dialog .fold:not([open]):has([data-binding]) > summary').elementHandles())
      await fold.click()
    for (const label of ['writing', '施工规范', 'echo'])
      await page.locator('[data-binding] .check', { hasText: label }).first().click()
    await page.locator('.dialog [name=name]').first().fill(name)
    await page.keyboard.press('Enter')
    // An emptied name shows that the agent was taken. Without this wait, the next round could tick
    // and fill a form that is about to be cleared.
    await expect.poll(() => page.locator('.dialog [name=name]').first().inputValue()).toBe('')
  }
  await close()

  await page.click('[data-page=teams]')
  await page.click('[data-shows=custom]')
  await page.click('[data-do=custom]')
  await page.waitForSelector('[name=pmName]')
  await fill({ name: '方案编制组' })
  for (const [label, duty] of [
    ['规范员', '查规范'],
    ['询价员', '查价格'],
  ] as const) {
    // Adds a row before choosing, so that `last()` below means this member and not the one before.
    await page.click('.add-member')
    await page.locator('[name=agentId]').last().selectOption({ label })
    await fill({ duty, tasks: `${duty}，写成一章` })
  }
  await page.check('[name=kbEnabled]')
  await page.click('.save')
  const delivered = await desk.reachGoal()
  expect(delivered).toContain('脚手架立杆间距不得大于1.8米')
  // The model asked the tool to echo only "4200元". The prefix must have come from the plugin,
  // which proves that the call really reached it.
  expect(delivered).toContain('market:4200元')

  await page.click('#team-view [data-do=close]')
  await page.click('[data-page=teams]')
  await page.click('[data-shows=system]')
  await page.click('[data-do=system]')
  await press('保存为系统多Agent团队')
  await page.waitForSelector('.team-row')
  await desk.fromFileMenu('封装并另存')
  await press('选择文件夹')
  await application.choose(documents)
  await expect.poll(() => page.inputValue('#package-path')).toBe(documents)
  await page.fill('#package-name', '方案包')
  await page.click('.dialog .main')
  // The counts match what was built above: the skill "writing", the two agents and their team.
  await told('系统技能 1 个、系统Agent 2 个、系统团队 1 个')

  const second = await startApplication()
  const colleague = deskOf(second)
  await colleague.connectModel(provider.baseURL)
  await colleague.fromFileMenu('导入封装包')
  await colleague.press('选择文件')
  await second.choose(join(documents, '方案包', '封装清单.json'))
  // The chosen path arrives in the field some time after the choice, and importing before that
  // would start without it.
  await expect.poll(() => second.page.inputValue('#package-path')).not.toBe('')
  await second.page.click('.dialog .main')
  await colleague.told('导入完成')
  // Connections don't travel: agents and project manager get the colleague's own.
  await second.page.click('[data-page=agents]')
  for (const index of [0, 1]) {
    await second.page.click('[data-shows=system]')
    await second.page.locator('[data-panel=system] [data-do=edit]').nth(index).click()
    // Index 1 is the second option of the list.
    await second.page.selectOption('#agent-model', { index: 1 })
    await second.page.locator('.dialog [name=name]').first().press('Enter')
    await expect.poll(() => second.page.locator('.dialog [name=name]').first().inputValue()).toBe('')
  }
  await colleague.close()
  await second.page.click('[data-page=teams]')
  await second.page.click('.dialog [data-do=edit]')
  await second.page.click('.save')
  // The agents run on the colleague's machine, but the rule's text isn't in what they are given
  // there, so the member answers with its fallback.
  expect(await colleague.reachGoal()).toContain('没有找到规定')
})
