import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { serve } from '../../../test/support/external'
import {
  addScript,
  connectModel,
  fixed,
  flowServices,
  links,
  node,
  setting,
  toolNode,
} from '../../../test/support/flows'
import type { Reply } from '../../../test/support/model-server'
import { refusalOf } from '../../../test/support/vendor-refusals'
import type { ToolParam } from '../../shared/tools'
import { forPage } from './run/for-page'

test('list, loop, model, branch and file run in order, five at once apart, and are counted across a restart', async () => {
  const services = flowServices()
  const { flows, echo, out } = services
  // The model sends its prompt back inside a fenced JSON block. The verdicts below are therefore
  // right only if the fence is stripped, the JSON parsed and each prompt filled with its own
  // round's index and title.
  await connectModel(services, ({ body }) => `\`\`\`json\n{"said":"${body.messages[1]!.content}"}\n\`\`\``)
  // For book 甲 this returns the titles 甲1 and 甲2 under "all"; the path in the node's store puts
  // just that array into the variable the loop goes through.
  const list = addScript(services, 'list', 'return { all: [1, 2].map(n => ({ title: params.book + n })) }', [
    { name: 'book' },
  ])
  // The link each>ask enters the loop's body, while each.done>enough is followed once the rounds
  // are over. Two verdicts then satisfy >= 2, so the branch goes on to the file. Its path holds
  // the book, which keeps runs at the same time from writing over each other.
  const { id } = flows.save({
    name: '评审',
    nodes: [
      toolNode('list', list.id, {
        inputs: [{ param: 'book', from: 'input' }],
        store: { vars: [{ name: '章', path: 'all' }] },
      }),
      node('each', 'loop', { list: '章', collect: 'verdicts' }),
      node('ask', 'llm', { prompt: '{{index}}:{{item.title}}', format: 'json' }),
      node('enough', 'branch', { cond: { left: '{{verdicts.length}}', op: '>=', right: '2' } }),
      toolNode('write', echo.id, {
        inputs: [{ param: 'text', from: 'node', nodeId: 'each' }],
        store: { file: { path: 'r/{{book}}.json', contentPath: 'text' } },
      }),
    ],
    edges: links('list>each', 'each>ask', 'each.done>enough', 'enough>write'),
  })
  expect(flows.inputNames(flows.existing(id))).toEqual(['book'])
  // All five runs of the one flow are under way together, so a variable shared between them would
  // show up as another book's name in the verdicts or the file.
  await Promise.all(
    [...'甲乙丙丁戊'].map(async book => {
      const { ok, trace, vars } = await flows.test(id, { book })
      const verdicts = [{ said: `1:${book}1` }, { said: `2:${book}2` }]
      expect({ ok, vars }).toMatchObject({ ok: true, vars: { verdicts } })
      // A loop enters the trace after its rounds, hence both questions come before "each". These
      // six entries are also the 6 steps in the audit line.
      expect(trace!.map(({ nodeId }) => nodeId)).toEqual(['list', 'ask', 'ask', 'each', 'enough', 'write'])
      expect(JSON.parse(readFileSync(join(out, 'r', `${book}.json`), 'utf8'))).toEqual(verdicts)
    }),
  )
  // Saving with the id of a stored flow changes that record and keeps its run count; the restarted
  // services must still find all 5 runs under the new name.
  flows.save({ ...flows.existing(id), name: '改名' })
  expect(services.restart().flows.list()).toMatchObject([{ id, name: '改名', runs: 5, lastOk: true, version: 2 }])
  // The newest line is the update from the renaming above, so the last run stands second, at index
  // 1.
  expect(flows.auditTail(10)[1]).toMatchObject({ kind: 'flow', source: 'flow-test', steps: 6 })
})

test('what a model writes in two goes, after refusals and a pause, is whole in the next step', async () => {
  const services = flowServices()
  // Taken from the front, one per request: a 429 that allows an immediate retry, a first half cut
  // off for length, then the rest.
  const replies: Reply[] = [
    { status: 429, error: 'slow', retryAfter: 0 },
    ['严禁在无人监护时', { finish: 'length' }],
    '进入受限空间。',
  ]
  // A refusal comes before the list is touched, so a refused request uses up no reply.
  await connectModel(services, request => refusalOf('gpt-5', request) ?? replies.shift()!)
  const nodes = [
    node('ask', 'llm', { prompt: '写一条规定', outputVar: 'rule' }),
    setting('next', 'text', '规定：{{rule}}'),
  ]
  const run = await services.runOnce(nodes, links('ask>next'))
  expect(run).toMatchObject({ ok: true, vars: { text: '规定：严禁在无人监护时进入受限空间。' } })
})

test('what is refused leaves the store as it was', () => {
  const { flows, echo } = flowServices()
  const a = setting('a', 'x', '')
  const loop = (id: string) => node(id, 'loop', { mode: 'times' })
  const taking = (nodeId: string) => toolNode('t', echo.id, { inputs: [{ param: 'text', from: 'node', nodeId }] })
  const before = flows.save({ name: '原样', nodes: [a, a] })
  // Two nodes with the same id are no reason to refuse: the second gets a suffix, which keeps ids
  // unique for links and references.
  expect(before.nodes.map(({ id }) => id)).toEqual(['a', 'a_2'])
  // Each pair holds changes to an otherwise valid flow and a part of the message they must cause.
  // Lengths such as 41, 601 and 31 lie one above the limit named. Positions count from 1 as the
  // caller gave them: the empty link before z>a is passed over, yet z>a is still called the
  // second. A prompt whose first 4000 characters are blanks counts as missing.
  const refusals: [object, string][] = [
    [{ name: ' ' }, '请填写编排名称'],
    [{ name: '名'.repeat(41) }, '编排名称最多 40 个字'],
    [{ desc: '说'.repeat(601) }, '编排说明最多 600 字'],
    [{ nodes: null }, '至少要放 1 个节点'],
    [{ nodes: Array(31).fill(a) }, '一条编排最多 30 个节点'],
    [{ nodes: [a, null] }, '第 2 个节点没选工具'],
    [{ nodes: [toolNode('t', 'gone')] }, '第 1 个节点选的工具已不存在'],
    [{ nodes: [taking('')] }, '第 1 个节点的参数「text」选了“上游结果”'],
    [{ nodes: [setting('a', ' ', '')] }, '第 1 个节点（变量组装）至少要设 1 个变量'],
    [{ nodes: [node('b', 'branch')] }, '第 1 个节点（条件分支）要写「判断什么」'],
    [
      { nodes: [node('l', 'loop', { mode: 'while', cond: { left: '1', op: '>' } })] },
      '（循环）用了「>」，但没写比较值',
    ],
    [{ nodes: [node('l', 'loop')] }, '要写清楚「循环哪个集合」'],
    [{ nodes: [node('m', 'llm', { prompt: `${' '.repeat(4000)}写` })] }, '（AI 推理）要写「让 AI 做什么」'],
    [{ edges: [{}, ...links('z>a')] }, '第 2 条连线从「z」出发'],
    [{ edges: links('a>z') }, '第 1 条连线指向「z」'],
    [{ edges: links('a>a') }, '不能把节点连到自己身上'],
    [{ nodes: [taking('z')] }, '引用的上游节点不存在'],
    [{ nodes: [taking('a'), a] }, '只能取前面节点的结果'],
    [{ nodes: [taking('t'), a], edges: links('a>t') }, '不能取自己的结果'],
    [
      { nodes: [a, node('v', 'vars', { set: [{ name: 'x', from: 'node' }] })], edges: links('a>v') },
      '「v」要取的上游节点不存在',
    ],
    [{ nodes: [loop('o'), a, loop('i')], edges: links('o>a', 'a>i') }, '节点「o」的循环体里又放了一个循环（「i」）'],
  ]
  const branch = node('b', 'branch', { cond: { left: '1' } })
  // One loop lies in the other's body by a detour: behind the branch's "no", with a body that
  // leads back to the outer loop, or with "i" as the outer one although "o" is listed first. In
  // the last case "o" has a proper round of its own, and "i" follows its "done" but leads back
  // into it.
  for (const nested of [
    links('o>b', 'b>a', 'b.no>i'),
    links('o>b', 'b.no>i', 'i>a', 'a>o'),
    links('o.done>a', 'i>b', 'b.no>o'),
    links('o>a', 'a>o', 'o.done>i', 'i>b', 'b.no>o'),
  ])
    refusals.push([{ nodes: [loop('o'), a, branch, loop('i')], edges: nested }, '目前只支持一层循环'])
  // The id is that of the stored flow, so a definition that slipped through, or was saved before
  // it was checked, would change the record compared at the end.
  for (const [changes, message] of refusals) {
    expect(() => flows.save({ id: before.id, name: '新', nodes: [a], ...changes })).toThrow(message)
  }
  expect(flows.list()).toEqual([before])
})

test('the 501st visit and the 41st question stop a run, also in a loop that passes over failures', async () => {
  const services = flowServices()
  const server = await connectModel(services, () => '好')
  const loop = node('l', 'loop', { mode: 'times', times: 50 })
  // The nodes a and b lead to each other and never back to the loop, so its first round cannot end
  // by itself. Although the loop passes over failures, reaching the limit must end the run instead
  // of starting round 2.
  const circle = [{ ...loop, onError: 'continue' }, setting('a', 'x', ''), setting('b', 'x', '')]
  const endless = await services.runOnce(circle, links('l>a', 'a>b', 'b>a'))
  expect(endless.error).toContain('循环第 1 轮里出错：这条编排跑了 500 步')
  expect(endless.trace).toHaveLength(500)
  // One question per round: 40 are answered, and round 41 fails before a request is sent, which is
  // why the server has seen exactly 40.
  const asking = await services.runOnce([loop, node('m', 'llm', { prompt: '问' })], links('l>m'))
  expect(asking.error).toContain('循环第 41 轮里出错：这次运行已经问了 40 次模型')
  expect(server.requests).toHaveLength(40)
})

test('loops take lines, count and stop by their condition, and any name serves as a variable', async () => {
  const { runOnce } = flowServices()
  // Gives the error if there is one, otherwise index and item of each round: "1a,2b" means two
  // rounds, with items a and b.
  const collected = async (loop: object, inputs = {}) => {
    const nodes = [node('l', 'loop', { collect: 'all', ...loop }), setting('a', 'x', '{{index}}{{item}}')]
    const { vars, error } = await runOnce(nodes, links('l>a', 'a>l'), inputs)
    return error || (vars!.all as { x: string }[]).map(({ x }) => x).join()
  }
  // Text is split into lines, trimmed and without the blank ones, leaving a, b and c; maxIter then
  // cuts the third.
  expect(await collected({ list: '{{in}}', maxIter: 2 }, { in: ' a\r\n\nb\nc' })).toBe('1a,2b')
  // An object is gone through by its values. Below, a list is still found behind an introduction,
  // inside a fence and with a trailing comma, but a lone number is no list.
  expect(await collected({ list: 'in' }, { in: '{"k":"v"}' })).toBe('1v')
  expect(await collected({ list: '{{in}}' }, { in: '如下：\n```json\n["甲","乙",]\n```' })).toBe('1甲,2乙')
  expect(await collected({ list: '{{in}}' }, { in: '7' })).toContain('要循环的集合是空的（{{in}}）')
  expect(await collected({ mode: 'times', times: 2.5 })).toBe('1,2,3')
  // The condition is looked at before each round, when index still counts the rounds done: 0 < 2
  // and 1 < 2 go on, 2 < 2 stops. With 否 there is thus no first round at all, which is an error.
  expect(await collected({ mode: 'while', cond: { left: '{{index}}', op: '<', right: '2' } })).toBe('1,2')
  expect(await collected({ mode: 'while', cond: { left: '否' } })).toContain('一轮都没执行')
  const branched = await runOnce(
    [
      node('o', 'loop', { list: '["甲"]' }),
      node('b', 'branch', { cond: { left: '0' } }),
      setting('never', 'x', ''),
      setting('no', '__proto__', '原型'),
      setting('next', 'constructor', '{{item}}{{__proto__}}'),
    ],
    links('o>b', 'b>never', 'b.no>no', 'no>next'),
  )
  // Setting a string as __proto__ on an ordinary object does nothing, so the key would be missing
  // here. The text also shows that the untaken way set no x, and that item does not stay behind as
  // a variable.
  expect(JSON.stringify(branched.vars)).toBe('{"__proto__":"原型","constructor":"甲原型"}')
})

test('texts are sent as the declared type, unless digits would be lost', async () => {
  const services = flowServices()
  // Text, declared type and what is to be sent. The 18 digits exceed 2^53, beyond which a number
  // no longer holds every integer, so they stay text; so does an array where an object is
  // declared.
  const cases = [
    ['boolean', 'false', false],
    ['number', '1.50', 1.5],
    ['number', '110101199003071234', '110101199003071234'],
    ['array', '[1]', [1]],
    ['object', '[1]', '[1]'],
    ['string', '1', '1'],
  ] as const
  const tool = addScript(
    services,
    'typed',
    'return params',
    cases.map(([type], index) => ({ name: `p${index}`, type })),
  )
  const inputs = cases.map(([, text], index) => fixed(`p${index}`, text))
  const { result } = await services.runOnce([toolNode('t', tool.id, { inputs })])
  expect(Object.values(result!)).toEqual(cases.map(([, , sent]) => sent))
})

test('the number of a bill, an amount and a file go from service to service as they are', async () => {
  const services = flowServices()
  const paid: string[] = []
  // Keeps the body of a payment as raw text, because parsing it here would round the long number
  // and hide whether it arrived intact.
  const baseUrl = await serve(async (request, response) => {
    if (request.url === '/bill') response.end('{"id":1745678901234567891,"rows":[{"name":"甲"}]}')
    else if (request.url === '/report')
      response.setHeader('content-type', 'application/pdf').end(Buffer.from([0xff, 0]))
    else response.end(`"${paid.push(await text(request))}"`)
  })
  const tool = (path: string, params: Partial<ToolParam>[] = []) =>
    services.tools.install({
      name: path.slice(1),
      desc: '说明',
      runtime: 'http',
      params,
      http: { baseUrl, path, method: path === '/pay' ? 'POST' : 'GET' },
    }).id
  const pay = tool('/pay', [
    { name: 'bill', type: 'number' },
    { name: 'card' },
    { name: 'sum', type: 'number' },
    { name: 'rows' },
  ])
  // Without links the nodes run in their order, so "last" is the answer of /bill. The same id goes
  // once into a number and once into a text parameter.
  const inputs = [
    fixed('bill', '{{last.id}}'),
    fixed('card', '{{last.id}}'),
    fixed('sum', '￥1,250.10'),
    fixed('rows', '{{last.rows}}'),
  ]
  const { ok } = await services.runOnce([
    toolNode('a', tool('/bill')),
    toolNode('b', pay, { inputs }),
    toolNode('c', tool('/report'), { store: { file: { path: '月报.pdf' } } }),
  ])
  const LONG = '1745678901234567891'
  // Stringified twice: the rows become indented JSON text, and that text is then a quoted string
  // within the body.
  const rows = JSON.stringify(JSON.stringify([{ name: '甲' }], null, 2))
  expect([ok, paid]).toEqual([true, [`{"bill":${LONG},"card":"${LONG}","sum":1250.1,"rows":${rows}}`]])
  // The byte 0xff does not occur in UTF-8, so a file that had passed through text would come out
  // changed.
  expect([...readFileSync(join(services.out, '月报.pdf'))]).toEqual([0xff, 0])
})

test('an optional parameter that was left empty is not sent where the empty text is no value', async () => {
  const services = flowServices()
  const params = [
    { name: 'text' },
    { name: 'count', type: 'number' as const },
    { name: 'order', options: ['name', 'size'] },
    { name: 'needed', type: 'number' as const, required: true },
  ]
  const inputs = params.map(({ name, required }) => (required ? fixed(name, '') : { param: name, from: 'input' }))
  const { id } = addScript(services, 'open', 'return params', params)
  const run = (inputs: object[]) =>
    services.runOnce([toolNode('t', id, { inputs })], [], { text: '', count: '', order: '' })
  // Only the text parameter keeps its empty value: an empty text is neither a number nor one of
  // the options, so count and order are left out. Where the parameter is required, as in the next
  // run, the same emptiness is an error.
  expect((await run(inputs.with(3, fixed('needed', '￥1,250.10')))).result).toEqual({ text: '', needed: 1250.1 })
  expect((await run(inputs)).error).toContain('缺少必填参数：needed')
})

test('whatever is passed over is told: missing inputs, failed calls, reported failures, files not written', async () => {
  const services = flowServices()
  const { echo } = services
  const goesOn = { onError: 'continue' }
  const inputs = [fixed('text', '文')]
  const { ok, soft, trace, summary } = await services.runOnce([
    toolNode('off', echo.id, { disabled: true }),
    toolNode('lacks', echo.id, { ...goesOn, inputs: [{ param: 'text', from: 'input', inputName: '正文' }] }),
    toolNode('throws', addScript(services, 'a', "throw new Error('坏了')").id, goesOn),
    toolNode('reports', addScript(services, 'b', "return { ok: false, error: '没货' }").id, goesOn),
    toolNode('named', echo.id, { ...goesOn, inputs, store: { file: { path: '2026-01-05 09:30.txt' } } }),
    toolNode('works', echo.id, { inputs }),
  ])
  expect(ok).toBe(true)
  expect(soft).toEqual([
    '节点「lacks」缺少必填输入：正文',
    expect.stringMatching(/^节点「throws」失败：.*坏了/),
    '节点「reports」失败：没货',
    expect.stringMatching(/^节点「named」失败：「2026-01-05 09:30.txt」不能用作文件名/),
  ])
  // The disabled node has an entry without a verdict, so there are six entries but 5 steps in the
  // summary, 4 of them passed over. The run as a whole still counts as ok.
  expect(trace!.map(({ ok }) => ok)).toEqual([undefined, false, false, false, false, true])
  expect(summary).toMatch(/跑完：5 步，.*其中 4 步按设置跳过/)
})

test('of a huge run the page gets of each value at least what it shows, and of thousands of steps those that matter', async () => {
  const services = flowServices()
  const nodes = [node('l', 'loop', { mode: 'times', times: 200, collect: 'all' }), setting('a', 'x', '{{big}}')]
  // The 200 rounds write 20 million characters, and "collect" gathers them once more. Some 3000
  // characters of each value may stay, about 600,000 for the trace.
  const sent = forPage(await services.runOnce(nodes, links('l>a'), { big: '字'.repeat(100_000) }))
  expect(JSON.stringify(sent).length).toBeLessThan(1_500_000)
  expect(sent.trace![199]!.wrote).toEqual({ x: expect.stringMatching(/^字{2990,}$/) })

  const asking = node('ask', 'llm', { prompt: '{{item.question}}' })
  // Only the item at index 999, round 1000, lacks isSkipped and so reaches the question.
  const list = Array.from({ length: 2000 }, (_, index) => (index === 999 ? { name: '甲.docx' } : { isSkipped: 1 }))
  const each = node('l', 'loop', { list: 'list', onError: 'continue' })
  const long = await services.runOnce(
    [each, node('b', 'branch', { cond: { left: '{{item.isSkipped}}' } }), asking],
    links('l>b', 'b.no>ask'),
    { list },
  )
  expect(long.summary).toMatch(/循环第 1000 轮里出错.*（甲\.docx）/)
  const { trace, steps } = forPage(long)
  // 2000 branches, one question and the loop itself. Far more than 500 steps are fine when they
  // are spread over rounds.
  expect(steps).toBe(2002)
  expect(trace!.length).toBeLessThan(300)
  // The trace has been thinned out, so a step's place in it no longer tells when it ran; its
  // number does: 1000 branches came before this question.
  expect(trace!.find(({ ok }) => !ok)).toMatchObject({ nodeId: 'ask', number: 1001 })
})

test('whoever removes a flow ends its run at once, also in a loop that passes over failures', async () => {
  const services = flowServices()
  const { flows, folder } = services
  const begun = join(folder, 'begun')
  // Leaves a mark for each call and then stays pending, so the run can only end by being stopped.
  const script = `require('node:fs').appendFileSync(${JSON.stringify(begun)}, 'x')\nreturn new Promise(() => setTimeout(() => {}, 1e9))`
  const { id } = flows.save({
    name: '久',
    nodes: [
      node('l', 'loop', { mode: 'times', times: 9, onError: 'continue' }),
      toolNode('t', addScript(services, 'endless', script).id, { onError: 'continue' }),
    ],
    edges: links('l>t'),
  })
  const run = flows.test(id)
  // Removing the flow before the script has begun would not show that a call under way is broken
  // off.
  await expect.poll(() => existsSync(begun)).toBe(true)
  expect(flows.running()).toEqual([id])
  flows.remove(id)
  const { ok, error, soft, notes } = await run
  expect([ok, error, soft, notes]).toEqual([
    false,
    expect.stringContaining('已停止运行'),
    [],
    ['循环「l」没有做完（停在 1 / 9）'],
  ])
  // A single x proves that no second round began, though both the loop and the tool are set to go
  // on after failures.
  expect([readFileSync(begun, 'utf8'), flows.running()]).toEqual(['x', []])
})

test('a flow and its skill ask for what only a tool names by the name that people know', async () => {
  const services = flowServices()
  const { flows } = services
  const list = addScript(services, '列出订单', 'return []', [
    { name: 'date', required: true, desc: '日期 YYYY-MM-DD' },
    { name: 'status', desc: '发货状态，不填就是全部', options: ['pending', 'shipped'] },
    { name: 'shop', desc: '门店' },
    { name: 'phase', desc: '1 待发车，2 在途', options: ['1', '2'] },
  ])
  const asked = (param: string, inputName = param) => ({ param, from: 'input', inputName })
  const { id } = flows.save({
    name: '订单',
    nodes: [
      toolNode('t', list.id, { inputs: [asked('date', '订单日期'), asked('status'), asked('shop'), asked('phase')] }),
      setting('v', '标题', '{{shop}} 的订单'),
    ],
    edges: links('t>v'),
  })
  // A label comes from the start of the tool's description, as for status. It does not for shop,
  // which a text template names too and which is therefore not optional, nor for phase, whose
  // description begins with the meaning of a value.
  expect(flows.inputs(id)).toMatchObject([
    { name: '订单日期', label: '订单日期', isOptional: false },
    { name: 'status', label: '发货状态', isOptional: true, limits: { options: ['pending', 'shipped'] } },
    { name: 'shop', label: 'shop', isOptional: false },
    { name: 'phase', label: 'phase', isOptional: true },
  ])
  const { md } = await flows.exportSkill(id)
  expect(md).toContain('- 订单日期\n- 发货状态（可不填）\n- shop\n')
  // The skill asks by the label but must still pass the value under the tool's own parameter name.
  expect(md).toContain('status=用户输入的「发货状态」')
})
