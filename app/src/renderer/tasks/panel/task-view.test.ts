/*
 * Checks the detail panel of a task in a real page, both for stored tasks and for running ones
 * whose events the tests push. Stored tasks come from a list and a lookup that share the same
 * details. Running ones begin with a request from the chat, after which events arrive step by step
 * as they would from the runner. The tests cover what the panel shows for rounds and failures,
 * which task holds it when answers cross, where the reader stays while text arrives, and which
 * words are translated.
 */
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { openPage, type PageWindow } from '../../../../test/support/page-window'
import { detailOf, stepOf, summaryOf } from '../../../../test/support/tasks'
import type { StepEvent, StepFileCheck, TaskDetail, TaskEvent } from '../../../shared/tasks'

/**
 * Serves as the data of a tool result, to be shown as an error with this message.
 */
const refused = { success: false, message: '文件必须保存到任务输出目录' }
/**
 * The time is the same for all, as no test here depends on it.
 */
const event = (type: string, data: object): StepEvent => ({ type, data, time: 1 })
/**
 * Answer text and reasoning arrive as the same event and differ in the type of the chunk, which
 * decides where the panel puts them.
 */
const text = (piece: string) => event('assistant/chunk', { chunk: { type: 'text-delta', text: piece } })
const reasoning = (piece: string) => event('assistant/chunk', { chunk: { type: 'reasoning-delta', text: piece } })

/** Opens the page with these stored tasks in its list. */
const openTasks = (details: TaskDetail[], options: Parameters<typeof openPage>[0] = {}) =>
  openPage({
    ...options,
    answers: {
      // The summaries are made from the details, so list and panel can't contradict each other. A
      // test's own answers are spread in last and replace these one by one.
      taskList: () => details.map(({ id, status, message }) => summaryOf(id, { status, message })),
      taskGet: (id: string) => details.find(task => task.id === id),
      ...options.answers,
    },
  })

test('a task of two rounds shows the answer of each, and what was asked for', async () => {
  // The second round has two steps, the later one failed. The answer shown for the round must
  // still be the text of the step that has one.
  const task = detailOf('a', {
    round: 2,
    roundMsgs: ['写标书', '补充业绩'],
    steps: [stepOf({ output: '初稿' }), stepOf({ output: '二稿', round: 2 }), stepOf({ status: 'failed', round: 2 })],
    artifacts: [{ name: '标书.docx', path: '/data/标书.docx' }],
  })
  const { page, asked, toast } = await openTasks([task])
  await page.click('[data-id=a]')
  const rounds = page.locator('.round-result')
  // The patterns are anchored at both ends, so a round may hold nothing but its heading, its
  // request and its answer.
  await expect
    .poll(() => rounds.allInnerTexts())
    .toEqual([
      expect.stringMatching(/^第 1 轮\s+本轮要求：写标书\s+初稿$/),
      expect.stringMatching(/^第 2 轮（最新）\s+本轮要求：补充业绩\s+二稿$/),
    ])
  // Counting starts at 0, so this is the second match on the page. The call recorded further down
  // shows that it opened the artifact.
  await page.click('text=打开 >> nth=1')
  await page.click('text=导出该任务为 docx 文件')
  // The export is refused here, and the reason has to reach the user as a toast.
  await expect.poll(toast).toContain('任务不存在')
  expect(asked).toContainEqual({ name: 'openPath', args: ['/data/标书.docx'] })

  // The other half of the panel divides the steps by round, and says which one began the task and
  // which continued it.
  await page.click('[data-sub=process]')
  await expect
    .poll(() => page.locator('.round').allInnerTexts())
    .toEqual(['── 第 1 轮 （初始执行） ──', '── 第 2 轮 （续接修改） ──'])
})

test('a failed task opens on its steps and says why, failed tool calls included', async () => {
  // The same error stands in the step and in the task, as it does when a failed step ends the
  // task.
  const steps = [stepOf({ status: 'failed', error: '密钥无效', events: [event('tool/result', refused)] })]
  const { page } = await openTasks([detailOf('a', { status: 'failed', error: '密钥无效', steps })])
  await page.click('[data-id=a]')
  await expect.poll(() => page.innerText('#process-head')).toContain('密钥无效')
  // Counts the matches in the whole panel: the reason belongs in the head and must not be repeated
  // at the step.
  await expect.poll(async () => (await page.innerText('#panel-process')).match(/密钥无效/g)).toHaveLength(1)
  await expect.poll(() => page.innerText('#process-body .event.error')).toContain(refused.message)
})

test('the answer that comes last does not take the panel from the task that was chosen last', async () => {
  let answerSlow = () => {}
  // A promise that the test settles itself, so the first answer can be held back until the second
  // has been shown.
  const slow = new Promise<TaskDetail>(resolve => {
    answerSlow = () => resolve(detailOf('slow'))
  })
  const { page } = await openTasks([detailOf('slow'), detailOf('fast')], {
    answers: { taskGet: (id: string) => (id === 'slow' ? slow : detailOf(id)) },
  })
  await page.click('[data-id=slow]')
  await page.click('[data-id=fast]')
  // The panel has to belong to the later choice before the earlier answer is let go.
  await expect.poll(() => page.innerText('#process-head')).toContain('任务 fast')
  answerSlow()
  // A fixed wait, because the point is that nothing changes. A poll alone would succeed at once,
  // before the late answer could do anything.
  await page.waitForTimeout(100)
  await expect.poll(() => page.innerText('#process-head')).toContain('任务 fast')
})

/**
 * Holds a tag, a control character, both kinds of quote and an entity. Read as markup it would
 * make an image, end an attribute early or turn the entity into a bare ampersand.
 */
const HOSTILE = `<img src=x onerror="document.title='hacked'">\u0007'"&amp;`

test('whatever a task holds shows as text, and is copied as it is', async () => {
  // Put into each text that the step shows, since each takes its own way into the page.
  const steps = [
    stepOf({
      agentName: HOSTILE,
      modelLabel: HOSTILE,
      input: HOSTILE,
      output: HOSTILE,
      error: HOSTILE,
      kbRoot: HOSTILE,
      kbHits: [{ file: HOSTILE, text: HOSTILE, score: 1, headingPath: [HOSTILE], parent: null }],
      events: [text(HOSTILE), reasoning(HOSTILE), event('tool/call', { name: HOSTILE, arguments: HOSTILE })],
    }),
  ]
  const artifacts = [{ name: HOSTILE, path: HOSTILE }]
  const task = detailOf('a', { message: HOSTILE, error: HOSTILE, projectDir: HOSTILE, artifacts, steps })
  const { page, toast } = await openTasks([task])
  // Reading the clipboard back needs a permission that the browser would otherwise ask for.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.click('.task-open')
  // The whole string has to be found, entity included, which shows that it was neither read as
  // markup nor escaped twice.
  await expect.poll(() => page.innerText('#result-body')).toContain(HOSTILE)
  // An image in the page would mean that the tag in the text had become an element.
  await expect.poll(() => page.locator('img').count()).toBe(0)
  await page.click('#btn-copy-process')
  await expect.poll(toast).toBe('过程文本已复制')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // The copy is plain text, so nothing may be escaped in it. The line breaks are part of what is
  // expected, with one fact to a line.
  await expect
    .poll(copied)
    .toContain(`任务：${HOSTILE}\n模式：手动模式\n时间：2026-01-31 14:05:09\nToken：输入 0 / 输出 0 / 总计 0\n`)
  await expect
    .poll(copied)
    .toContain(`【步骤 1｜${HOSTILE}】\n模型：${HOSTILE}\n输入：${HOSTILE}\n输出：${HOSTILE}\n错误：${HOSTILE}\n`)
  // A tool call is copied on a line of its own, name and arguments parted by a space.
  await expect.poll(copied).toContain(`🔧 调用工具：${HOSTILE} ${HOSTILE}\n`)
})

/** Sends a request from the chat; its events are the test's to push. */
async function startTask(): Promise<PageWindow & { send(event: Partial<TaskEvent>): Promise<void> }> {
  const connection = { id: 'm', name: 'glm', provider: 'glm', model: 'glm', standalone: true }
  // The first request starts a and the second b, since each start takes the next id off the array.
  const ids = ['a', 'b']
  const window = await openTasks([detailOf('a', { status: 'running', message: '写标书' })], {
    answers: {
      // Both calls that tell of models give the same connection, so it stays chosen whichever of
      // them the page goes by.
      modelList: () => ({ configs: [connection], activeId: 'm' }),
      modelSyncHarness: () => ({ configs: [connection], activeId: 'm' }),
      taskStart: () => ({ id: ids.shift() }),
    },
  })
  await window.page.click('[data-mode=manual]')
  await window.page.fill('#chat-input', '写标书')
  await window.page.click('#btn-send')
  // The panel must have taken up the new task before events are pushed to it.
  await expect.poll(() => window.page.innerText('#process-body')).toContain('等待执行')
  // Task a and step 0 are defaults. The given event is spread last and so can name another task or
  // step.
  return { ...window, send: event => window.push('task', { taskId: 'a', stepIndex: 0, ...event }) }
}

test('a running task grows live, and leaves its reader in place', async () => {
  const { page, send } = await startTask()
  await send({ stepStart: { agentName: '写手', modelLabel: 'glm' } })
  const card = page.locator('#process-body .step')
  await expect.poll(() => card.innerText()).toMatch(/步骤 1｜写手｜运行中/)
  // Sixty lines make the text longer than its box, otherwise there would be nothing to scroll.
  await send({ event: reasoning('先看附件。\n'.repeat(60)) })
  await send({ event: text('第一章\n'.repeat(60)) })
  await send({ event: event('tool/result', refused) })
  await expect.poll(() => card.locator('.event.error').count()).toBe(1)

  // He folds the reasoning away and reads the beginning of the text.
  await card.locator('summary').click()
  const live = card.locator('.passage .said').first()
  // A place near the beginning, away from the end where new text is added.
  await live.evaluate(box => {
    box.scrollTop = 10
  })
  // More of both kinds arrives, for the folded reasoning and for the text being read.
  await send({ event: reasoning('再想想。') })
  await send({ event: text('第二章') })
  // Wait for the new text first. The position would prove nothing if it were compared before the
  // box had changed.
  await expect.poll(() => live.textContent()).toContain('第二章')
  await expect.poll(() => live.evaluate(box => box.scrollTop)).toBe(10)
  // A closed details element has no open attribute, so null means that it is still folded away.
  await expect.poll(() => card.locator('details').getAttribute('open')).toBeNull()

  // A failed end must show its reason and change the state in the heading of the card that is
  // already there.
  await send({ stepEnd: { status: 'failed', error: '接口断开' } })
  await expect.poll(() => card.locator('.said.bad').innerText()).toBe('接口断开')
  await expect.poll(() => card.innerText()).toMatch(/步骤 1｜写手｜失败/)
})

test('panel and chat follow a new task, whatever was read before and however much the knowledge bases gave', async () => {
  const { page, send } = await startTask()
  const body = page.locator('#process-body')
  // Three steps of sixty lines overfill the panel, so that following the text shows as a scroll
  // position above 0.
  for (let stepIndex = 0; stepIndex < 3; stepIndex++) {
    await send({ stepIndex, stepStart: { agentName: '写手', modelLabel: 'glm' } })
    await send({ stepIndex, event: text('第一章\n'.repeat(60)) })
  }
  await expect.poll(() => body.evaluate(box => box.scrollTop)).toBeGreaterThan(0)
  // Scrolls back to the top as a reader would. The browser reports a scroll later and not at once,
  // so the promise waits until the page has been told of it.
  await body.evaluate(box => {
    box.scrollTop = 0
    return new Promise(scrolled => box.addEventListener('scroll', scrolled))
  })
  // The second request gets the id b, and the panel changes over to it.
  await page.fill('#chat-input', '再写一份')
  await page.click('#btn-send')
  await body.getByText('等待执行').waitFor()

  const hit = { file: '规范.md', text: '立杆间距', score: 1, headingPath: [], parent: null }
  // Overrides the default task, so these events go to b.
  const sendNext = (event: Partial<TaskEvent>) => send({ taskId: 'b', ...event })
  await sendNext({ stepStart: { agentName: '写手', modelLabel: 'glm' } })
  // Twenty hits make a long list in the chat, ahead of the answer.
  await sendNext({ stepKbHits: Array(20).fill(hit) })
  await sendNext({ event: reasoning('先看附件。\n'.repeat(60)) })
  await sendNext({ event: text('第一章\n'.repeat(60)) })
  await sendNext({ stepEnd: { status: 'done', output: '第一章\n'.repeat(60) } })
  // The last hit has to be there, and the answer after it, so the list neither cuts off nor
  // displaces the text.
  await expect.poll(() => page.innerText('#chat-messages')).toMatch(/20\. 规范\.md[\s\S]*第一章/)
  // Having scrolled up in task a must not keep the panel from following task b.
  await expect.poll(() => body.evaluate(box => box.scrollTop)).toBeGreaterThan(0)
})

test('a running task that is shown again has all that came meanwhile', async () => {
  const { page, send } = await startTask()
  await send({ stepStart: { agentName: '写手', modelLabel: 'glm' } })
  await send({ event: text('第一章') })
  // The second step of the task but the first of its round. The heading goes by the round's own
  // count, so it reads round 2, step 1 and not step 2.
  await send({ stepIndex: 1, stepStart: { agentName: '校对', modelLabel: 'glm', round: 2, localIndex: 1 } })
  await send({ stepIndex: 1, event: text('错字三处') })
  // Goes to the list and opens the running task from its card, which has to bring back both steps
  // with their texts.
  await page.click('[data-tab=tasks]')
  await page.click('[data-id=a]')
  const cards = page.locator('#process-body .step')
  const both = [
    expect.stringMatching(/^步骤 1｜写手｜运行中[\s\S]*第一章$/),
    expect.stringMatching(/^第 2 轮 · 步骤 1｜校对｜运行中[\s\S]*错字三处$/),
  ]
  await expect.poll(() => cards.allInnerTexts()).toEqual(both)

  // Another view has had the panel.
  await page.evaluate(() => document.querySelector('#process-body')!.replaceChildren())
  // The event adds no text, yet the panel must notice that its cards are gone and draw both again,
  // not just the step that the event belongs to.
  await send({ stepIndex: 1, event: text('') })
  await expect.poll(() => cards.allInnerTexts()).toEqual(both)
})

test('in English the panel is English, but for what belongs to the user', async () => {
  // One event of each kind that the panel has words for, with Chinese in the parts that come from
  // the user, from files or from tools. Those stay as they are while the words around them are
  // translated.
  const events = [
    text('第一章'),
    reasoning('先看附件'),
    event('turn/start', { turn: 1 }),
    event('step/start', { step: 1 }),
    event('step/end', {}),
    event('turn/end', {}),
    event('tool/call', { name: '查询', arguments: '资质' }),
    event('tool/progress', { name: '', elapsed: 5 }),
    event('tool/progress', { name: '工具:查询', elapsed: 5 }),
    event('tool/result', refused),
    event('user/message', { content: [{ type: 'text', text: '写标书' }] }),
    event('request/header', { header: { config: { provider: '智谱', model: 'glm' } } }),
    event('permission/preset', { preset: '只读' }),
    event('ev/meta', { text: '文件「保存.txt」过大，知识库只索引了它的开头 4 MB' }),
  ]
  // The hit brings a parent passage and a vector score, so their labels are put on the page and
  // checked too.
  const parent = { heading: '资质', path: [], text: '一级及以上' }
  const vector = { score: 1, scoreType: '向量相似度', vecScore: 0.8 }
  const hit = { file: '资质.md', text: '一级', headingPath: [], parent, ...vector }
  const steps = [
    // It has got the answer of another step, with what the platform has said of that.
    stepOf({ input: '甲\n（模型未输出文本）', output: '初稿', events, kbRoot: '/资料', kbHits: [hit] }),
    stepOf({ round: 2, status: 'failed', error: '后台连接中断', kbRoot: '/资料' }),
  ]
  // Three tasks cover the states: one finished in two rounds, one stopped without steps and one
  // running.
  const task = detailOf('a', { round: 2, steps, artifacts: [{ name: '标书.docx', path: '/标书.docx' }] })
  const stopped = detailOf('b', { status: 'stopped', steps: [] })
  const running = detailOf('c', { status: 'running' })
  const { page } = await openTasks([task, stopped, running], { lang: 'en' })
  await expect.poll(() => page.innerText('[data-id=a] .badge')).toBe('Done')
  // Clicks one thing after the other, and after each waits until no Chinese is left but what
  // belongs to the user.
  const look = async (...selectors: string[]) => {
    for (const selector of selectors) {
      await page.click(selector)
      await expect.poll(() => chineseLeft(page)).toEqual([])
    }
  }
  // The order matters: in selection mode the press on card a selects it, and after leaving that
  // mode the same press opens it.
  await look('[data-do=continue]', '[data-do=manage]', '[data-id=a]', '[data-do=leave]', '[data-id=a]')
  await look('[data-sub=process]')
  // The platform's notice is translated around the file name, which stays as it was.
  await expect.poll(() => page.innerText('#process-body')).toContain('File "保存.txt" is large: only')
  // The input mixes the user's own word with a phrase of the platform. The first stays and the
  // second is translated, even within one text.
  await expect.poll(() => page.innerText('#process-body')).toMatch(/甲\n\(The model/)
  await look('[data-tab=tasks]', '[data-id=b]', '[data-sub=result]')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.click('#btn-copy-process')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // The labels are English while the request keeps the user's words.
  await expect.poll(copied).toMatch(/^Request: 任务 b\nMode: Manual\nTime: 2026-01-31 14:05:09\nToken: in 0/)
  // Selecting all takes a and b, the two that are finished, and leaves out c, which runs.
  await look('[data-tab=tasks]', '[data-do=manage]', '[data-do=all]', '#task-manage-bar [data-do=delete]')
  await page.keyboard.press('Enter')
  // No answer for a deletion is set up in this test, and both attempts count as failed: 2 - 2 = 0
  // deleted, 2 not.
  await page.locator('.toast', { hasText: 'Tasks deleted: 0; not deleted: 2' }).waitFor()
})

test('in English a running step tells in English what became of the main document', async () => {
  // Has no stored steps, so the step in the panel comes from the pushed events.
  const { page, push } = await openTasks([detailOf('a', { status: 'running', steps: [] })], { lang: 'en' })
  await page.click('[data-id=a]')
  // The explanation arrives as a finished Chinese sentence with a path in it. The panel has to
  // show it in English and carry the path over.
  const tip =
    '（说明：没能确定这段回答是不是要写进文件，因此没有改动 /标书.docx；需要时请点「🔄 续接修改」，再说“写进文件”或“另存一份”）'
  await push('task', { taskId: 'a', stepIndex: 0, stepStart: { agentName: '写手', modelLabel: 'glm' } })
  // The cast lets the test give just the two fields that matter here.
  await push('task', { taskId: 'a', stepIndex: 0, stepFileCheck: { name: '标书.docx', tip } as StepFileCheck })
  await expect.poll(() => page.innerText('#process-body')).toContain('so these are as they were: /标书.docx.')
})
