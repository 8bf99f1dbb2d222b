/*
 * Drives the task toolbar in a real page while the test itself answers the page's calls, and
 * checks what the toolbar shows against what a start would send. openToolbar supplies default
 * answers, records the parameters of its default taskStart in `started` and hands out `send`,
 * which types a request and presses Enter. A test makes its choices through the selects and
 * dialogs, sends, and then compares the recorded parameters, chips, toasts or panels. The page
 * works asynchronously, so most expectations poll, and a test has to see one step take effect
 * before it relies on it in the next.
 */
import { expect, test } from 'vitest'
import { openPage } from '../../../../test/support/page-window'
import { detailOf, stepOf, summaryOf } from '../../../../test/support/tasks'
import { toastsNow } from '../../../../test/support/toasts'
import type { KbClosedTo, KbStatus } from '../../../shared/knowledge/documents'
import type { MainDocumentRef, StartTaskParams } from '../../../shared/tasks'

const MODEL = { id: 'm', name: '主力', model: 'glm', standalone: true }
/**
 * An empty icon makes the toolbar fall back to its own one, and empty kbIds mean that no base is
 * bound. `changes` is spread last, so a test can override any field.
 */
const agentOf = (id: string, changes = {}) => ({
  id,
  name: `写手${id}`,
  icon: '',
  modelConfigId: 'm',
  modelKind: 'chat',
  kbIds: [],
  ...changes,
})
const base = (id: string, ready = true) => ({ id, name: `库${id}`, root: `/${id}`, vector: { ready } })

/**
 * `answers` is spread after the defaults, so a test replaces single calls and keeps the rest. One
 * that brings its own taskStart leaves `started` empty, because only the default one records.
 */
async function openToolbar(answers = {}) {
  // Kept in the test and not in the page, so what kbUpdate changes is still there after a reload.
  let kbs: KbStatus[] = [base('k1'), base('k2', false)] as never
  const models = { configs: [MODEL], activeId: 'm' }
  const started: StartTaskParams[] = []
  const window = await openPage({
    answers: {
      modelList: () => models,
      modelSyncHarness: () => models,
      agentList: () => [agentOf('1'), agentOf('2', { kbIds: ['k2'] }), agentOf('3', { modelKind: 'image' })],
      workflowList: () => [
        { id: 'w', name: '投标', icon: '', steps: [{}, {}], memoryText: '牢记', memoryFile: { name: '规则.md' } },
      ],
      kbGet: () => ({ kbs, vectorEnabled: true, defaultRoot: '' }),
      // Only the named base gets the new closedTo, and null is stored as undefined. The answer has
      // the same shape as that of kbGet.
      kbUpdate(id: string, { closedTo }: { closedTo: KbClosedTo | null }) {
        kbs = kbs.map(kb => (kb.id === id ? { ...kb, closedTo: closedTo ?? undefined } : kb))
        return { kbs, vectorEnabled: true, defaultRoot: '' }
      },
      skillList: () => [
        { id: 's1', name: '写作', description: '写得好', enabled: true },
        { id: 's2', name: '录屏', description: '', enabled: false },
      ],
      taskList: () => [],
      // The parameters are pushed before the id is formed, so the first start answers t1 and the
      // second t2.
      taskStart: (params: StartTaskParams) => {
        started.push(params)
        return summaryOf(`t${started.length}`)
      },
      ...answers,
    },
  })
  // The select has its placeholder option even without agents, so more than one option means that
  // the agent list has arrived.
  await window.page.waitForFunction(() => document.querySelectorAll('#tb-agent option').length > 1)
  // Resolves once the key is pressed, not when a task has begun. Callers therefore poll for the
  // outcome.
  const send = async (request = '写标书') => {
    await window.page.fill('#chat-input', request)
    await window.page.press('#chat-input', 'Enter')
  }
  return { ...window, started, send }
}

const chips = ['#mode-chip', '#agent-chip', '#model-chip']

// The file was generated by the earlier run, so going on must send the same name and path with the
// mode turned from 'generate' to 'existing', without the file dialog being opened.
test('a task of several agents goes on in its own document', async () => {
  const task = { ...summaryOf('t'), status: 'done', steps: [] }
  const mainFile = { mode: 'generate', name: '标书.docx', path: '/a/标书.docx' }
  const { page, started, send } = await openToolbar({
    taskList: () => [task],
    taskGet: () => ({ ...task, mainFile }),
  })
  await page.getByRole('button', { name: '续接修改' }).click()
  await page.click('[data-mode=multi]')
  await page.selectOption('#tb-agent-multi', ['1'])
  await send()
  await expect
    .poll(() => started.at(-1))
    .toMatchObject({ continueTaskId: 't', mainFile: { ...mainFile, mode: 'existing' } })
})

// The sent agents follow the steps of the earlier task: '2' then '1' stays in that order, unlike a
// choice in the multi select, which is sent in the order of its options.
test.each([
  ['its agent', ['2'], { mode: 'single', agentIds: ['2'] }],
  ['all of its agents', ['2', '1'], { mode: 'multi', agentIds: ['2', '1'], mainFile: { path: '/a/标书.docx' } }],
])('a task goes on with %s, until its user chooses another one', async (_what, ids, sent) => {
  // The index in `ids` becomes the step's position: for ['2', '1'], agent 2 stands at 0 and agent
  // 1 at 1, both in round 1.
  const steps = ids.map((agentId, position) => stepOf({ agentId, position, round: 1 }))
  const task = { ...summaryOf('t'), status: 'done', mode: sent.mode }
  const mainFile = { mode: 'generate', name: '标书.docx', path: '/a/标书.docx' }
  const { page, started, send } = await openToolbar({
    taskList: () => [task],
    taskGet: () => detailOf('t', { steps, mainFile: mainFile as MainDocumentRef }),
  })
  // The user's own choice, made before going on, differs from the single task's agent 2. That is
  // how the check after the send can tell that it has come back.
  await page.selectOption('#tb-agent', '1')
  const goOn = page.getByRole('button', { name: '续接修改' }).first()
  await goOn.click()
  await expect.poll(() => page.innerText('#cont-bar')).toContain('接着做')
  await send()
  await expect.poll(() => started.at(-1)).toMatchObject({ continueTaskId: 't', ...sent })
  await expect.poll(() => page.inputValue('#tb-agent')).toBe('1')
  await page.click('[data-tab=tasks]')
  await goOn.click()
  // Of one agent the toolbar shows it, so that any other can be chosen.
  await expect.poll(() => page.inputValue('#tb-agent')).toBe(sent.mode === 'single' ? '2' : '1')
  await expect.poll(() => page.innerText('#cont-bar')).toContain('接着做')
  // In the row with several agents the select stands at '1' already. Playwright fires the change
  // event all the same, and that has to end the continuation with the former agents.
  await page.selectOption('#tb-agent', '1')
  await expect.poll(() => page.innerText('#cont-bar')).not.toContain('接着做')
  await send()
  // The task is still the one being continued. Only its mode and agents give way to the new
  // choice.
  await expect.poll(() => started.at(-1)).toMatchObject({ continueTaskId: 't', mode: 'single', agentIds: ['1'] })
})

// Goes through the modes in one page, so each part also checks what survives from the one before,
// such as the main file and the chosen agent. The order of the parts matters.
test('each mode sends what it shows', async () => {
  const { page, started, send, toast } = await openToolbar()
  // The ids of the visible tools come first, then the texts of the three chips. textContent also
  // reads a hidden chip, so manual mode yields '手动模式' twice although applyModeUI hides the first.
  const shown = async () => [
    ...(await page.locator('#mode-tools > :visible').evaluateAll(tools => tools.map(({ id }) => id))),
    ...(await Promise.all(chips.map(chip => page.textContent(chip)))),
  ]
  const lastHint = () => page.locator('.notice-line').last().innerText()
  // Sends and waits for the toast with the reason. That nothing was started is settled by the
  // count at the end of the test.
  const refused = async (reason: string) => {
    await send()
    await expect.poll(toast).toContain(reason)
  }

  await expect.poll(shown).toEqual(['tb-agent', '单Agent', '未选择Agent', '模型：—'])
  await refused('请选择 Agent（单Agent模式）')
  await page.selectOption('#tb-agent', '2')
  await expect.poll(shown).toEqual(['tb-agent', '单Agent', 'Agent：写手2', '模型：glm'])
  await send()
  // Agent 2 is bound to k2, so its task searches that base and not k1, which is open to all.
  await expect
    .poll(() => started.at(-1))
    .toMatchObject({ mode: 'single', agentIds: ['2'], kbEnabled: true, kbIds: ['k2'] })
  await expect
    .poll(lastHint)
    .toBe(
      'ℹ\n任务已提交（单Agent：写手2｜模型 主力（glm）【独立直连】）｜知识库检索已启用（1 个库，关键词 BM25）｜由本软件直接调用该模型官方接口执行（不经后台）',
    )

  await page.click('[data-mode=multi]')
  await refused('请至少选择一个 Agent（多Agent模式）')
  // Chosen as 2, 1 but sent below as 1, 2, since selected options are read in the order of the
  // list.
  await page.selectOption('#tb-agent-multi', ['2', '1'])
  await refused('必须先设置【主载体文件】')
  // A refused request stays in the input, so it can be sent again once the file is set.
  await expect.poll(() => page.inputValue('#chat-input')).toBe('写标书')
  await expect.poll(shown).toEqual(['tb-agent-multi', 'tb-mainfile', '多Agent', '多Agent：2 个', '模型：按 Agent 绑定'])

  await page.click('#tb-mainfile')
  // The dialog stays open after a name that isn't a Word document, so the next fill works on the
  // same field. The ending is compared without regard to case, and '标书.DOCX' keeps its capitals.
  await page.fill('[name=name]', '标书.md')
  await page.click('.dialog .main')
  await expect.poll(toast).toContain('主载体文件必须是 Word 文档')
  await page.fill('[name=name]', '标书.DOCX')
  await page.click('.dialog .main')
  await expect.poll(() => page.innerText('#tb-mainfile')).toBe('主载体文件：由第一Agent生成｜标书.DOCX')
  await send()
  // Set once in multi mode and expected again in the workflow part, where the dialog isn't opened
  // a second time.
  const mainFile = { mode: 'generate', name: '标书.DOCX' }
  // Though agent 2 is among the two, the task as a whole gets only k1. Its bound k2 isn't in this
  // list.
  await expect
    .poll(() => started.at(-1))
    .toMatchObject({ mode: 'multi', agentIds: ['1', '2'], mainFile, kbEnabled: true, kbIds: ['k1'] })

  await page.click('[data-mode=workflow]')
  await refused('请选择多Agent编排（编排模式）')
  await page.selectOption('#tb-workflow', 'w')
  await expect.poll(shown).toEqual(['tb-workflow', 'tb-mainfile', '编排', '编排：投标', '共 2 步串行'])
  await send()
  await expect.poll(() => started.at(-1)).toMatchObject({ mode: 'workflow', workflowId: 'w', mainFile })
  // The workflow has both a memory text and a memory file, hence two marks, 📝 and 📄, followed by
  // the file's name.
  await expect
    .poll(lastHint)
    .toContain('（多Agent编排：投标）｜2 步串行｜记忆：📝📄规则.md｜主载体：第一Agent生成 标书.DOCX｜')

  await page.click('[data-mode=manual]')
  await page.click('#tb-skills')
  // The skill 录屏 is disabled, so the picker offers only 写作.
  await expect.poll(() => page.locator('.dialog .check').allInnerTexts()).toEqual(['写作\n写得好'])
  await page.click('.dialog .check')
  await page.click('.dialog .main')
  // No model was chosen here: 'm' is the active one and therefore selected already.
  await expect.poll(shown).toEqual(['tb-model', 'tb-skills', 'tb-sk-dev', '手动模式', '手动模式', '模型：glm'])
  await send()
  await expect.poll(() => started.at(-1)).toMatchObject({ mode: 'manual', modelConfigId: 'm', skillIds: ['s1'] })
  // The main file is still set in the toolbar, but manual mode has no tool for it and mustn't send
  // it.
  expect(started.at(-1)).not.toHaveProperty('mainFile')

  await page.click('[data-mode=single]')
  await expect.poll(shown).toEqual(['tb-agent', '单Agent', 'Agent：写手2', '模型：glm'])
  await page.click('[data-mode=skdev]')
  // No end of the tasks begun above was ever reported to the page, so they count as running and
  // block skill development.
  await refused('已有任务运行中：请先等待完成或停止该任务，再进行技能开发')
  // One start each from single, multi, workflow and manual. Any refused send that got through
  // would raise the number.
  expect(started).toHaveLength(4)
})

test('a base of an agent is searched for it alone, until the user chooses it for all or switches all off', async () => {
  const { page, started, send } = await openToolbar()
  const toggle = () => page.innerText('#tb-kb-toggle')
  // Each press toggles a box, or takes `.none`. Called without presses it opens and confirms the
  // dialog unchanged. Waiting until the dialog is detached keeps the next call from clicking in
  // the old one.
  const choose = async (...presses: string[]) => {
    await page.click('#tb-kb-toggle')
    for (const selector of presses) await page.click(`.dialog ${selector}`)
    await page.click('.dialog .main')
    await page.locator('.dialog').waitFor({ state: 'detached' })
  }
  // The count before the send is also the index of the start to come. Waiting for the count to
  // rise by one keeps it from reading an earlier task's parameters.
  const searched = async (agent: string) => {
    const { length } = started
    await page.selectOption('#tb-agent', agent)
    await send()
    await expect.poll(() => started.length).toBe(length + 1)
    const { kbEnabled, kbIds } = started[length]!
    return [kbEnabled, kbIds]
  }
  // Two bases exist, but k2 is bound to agent 2 and so doesn't count as one for all.
  await expect.poll(toggle).toBe('知识库：1 个')
  // The awaits in the array run one after the other, which `searched` needs, as it counts the
  // starts.
  expect([await searched('1'), await searched('2')]).toEqual([
    [true, ['k1']],
    [true, ['k2']],
  ])

  await choose('[value=k2]')
  await expect.poll(toggle).toBe('知识库：2 个')
  expect(await searched('1')).toEqual([true, ['k1', 'k2']])
  // Both were ticked, so these presses untick them. Agent 1 then has nothing to search, while
  // agent 2 keeps the base bound to it.
  await choose('[value=k1]', '[value=k2]')
  await expect.poll(toggle).toBe('知识库：按 Agent 绑定')
  expect([await searched('1'), await searched('2')]).toEqual([
    [false, []],
    [true, ['k2']],
  ])

  // Off goes further than no base for all: agent 2 loses its own k2 as well.
  await choose('.none')
  await expect.poll(toggle).toBe('知识库：关')
  expect([await searched('1'), await searched('2')]).toEqual([
    [false, []],
    [false, []],
  ])
  // Looking changes nothing, and neither does the next start.
  await choose()
  await page.reload()
  await page.waitForFunction(() => document.querySelectorAll('#tb-agent option').length > 1)
  await expect.poll(toggle).toBe('知识库：关')
  expect(await searched('2')).toEqual([false, []])
})

// The answers read `configs` and `activeId` anew on each call, so changing them here changes what
// the page gets at its next refresh, which the pushed backend status sets off.
test('lists that come anew leave what was chosen, unless another model becomes the active one', async () => {
  const configs = [MODEL, { ...MODEL, id: 'n', name: '备用' }, { ...MODEL, id: 'o', name: '新的' }]
  let activeId = 'm'
  const { page, push } = await openToolbar({
    modelList: () => ({ configs, activeId }),
    modelSyncHarness: () => ({ configs, activeId }),
  })
  const running = { status: 'running', port: 1, mode: 'managed', error: '' }
  const chosen = (id: string) =>
    page
      .locator(`${id} option:checked`)
      .evaluateAll(options => options.map(option => (option as HTMLOptionElement).value))
  await page.click('[data-mode=multi]')
  await page.selectOption('#tb-agent-multi', ['1', '2'])
  await page.click('[data-mode=manual]')
  await page.selectOption('#tb-model', 'n')

  // Taking 'o' out gives the refill a visible mark. Without waiting for that option to go, the
  // checks below could pass on the old list before anything was filled.
  configs.pop()
  await push('backendStatus', running as never)
  await page.locator('#tb-model [value=o]').waitFor({ state: 'detached' })
  await expect.poll(() => chosen('#tb-model')).toEqual(['n'])
  await expect.poll(() => chosen('#tb-agent-multi')).toEqual(['1', '2'])

  // The user picks 'm' while the active model moves from 'm' to 'n'. renderToolbarSelects sees
  // another active id, clears the select before filling it, and so 'n' wins. In the first half the
  // active id stayed the same and the choice was kept.
  activeId = 'n'
  await page.selectOption('#tb-model', 'm')
  await push('backendStatus', running as never)
  await expect.poll(() => chosen('#tb-model')).toEqual(['n'])
})

test('an empty model list is read once more, and the request goes out once however often it was sent', async () => {
  let models = { configs: [] as object[], activeId: null as string | null }
  const { promise, resolve } = Promise.withResolvers<void>()
  // Stays false while the page loads and during the first send, so those calls are answered at
  // once. Only the later sync is held back.
  let waits = false
  const { page, started, send, toast } = await openToolbar({
    modelList: () => models,
    modelSyncHarness: async () => {
      if (waits) await promise
      return models
    },
  })
  await page.click('[data-mode=manual]')
  await send()
  await expect.poll(toast).toContain('没有可用模型')
  models = { configs: [MODEL], activeId: 'm' }
  waits = true
  // The model sync is still pending here, so the second Enter falls in the middle of the first
  // send. Both come before `resolve` lets the answer through.
  await send()
  await page.press('#chat-input', 'Enter')
  resolve()
  await expect.poll(() => started.length).toBe(1)
  await page.locator('.message.user').waitFor()
  // The poll above is content with the first start. This pause gives a second one time to show up
  // before the list is compared as a whole.
  await page.waitForTimeout(200)
  expect(started).toEqual([expect.objectContaining({ message: '写标书', modelConfigId: 'm' })])
})

// In the first row '/data/Out' and '/data/out//' differ in case and trailing slashes, yet count as
// one folder. In the last the documents share a name but not a path, so no warning may come.
test.each([
  ['one folder, written otherwise', ['/data/Out', '/data/out//'], ['', ''], ['同一个输出目录']],
  ['one document', ['/data/a', '/data/b'], ['/标书.docx', '/标书.docx'], ['主载体文件「标书.docx」']],
  ['folders of their own, and documents of one name', ['/a', '/b'], ['/a/标书.docx', '/b/标书.docx'], []],
])('two tasks are said to get in their way only when they do: %s', async (_what, folders, documents, warnings) => {
  let started = 0
  // The folder and document are read before the counter goes up: the first call takes index 0 and
  // answers t1. An empty document path gives no main file.
  const taskStart = () => {
    const [projectDir, path] = [folders[started], documents[started]]
    return { id: `t${++started}`, projectDir, mainFile: path ? { mode: 'existing', name: '标书.docx', path } : null }
  }
  const { page, send } = await openToolbar({ taskStart })
  await page.click('[data-mode=manual]')
  // The chip has to show the count before the next send, so that the second task begins while the
  // first is known to be running.
  for (const running of [1, 2]) {
    await send()
    await page.locator('#run-chip', { hasText: `${running} 个` }).waitFor()
  }
  if (warnings.length > 0) await page.locator('.toast.warn').first().waitFor()
  expect(await toastsNow(page, '.warn')).toEqual(warnings.map(text => expect.stringContaining(text)))
})

// The running task comes from the list and not from a send here. The warning has to carry its
// message, so the user can tell which task is meant.
test('a task that this window has not begun is known to write into the same folder', async () => {
  const message = '标书组的一章'
  const { page, send } = await openToolbar({
    taskList: () => [summaryOf('team', { status: 'running', message, projectDir: '/data/out' })],
    taskStart: () => ({ id: 'mine', projectDir: '/data/out' }),
  })
  await page.click('[data-mode=manual]')
  await send()
  await page.locator('.toast.warn', { hasText: '同一个输出目录' }).filter({ hasText: message }).waitFor()
})

test('several agents: a service found missing before the start is answered stays in the panel', async () => {
  const externalStatus = { name: '图库', baseUrl: 'http://x', reachable: false, autoStarted: false, startMessage: '' }
  // `push` is declared further down, which works because this runs only on a send, after
  // openToolbar has answered. The status is pushed before the summary is returned, so the page
  // hears of task t before its start is answered.
  const taskStart = async () => {
    await push('task', { taskId: 't', stepIndex: -1, externalStatus })
    return summaryOf('t')
  }
  const { page, push, send } = await openToolbar({ taskStart })
  await page.click('[data-mode=multi]')
  await page.selectOption('#tb-agent-multi', '1')
  await page.click('#tb-mainfile')
  await page.click('.dialog .main')
  await send()
  // The stop button shows that the start has been taken in. Only then does it mean something that
  // the panel still holds the earlier message.
  await page.locator('#btn-stop').waitFor()
  await expect.poll(() => page.innerText('#process-body')).toContain('HTTP 服务「图库」（http://x）未探测到服务')
})
