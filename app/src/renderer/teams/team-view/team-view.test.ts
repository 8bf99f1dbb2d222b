/*
 * Opens a team's chat in a page with the app's services behind it and uses it as a user would.
 * `openChat` prepares the team, its agents and its messages, and gives each test helpers to post
 * messages and to push round states as events. The tests then check what the page shows or speaks,
 * what it asked of the API and what the services hold. Drawing follows events with a delay, so
 * most checks poll until they hold. Pushed states exist for the page alone: the services know of
 * no round, which some of the tests rely on.
 */
import { expect, test } from 'vitest'
import { listen } from '../../../../test/support/accessibility'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { openPage } from '../../../../test/support/page-window'
import { enterTeamChat } from '../../../../test/support/team-chat'
import { agentInput, TEAM_CONNECTION, teamInput } from '../../../../test/support/team-models'
import { toastsNow } from '../../../../test/support/toasts'
import { post } from '../../../main/teams/chat-logs'
import { changeTeam } from '../../../main/teams/team-store'
import { MISSING_FOLDER } from '../../../shared/tasks'
import { MESSAGE_KINDS, type MessageKind, type RoundStatus, type TeamStateEvent } from '../../../shared/teams'

/**
 * If a name or message were inserted without escaping, this would put an image into the page,
 * which the first test counts. The word after it would change if it were translated.
 */
const MARKUP = '<img src=x>保存'

/** A team whose names and 250 messages hold markup, and words that English mode knows. */
async function openChat(options: Parameters<typeof openPage>[0] = {}) {
  const window = await openPage(options)
  const { teams, agents, models } = window.services
  await models.save({ ...TEAM_CONNECTION, baseURL: 'http://127.0.0.1:9' })
  const modelId = models.list().configs[0]!.id
  // Three agents but two members: the third is left out below, so that the dialog for adding a
  // member has someone to offer.
  for (const name of [MARKUP, '乙', '丙']) agents.save(agentInput(name, modelId))
  const agentIds = agents
    .list()
    .filter(({ name }) => name !== '丙')
    .map(({ id }) => id)
  const { id: teamId, members } = teams.save({ ...teamInput(modelId, agentIds), name: MARKUP })
  const row = {
    id: 'h',
    userText: MARKUP,
    status: 'done',
    memberCount: 2,
    pmCalls: 3,
    tokens: 4,
    finalFile: null,
    at: 1,
  } as const
  // Written straight into the store, as no round is run here that could leave an entry.
  changeTeam(teams.context, teamId, { history: [row] })
  // The index varies the messages: the sender's role repeats after four, every fifth goes to one
  // person instead of the group, and odd ones have a token. Number 7 comes from the system, goes
  // to the group and counts one token. Without an index the manager writes to one person.
  const say = (text: string, index = 0) =>
    post(teams.context, {
      teamId,
      from: { role: (['pm', 'member', 'user', 'system'] as const)[index % 4], name: MARKUP },
      to: index % 5 ? 'group' : { id: 'u', name: MARKUP },
      kind: MESSAGE_KINDS[index % MESSAGE_KINDS.length],
      text,
      meta: { files: [{ path: '/data/a.md', name: MARKUP }], tokens: { total: index % 2 } },
    })
  // The newest message is long enough to be folded. The others end in their number, by which a
  // test can tell which ones are drawn.
  for (let index = 0; index < 250; index++) say(index === 249 ? '长'.repeat(2001) : `${MARKUP}\n${index}`, index)
  await enterTeamChat(window.page)

  const pushState = (status: RoundStatus, openQuestions: string[] = []) => {
    // One second past the ten minutes after which a working member gets its progress bar.
    const startedAt = Date.now() - 601_000
    // The first member runs and the second was skipped, so both marks appear at once. The empty
    // reason calls for the general text.
    const states = members.map(({ id, name }, index): TeamStateEvent['members'][number] => ({
      memberId: id,
      name,
      status: index ? 'skipped' : 'running',
      revisionRound: 0,
      startedAt,
      timeoutMs: 1_800_000,
      skippedReason: '',
    }))
    const round = { id: 'r', status, phase: status, startedAt, openQuestions }
    return window.push('teamState', { teamId, status: 'active', round, members: states })
  }
  // Confirms the question that lies above the page or above another dialog.
  const agree = () => window.page.click('.mask.above .main')
  // `drawn` counts anew with every expectation, so one test can use it again after each step.
  return {
    ...window,
    teamId,
    say,
    pushState,
    agree,
    drawn: expect.poll(() => window.page.locator('.group-message').count()),
  }
}

test('a long chat is drawn in steps and as text, and follows its messages also while minimised', async () => {
  const { page, push, say, drawn, agree, services, teamId } = await openChat()
  // Of 250 messages the newest 100 are drawn, which leaves the 150 that the button names.
  await drawn.toBe(100)
  await page.click('text=⬆ 加载更早的 150 条（当前只显示最近 100 条，避免卡顿）')
  await drawn.toBe(200)
  await expect.poll(() => page.locator('#team-view img').count()).toBe(0)
  // With 200 drawn, the first is number 50. Its text must read exactly as it was written, markup
  // included.
  await expect.poll(() => page.locator('.group-message .text').first().textContent()).toBe(`${MARKUP}\n50`)
  // The locator is resolved at each use. After the deletion below it means the message that is
  // then last, number 248.
  const last = page.locator('.group-message').last()
  await last.getByText('展开全文').click()
  // All 2001 characters have to be there, followed by the attachment.
  await expect.poll(() => last.innerText()).toMatch(/长{2001}\s+📎/)
  await last.getByText('🗑').click()
  await agree()
  await expect.poll(() => last.innerText()).toContain('248')

  await page.click('text=— 最小化')
  const message = say('刚到的')
  // The same message comes twice and a third one belongs to another team. The chat may show just
  // one of them once it is back.
  for (const each of [message, message, { ...message, id: 'other', teamId: 'mgr:1' }]) await push('teamMessage', each)
  await page.click('#view-chips >> text=🫂 群')
  await expect.poll(() => page.getByText('刚到的').count()).toBe(1)

  await page.click('text=🧹 清理记录')
  // 250 messages, less the one deleted, plus the one that arrived while minimised.
  await page.getByText('本群当前共 250 条').waitFor()
  await page.click('text=只保留最近 100 条')
  await agree()
  // The chat drew 200 before, so this also shows that the limit goes back to 100. Nothing older is
  // held, and the button for it is gone.
  await drawn.toBe(100)
  await expect.poll(() => page.locator('.earlier').count()).toBe(0)
  expect(services.teams.history(teamId)).toHaveLength(100)
})

test('work that was moved is asked for, and goes on where the user says', async () => {
  // Refuses until a new place is given, with the code by which the page knows that it should ask
  // for the folder.
  const refuse = (movedTo?: string) => {
    if (!movedTo) throw Object.assign(new Error('上次任务的文件夹不在原处：/旧'), { code: MISSING_FOLDER })
    return {}
  }
  const { page, asked } = await openChat({
    answers: { teamSubmit: ({ movedTo }: { movedTo?: string }) => refuse(movedTo), pickFolder: () => '/新' },
  })
  await page.fill('.group-input', '继续执行')
  await page.press('.group-input', 'Enter')
  await page.getByText('上次任务的文件夹不在原处：/旧').waitFor()
  await page.click('text=选择它现在的位置')
  // The field is emptied once the message was accepted, so this waits for the second request.
  await expect.poll(() => page.inputValue('.group-input')).toBe('')
  // The refused request was recorded too, hence the last one is looked at.
  expect(asked.findLast(({ name }) => name === 'teamSubmit')).toMatchObject({
    args: [{ text: '继续执行', movedTo: '/新' }],
  })
})

test('the round shows as its events say, and nothing that was typed is lost', async () => {
  // Stays open until the test resolves it, which leaves time to type while the message is being
  // sent.
  const submitted = Promise.withResolvers<object>()
  const { page, pushState, asked, teamId, toast } = await openChat({ answers: { teamSubmit: () => submitted.promise } })
  await pushState('awaiting_confirm', [MARKUP])
  await page.fill('.group-confirm input', '写了一半')
  // A second event redraws the bar with one more question while the answer is half written.
  await pushState('awaiting_confirm', [MARKUP, '又一问'])
  await expect.poll(() => page.locator('.group-confirm li').allInnerTexts()).toEqual([MARKUP, '又一问'])
  await page.click('text=✏️ 按意见重来')
  // The services hold no plan to confirm and say so. What matters is the request below, which
  // carries the text that survived the redrawing.
  await expect.poll(toast).toBe('当前没有待确认的任务计划')
  expect(asked.at(-1)?.args).toEqual([{ teamId, accept: false, feedback: '写了一半' }])
  await pushState('running')
  await expect.poll(() => page.isVisible('.group-confirm')).toBe(false)
  // First the dot and the time of the running member, then the mark of the skipped one. The
  // seconds are left open, because the test itself takes time.
  await expect.poll(() => page.innerText('.group-members')).toMatch(/●[\s\S]*已执行 10分\d+秒[\s\S]*⏭️/)

  await page.click('text=➕ 新建')
  await page.click('text=🚀 开始')
  // The quick text is already on its way, so Enter must not send anything more. The single
  // `teamSubmit` below proves it.
  await page.press('.group-input', 'Enter')
  await expect.poll(() => page.isDisabled('.group-send')).toBe(true)
  // Typed during the sending, it belongs to the next message and must outlive the success of this
  // one.
  await page.locator('.group-input').pressSequentially('ok')
  submitted.resolve({})
  await expect.poll(() => page.inputValue('.group-input')).toBe('ok')
  expect(asked.filter(({ name }) => name === 'teamSubmit')).toMatchObject([{ args: [{ forceNew: true }] }])
  // The switch holds for one message and goes off when that was accepted.
  await expect.poll(() => page.getAttribute('[data-do=new]', 'aria-pressed')).toBe('false')

  const { x, y } = (await page.locator('.group-splitter').boundingBox())!
  // Two pixels in, so that the press lands on the splitter and not beside it.
  await page.mouse.move(x + 2, y + 50)
  await page.mouse.down()
  await page.mouse.move(5, y + 50)
  await page.mouse.up()
  // The pointer goes almost to the left edge, but the side stops growing at 780 pixels.
  await expect.poll(async () => (await page.locator('.group-side').boundingBox())?.width).toBe(1100 - 320)

  await page.click('text=＋ 添加')
  await page.selectOption('[name=agentId]', { label: '丙' })
  await page.fill('[name=duty]', '审核')
  await page.click('.dialog >> text="保存"')
  // The first try lacks the tasks and is refused. The dialog keeps the agent and the duty, so
  // filling in the one missing field is enough.
  await page.locator('.toast', { hasText: '请填写该主业务 Agent 的主要任务' }).waitFor()
  await page.fill('[name=tasks]', '逐章审核')
  await page.click('.dialog >> text="保存"')
  await expect.poll(() => page.innerText('.group-members')).toContain('👥 丙')
})

test('a round’s end is heard once with its outcome, and none of its messages', async () => {
  const { page, pushState, say, push } = await openChat()
  // Listening starts before the first event, or the first status would be missed.
  const spoken = await listen(page)
  // The message is stored with the defaults of `say`, while the page hears the copy with another
  // kind and sender.
  const tell = (text: string, kind: MessageKind, role: 'pm' | 'member') =>
    push('teamMessage', { ...say(text), kind, from: { role, id: role, name: role } })
  // Four events but three announcements, since the repeated status is not spoken again.
  for (const status of ['running', 'running', 'awaiting_confirm', 'running'] as const) await pushState(status)
  // Three candidates for the outcome: a delivery has the wrong kind and the error comes from a
  // member, so the manager's final message is the one to be spoken.
  await tell('写好了第一章', 'deliver', 'member')
  await tell('执行失败：超时', 'error', 'member')
  await tell('三章都齐了\n见附件', 'final', 'pm')
  // The second end finds the status already on display and stays silent.
  for (const status of ['done', 'done'] as const) await pushState(status)
  await page.getByText('✅ 本轮完成').first().waitFor()
  // The whole list is compared, so a spoken message or a doubled status would show up here.
  await expect
    .poll(() => spoken.jsonValue())
    .toEqual([
      '🟢 主业务Agent 执行中',
      '📋 等待你确认（执行计划 / 记忆规则）',
      '🟢 主业务Agent 执行中',
      '✅ 本轮完成\n三章都齐了\n见附件',
    ])
})

test('the ends of a team’s tasks are toasts only while no chat tells of them, and the live text keeps its end', async () => {
  // Two of the tasks belong to a team and one stands alone. They differ in what is on display when
  // they end.
  const tasks = [{ id: 'seen', teamId: 't' }, { id: 'own' }, { id: 'away', teamId: 't' }].map(task => ({
    ...task,
    message: task.id,
    status: 'running',
    mode: 'manual',
    createdAt: 1,
    totalTokens: {},
  }))
  const { page, push, teamId } = await openChat({ answers: { taskList: () => tasks } })
  const end = (taskId: string) => push('task', { taskId, taskEnd: { status: 'done', error: '' } })
  await end('seen')
  await end('own')
  // A single toast: the team's task ended while a chat was in sight, and the one without a team
  // has no chat to tell of it.
  expect(await toastsNow(page)).toEqual([expect.stringContaining('任务：own')])
  await page.click('text=— 最小化')
  // With the chat minimised, the end of a team's task is announced after all.
  await end('away')
  await page.locator('.toast', { hasText: '任务：away' }).waitFor()

  const live = { teamId, memberId: 'pm', memberName: '经理', taskId: 'away', stepIndex: 0, stepLabel: '' }
  // Two hundred lines make the panel scroll. They arrive while it is hidden and can't be scrolled.
  await push('teamLive', { ...live, role: 'pm', text: '一行\n'.repeat(200), reasoning: '', local: false, done: true })
  // Waits for the element to exist, because it can't become visible while the chat is minimised.
  await page.locator('.team-live header').waitFor({ state: 'attached' })
  await page.click('#view-chips >> text=🫂 群')
  await expect
    .poll(() => page.$eval('.team-live', box => box.scrollHeight - box.scrollTop - box.clientHeight))
    .toBeLessThan(2)
})

test('a step that was stopped is no longer shown as being written, and long names push nothing aside', async () => {
  const { page, push, pushState, teamId, services } = await openChat()
  // Without a space there is no natural place to break the line, so the layout has to clip or
  // split the name.
  const name = 'W'.repeat(200)
  const from = { role: 'member', name } as const
  await push(
    'teamMessage',
    post(services.teams.context, { teamId, from, to: { id: 'u', name }, kind: 'ack', text: '' }),
  )
  // Without a running round the panel would be at rest and would not show that text is being
  // written.
  await pushState('running')
  const live = { teamId, memberId: 'm', memberName: name, taskId: 't', stepIndex: 0, stepLabel: name, reasoning: '' }
  await push('teamLive', { ...live, role: 'member', text: '写到一半', local: false, done: false })
  await page.getByText('● 生成中…').waitFor()
  // Any difference would mean that the long name makes the box scroll sideways.
  for (const box of ['.group-messages', '.team-live'])
    await expect.poll(() => page.$eval(box, ({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  await expect.poll(async () => (await page.locator('.team-live header').boundingBox())?.height).toBeLessThan(120)
  // The end of a round makes the page read the team, and the services have no round running for
  // it. So the panel comes to rest, though no live event said that the step was done.
  await pushState('stopped')
  await page.getByText('● 生成中…').waitFor({ state: 'hidden' })
  // What was written up to the stop remains readable.
  await expect.poll(() => page.innerText('.team-live')).toContain('写到一半')
})

test('in English, messages and names stay and the rest is translated', async () => {
  const { page, push, pushState, teamId } = await openChat({ lang: 'en' })
  // Also marks the first member as running for over ten minutes, so the progress bar is there when
  // the hints are gathered.
  await pushState('awaiting_confirm', ['哪一版？'])
  const live = {
    memberId: 'pm',
    memberName: '经理',
    taskId: 't',
    stepIndex: 0,
    stepLabel: '手动模式',
    local: false,
    done: false,
  }
  // The reasoning is a word that also stands on buttons of the interface. As words of a model it
  // must stay untranslated.
  await push('teamLive', { ...live, teamId, role: 'pm', text: '', reasoning: '取消' })
  await page.locator('.thoughts', { hasText: '取消' }).waitFor()
  await expect.poll(() => page.innerText('.group-name')).toContain(MARKUP)
  await expect.poll(() => page.locator('.group-message .text').first().textContent()).toContain(MARKUP)
  // Placeholders and tooltips aren't part of the visible text, so they are collected on their own.
  const hints = await page
    .locator('#team-view :is([placeholder], [data-do][title], .busy-dot[title], progress)')
    .evaluateAll(all => all.map(each => each.getAttribute('placeholder') ?? each.getAttribute('title')))
  // The range covers the common Chinese characters. The filtered list is compared, so a failure
  // names the hints that were left.
  expect(hints.filter(hint => /[\u4e00-\u9fff]/.test(hint!))).toEqual([])
  // These are the `data-do` values of the buttons that open the three dialogs. Each dialog is
  // closed again before the next is opened.
  for (const dialog of ['info', 'clean', 'add']) {
    await page.click(`#team-view [data-do=${dialog}]`)
    await page.locator('.dialog').waitFor()
    await expect.poll(() => chineseLeft(page)).toEqual([])
    await page.click('[data-close]')
  }
})
