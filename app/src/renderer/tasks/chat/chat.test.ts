/*
 * Plays tasks through the real page: the test answers for the main process, pushes the events of a
 * task itself and reads what the chat shows. `openChat` opens the window, `begin`, `piece` and
 * `finish` make the events, and `pushAll` delivers them. Most tests send a request, wait for the
 * stop button as the sign that the task runs, and only then push. The `tasks` array is shared
 * between test and page: the page reads it anew with each `taskList` or `taskGet`, so a test sets
 * a task's status there before it pushes the end.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { listen } from '../../../../test/support/accessibility'
import { openPage } from '../../../../test/support/page-window'
import { detailOf, stepOf, summaryOf } from '../../../../test/support/tasks'
import type { TaskEvent, TaskSummary } from '../../../shared/tasks'

/**
 * The only model, and the active one, so the toolbar can settle on nothing but `m`.
 */
const MODELS = { configs: [{ id: 'm', name: '主力', model: 'glm', standalone: true }], activeId: 'm' }

/** A window in manual mode, whose tasks the test answers for: the first request starts task "a", the second "b", and so on. */
async function openChat({ tasks = [] as TaskSummary[], answers = {}, lang = 'zh' as 'zh' | 'en' } = {}) {
  let started = 0
  const start = (params: { message: string; continueTaskId?: string }) => {
    // A continued task keeps its id and uses up no letter.
    if (params.continueTaskId) return { id: params.continueTaskId }
    // There are eight letters, so a window can begin eight tasks at most.
    const task = summaryOf('abcdefgh'[started++]!, { status: 'running', message: params.message })
    // The newest comes first. Tests rely on that when they change `tasks[0]` after a request.
    tasks.unshift(task)
    return task
  }
  // A test's own answers are spread in last and so replace those above. `start` is returned as
  // well, so that a replaced `taskStart` can still make the task and only delay its answer.
  const window = await openPage({
    lang,
    answers: {
      modelList: () => MODELS,
      modelSyncHarness: () => MODELS,
      taskList: () => tasks,
      taskGet: (id: string) => detailOf(id, tasks.find(task => task.id === id) as object),
      taskStart: start,
      ...answers,
    },
  })
  const { page } = window
  await page.click('[data-mode=manual]')
  // The model arrives with an answer of its own. Waiting for it keeps the first request from
  // racing the toolbar.
  await page.waitForFunction(() => document.querySelector<HTMLSelectElement>('#tb-model')?.value === 'm')
  const send = async (request: string) => {
    await page.fill('#chat-input', request)
    await page.press('#chat-input', 'Enter')
  }
  return { ...window, send, start, chat: page.locator('#chat-messages') }
}

/** Pushes events in one go, as the bridge does. */
const pushAll = (page: Page, events: TaskEvent[]) =>
  page.evaluate(payloads => {
    // The loop runs within one `evaluate`, so no frame is painted between two events and the page
    // gets them as a burst.
    for (const payload of payloads) {
      window.dispatchEvent(new CustomEvent('pushed', { detail: { event: 'task', payload } }))
    }
  }, events)

/**
 * The agent's name contains the task's id, so the head of a bubble tells whose step it is.
 */
const begin = (taskId: string, stepIndex = 0, round = 1): TaskEvent => ({
  taskId,
  stepIndex,
  stepStart: { agentName: `写手${taskId}`, modelLabel: 'glm', round, localIndex: 1 },
})
/**
 * One streamed chunk; with `reasoning-delta` as its type it is thought instead of said.
 */
const piece = (taskId: string, text: string, type = 'text-delta', stepIndex = 0): TaskEvent => ({
  taskId,
  stepIndex,
  event: { type: 'assistant/chunk', data: { chunk: { type, text } }, time: 0 },
})
/**
 * The output is empty, so the streamed text stays as the answer. The step's end and the task's end
 * are two events, and a test may take the first alone.
 */
const finish = (taskId: string, stepIndex = 0): TaskEvent[] => [
  { taskId, stepIndex, stepEnd: { status: 'done', output: '' } },
  { taskId, taskEnd: { status: 'done', error: '' } },
]
/**
 * Leaves out `to`: `count(0, 3)` gives "0 ", "1 " and "2 ". Once joined, a piece that is lost,
 * doubled or out of order shows in the text.
 */
const count = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `${from + index} `)

// The 2000 pieces come in three parts: 0 to 999 before the list knows the task, 1000 to 1499 while
// only the list does, and 1500 to 1999 once the start is answered. The answer must hold each of
// them once.
test('events that overtake the answer to the start appear once and in order, below the request', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const tasks = [summaryOf('old', { status: 'running' })]
  const { page, send, start, chat } = await openChat({
    tasks,
    answers: {
      taskStart: async (params: { message: string }) => {
        const task = start(params)
        await promise
        return task
      },
    },
  })
  await send('数到两千')
  await pushAll(page, [begin('a'), ...count(0, 1000).map(number => piece('a', number))])
  // Another task ends, and the new list knows the task before its start is answered.
  await pushAll(page, [{ taskId: 'old', taskEnd: { status: 'done', error: '' } }])
  await page.locator('.task[data-id=a]').waitFor({ state: 'attached' })
  await pushAll(
    page,
    count(1000, 1500).map(number => piece('a', number)),
  )
  // Nothing of the task may show yet, since the page can't know that these events belong to its
  // request.
  await expect.poll(() => chat.innerText()).not.toContain('999')
  resolve()
  await expect.poll(() => page.locator('.message.assistant').count()).toBe(1)
  await pushAll(
    page,
    count(1500, 2000).map(number => piece('a', number)),
  )
  await expect.poll(() => page.textContent('.message.assistant .said')).toBe(count(0, 2000).join(''))
  await expect
    .poll(() => page.locator('.message').allInnerTexts())
    .toEqual([expect.stringContaining('数到两千'), expect.stringContaining('写手a（glm）')])
})

test('a task that this window has not begun appears with all that it has said', async () => {
  const tasks: TaskSummary[] = []
  const { page } = await openChat({ tasks })
  // Added when the page is already open, and without a request from it, so the first events tell
  // of a task that this window didn't start.
  tasks.push(summaryOf('team', { status: 'running' }))
  await pushAll(page, [begin('team'), piece('team', '第一句，')])
  await page.click('.task[data-id=team] .task-open')
  // The first sentence came before the task was opened and the second comes after. Both have to
  // end up in the same answer.
  await pushAll(page, [piece('team', '第二句')])
  await expect.poll(() => page.textContent('.message.assistant .said')).toBe('第一句，第二句')
})

test('a task that is over before its start is answered shows what it has brought', async () => {
  const answered = Promise.withResolvers<void>()
  const tasks = [summaryOf('old', { status: 'running' })]
  const { page, send, start } = await openChat({
    tasks,
    answers: {
      taskStart: async (params: { message: string }) => {
        const task = start(params)
        await answered.promise
        return task
      },
    },
  })
  await send('录屏')
  // The end of another task makes the page read the list, and so it learns of "a" while the start
  // is still unanswered.
  await pushAll(page, [{ taskId: 'old', taskEnd: { status: 'done', error: '' } }])
  await page.locator('.task[data-id=a]').waitFor({ state: 'attached' })
  // From here on the main process calls the task done, although the page has yet to hear that it
  // began.
  tasks[0]!.status = 'done'
  await pushAll(page, [begin('a'), piece('a', '好'), ...finish('a')])
  answered.resolve()
  // None of the pushed events contains `完成`, so the result has to come from the task's details.
  await expect.poll(() => page.innerText('#result-body')).toMatch(/录屏[\s\S]*最终输出\s+完成/)
})

test('tasks that write at the same time keep their chats apart, whichever is on screen', async () => {
  const { page, send, chat } = await openChat()
  await send('甲')
  await send('乙')
  await page.locator('.task[data-id=b]').waitFor({ state: 'attached' })
  // Alternates the two tasks piece by piece and marks those of "b" with a minus, so a piece in the
  // wrong chat can't go unseen.
  const both = (from: number, to: number) =>
    count(from, to).flatMap(number => [piece('a', number), piece('b', `-${number}`)])
  await pushAll(page, [begin('a'), begin('b'), ...both(0, 300)])
  await page.click('[data-tab=tasks]')
  // Changes the task in the middle of the stream: "a" has 300 pieces from the background and gets
  // the next 300 on screen.
  await page.click('.task[data-id=a] .task-open')
  await pushAll(page, both(300, 600))
  const said = page.locator('.message.assistant .said')
  await expect.poll(() => said.textContent()).toBe(count(0, 600).join(''))
  await expect.poll(() => chat.innerText()).not.toContain('乙')

  // Now "b" ends while "a" is shown. A toast tells of it, and the count of running tasks falls
  // from 2 to 1.
  await pushAll(page, finish('b'))
  await page.locator('.toast', { hasText: '任务完成 ✅｜任务：乙' }).waitFor()
  await expect.poll(() => page.innerText('#run-chip')).toBe('1 个任务运行中')
  await page.click('#run-chip')
  await page.click('.task[data-id=b] .task-open')
  await expect
    .poll(() => said.textContent())
    .toBe(
      count(0, 600)
        .map(number => `-${number}`)
        .join(''),
    )
  await expect.poll(() => chat.innerText()).toContain('任务完成 ✅')
})

/**
 * How many pixels lie below the visible part; 0 means that the chat is at its end. Rounded,
 * because `scrollTop` may be a fraction.
 */
const below = (chat: Locator) =>
  chat.evaluate(({ scrollTop, scrollHeight, clientHeight }) => Math.round(scrollHeight - clientHeight - scrollTop))

/** Where a line of the chat stands on the screen. */
const lineTop = (page: Page, line: string) =>
  page.evaluate(wanted => {
    // A line of the answer has no element of its own, so the text nodes are searched and a range
    // is measured. A line split between two nodes would not be found and gives null.
    const texts = document.createTreeWalker(document.querySelector('#chat-messages')!, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      const start = text.data.indexOf(wanted)
      if (start < 0) continue
      const range = new Range()
      range.setStart(text, start)
      range.setEnd(text, start + wanted.length)
      return range.getBoundingClientRect().top
    }
    return null
  }, line)

test('the chat follows its end, and stays where the reader has scrolled to, also when the task ends', async () => {
  const tasks: TaskSummary[] = []
  const { page, send, chat } = await openChat({ tasks })
  const belowView = () => below(chat)
  await send('长文')
  await page.locator('#btn-stop').waitFor()
  await pushAll(page, [begin('a'), ...Array.from({ length: 200 }, (_, line) => piece('a', `第 ${line} 行\n`))])
  await expect.poll(() => page.textContent('.message.assistant .said')).toContain('第 199 行')
  await expect.poll(belowView).toBe(0)

  // Two lines only, and the text must not pull the reader back.
  await chat.hover()
  // Moves up by 40 pixels, and the distance to the end must then be exactly that before anything
  // else is pushed.
  await page.mouse.wheel(0, -40)
  await expect.poll(belowView).toBe(40)
  // Measured before the text grows, as the place that the line must still have afterwards.
  const top = await lineTop(page, '第 195 行')
  tasks[0]!.status = 'done'
  // Changes the height on both sides of the line: 50 lines are added below it, while the reasoning
  // is put above the answer and would push the line down.
  await pushAll(page, [
    piece('a', '又一行\n'.repeat(50)),
    piece('a', '想\n'.repeat(9), 'reasoning-delta'),
    ...finish('a'),
  ])
  await page.locator('#process-head', { hasText: '已完成' }).waitFor()
  await expect.poll(() => chat.innerText()).toContain('任务完成 ✅')
  // The hint disappears from the layout too, so the line is measured again only after that.
  await page.locator('.pending').waitFor({ state: 'hidden' })
  // The chat scrolls by whole pixels, and the hint that has gone from above the line had no whole height.
  expect(Math.abs((await lineTop(page, '第 195 行'))! - top!)).toBeLessThan(1)

  await page.mouse.wheel(0, 5000)
  await expect.poll(belowView).toBe(0)
})

test('who scrolls to the end while the text grows gets there', async () => {
  const { page, send, chat } = await openChat({ tasks: [] })
  await send('长文')
  await page.locator('#btn-stop').waitFor()
  await pushAll(page, [begin('a'), ...Array.from({ length: 200 }, (_, line) => piece('a', `第 ${line} 行\n`))])
  await expect.poll(() => page.textContent('.message.assistant .said')).toContain('第 199 行')
  const belowView = () => below(chat)
  await chat.hover()
  for (let round = 0; round < 10; round++) {
    await expect.poll(belowView).toBe(0)
    await page.mouse.wheel(0, -400)
    await expect.poll(belowView).toBeGreaterThan(300)
    // The wheel and the new text set off together, so the text may grow while the scrolling is
    // under way. Ten rounds give the two a chance to meet in different orders.
    await Promise.all([page.mouse.wheel(0, 5000), pushAll(page, [piece('a', `又 ${round} 行\n`)])])
    await expect.poll(() => page.textContent('.message.assistant .said')).toContain(`又 ${round} 行`)
  }
  await expect.poll(belowView).toBe(0)
})

// Each row gives the pieces, the step's end and the text that must remain, with null for a tool
// call. In the row with the call, the break before the first reply is dropped and the replies on
// both sides are set apart by an empty line. A row without `output` counts as an empty one.
test.each([
  ['nothing streamed, a short output', [], { status: 'done', output: '好' }, '好'],
  ['the output says more', ['前言'], { status: 'done', output: '前言和正文' }, '前言和正文'],
  ['the text says more', ['先看附件。', '完成'], { status: 'done', output: '完成' }, '先看附件。完成'],
  ['replies around a tool call', ['\n先看', '附件。', null, '完成'], { status: 'done' }, '先看附件。\n\n完成'],
  ['nothing at all', [], { status: 'done' }, '（无输出）'],
  ['a failure', ['一半'], { status: 'failed', error: 'HTTP 500' }, '一半\n【执行失败】HTTP 500'],
  ['a stop', ['一半'], { status: 'stopped' }, '一半\n【已停止】'],
] as const)('a step ends: %s', async (_what, pieces, stepEnd, shown) => {
  const { page, send } = await openChat()
  await send('写')
  await page.locator('#btn-stop').waitFor()
  await pushAll(page, [begin('a')])
  const bubble = page.locator('.message.assistant .bubble')
  // Until the first text arrives, the bubble holds a placeholder. Seeing it proves that the step
  // was open before the rest is pushed.
  await expect.poll(() => bubble.innerText()).toBe('写手a（glm）\n正在执行…')
  const call: TaskEvent = { taskId: 'a', stepIndex: 0, event: { type: 'tool/call', data: {}, time: 0 } }
  // The end comes in the same burst as the text, so it must not overtake pieces that are still
  // unpainted.
  await pushAll(page, [
    ...pieces.map(text => (text === null ? call : piece('a', text))),
    { taskId: 'a', stepIndex: 0, stepEnd },
  ])
  await expect.poll(() => bubble.innerText()).toBe(`写手a（glm）\n${shown}`)
})

test('a burst of text flows into the page, also when the step ends with it', async () => {
  const { page, send } = await openChat()
  await send('写')
  await page.locator('#btn-stop').waitFor()
  await pushAll(page, [begin('a'), piece('a', '开头')])
  const said = page.locator('.message.assistant .said')
  await expect.poll(() => said.textContent()).toBe('开头')
  // Notes the length of the text at each frame from inside the page, since polling from outside
  // could miss the frames that matter.
  const lengths = await said.evaluateHandle(element => {
    const seen: number[] = []
    const note = () => {
      seen.push(element.textContent.length)
      requestAnimationFrame(note)
    }
    note()
    return seen
  })
  // Only the step's end is taken from `finish`. The opening 2 characters and these 1000 make the
  // 1002 awaited below.
  await pushAll(page, [piece('a', '字'.repeat(1000)), finish('a')[0]!])
  await expect.poll(() => said.textContent()).toHaveLength(1002)
  // However slow the frames are, the first shows a part only.
  await expect.poll(async () => (await lengths.jsonValue()).find(length => length > 2)).toBeLessThan(500)
})

test('reasoning shows while the model thinks, folds when it answers, and opens as the user last wanted it', async () => {
  const { page, send } = await openChat()
  const reasoning = page.locator('.reasoning')
  const isOpen = (index: number) => reasoning.nth(index).evaluate(element => (element as HTMLDetailsElement).open)
  await send('想一想')
  await page.locator('#btn-stop').waitFor()
  await pushAll(page, [begin('a'), piece('a', '先想想', 'reasoning-delta')])
  // The count is that of the characters thought so far, 3 for `先想想`.
  await expect.poll(() => reasoning.innerText()).toContain('🧠 思考过程（3 字，点击展开/收起）\n先想想')
  await pushAll(page, [piece('a', '答案')])
  await expect.poll(() => isOpen(0)).toBe(false)
  // The first click opens the fold and the second closes it, so closed is what the user wanted
  // last. The next step's reasoning must then start closed, even while the model thinks.
  await reasoning.locator('summary').click()
  await reasoning.locator('summary').click()
  await pushAll(page, [begin('a', 1), piece('a', '再想想', 'reasoning-delta', 1)])
  await expect.poll(() => reasoning.count()).toBe(2)
  await expect.poll(() => isOpen(1)).toBe(false)
})

/**
 * Besides the tags it holds an entity, a character that reverses the direction of writing (U+202E)
 * and a bell (U+0007).
 */
const HOSTILE = '<img src=x onerror="document.title=1">&amp;\u202e\u0007</div><script>'

test('markup and control characters show as text, wherever they come from', async () => {
  const { page, send, chat } = await openChat()
  await send(HOSTILE)
  await page.locator('#btn-stop').waitFor()
  const error = `${HOSTILE} 错误`
  // Puts the same string into each place where a name, path, output or error can reach the chat:
  // main file, agent, model, reasoning, answer, tool, knowledge hit and both ends.
  await pushAll(page, [
    { taskId: 'a', mainFileInfo: { mode: 'existing', name: HOSTILE, path: HOSTILE } },
    { taskId: 'a', stepIndex: 0, stepStart: { agentName: HOSTILE, modelLabel: HOSTILE } },
    piece('a', HOSTILE, 'reasoning-delta'),
    piece('a', HOSTILE),
    {
      taskId: 'a',
      stepIndex: 0,
      event: { type: 'tool/result', data: { name: HOSTILE, ok: false, output: HOSTILE }, time: 0 },
    },
    {
      taskId: 'a',
      stepIndex: 0,
      stepKbHits: [{ file: HOSTILE, text: HOSTILE, score: 1, headingPath: [HOSTILE], parent: null }],
      kbRoot: HOSTILE,
    },
    { taskId: 'a', stepIndex: 0, stepEnd: { status: 'failed', error } },
    { taskId: 'a', taskEnd: { status: 'failed', error } },
  ])
  await expect.poll(() => chat.innerText()).toContain('任务失败 ❌')
  // Splitting at the tag gives one part more than there are tags, hence the minus 1. Seeing them
  // as text proves that they were shown and not just dropped.
  await expect
    .poll(async () => (await chat.textContent())!.split('<img src=x onerror=').length - 1)
    .toBeGreaterThanOrEqual(11)
  await expect.poll(() => page.locator('img, #chat-messages script').count()).toBe(0)
  // The image's `onerror` would have set the title to 1.
  await expect.poll(() => page.title()).toBe('Oltrane')
  await expect.poll(() => chat.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
})

test('a window without frames shows what came all the same', async () => {
  const { page, send } = await openChat()
  await send('写')
  await page.locator('#btn-stop').waitFor()
  await page.evaluate(() => {
    // Stands for a hidden window: a requested frame never comes. It is set only after the task has
    // begun, so that just the painting of the answer depends on it.
    window.requestAnimationFrame = () => 0
    Object.defineProperty(document, 'hidden', { value: true })
  })
  await pushAll(page, [begin('a'), ...count(0, 500).map(number => piece('a', number))])
  await expect.poll(() => page.textContent('.message.assistant .said')).toBe(count(0, 500).join(''))
})

test('a stop whose end is never told frees the page; once continued, the task is left alone', async () => {
  const tasks: TaskSummary[] = []
  const answered = Promise.withResolvers<{ ok: true }>()
  // The stop is answered by hand, which keeps the time between click and answer open long enough
  // to see the button's text.
  const { page, send, chat } = await openChat({ tasks, answers: { taskStop: () => answered.promise } })
  const stop = page.locator('#btn-stop')
  await send('甲')
  await stop.click()
  await expect.poll(() => stop.innerText()).toBe('正在停止…')
  // The stop succeeds, but no end is pushed for this task. The page has to free itself without
  // one.
  answered.resolve({ ok: true })
  await stop.waitFor({ state: 'hidden' })
  await expect.poll(() => chat.innerText()).not.toContain('任务执行中')

  await send('乙')
  await stop.click()
  tasks[0]!.status = 'stopped'
  // The second task gets its proper end, so that it can be continued afterwards.
  await pushAll(page, [
    { taskId: 'b', taskStopping: true },
    { taskId: 'b', taskEnd: { status: 'stopped', error: '' } },
  ])
  await chat.getByRole('button', { name: '续接修改' }).click()
  await expect.poll(() => page.innerText('#cont-bar')).toContain('第 2 轮续接修改')
  await send('丙')
  await stop.waitFor()
  // Gives whatever the first round's stop has left pending the time to act. It must not touch the
  // new round, whose button still offers a stop.
  await page.waitForTimeout(1700)
  await expect.poll(() => stop.innerText()).toBe('停止')
  await expect.poll(() => chat.innerText()).toMatch(/乙[\s\S]*任务已停止 ⏹[\s\S]*续接修改 · 第 2 轮[\s\S]*丙/)
  // The only mention in the chat is the line for the task's end, so the stop has been told once
  // and not for the step as well.
  await expect.poll(async () => (await chat.innerText()).match(/停止/g)).toHaveLength(1)
})

test('what the runner refuses costs neither the files nor the task to be continued', async () => {
  const { page, send, chat, toast, asked } = await openChat({
    tasks: [summaryOf('old', { message: '旧任务' })],
    answers: {
      // The same file twice; one chip and one attachment may come of it.
      pickFiles: () => ['/data/招标.docx', '/data/招标.docx'],
      taskStart: () => Promise.reject(new Error('平台后台未运行，无法执行任务')),
    },
  })
  await page.click('.task[data-id=old] [data-do=continue]')
  await page.click('#tb-files')
  await page.locator('#attachment-bar .chip').waitFor()
  await send('改短一点')
  await expect.poll(toast).toBe('任务提交失败：平台后台未运行，无法执行任务')
  await expect.poll(() => chat.innerText()).toMatch(/改短一点[\s\S]*任务提交失败：平台后台未运行，无法执行任务$/)
  // The request has failed, yet the bar still names the old task and the file is still attached,
  // so the user can simply send again.
  await expect.poll(() => page.innerText('#cont-bar')).toContain('旧任务')
  await expect
    .poll(() => page.locator('#attachment-bar .chip').allInnerTexts())
    .toEqual([expect.stringContaining('招标.docx')])
  expect(asked.findLast(({ name }) => name === 'taskStart')?.args).toMatchObject([
    { message: '改短一点', continueTaskId: 'old', attachments: [{ name: '招标.docx', path: '/data/招标.docx' }] },
  ])
})

test('a task that is continued twice at once keeps the spinner of the request that was taken', async () => {
  // Holds back the first answer until the second request has come, so both are under way at once.
  // Then `甲` is taken and `乙` refused.
  const bothSent = Promise.withResolvers<void>()
  const taskStart = async ({ message }: { message: string }) => {
    if (message === '甲') return bothSent.promise.then(() => ({ id: 'old' }))
    bothSent.resolve()
    throw new Error('该任务正在执行中')
  }
  const { page, send, chat } = await openChat({ tasks: [summaryOf('old')], answers: { taskStart } })
  await page.click('.task[data-id=old] [data-do=continue]')
  await send('甲')
  await send('乙')
  await chat.getByText('任务提交失败').waitFor()
  // The refusal may end the spinner of its own request only; the one for `甲` goes on.
  await expect.poll(() => chat.locator('.pending:not(.over)').count()).toBe(1)
})

test("asked about, a running task that this window has not begun isn't called ended", async () => {
  const { page } = await openChat({ tasks: [summaryOf('team', { status: 'running' })] })
  await page.click('.task [data-do=ask]')
  await expect.poll(() => page.innerText('#ask-target')).toBe('（问的是：任务 team · 运行中）')
  // The list still calls the task running, so the label can change only because of this event.
  await pushAll(page, [{ taskId: 'team', taskEnd: { status: 'done', error: '' } }])
  await expect.poll(() => page.innerText('#ask-target')).toBe('（问的是：任务 team · 已结束）')
})

test('a failure is told once in the window, and its end, like that of an answer, is spoken once', async () => {
  const error = '接口返回 HTTP 500：服务器忙（提示：请稍后重试）'
  const tasks: TaskSummary[] = []
  // The details follow the status in the list and repeat the error for the task and for its step,
  // so the page gets the same words from several sides.
  const taskGet = (id: string) => {
    const { status } = tasks.find(task => task.id === id)!
    const isFailed = status === 'failed'
    return detailOf(id, {
      status,
      error: isFailed ? error : '',
      steps: [stepOf({ status: isFailed ? 'failed' : 'done', error: isFailed ? error : '' })],
    })
  }
  const { page, send, chat } = await openChat({ tasks, answers: { taskGet } })
  const spoken = await listen(page)
  await send('甲')
  await page.locator('#btn-stop').waitFor()
  tasks[0]!.status = 'failed'
  await pushAll(page, [
    begin('a'),
    { taskId: 'a', stepIndex: 0, event: { type: 'turn/end', data: { reason: { kind: 'error', error } }, time: 0 } },
    { taskId: 'a', stepIndex: 0, stepEnd: { status: 'failed', error } },
    { taskId: 'a', taskEnd: { status: 'failed', error } },
  ])
  await page.locator('#process-head', { hasText: '失败' }).waitFor()
  await chat.getByText('任务失败 ❌').waitFor()
  // The turn, the step, the task and the details all bring this error. Splitting the page's text
  // at a phrase of it counts how often it's shown, and once is right.
  await expect.poll(async () => (await page.innerText('#page')).split('服务器忙').length - 1).toBe(1)

  await send('乙')
  await page.locator('#btn-stop').waitFor()
  tasks[0]!.status = 'done'
  await pushAll(page, [begin('b'), ...count(0, 50).map(number => piece('b', number)), ...finish('b')])
  await page.locator('#process-head', { hasText: '已完成' }).waitFor()
  // For each task the answer is spoken first and then the end of the task, which makes four in
  // all. The failure's reason belongs to the answer alone.
  const all = [`【执行失败】${error}`, '任务失败 ❌', count(0, 50).join('').trim(), '任务完成 ✅']
  await expect.poll(() => spoken.jsonValue()).toEqual(all)
  await page.click('[data-tab=tasks]')
  // Opening a task that is over shows its texts again but must add nothing to what was spoken.
  await page.click('.task[data-id=a] .task-open')
  await page.locator('#process-head', { hasText: '失败' }).waitFor()
  await expect.poll(() => spoken.jsonValue()).toEqual(all)
})

test('who writes below a finished task is told that it begins anew, and can go on with it instead', async () => {
  const { page, asked } = await openChat({ tasks: [summaryOf('old', { message: '旧任务' })] })
  // So is the toolbar after each start.
  await page.click('[data-mode=single]')
  const bar = page.locator('#cont-bar')
  await page.click('.task[data-id=old] .task-open')
  await page.locator('#process-head', { hasText: '已完成' }).waitFor()
  // While nothing is written there is nothing to warn of, so the bar stays hidden.
  await expect.poll(() => bar.isVisible()).toBe(false)
  // Taken while the field is empty; the two lines filled in next must make it taller.
  const lineHeight = await page.locator('#chat-input').evaluate(input => input.clientHeight)
  await page.fill('#chat-input', '改短\n一点')
  await expect.poll(() => bar.innerText()).toMatch(/新建任务，不接着「旧任务」/)
  await expect.poll(() => page.locator('#chat-input').evaluate(input => input.clientHeight)).toBeGreaterThan(lineHeight)
  // The button turns the new task into a second round of the old one and leaves the written text
  // in the field, so Enter can send it.
  await bar.getByRole('button').click()
  await expect.poll(() => bar.innerText()).toMatch(/「旧任务」第 2 轮/)
  await page.press('#chat-input', 'Enter')
  // The toolbar was set to `single` at the start, but the continued task goes out in manual mode
  // with model `m`.
  await expect
    .poll(() => asked.find(({ name }) => name === 'taskStart')?.args)
    .toMatchObject([{ continueTaskId: 'old', mode: 'manual', modelConfigId: 'm' }])
})
