/*
 * Follows a model's reply until it is a flow that can be stored, and then what becomes of a stored
 * flow that fails and is repaired. The planning tests mostly go through `planned`, which serves
 * one reply and returns the plan. The repair tests save a flow first, let `repair` run it and ask
 * the model, and compare the outcome with what was saved. Replies have to be connected before
 * either call, and where they form a list their order is the order of the requests. The last tests
 * look at what the user and the planner are told.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  addScript,
  connectModel,
  fixed,
  flowServices,
  links,
  node,
  setting,
  toolNode,
} from '../../../../test/support/flows'
import type { ModelRequest } from '../../../../test/support/model-server'
import { skillText, writeFiles } from '../../../../test/support/skills'
import { scriptOf } from '../../../../test/support/tools'

/**
 * Plans from a single reply with a fresh set of services. Text is served as it is; anything else
 * is wrapped in a sentence and a code fence, so those tests also need the JSON to be found inside
 * prose.
 */
async function planned(reply: unknown) {
  const services = flowServices()
  addScript(services, '解析 PDF 文档', 'return 1', [{ name: 'filePath', required: true }])
  await connectModel(services, [
    typeof reply === 'string' ? reply : `好的：\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``,
  ])
  return { ...services, plan: await services.flowAi.plan({ text: '审一审' }) }
}

test('a sloppy reply becomes a plan that can be saved', async () => {
  const { plan, flows } = await planned({
    edges: null,
    questions: [null, '对吗'],
    steps: [
      { tool: 'PDF解析', args: { 页码: 1 }, store: { 章节: null }, label: null },
      { type: 'Loop', over: '{{章节}}', maxIter: 'abc', times: null },
      { tool: 'ECHO', args: { text: '{{item.title}}', more: { 名称: '甲', from: '{{人}}' } } },
      { kind: '判断', cond: null },
      { kind: 'AI推理', prompt: null },
      { kind: 'set', set: [null] },
    ],
  })
  // PDF解析 is accepted for 解析 PDF 文档 by likeness, while ECHO differs from its tool in case alone
  // and counts as the same name.
  expect(plan.matched.map(({ how }) => how)).toEqual(['名称相近 0.75', expect.stringContaining('一致')])
  // 页码 is no parameter of the tool and is dropped, while the required filePath, which the reply
  // forgot, becomes an input. 'abc' is no number, so `maxIter` becomes 50. The object under `more`
  // has a `from`, but not one that names a source, and is kept whole as JSON text.
  expect(plan.nodes).toMatchObject([
    { label: '第 1 步', inputs: [{ from: 'input', inputName: 'filePath' }], x: 40, y: 30 },
    { mode: 'for', list: '{{章节}}', maxIter: 50 },
    {
      inputs: [{ from: 'var', value: '{{item.title}}' }, fixed('more', '{"名称":"甲","from":"{{人}}"}')],
      x: 320,
      y: 30,
    },
    { cond: { left: '{{last}}' } },
    { kind: 'llm' },
    { set: [{ name: '第_6_步' }] },
  ])
  // The reply had no links. The step after the loop goes into its round because it uses `item`,
  // the next ones follow on inside, and the last step hangs on `done`.
  expect(plan.edges.map(({ fromPort }) => fromPort)).toEqual(['out', 'body', 'out', 'yes', 'done'])
  expect([plan.questions.length, plan.warnings.length, plan.desc]).toEqual([6, 2, '审一审'])
  expect(flows.save(plan).nodeCount).toBe(6)
})

// A list outweighs a condition when both are given; a condition alone makes a 'while', and a count
// makes 'times' even when written as text.
test.each([
  [{ condition: { left: '{{n}}', op: '<', right: 3 } }, 'while'],
  [{ cond: { field: '{{n}}' } }, 'while'],
  [{ cond: { field: '{{n}}' }, list: '{{to}}' }, 'for'],
  [{ times: '4' }, 'times'],
])('a loop that is planned with %j goes on by it', async (given, mode) => {
  const { plan } = await planned({ nodes: [{ kind: 'loop', ...given }] })
  expect(plan.nodes).toMatchObject([{ mode }])
})

test('a planned loop takes its whole list, unless the model says how many items', async () => {
  // Zero stands for the whole list. `maxIter` is no limit on items: 20 leaves `maxItems` at 0, and
  // only that third loop gets a warning about it, since the others either leave it out or give 50.
  const loops = [{}, { maxItems: 0, maxIter: 50 }, { maxIter: 20 }, { maxItems: 5, maxIter: 50 }, { maxItems: '5' }]
  const { plan } = await planned({ nodes: loops.map(loop => ({ kind: 'loop', list: '{{to}}', ...loop })) })
  expect(plan.nodes.map(node => node.kind === 'loop' && node.maxItems)).toEqual([0, 0, 0, 5, 5])
  expect(plan.warnings.filter(text => text.includes('轮数上限'))).toEqual([expect.stringContaining('第 3 步')])
})

test('what a model has left unlinked goes on in the round that it speaks of, and otherwise follows the loop', async () => {
  const { plan } = await planned({
    nodes: [
      { key: 'each', kind: 'loop', list: '{{chapters}}', collect: 'verdicts' },
      { key: 'judge', kind: 'llm', prompt: '{{item}}' },
      { key: 'bad', kind: 'branch', cond: { left: '{{aiText}}' } },
      { key: 'sum', tool: 'echo', args: { text: '{{verdicts}}' } },
      { key: 'again', kind: 'loop', list: '{{chapters}}' },
      { key: 'tell', tool: 'echo', args: { text: '{{item}}' } },
    ],
    edges: links('each>judge'),
  })
  // Only the first link was given. The branch speaks of nothing from the loop and simply goes on
  // after the step before it. `sum` reads what the loop has collected, which is complete only
  // after the last round, so it follows `done`. `tell` reads `item` and belongs in the round.
  expect(plan.edges).toMatchObject(
    links('each.body>judge', 'judge.out>bad', 'each.done>sum', 'sum.out>again', 'again.body>tell'),
  )
})

test('an entry that stands later is not linked into a circle, and an unknown tool is asked about', async () => {
  const { plan } = await planned({
    entry: 'b',
    nodes: [{ key: 'a', tool: '发传真' }, { key: 'b', tool: 'echo' }, null],
    edges: [...links('b.yes>a', 'b>b', 'b>z'), null],
  })
  // The link to itself and the one to an unknown z are gone, and the port 'yes' on a step that
  // doesn't branch has become 'out'. Nothing leads from a back to b, though b stands right after
  // it in the list. The empty entry still counts as a step and is called n3.
  expect(plan.edges).toMatchObject(links('b.out>a', 'b.out>n3'))
  expect(plan).toMatchObject({ entryId: 'b', unmatched: ['发传真', '第 3 步'], missingTools: 2 })
})

test('nor is the first step of a reply that names no entry and lists its steps backwards', async () => {
  const { plan } = await planned({
    nodes: ['c', 'b', 'a'].map(key => ({ key, tool: 'echo' })),
    edges: links('a>b', 'b>c'),
  })
  // The entry is the step that no link leads to. Had the first in the list been taken, c would be
  // the start, and filling in links by position would close a circle.
  expect(plan).toMatchObject({ entryId: 'a', edges: links('a.out>b', 'b.out>c'), warnings: [] })
})

test('what a step is given may be written as a flow stores it, and a period of time is none of that', async () => {
  // Has a `from` like a stored input, but 5月 names no kind of source. It must reach the tool as a
  // value, whereas 'node' and 'input' below are read as sources.
  const period = { from: '5月', to: '6月' }
  const { plan } = await planned({
    nodes: [
      { key: 'a', tool: 'echo', args: { text: period }, store: { vars: [{ name: '期间', path: 'text' }] } },
      {
        key: 'b',
        tool: 'echo',
        args: { text: { from: 'node', nodeId: 'a' }, more: { from: 'input', inputName: '部门' } },
      },
    ],
  })
  expect(plan.nodes).toMatchObject([
    { inputs: [{ from: 'const', value: JSON.stringify(period) }], store: { vars: [{ name: '期间', path: 'text' }] } },
    {
      inputs: [
        { from: 'node', nodeId: 'a' },
        { from: 'input', inputName: '部门' },
      ],
    },
  ])
})

// No JSON at all and JSON without a list of steps are told apart, so each gets its own message.
test.each([
  ['我不会', '模型返回的不是标准 JSON，没能读出编排图'],
  [{ nodes: 'x' }, '模型没有给出任何步骤'],
])('%j is refused in words', (reply, message) => expect(planned(reply)).rejects.toThrow(message))

/**
 * The request for a repair carries the flow as JSON on the fifth line of the user's message. The
 * tests here that answer with an altered copy of it depend on that position.
 */
const shownIn = ({ body }: ModelRequest) => JSON.parse(body.messages[1]!.content.split('\n')[4])

test('of a repair only what the model changed reaches the store', async () => {
  const services = flowServices()
  const { flows, flowAi, echo, tools } = services
  const sleeping = addScript(services, 'sleeping', 'return 1', [{ name: 'need', required: true }])
  tools.setEnabled(sleeping.id, false)
  // Full of details that could get lost on the way through the model: a place of its own, names
  // with a hyphen, a blank or a dot, spaces around a prompt, a disabled step whose tool is
  // switched off as well, a step that nothing links to, and links with their own ids.
  const before = flows.save({
    name: '待修',
    nodes: [
      toolNode('a', echo.id, {
        x: 777,
        inputs: [fixed('text', 5), { param: 'more', from: 'file', path: 'in/{{who-is}}.txt' }],
        store: { vars: [{ name: 'my-var', path: 'text' }], file: { path: 'a.json' } },
      }),
      toolNode('off', sleeping.id, { disabled: true, onError: 'continue' }),
      toolNode('b', echo.id, {
        inputs: [
          { param: 'text', from: 'input' },
          { param: 'more', from: 'node', nodeId: 'a' },
        ],
      }),
      node('loose', 'llm', { prompt: ' 问\n', modelId: 'special', outputVar: 'a.b' }),
      node('first', 'loop', { list: '{{my-var}}', maxItems: 3 }),
      setting('end', 'x y', '{{my-var}}'),
    ],
    edges: links('a>off', 'off>b', 'b>end').map((link, index) => ({ ...link, id: `own${index}` })),
  })
  const server = await connectModel(services, request => {
    const flow = shownIn(request)
    // The one real change: the failing step b now takes its text from the result of step a. The
    // notation is the one that stands for a field of an earlier step.
    flow.nodes[2].args.text = '[上游a.text]'
    // What a step can't do without was only forgotten.
    delete flow.nodes[0].args.text
    // Leaving something out isn't the same as changing it. The limit of 3 items has to come back
    // from the stored flow.
    delete flow.nodes[4].maxItems
    return JSON.stringify({ ...flow, name: '改了名' })
  })
  const answer = await flowAi.repair({ id: before.id })
  expect(answer).toMatchObject({ ok: true, fixed: true, round: 1, result: { vars: { 'x y': 5 } } })
  // The model is told which step failed and why: b's text was to come from an input that has no
  // name.
  expect(server.requests[0]!.body.messages[1]!.content).toContain('失败步骤：b\n错误：节点「b」缺少必填输入：text')
  // The expected flow is a copy of the saved one with only b's inputs replaced. The new name from
  // the reply isn't taken over, and the steps and links must match down to places and ids.
  const expected = structuredClone(before)
  Object.assign(expected.nodes[2]!, {
    inputs: [
      { param: 'text', from: 'node', nodeId: 'a', path: 'text' },
      { param: 'more', from: 'node', nodeId: 'a', path: '' },
    ],
  })
  const { name, nodes, edges, entryId } = expected
  expect(answer.flow).toEqual({ ...answer.flow, name, nodes, edges, entryId })
})

test('a repair gives up after three runs and two questions, and tells the model what was tried', async () => {
  const services = flowServices()
  const { flows, flowAi } = services
  const broken = addScript(services, 'broken', "throw new Error('坏了')").id
  const { id } = flows.save({ name: '坏', nodes: [toolNode('a', broken), toolNode('b', broken)] })
  // By index of the request: the first two get the flow back unchanged, the third an unknown tool,
  // the fourth nothing at all.
  const replies = [undefined, undefined, '{"nodes":[{"tool":"发传真"}]}', '{}']
  const server = await connectModel(services, request => replies[request.index] ?? JSON.stringify(shownIn(request)))
  // Three runs are the first failure and one after each of the two rounds. The two steps were
  // saved without a link and stay that way.
  expect(await flowAi.repair({ id })).toMatchObject({ ok: false, round: 2, flow: { runs: 3, edges: [] } })
  expect(server.requests).toHaveLength(2)
  expect(server.requests[1]!.body.messages[1]!.content).toContain('之前修过但没成功：\n- 第 1 轮改完仍然失败')
  // Here neither reply can be stored, so neither is run. The count goes from 3 to 4 by the failing
  // run at the start alone.
  expect(await flowAi.repair({ id })).toMatchObject({
    history: ['模型给的工具名对不上工具库：发传真', expect.stringContaining('第 2 轮改完存不进去')],
    flow: { runs: 4 },
  })
})

const GOOD = { text: 'good' }

// After the reply come the links and the changes that are expected, both in order: links that were
// kept stand before the redrawn ones. A step under an unknown key is recognized by its label, and
// where all are renumbered the label outweighs the key, so the new x becomes b_2 because b is
// taken. A step that the reply merely leaves out stays; only `remove` takes it away.
test.each<[string, object, string[], string[]]>([
  ['only the step, without links', { nodes: [{ key: 'b', args: GOOD }] }, ['a>b', 'b>c', 'c>d'], ['changed b']],
  ['the step alone', { key: 'b', kind: 'tool', args: GOOD }, ['a>b', 'b>c', 'c>d'], ['changed b']],
  [
    'the step under another key, and a link past one that it leaves out',
    { nodes: [{ key: 'n2', label: 'b', params: GOOD }], edges: links('a>n2', 'n2>d') },
    ['b>c', 'c>d', 'a>b'],
    ['changed b'],
  ],
  [
    'a new step between two others',
    {
      nodes: [
        { key: 'x', label: 'x', kind: 'llm', prompt: '问' },
        { key: 'b', args: GOOD },
      ],
      edges: links('a>x', 'x>b'),
    },
    ['b>c', 'c>d', 'a>x', 'x>b'],
    ['relinked a', 'added x', 'changed b'],
  ],
  [
    'all steps numbered anew, with a new one that nothing links',
    {
      nodes: [
        { key: 'a', label: 'a' },
        { key: 'b', label: 'x', kind: 'llm', prompt: '问' },
        { key: 'c', label: 'b', args: GOOD },
        { key: 'd', label: 'c' },
        { key: 'e', label: 'd' },
      ],
    },
    ['a>b_2', 'b_2>b', 'b>c', 'c>d'],
    ['relinked a', 'added x', 'changed b'],
  ],
  [
    'what is to go',
    { nodes: [{ key: 'b', args: GOOD }], remove: ['c'], edges: links('b>d') },
    ['a>b', 'b>d'],
    ['changed b', 'removed c'],
  ],
])('a repair that writes %s changes that and keeps the rest', async (_what, reply, expected, changes) => {
  const services = flowServices()
  // Fails for any text but 'good', so the flow gets through only once b has been given that value.
  const picky = addScript(services, 'picky', "if (params.text !== 'good') throw new Error('坏')", [{ name: 'text' }]).id
  const { id, nodes } = services.flows.save({
    name: '待修',
    nodes: [
      setting('a', 'x', '1'),
      toolNode('b', picky, { inputs: [fixed('text', 'bad')], store: { vars: [{ name: 'y', path: 'z' }] } }),
      node('c', 'llm', { prompt: '{{x}}', modelId: '', system: '严谨', onError: 'continue' }),
      toolNode('d', picky, { inputs: [fixed('text', 'good')], disabled: true }),
    ],
    edges: links('a>b', 'b>c', 'c>d'),
  })
  // The first request is for the repair. Later ones come from the steps that ask a model while the
  // flow runs, and any text will do for those.
  await connectModel(services, ({ index }) => (index === 0 ? JSON.stringify(reply) : '好'))
  const answer = await services.flowAi.repair({ id })
  expect(answer).toMatchObject({ ok: true, fixed: true, round: 1 })
  const { nodes: repaired, edges } = answer.flow!
  expect(edges.map(({ from, to }) => `${from}>${to}`)).toEqual(expected)
  expect(answer.changes.map(({ what, label }) => `${what} ${label}`)).toEqual(changes)
  // The reply named the arguments alone, sometimes under other keys, yet b keeps its own id, its
  // place and the variable that it stores.
  expect(repaired.find(({ label }) => label === 'b')).toEqual({ ...nodes[1], inputs: [fixed('text', 'good')] })
  expect(repaired).toEqual(expect.arrayContaining([nodes[0], nodes[3]]))
})

test('no other tool is taken for the one that is named, and a new one that changes something waits for the user', async () => {
  const services = flowServices()
  const { flows, flowAi, folder } = services
  // This file shows whether the deleting script has run: if it is still there at the end, the tool
  // was put into the flow without being started.
  const gone = join(folder, 'contract.txt')
  writeFileSync(gone, '')
  const broken = addScript(services, '查合同', "throw new Error('坏')").id
  const remove = addScript(services, '删除合同文件', `require('node:fs').unlinkSync(${JSON.stringify(gone)})`)
  const { id } = flows.save({ name: '归档', nodes: [toolNode('a', broken)] })
  // The wrong name is served four times: twice while planning, as the model is asked again about
  // an unknown tool, and twice in the two rounds of the first repair. Only the next repair gets a
  // name that exists.
  const replies = [...Array(4).fill('归档合同文件'), '删除合同文件'].map(tool =>
    JSON.stringify({ nodes: [{ key: 'a', tool }] }),
  )
  await connectModel(services, replies)
  expect(await flowAi.plan({ text: '归档' })).toMatchObject({ unmatched: ['归档合同文件'], matched: [] })
  const refused = '模型给的工具名对不上工具库：归档合同文件'
  expect(await flowAi.repair({ id })).toMatchObject({ ok: false, history: [refused, refused], changes: [] })
  expect(flowAi.actingSteps(id)).toEqual([])
  // The new tool is stored in the flow, and the change is reported, but the run that would
  // otherwise follow is left to the user. That is why `ok` is false although nothing has failed.
  expect(await flowAi.repair({ id })).toMatchObject({
    ok: false,
    note: expect.stringMatching(/没有自动运行.*a（删除合同文件）/),
    changes: [{ what: 'changed', label: 'a', tool: '删除合同文件' }],
  })
  expect(existsSync(gone)).toBe(true)
  expect(flowAi.actingSteps(id)).toEqual([{ label: 'a', toolId: remove.id, toolName: '删除合同文件' }])
})

test('after a repair each step can be seen, and the flow asks for nothing that it makes itself', async () => {
  const services = flowServices()
  const { flows, flowAi, folder } = services
  const mark = JSON.stringify(join(folder, 'asked'))
  // Fails on the first call and leaves a file behind as a mark; later calls find it and return an
  // empty list. So the run before the repair fails and the one after it gets through, by way of
  // the branch for no orders.
  const once = `const fs = require('fs'); if (fs.existsSync(${mark})) return { orders: [] }; fs.writeFileSync(${mark}, ''); throw new Error('忙')`
  const read = addScript(services, '读取订单', once, [{ name: 'date', required: true }])
  // Puts a branch between reading and the loop. n1 and n2 appear only in the links, and the old
  // link from n1 to n2 has to give way to the way through n4.
  const reply = {
    nodes: [
      { key: 'n4', kind: 'branch', label: '没有订单吗', cond: { left: '{{订单}}', op: 'isEmpty' } },
      { key: 'n5', kind: 'vars', label: '说明无需处理', set: [{ name: '汇总', value: '{{订单日期}} 没有订单' }] },
    ],
    edges: [
      { from: 'n1', to: 'n4' },
      { from: 'n4', to: 'n5', fromPort: 'yes' },
      { from: 'n4', to: 'n2', fromPort: 'no' },
    ],
  }
  await connectModel(services, [JSON.stringify(reply)])
  const date = { param: 'date', from: 'input', inputName: '订单日期' }
  const { id } = flows.save({
    name: '每日订单',
    nodes: [
      toolNode('n1', read.id, { inputs: [date], store: { vars: [{ name: '订单', path: 'orders' }] }, x: 40, y: 30 }),
      node('n2', 'loop', { list: '{{订单}}', x: 40, y: 170 }),
      { ...setting('n3', '通知', '{{item.id}}'), x: 320, y: 30 },
    ],
    edges: links('n1>n2', 'n2>n3'),
  })
  const { ok, flow } = await flowAi.repair({ id, inputs: { 订单日期: '2026-12-29' } })
  expect(ok).toBe(true)
  const places = flow!.nodes.map(({ x, y }) => ({ x, y }))
  // Two steps cover each other when they are less than 240 apart across and less than 130 down.
  // The added steps came without places, so this also holds for where they were put.
  const covers = places.filter(one =>
    places.some(other => other !== one && Math.abs(other.x - one.x) < 240 && Math.abs(other.y - one.y) < 130),
  )
  expect([places.length, covers]).toEqual([5, []])
  // 订单 is read by the branch and the loop but made by n1, so only the date remains for the user to
  // fill in.
  expect(flows.inputNames(flow!)).toEqual(['订单日期'])
  // The steps are numbered in the order in which the flow reaches them, so the two that were added
  // last come before the loop.
  expect((await flows.exportSkill(id)).md).toMatch(
    /## 输入\n- 订单日期\n\n[\s\S]*\n2\. 判断[\s\S]*\n3\. 组装[\s\S]*\n4\. 循环/,
  )
})

test('a repair asks before a skill’s script sends again, whatever the script is called', async () => {
  const { flows, flowAi, skillTools, skills, folder } = flowServices()
  // The names of the scripts say little about what they do. It is their text that has to give away
  // the sending and the deleting, while `sum.py` only prints and must not be listed.
  const files = {
    'SKILL.md': skillText('kit'),
    'mailer.py': 'import smtplib',
    'tidy.py': 'os.remove(path)',
    'sum.py': 'print(1)',
  }
  await skills.installFromDir(writeFiles(join(folder, 'kit'), files))
  const { created } = await skillTools.programsToTools('kit', [])
  const { id } = flows.save({ name: '月报', nodes: created.map(tool => toolNode(tool.name, tool.id)) })
  expect(flowAi.actingSteps(id).map(({ label }) => label.split(' · ')[1]!)).toEqual(['mailer', 'tidy'])
})

test('what is cut from a long plan is said', async () => {
  const named = (count: number) => Array.from({ length: count }, (_, index) => ({ name: `v${index}`, value: '1' }))
  // Every limit is passed by a little: 32 steps where 30 fit, a prompt of 4001 characters where
  // 4000 fit, and 14 variables where 12 fit. Each cut has to be reported with what was lost.
  const nodes = Array.from({ length: 32 }, (_, index) => ({
    key: `k${index}`,
    label: `步${index}`,
    kind: 'llm',
    prompt: '问',
  }))
  nodes[0]!.prompt = '问'.repeat(4001)
  Object.assign(nodes[1]!, { kind: 'vars', set: named(14) })
  // `slice(1)` shifts the index by one, so `index` is the number of the step before: the first
  // link goes from k0 to k1.
  const edges = nodes.slice(1).map(({ key }, index) => ({ from: `k${index}`, to: key }))
  const { plan } = await planned({ nodes, edges })
  expect([plan.nodes.length, plan.warnings]).toEqual([
    30,
    [
      '第 1 步（步0）的提示词太长，只放进了前 4000 个字，请在画布上精简',
      '第 2 步（步1）设的变量太多，最多 12 个，没有放进来的是：v12、v13',
      '计划太长，一条编排最多放 30 步，最后 2 步没有画进来：步30、步31。请把它们另建一条编排',
    ],
  ])
})

test('the user hears of which tools a model has not been told', async () => {
  const services = flowServices()
  // Together with what the services bring along, this is one tool more than the 60 that are told,
  // so the warning names exactly one.
  for (let index = 0; index < 60; index++) addScript(services, `工具${index}`, 'return 1')
  await connectModel(services, [JSON.stringify({ nodes: [{ label: '问', kind: 'llm', prompt: '问' }] })])
  const { warnings } = await services.flowAi.plan({ text: '问一问' })
  expect(warnings).toEqual([expect.stringMatching(/^工具太多，只告诉了大模型前 60 个，它不知道还有：[^、]+$/)])
})

// What a tool returns is read from its code unless `returns` says it outright. In the long case
// the return that reports an error is left out, the rows are described by the objects they are
// made of, and `answer` is followed back to its object. A description that speaks of the result
// helps where the code shows only a number; with neither, the text stays empty.
test.each([
  [{ code: 'return { ok: true, total: sum, rows }' }, '{ ok: true, total: sum, rows }'],
  [
    {
      code: `if (!params.file) return { ok: false, error: '缺少文件' }
        const result = {}
        const rows = lines.map(([name, sum]) => ({ 姓名: name, 金额: sum }))
        for (const row of rows) late.push({ 姓名: row.姓名 })
        const answer = { ok: true, rows }
        return answer`,
    },
    '{ 姓名: name, 金额: sum } { 姓名: row.姓名 } { ok: true, rows }',
  ],
  [{ code: 'return 1', desc: '读取发票，返回 amount（金额）和 date（日期）' }, '返回 amount（金额）和 date（日期）'],
  [{ code: 'return { a }', returns: '{ total }' }, '{ total }'],
  [{ code: 'return 1' }, ''],
])('the planner is told what a tool gives back: %j', ({ code, ...said }, returns) => {
  const { tools, flowAi } = flowServices()
  tools.install({ name: '读表', desc: '说明', code: scriptOf(code), ...said })
  expect(flowAi.catalog().find(({ name }) => name === '读表')!.returns).toBe(returns)
})

test('a field that a tool never gives is asked about', async () => {
  const services = flowServices()
  addScript(services, '合计', 'return { sum: 1 }')
  // The script gives `sum` only. 'total' is therefore asked about, 'sum' is found, and an empty
  // path means the whole result, which can't be missing a field.
  const steps = ['total', 'sum', ''].map(path => ({ tool: '合计', store: { 合计: path } }))
  await connectModel(services, [JSON.stringify({ nodes: steps })])
  const { questions } = await services.flowAi.plan({ text: '合计' })
  expect(questions).toEqual([expect.stringMatching(/^第 1 步（合计）的结果里没有「total」/)])
})
