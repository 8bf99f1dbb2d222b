/*
 * Drives the flow dialogs in a real page and compares what the page shows with what the services
 * behind it have stored. `start` opens the page and adds helpers: `press` clicks a button by its
 * action, `openTab` leads to the list of flows, and `holds` checks language, foreign markup and
 * width at a given moment. Tests with a model queue its answers before the page asks for them, so
 * the order of those answers has to follow the steps of the test. Most waiting is done by polling,
 * since the page redraws after answers that arrive later.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../test/support/chinese-left'
import { serve } from '../../../test/support/external'
import { addScript, connectModel, fixed, links, node, setting, toolNode } from '../../../test/support/flows'
import { openPage } from '../../../test/support/page-window'
import { skillText, writeFiles } from '../../../test/support/skills'
import { openTools } from '../../../test/support/tools-dialog'

/**
 * Used as a name, a label, an error text and a model's answer. Wherever it were put in as markup,
 * an img element would appear, and `holds` counts those.
 */
const MARKUP = '<img src=x>'

/**
 * Everything `openPage` gives is passed on, so a test can take services, folder or toast from the
 * same object.
 */
async function start(options: Parameters<typeof openPage>[0]) {
  const window = await openPage(options)
  const { page } = window
  return {
    ...window,
    // Takes the first visible match in document order. Where several rows or steps have the same
    // button, this is the one of the topmost.
    press: (action: string) => page.locator(`.dialog [data-do=${action}]:visible`).first().click(),
    async openTab() {
      await openTools(page)
      await page.click('[data-shows=flows]')
    },
    /** In its language, without markup of others, and no wider than it is. */
    async holds(name: string) {
      // The check for leftover Chinese applies to the English page only; the other two apply to
      // both languages.
      if (options?.lang === 'en') await expect.poll(() => chineseLeft(page), { message: name }).toEqual([])
      await expect.poll(() => page.locator('.dialog img').count(), { message: name }).toBe(0)
      await expect
        .poll(() => page.$eval('.dialog-body', body => body.scrollWidth - body.clientWidth), { message: name })
        .toBe(0)
    },
  }
}

/**
 * One step of each kind, chained by variables: the tool stores `all`, the loop goes through it,
 * the model is asked about each `item`, and the branch and the last step use `aiText`. Only the
 * tool and its text vary between calls.
 */
const planWith = (tool: string, text: string) =>
  JSON.stringify({
    name: MARKUP,
    nodes: [
      { label: MARKUP, tool, args: { text }, store: { all: 'list' } },
      { label: 'each', kind: 'loop', list: '{{all}}', collect: 'seen' },
      { label: 'ask', kind: 'llm', prompt: '{{item}}' },
      { label: 'test', kind: 'branch', cond: { left: '{{aiText}}', op: '!=', right: 'x' } },
      { label: 'note', kind: 'vars', set: [{ name: 'note', value: '{{aiText}}' }] },
    ],
  })

test.each(['zh', 'en'] as const)('a sentence is planned, fails, is repaired and becomes a skill (%s)', async lang => {
  const { page, services, press, holds, openTab } = await start({ lang })
  // Fails unless the text is "good", which lets the first run fail and the repaired one pass.
  // `fs.rename()` stands only in a comment of the script, and still the question before the repair
  // has to list this step.
  const lister = "if (params.text !== 'good') throw new Error('<img src=x>')\nreturn { list: [1] } // fs.rename()"
  addScript(services, 'lister', lister, [{ name: 'text' }])
  // The answers are used up in order: two plans with the unknown tool for the first request, the
  // failing plan for the second, the corrected plan for the repair, then one answer for the single
  // list item in the repaired run and one for the run from the list.
  await connectModel(services, [
    planWith('fax', ''),
    planWith('fax', ''),
    planWith('lister', 'bad'),
    planWith('lister', 'good'),
    MARKUP,
    MARKUP,
  ])
  // Returns once the first notice is shown in the run area, which means the canvas has opened with
  // the plan.
  const plan = async () => {
    await page.fill('.flow-planner textarea', 'review')
    await press('plan')
    await page.locator('.flow-run li').first().waitFor()
  }
  await openTab()
  await plan()
  await expect.poll(() => page.innerText('.flow-run')).toContain('fax')
  // A plan with an unmatched tool opens on the canvas but isn't stored.
  expect(services.flows.list()).toEqual([])
  await holds('unmatched')
  // The plan was never saved, so closing asks first, and the second click agrees to drop it.
  await page.click('.dialog-foot [data-close]')
  await page.click('.mask.above .main')

  await plan()
  // Each of the five nodes is of another kind and has its own panel, so each panel is checked
  // once.
  for (const key of ['n5', 'n4', 'n3', 'n2', 'n1']) {
    await page.click(`.flow-card[data-id=${key}]`)
    await holds(key)
  }
  // Nothing in this flow has to be typed in, so the run starts without a press on the run button.
  await press('go')
  await page.locator('.flow-summary.bad').waitFor()
  await holds('failed')
  await press('repair')
  // The list in the question names the steps that every further run would repeat.
  await page.locator('.mask.above li', { hasText: 'lister' }).waitFor()
  await holds('question')
  await page.click('.mask.above .main')
  await page.locator('.flow-summary.good').waitFor()
  // The two plans differ only in the text of the tool, so one step is listed as changed.
  await expect.poll(() => page.locator('.flow-output li').count()).toBe(1)
  await holds('repaired')
  await page.click('.flow-card[data-id=n1]')
  // The repaired flow has reached the canvas too, not only the store.
  await expect.poll(() => page.inputValue('[name="inputs.0.value"]')).toBe('good')
  await page.click('.dialog-foot [data-close]')

  await press('export')
  // One tag for the number of nodes, one for the canvas, five for the kinds and one for the skill
  // make 8. A running or missing-tool tag would make it more.
  await expect.poll(() => page.locator('.flow-list .tag').count()).toBe(8)
  // The toolbar outside the dialog knows the new skill without a reload of the page.
  await expect.poll(() => page.textContent('#tb-skdev-base')).toContain(services.flows.list()[0]!.skillName)
  await holds('list')
  await press('test')
  await press('run')
  await page.locator('.flow-summary.good').waitFor()
  await holds('bench')
})

test('a step that a model has left unclear says so, and stops the run until it is checked', async () => {
  const { page, services, press, holds, openTab } = await start({ lang: 'en', live: true })
  // "hm" is no operator, so the condition can't be taken over as it stands.
  const cond = { left: '{{sum}}', op: 'hm', right: 7 }
  const drawing = {
    nodes: [
      { label: MARKUP, kind: 'branch', cond },
      { kind: 'vars', set: [{ name: 'a', value: '1' }] },
    ],
  }
  addScript(services, 'lister', 'return 1')
  await connectModel(services, [JSON.stringify(drawing), 'hm'])
  await openTab()
  await page.fill('.flow-planner textarea', 'review')
  await press('plan')
  // The notice quotes what the model wrote, so the user can see what was unclear.
  await page.locator('.flow-run li', { hasText: 'hm' }).waitFor()
  await press('try')
  // No step sets `sum`, so the run asks for it as an input.
  await page.fill('.flow-input textarea', '9')
  await press('run')
  // A filled input isn't enough: the run fails at the unclear step and its summary names the
  // button to press.
  await page.locator('.flow-summary.bad', { hasText: 'Checked' }).waitFor()
  await page.click('.flow-card[data-id=n1]')
  await holds('unclear')
  // Correcting the fields comes first; pressing "settled" is what removes the mark from the node.
  await page.selectOption('[name="cond.op"]', '>')
  await page.fill('[name="cond.right"]', '7')
  await press('settled')
  // The warning has to go from the card and the notice from the side panel, both without reopening
  // the editor.
  await expect.poll(() => page.locator('.flow-card .warn, .flow-side .notice').count()).toBe(0)
  // The flow still needs an input, so opening the run area doesn't start it, and the run button
  // has to be pressed as well.
  await press('go')
  await press('run')
  await page.locator('.flow-summary.good').waitFor()
})

test('a run over a long list says how much it will ask, can be stopped, and shows what it has', async () => {
  const { page, services, press, holds, openTab } = await start({ lang: 'en', live: true })
  let questions = 0
  // The first two questions are answered and the third never is, which holds the run in round 3
  // until it is stopped.
  await connectModel(services, () => (++questions < 3 ? MARKUP : new Promise(() => {})))
  const nodes = [
    node('each', 'loop', { label: MARKUP, list: '{{list}}', collect: 'all' }),
    node('ask', 'llm', { prompt: '{{item}}' }),
  ]
  services.flows.save({ name: MARKUP, nodes, edges: links('each>ask') })
  await openTab()
  await press('test')
  await page.fill('.flow-input textarea', JSON.stringify(Array(300).fill('x')))
  await press('run')
  // A list of 300 with one question per round gives at most 300 questions, and two of them are
  // done when the third hangs.
  await expect.poll(() => page.innerText('.flow-output [role=status]')).toMatch(/: 300;.*at most: 300. Done: 2/)
  await holds('under way')
  await press('stop')
  await page.locator('.flow-summary.bad').waitFor()
  // The stopped run still shows the two results it had collected.
  await expect.poll(() => page.innerText('.flow-summary')).toMatch(/ended in round 3 \/ 300.*results so far \(2\)/)
  await holds('stopped')
  // Stopping sends no further question to the model.
  expect(questions).toBe(3)
})

test('a list that is pasted into a loop or an input is finished, and a text that is too long is said to be', async () => {
  const { page, services, press, openTab, toast } = await start({ live: true })
  // The names contain blanks, so the list can only be split at its line breaks.
  const companies = Array.from({ length: 300 }, (_, index) => `上海第 ${index} 贸易有限公司`)
  const nodes = [node('each', 'loop', { list: '{{list}}', collect: 'all' }), setting('a', 'x', '{{item}}')]
  services.flows.save({ name: '逐家', nodes, edges: links('each>a') })
  await openTab()
  await press('test')
  // The line break at the end must not add an empty item.
  await page.fill('.flow-input textarea', `${companies.join('\n')}\n`)
  await press('run')
  // One step for the loop and 300 for its rounds. An empty item at the end would make it 302.
  await expect.poll(() => page.innerText('.flow-summary')).toContain('301 步全部成功')
  await page.click('.dialog-foot [data-close]')
  await press('edit')
  await page.click('.flow-card[data-id=each]')
  // The same list now stands in the loop itself instead of coming from an input, and has to give
  // the same number of steps.
  await page.fill('.flow-side [name=list]', companies.join('\n'))
  await press('try')
  await press('run')
  await page.locator('.flow-summary.good').waitFor()
  await expect.poll(() => page.innerText('.flow-summary')).toContain('301 步全部成功')
  await page.click('.flow-card[data-id=a]')
  // 4100 characters are 100 more than the 4000 that are kept, and the message has to name the step
  // in which the text was cut.
  await page.fill('.flow-side [name="set.0.value"]', '长'.repeat(4100))
  await press('save')
  await expect.poll(toast).toContain('步骤「a」里有一处内容太长，只存下了前 4000 个字')
})

test('a new flow grows by the buttons, and two quick saves store it once', async () => {
  const { page, services, press, openTab, toast } = await start({})
  await openTab()
  await press('new')
  await press('tool')
  // Without any tool the button adds no node and says why.
  await expect.poll(toast).toContain('还没有可用的工具')
  // The node added last is the selected one, so the loop's fields are in the panel for the next
  // lines.
  for (const kind of ['llm', 'vars', 'branch', 'loop']) await press(kind)
  await page.selectOption('[name=mode]', 'times')
  await page.fill('[name=times]', '3')
  await page.check('[name=disabled]')
  await press('remove')
  await page.fill('[name=flow-name]', '新的')
  // Both clicks happen in one call inside the page, so the second comes before the first save can
  // be answered.
  await page.$eval('[data-do=save]', (save: HTMLElement) => [save.click(), save.click()])
  // One installation and one update: the second save has to find the flow of the first instead of
  // creating another.
  await expect.poll(() => services.flows.auditTail().map(({ kind }) => kind)).toEqual(['flow-update', 'flow-install'])
  const { nodes, edges, entryId } = services.flows.list()[0]!
  // Three of the four nodes are left. The entry is the first of them, and the loop has kept its
  // count and its tick.
  expect(nodes).toMatchObject([{ id: entryId, x: 70, y: 180 }, { kind: 'branch' }, { times: 3, disabled: true }])
  expect(edges).toMatchObject([{ from: entryId, to: nodes[1]!.id }])
})

test('the flow that the empty canvas suggests links itself, and its summary follows the loop', async () => {
  const { page, services, press, openTab } = await start({})
  const lister = addScript(services, 'lister', 'return []')
  addScript(services, 'other', 'return []')
  await openTab()
  await press('new')
  // Nothing is linked by hand here; the links checked at the end come from adding the nodes in
  // this order.
  for (const kind of ['tool', 'loop', 'llm', 'branch', 'vars', 'tool']) await press(kind)
  await page.selectOption('[name=toolId]', lister.id)
  // Choosing a tool names a step that has no name of its own after the tool.
  await expect.poll(() => page.innerText('.flow-card.on b')).toBe('lister')
  const drawn = await page.$$eval('.flow-card', cards => cards.map(card => (card as HTMLElement).dataset.id))
  const lines = await page.$$eval('.flow-edges g', edges => edges.length)
  await page.fill('[name=flow-name]', '汇总')
  await page.click('.flow-card[data-kind=loop]')
  // The loop and the model step get their texts before saving.
  await page.fill('[name=list]', '{{last}}')
  await page.click('.flow-card[data-kind=llm]')
  await page.fill('[name=prompt]', '评审')
  await press('save')
  await expect.poll(() => services.flows.list()).toHaveLength(1)
  // The gap skips the variables step, for which no link is expected.
  const [list, loop, ask, judge, , sum] = drawn
  // The canvas must draw as many lines as are stored. The last tool hangs on the "done" exit of
  // the loop, not on the step added just before it. The loop and the model step are not linked,
  // nor are the branch and the variables step.
  expect([lines, services.flows.list()[0]!.edges]).toMatchObject([
    3,
    [
      { from: list, to: loop },
      { from: ask, to: judge },
      { from: loop, fromPort: 'done', to: sum },
    ],
  ])
})

test('what was drawn or moved, and a run under way, are not left without a question', async () => {
  const { page, services, press } = await start({})
  const { flows } = services
  // The script never answers by itself, so the run is under way for as long as the test needs it.
  const wait = addScript(services, 'wait', 'return new Promise(() => setTimeout(() => {}, 1e9))').id
  const { id } = flows.save({ name: '久', nodes: [toolNode('a', wait), setting('b', 'x', '')] })
  const open = () => page.evaluate(`openFlowEditModal('${id}')`)
  const close = () => page.click('.dialog-foot [data-close]')
  const question = page.locator('.mask.above')
  // Counts every open dialog, while `question` matches only the one that lies on top.
  const dialogs = page.locator('#modal-root > .mask')

  await open()
  // Selecting a node is no change, so the dialog closes without a question.
  await page.click('.flow-card[data-id=b]')
  await close()
  await expect.poll(() => dialogs.count()).toBe(0)

  await open()
  await page.click('.flow-card[data-id=b]')
  await page.fill('[name=label]', '新名')
  // Going to another card must not lose the new name, nor the fact that it is unsaved.
  await page.click('.flow-card[data-id=a] .flow-card-head')
  await close()
  await expect.poll(() => question.innerText()).toContain('没有保存')
  // The first button keeps the editor open, as the save right after it shows.
  await question.locator('.btn').first().click()
  await press('save')
  await expect.poll(() => flows.existing(id).nodes[1]!.label).toBe('新名')
  // The card is dragged by 30 and 31 pixels from a point in its head. A changed position alone has
  // to count as unsaved.
  const head = (await page.locator('.flow-card[data-id=a] .flow-card-head').boundingBox())!
  await page.mouse.move(head.x + 60, head.y + 9)
  await page.mouse.down()
  await page.mouse.move(head.x + 90, head.y + 40)
  await page.mouse.up()
  await close()
  await expect.poll(() => question.innerText()).toContain('没有保存')
  await question.locator('.btn').first().click()

  await press('go')
  await expect.poll(() => flows.running()).toEqual([id])
  await close()
  // While a run is under way the question is about the run.
  await expect.poll(() => question.innerText()).toContain('还在运行')
  await question.locator('.main').click()
  // Agreeing ends the run in the service as well, and the flow is recorded as not having
  // succeeded.
  await expect.poll(() => [flows.running(), flows.existing(id).lastOk]).toEqual([[], false])
  await expect.poll(() => dialogs.count()).toBe(0)
})

test('texts of several lines keep their line breaks, and stay with their row when another goes', async () => {
  const { page, services, press } = await start({})
  const echo = addScript(services, 'echo', 'return params', [{ name: 'text' }])
  // Each value holds its own name, so a text that ended up in the wrong row would be noticed.
  const set = ['甲', '乙'].map(name => ({ name, value: `${name}\n1` }))
  const nodes = [node('a', 'vars', { set }), toolNode('b', echo.id, { inputs: [fixed('text', '丙\n1')] })]
  const { id } = services.flows.save({ name: '多行', note: '备注', nodes, edges: links('a>b') })
  // Moves to the very end of the text, past the line break, so a lost break would show in the
  // stored value.
  const append = async (name: string) => {
    await page.press(`[name="${name}"]`, 'Control+End')
    await page.keyboard.type('2')
  }
  await page.evaluate(`openFlowEditModal('${id}')`)
  await page.click('.flow-card[data-id=a]')
  await append('set.0.value')
  // Takes away the first row, and the second moves up to index 0.
  await press('remove-row')
  // The field has the same name as before but belongs to the other row, so it must show that row's
  // text: "乙\\n1" becomes "乙\\n12".
  await append('set.0.value')
  await page.click('.flow-card[data-id=b]')
  await append('inputs.0.value')
  // The flow's note isn't touched in this test, and saving must not drop it.
  await press('save')
  await expect
    .poll(() => services.flows.existing(id))
    .toMatchObject({
      note: '备注',
      nodes: [{ set: [{ name: '乙', value: '乙\n12' }] }, { inputs: [fixed('text', '丙\n12')] }],
    })
})

test('a run that outlives its page is seen in the list and ended there', async () => {
  const { page, services, press, openTab } = await start({})
  const { flows } = services
  const wait = addScript(services, 'wait', 'return new Promise(() => setTimeout(() => {}, 1e9))').id
  // Started in the service and not by the page, so the page has no run of its own to remember and
  // can learn of it only by asking.
  const run = flows.run(flows.save({ name: 'long', nodes: [toolNode('a', wait)] }).id)
  await openTab()
  await page.locator('.flow-list .tag', { hasText: '正在运行' }).waitFor()
  await press('stop')
  await page.locator('.flow-list [data-do=stop]').waitFor({ state: 'detached' })
  // The promise of the run settles only because the stop button in the list has ended it.
  expect(await run).toMatchObject({ ok: false })
})

test('the answer of an earlier run is shown nowhere', async () => {
  // Collects the function that answers each run, so the test decides which run is answered first.
  const runs: ((result: object) => void)[] = []
  const { page, services, press } = await start({ answers: { flowTest: () => new Promise(done => runs.push(done)) } })
  await page.evaluate(`openFlowEditModal('${services.flows.save({ name: '慢', nodes: [setting('a', 'x', '')] }).id}')`)
  // The flow has no inputs, so each press opens the run area anew and starts a run at once. The
  // first is still unanswered when the second starts.
  for (const count of [1, 2]) {
    await press('go')
    await expect.poll(() => runs.length).toBe(count)
  }
  runs[1]!({ ok: true, summary: '第二次' })
  await page.locator('.flow-summary').waitFor()
  // The late answer of the first run arrives after the second has been drawn.
  runs[0]!({ ok: false, summary: '第一次' })
  // One more round trip to the service gives a wrongly shown answer time to appear before the
  // check.
  await page.evaluate('quorAPI.flowList()')
  await expect.poll(() => page.locator('.flow-summary').allInnerTexts()).toEqual(['第二次'])
})

test.each(['zh', 'en'] as const)(
  'a skill gets tools of its scripts and addresses, and nodes of them (%s)',
  async lang => {
    const { page, services, folder, press, holds } = await start({ lang })
    const { skills, tools, skillTools } = services
    // Only `/api/a` answers with JSON. The other address gives a page, from which no tool can be
    // made.
    const base = await serve(({ url }, response) =>
      response.setHeader('content-type', url === '/api/a' ? 'application/json' : 'text/html').end('{}'),
    )
    // Line ends of both kinds are mixed on purpose, because the file is compared character by
    // character at the end. The address of the PDF must not be offered as a tool.
    const text = `${skillText('kit')}${base}/api/page ${MARKUP}\r\n${base}/api/a\n${base}/a.pdf\n`
    await skills.installFromDir(
      writeFiles(join(folder, 'kit'), { 'SKILL.md': text, 'scripts/a.py': '1', 'scripts/lib/b.py': '1' }),
    )
    await page.click('[data-page=skills]')
    await page.locator('.dialog .card', { hasText: 'Does kit' }).locator('[data-do=nodes]').click()
    await press('scan')
    // Of the three addresses in the text, the two without a file ending are offered.
    await expect.poll(() => page.locator('[data-do=make-tool]').count()).toBe(2)
    await press('make-tool')
    // The first address is the page that isn't JSON, so making a tool of it is refused.
    await page.locator('.toast.error', { hasText: '⛔' }).waitFor()
    await holds('scan')
    await page.locator('[data-do=make-tool]').last().click()
    await expect.poll(() => tools.list()).toMatchObject([{ http: { baseUrl: base, path: '/api/a' } }])
    await press('convert-all')
    await page.click('.mask.above .main')
    // The tool of the address and one for `a.py`. The script in the `lib` folder gets none.
    await expect.poll(() => tools.list()).toHaveLength(2)

    const step = (index: number, part: string) => page.locator('.skill-step').nth(index).locator(part)
    for (const [index, { id }] of tools.list().entries()) {
      await press('add')
      // A step that was just added has no tool yet and has to say so.
      await expect.poll(() => step(index, '.list').innerText()).toMatch(/选一个可用的工具|Choose a usable tool/)
      await step(index, '[name=toolId]').selectOption(id)
    }
    // Swaps the two steps, so the one with the script's inputs `args` and `cwd` comes second and
    // can use the result of the other.
    await step(1, '[data-do=up]').click()
    await step(1, '[name="inputs.0.from"]').selectOption('node')
    await step(1, '[name="inputs.0.nodeId"]').selectOption({ index: 1 })
    await step(1, '[name="inputs.0.path"]').fill('data.price')
    await step(1, '[name="inputs.1.inputName"]').fill('D:\\data')
    await step(1, '[name="inputs.1.from"]').selectOption('file')
    // They name the tools, whose names are Chinese.
    await page.$eval('.toasts', toasts => toasts.remove())
    await holds('steps')
    await press('preview')
    await expect
      .poll(() => page.innerText('.skill-instruction'))
      .toContain('args=第1步结果的 data.price；cwd=文件路径「D:\\data」')
    await holds('preview')
    await page.click('.dialog .main[data-close]')
    // Removing a step leaves a set that can't be saved, and the two steps stored before have to
    // stay.
    await press('remove')
    await press('save')
    await page.locator('.toast.error').waitFor()
    expect(skillTools.read('kit').nodeCount).toBe(2)
    await press('clear')
    await page.click('.mask.above .main')
    await expect.poll(() => skillTools.read('kit').isEmpty).toBe(true)
    // Clearing the steps gives the skill's own text back unchanged, including its mixed line ends.
    expect(readFileSync(join(skills.dshSkillsDir(), 'kit', 'SKILL.md'), 'utf8')).toBe(text)
  },
)
