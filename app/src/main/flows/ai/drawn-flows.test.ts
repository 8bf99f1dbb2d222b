/** Orders of an office, drawn by models as they write, and held against what the order says of each row. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addScript, connectModel, flowServices, node } from '../../../../test/support/flows'
import type { ModelRequest } from '../../../../test/support/model-server'
import { paragraphsOf } from '../../../../test/support/word'
import { OP_WORDS } from '../../../shared/flows'

/**
 * One instruction together with the branch it should turn into. `says` doubles as the label of
 * that branch and the title of the test, `op` is the key into `SIGNS` and `OP_WORDS`, and `right`
 * is what the value under `field` is compared with.
 */
interface Order {
  says: string
  field: string
  op: string
  right: unknown
  /** Values for which the order wants something done, and others. */
  done: unknown[]
  left: unknown[]
}

const order = (says: string, field: string, op: string, right: unknown, done: unknown[], left: unknown[]): Order => ({
  says,
  field,
  op,
  right,
  done,
  left,
})

/**
 * The values lie on both sides of a boundary and in mixed notation. For the first order '2,279'
 * has to be read as 2279 to exceed 2000, while 2000 itself and '￥1,999.50' must not pass. That
 * first entry is also taken by its index as `EXPENSES`, so it has to stay in front.
 */
const ORDERS = [
  order('报销超过2000的要主管审批', '金额', '>', 2000, ['2,279', '12000'], [2000, '￥1,999.50']),
  order('付款晚于到期日的发票要催', '付款日', '>', '2026-03-31', ['2026/4/2'], ['2026年3月31日', '20260105']),
  order('没有签字的合同退回', '签字', 'isEmpty', '', ['', null], ['张三']),
  order('成绩不低于60分的通过', '成绩', '>=', '60', [60, '100'], ['59.5', 0]),
  order('库存低于20的补货', '库存', '<', 20, [9], ['100', '20']),
  order('已完成的归档', '状态', '==', '已完成', ['已完成', '**已完成**'], ['未完成']),
  order('外地客户寄快递', '城市', '!=', '上海', ['北京'], ['上海']),
  order('标题里有“加急”的先办', '标题', 'contains', '加急', ['【加急】用印'], ['用印']),
  order('没写“已核对”的退回', '备注', 'notContains', '已核对', ['待办'], ['已核对']),
  order('迟到不超过15分钟的不扣款', '迟到', '<=', '15', [15, '7'], [16]),
  order('逾期的要罚款', '逾期', 'truthy', '', [true, '是'], ['否', 0]),
  order('有附件的转给档案室', '附件', 'notEmpty', '', ['a.pdf'], ['']),
  order('逾期超过30天的催款', '逾期', '>', '30天', ['45天', 31], ['5天', '-', '']),
  order('4月1日以后到期的提醒续签', '到期', '>', '4月1日', ['12月5日', '9999-01-01'], ['3月15日', '2020/5/1']),
  order('1万元以上的报经理', '金额', '>=', '1万元', ['1.2万', 10000], ['8000元', '9,999']),
  order('加急的先办', '加急', '==', true, ['是', '√', true], ['否', '', '无']),
  order('Invoices over $1,000 need approval', 'Total due', '>', '$1,000', ['$1,250.00', '$1.2 million'], ['$950']),
  order('What is due before 3 January comes first', 'Due', '<', '3 January 2027', ['2 Jan 2027'], ['10 January 2027']),
  order('9点以后打卡的算迟到', '打卡', '>', '09:00', ['9:12'], ['8:55']),
]

/**
 * One row for each value, those to be acted on first. `wantedOf` builds its list in the same
 * order, and the two are compared by position, so a change to one order needs the same change in
 * the other.
 */
const rowsOf = ({ field, done, left }: Order) => [...done, ...left].map(value => ({ [field]: value }))
/**
 * The loop collects one object a round, holding what the step on the chosen side of the branch has
 * set. For the first order that comes to 办, 办, 不办, 不办.
 */
const wantedOf = ({ done, left }: Order) => [...done.map(() => ({ 办理: '办' })), ...left.map(() => ({ 办理: '不办' }))]

/**
 * Other spellings of an operator, by the one that `ORDERS` uses. An operator without an entry here
 * yields no drawings at all, and its order would then pass without anything having been checked.
 */
const SIGNS: Record<string, string[]> = {
  '>': ['gt', '大于', '超过', '＞', 'greater_than', 'is more than', 'exceeds', '> （大于）'],
  '>=': ['≥', 'gte', '不小于', '大于等于', '>=（不低于）', 'GTE'],
  '<': ['lt', '小于', '低于', '"<"', 'less than', 'is before'],
  '<=': ['≤', 'lte', '不大于', '不超过', '=<'],
  '==': ['=', '等于', 'eq', '===', 'equals'],
  '!=': ['≠', '不等于', 'ne', '<>', 'not_equals'],
  contains: ['包含', 'includes', 'Contains'],
  notContains: ['不包含', 'not contains', '不含'],
  isEmpty: ['为空', 'is_empty', 'empty'],
  notEmpty: ['不为空', '非空', 'exists'],
  truthy: ['成立', 'is true', 'true'],
}

/**
 * `yes` and `no` become the `fromPort` of the two links that leave the branch. They are unknown
 * because the drawings put text, booleans or nothing there. `loop` is laid over the loop step and
 * may override its mode.
 */
type Drawing = { cond: unknown; yes: unknown; no: unknown; loop?: object }

/** As a cheap model writes what a strong one writes plainly. */
const HANDS: Record<string, (order: Order, sign: string) => Drawing> = {
  // A hand that takes no `sign` draws the same text for every spelling, so its drawing is merely
  // repeated under several names. The ones that do take it put the spelling where the operator
  // belongs.
  plainly: ({ field, op, right }) => ({ cond: { left: `{{item.${field}}}`, op, right }, yes: 'yes', no: 'no' }),
  'in signs and Chinese exits': ({ field, right }, sign) => ({
    cond: { left: `{{item.${field}}}`, op: sign, right },
    yes: '是',
    no: '否',
  }),
  'with booleans, without braces': ({ field, right }, sign) => ({
    cond: { left: `item.${field}`, operator: sign, right },
    yes: true,
    no: false,
  }),
  'with translated keys and its meaning beside it': ({ field, right }, sign) => ({
    cond: { 变量: `{{item.${field}}}`, 运算符: sign, 比较值: right },
    yes: 'Yes（成立）',
    no: 'No（不成立）',
  }),
  'in one sentence': ({ field, op, right }) => ({
    cond: `{{item.${field}}} ${OP_WORDS[op as keyof typeof OP_WORDS]} ${right && `'${right}'`}`,
    yes: '是',
    no: '否',
  }),
  'with a value that is compared': ({ field, right }, sign) => ({
    cond: { field: `item.${field}`, operator: sign, value: right },
    yes: 'True',
    no: 'else',
  }),
  'with the rest of the example': ({ field, op, right }) => ({
    cond: { left: `{{item.${field}}}`, op, right },
    yes: 'yes|是',
    no: undefined,
    loop: { mode: 'for|times|while', times: 3, maxItems: 0, cond: { left: '{{变量名}}', op: 'truthy', right: '' } },
  }),
}

/**
 * Writes the whole reply of a model: a loop over 清单 whose round holds the branch, which leads to
 * one of two steps that set 办理. Only the condition, the two exits and extras on the loop differ
 * between drawings, so a differing result comes from how those were read.
 */
function drawn({ says }: Order, { cond, yes, no, loop }: Drawing): string {
  // `loop` is spread last, so an example left standing there, such as the mode 'for|times|while',
  // replaces the plain 'for'.
  const nodes = [
    { key: 'n1', kind: 'loop', label: '逐条处理', list: '{{清单}}', collect: '结果', mode: 'for', ...loop },
    { key: 'n2', kind: 'branch', label: says, cond },
    { key: 'n3', kind: 'vars', label: '办', set: [{ name: '办理', value: '办' }] },
    { key: 'n4', kind: 'vars', label: '不办', set: [{ name: '办理', value: '不办' }] },
  ]
  const edges = [
    { from: 'n1', to: 'n2', fromPort: 'body' },
    { from: 'n2', to: 'n3', fromPort: yes },
    { from: 'n2', to: 'n4', fromPort: no },
  ]
  // Stringifying drops a key whose value is undefined. A drawing without `no` therefore has a link
  // with no `fromPort` whatsoever, which is another case than an empty one.
  return JSON.stringify({ name: '编排', nodes, edges, entry: 'n1', inputs: ['清单'], questions: [] })
}

test.each(ORDERS)('$says', async order => {
  const services = flowServices()
  const { flows, flowAi } = services
  // Every hand is combined with every spelling of the operator: for '>' that makes 7 hands times 8
  // signs, 56 drawings. The name joins both, so it stays unique as a key of `went`.
  const drawings = Object.entries(HANDS).flatMap(([hand, draw]) =>
    (SIGNS[order.op] ?? []).map(sign => ({ hand: `${hand}: ${sign}`, text: drawn(order, draw(order, sign)) })),
  )
  // The model's reply is looked up when a request comes in, so this has to be set before `plan` is
  // called. That lets one server and one set of services do for all drawings of an order.
  let drawing = ''
  const server = await connectModel(services, () => drawing)
  const went: Record<string, unknown> = {}
  for (const { hand, text } of drawings) {
    drawing = text
    const plan = await flowAi.plan({ text: order.says })
    const run = await flows.test(flows.save(plan).id, { 清单: rowsOf(order) })
    // The text of an error takes the place of the result, so that a drawing which failed shows its
    // reason in the comparison below.
    went[hand] = run.error || run.vars!.结果
  }
  // Everything is compared in one go, so a failure lists each hand and sign that went wrong
  // instead of ending at the first.
  expect(went).toEqual(Object.fromEntries(drawings.map(({ hand }) => [hand, wantedOf(order)])))
  // One request for each drawing: none of these spellings may lead to a second question about the
  // drawing, and the runs ask the model nothing.
  expect(server.requests.length).toBe(drawings.length)
})

const EXPENSES = ORDERS[0]!
const BY_AMOUNT = { left: '{{item.金额}}', op: '>', right: '2000' }
const PLAIN: Drawing = { cond: BY_AMOUNT, yes: 'yes', no: 'no' }

/** Whether a model is asked about its drawing, and no longer for one. */
const isAskedAgain = ({ body: { messages } }: ModelRequest): boolean => messages[1]!.content.includes('没说清的地方')

/**
 * A correction names only what changes, here the condition of step n2; the other steps and links
 * of the first drawing have to survive it. `more` adds further keys at the top, such as `inputs`.
 */
const corrected = (cond: unknown, more = {}) => JSON.stringify({ nodes: [{ key: 'n2', cond }], ...more })
/**
 * The second link names its target by the label 不办 and not by the key n4, so a correction has to
 * be understood in either way.
 */
const EXITS = [
  { from: 'n2', to: 'n3', fromPort: '是' },
  { from: 'n2', to: '不办', fromPort: '否' },
]

/** One thing written so that nobody can read it, and what the model says when it is asked for that. */
const DOUBTS: [what: string, drawing: Partial<Drawing>, second: string][] = [
  ['a comparison', { cond: { ...BY_AMOUNT, op: '高出一截' } }, corrected(BY_AMOUNT)],
  ['a missing comparison', { cond: { ...BY_AMOUNT, op: '' } }, corrected({ ...BY_AMOUNT, op: '大于' })],
  ['prose', { cond: '这笔钱是不是太多' }, `应该是：${JSON.stringify({ 标识: 'n2', 条件: '{{item.金额}} > 2000' })}`],
  ['a sentence with a word that nobody knows', { cond: '{{item.金额}} is larger than 2000' }, corrected(BY_AMOUNT)],
  ['English prose', { cond: 'The amount is rather high' }, corrected(BY_AMOUNT)],
  ['a sentence', { cond: '{{item.金额}} 高出一截' }, corrected(BY_AMOUNT)],
  ['nothing to compare with', { cond: { ...BY_AMOUNT, right: '' } }, corrected(BY_AMOUNT)],
  ['a value that no step gives', { cond: { ...BY_AMOUNT, left: '{{合计}}' } }, drawn(EXPENSES, PLAIN)],
  ['the example', { cond: { left: '{{变量名}}', op: '==', right: '比较值' } }, corrected(BY_AMOUNT)],
  [
    'exits',
    { yes: '金额高', no: '金额低' },
    `先写 ${JSON.stringify({ edges: [] })}，不对。最终：${JSON.stringify({ 连线: EXITS })}`,
  ],
  ['missing exits', { yes: '', no: undefined }, JSON.stringify({ nodes: [{ key: 'n2', yes: 'n3', no: 'n4' }] })],
  ['two things at once', { cond: '{{item.金额}} > 2000 && {{item.金额}} < 9999' }, corrected(BY_AMOUNT)],
  ['one exit for two steps', { yes: '是', no: '是' }, drawn(EXPENSES, PLAIN)],
  ['several cases', { yes: '高', no: '中' }, JSON.stringify({ nodes: [], edges: EXITS })],
]

// Each drawing is planned three times. The first time the model's second answer clears it up.
// After that it gets a vague sentence, and then its own unclear drawing once more, and both must
// leave a question open and a flow that stops.
test.each(DOUBTS)('%s: its model corrects that, and otherwise it stops the flow', async (_what, drawing, second) => {
  const { flows, flowAi, ...services } = flowServices()
  const text = drawn(EXPENSES, { ...PLAIN, ...drawing })
  const replies = [second, '这要看情况', text]
  // A reply is used up by each question about the drawing, while each request for a drawing gets
  // the same unclear text.
  await connectModel(services, request => (isAskedAgain(request) ? replies.shift()! : text))
  const inputs = { 清单: rowsOf(EXPENSES) }
  const clear = await flowAi.plan({ text: EXPENSES.says })
  expect(clear.questions).toEqual([])
  expect((await flows.test(flows.save(clear).id, inputs)).vars!.结果).toEqual(wantedOf(EXPENSES))
  // The copy matters: `plan` takes replies off the array while the loop runs, and going over the
  // shrinking array itself would end after one of the two.
  for (const _unanswered of replies.slice()) {
    const open = await flowAi.plan({ text: EXPENSES.says })
    expect(open.questions).toEqual([expect.stringMatching(/^第 2 步（报销超过2000的要主管审批）没有说清：/)])
    // The loop has begun, but no round came to an end: its list is there and empty, and neither
    // side of the branch was taken on a guess.
    expect(await flows.test(flows.save(open).id, inputs)).toMatchObject({ ok: false, vars: { 结果: [] } })
  }
})

test('what no step gives is the user’s to fill in, where the model says so when it is asked', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const cond = { left: '{{模式}}', op: '==', right: '快速' }
  // Nothing in the drawing gives 模式, so the model is asked. Its answer repeats the condition and
  // lists the name under `inputs`, which turns an open question into something the user fills in.
  await connectModel(services, request =>
    isAskedAgain(request) ? corrected(cond, { inputs: ['模式'] }) : drawn(EXPENSES, { ...PLAIN, cond }),
  )
  const { id } = flows.save(await flowAi.plan({ text: '快速模式就先办' }))
  expect(flows.inputNames(flows.existing(id))).toEqual(['清单', '模式'])
  // The list arrives as text, as from a form field, and is still gone through as a list: '["甲"]'
  // makes one round.
  const { vars } = await flows.test(id, { 清单: '["甲"]', 模式: '快速' })
  expect(vars!.结果).toEqual([{ 办理: '办' }])
})

test('of a model that doesn’t say what the user fills in, the user hears what no step gives', async () => {
  const { flowAi, ...services } = flowServices()
  const drawing = JSON.parse(drawn(EXPENSES, { cond: { ...BY_AMOUNT, left: '{{合计}}' }, yes: '是', no: '否' }))
  // Undefined removes the key, so this reply says nothing of inputs, unlike one that gives an
  // empty list.
  await connectModel(services, [JSON.stringify({ ...drawing, inputs: undefined })])
  const { questions } = await flowAi.plan({ text: EXPENSES.says })
  // Exactly one question comes up. 清单 is given by no step either, but as the list of the loop it
  // is taken for an input without asking.
  expect(questions).toEqual([expect.stringContaining('按「合计」判断，但没有哪一步给出它')])
})

test('a unit to compare with is asked about, and stays where the values have it too', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const cond = { left: '{{item.加班}}', op: '>', right: '2小时' }
  let second = ''
  await connectModel(services, request => (isAskedAgain(request) ? second : drawn(EXPENSES, { ...PLAIN, cond })))
  // Plans anew on each call, so that the current `second` is what the model answers, and gives
  // back either the error or what was collected.
  const went = async (hours: unknown[]) => {
    const { id } = flows.save(await flowAi.plan({ text: '加班2小时以上的给餐补' }))
    const { error, vars } = await flows.test(id, { 清单: hours.map(加班 => ({ 加班 })) })
    return error || vars!.结果
  }
  const wanted = [{ 办理: '办' }, { 办理: '不办' }]
  // The model drops the unit, and bare numbers are compared: 3 is over 2 and 1 is not.
  second = corrected({ ...cond, right: 2 })
  expect(await went([3, 1])).toEqual(wanted)
  // The model repeats its condition with the unit. That is taken as an answer and kept, so '3小时'
  // can be held against '2小时'.
  second = corrected(cond)
  expect(await went(['3小时', '1小时'])).toEqual(wanted)
  // Bare hours against a value with a unit are not converted on a guess; the run ends with an
  // error that says so.
  expect(await went([3, 1])).toContain('不是明确的数字')
})

test('a word that is looked for in a model’s prose is asked about: the run then goes by what the answer comes to', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const search = { left: '{{风险}}', op: 'contains', right: '高' }
  // The loop is cut off the usual drawing, leaving the branch and its two exits, and a step that
  // asks the model stands in its place. The links are written anew below, as the old ones began at
  // the loop.
  const nodes = [
    { key: 'n1', kind: 'llm', label: '评估', prompt: '评估风险', outputVar: '风险' },
    ...JSON.parse(drawn(EXPENSES, { ...PLAIN, cond: search })).nodes.slice(1),
  ]
  const edges = [{ from: 'n1', to: 'n2' }, ...EXITS]
  let second = ''
  await connectModel(services, request => {
    // Requests are told apart by their text: a question about the drawing, the planning itself,
    // and what the running flow asks. In the last group a judgement gets 否, and the assessing step
    // gets 风险不高.
    const [system] = request.body.messages.map(({ content }) => content)
    if (isAskedAgain(request)) return second
    if (system.includes('编排规划器')) return JSON.stringify({ nodes, edges })
    return system.startsWith('你只做判断') ? '否' : '风险不高'
  })
  const went = async () => {
    const { vars } = await flows.test(flows.save(await flowAi.plan({ text: '风险高就先办' })).id)
    return vars!.办理
  }
  // Compared for equality, the prose 风险不高 is put to the model as a question of meaning, and its 否
  // leads to 不办.
  second = corrected({ ...search, op: '==' })
  expect(await went()).toBe('不办')
  // With `contains` confirmed, the text is searched as it stands. 风险不高 does have 高 in it, so the
  // same answer now leads to 办.
  second = corrected(search)
  expect(await went()).toBe('办')
})

// An object counts as one variable where it has a name and a value, also under Chinese keys.
// Otherwise its keys are the names, as in the last case, where 标题 and 描述 become two variables.
test.each<[written: object, vars?: object]>([
  [{ set: { 办理: '办' } }],
  [{ vars: { 办理: '办' } }],
  [{ set: { name: '办理', value: '办' } }],
  [{ name: '办理', value: '办' }],
  [{ 设置: { 名称: '办理', 值: '办' } }],
  [{ 设置: { 标题: '办', 描述: '急' } }, { 标题: '办', 描述: '急' }],
])('a variable may be written as %j', async (written, vars = { 办理: '办' }) => {
  const { flows, flowAi, ...services } = flowServices()
  // The steps come as an object by key here and not as a list, which has to be read as well.
  await connectModel(services, [JSON.stringify({ nodes: { n1: { kind: 'vars', ...written } } })])
  const { id } = flows.save(await flowAi.plan({ text: '办' }))
  expect((await flows.test(id)).vars).toEqual(vars)
})

/**
 * The script below returns its `week` inside `rows`, so 工单 ends up holding a list with the week
 * that the user gave.
 */
const TICKETS = { key: 'n1', tool: '查询工单', label: '查询', args: { week: '{{周次}}' }, store: { 工单: 'rows' } }

// The second part of a case is laid over `TICKETS`. With an empty `store` there is no variable,
// and the result has to be reached through the key or the label of the step. A bare 周次 as an
// argument means the input, whereas a label of that name must not be confused with it.
test.each<[written: string, tool?: object]>([
  ['{{工单}}'],
  ['{工单}'],
  ['$'.concat('{工单}')],
  ['{{vars.工单}}'],
  ['{{n1.rows}}', { store: {} }],
  ['{{查询.rows}}', { store: {} }],
  ['{{工单}}', { args: { week: '{{inputs.周次}}' } }],
  ['{{工单}}', { args: { week: '周次' } }],
  ['{{工单}}', { label: '周次' }],
])('a step gets what was found where its model writes %s, %j', async (written, tool = {}) => {
  const { flows, flowAi, ...services } = flowServices()
  addScript(services, '查询工单', 'return { ok: true, rows: [params.week] }', [{ name: 'week', required: true }])
  // 通知 reads the step before it by label and `output`, although that step also keeps its answer as
  // 正文.
  const nodes = [
    { ...TICKETS, ...tool },
    { key: 'n2', kind: 'llm', label: '写周报', prompt: `写周报：${written}`, outputVar: '正文' },
    { key: 'n3', kind: 'vars', label: '通知', set: { 通知: '{{写周报.output}}' } },
  ]
  const server = await connectModel(services, [JSON.stringify({ nodes, inputs: ['周次'] }), '打印机卡纸'])
  const { id } = flows.save(await flowAi.plan({ text: '查询工单，写成周报' }))
  expect(flows.inputNames(flows.existing(id))).toEqual(['周次'])
  expect((await flows.test(id, { 周次: '52' })).vars!.通知).toBe('打印机卡纸')
  // The last request is the writing step's own. A list is put into a prompt as JSON, so the week
  // '52' shows up as ["52"].
  expect(server.requests.at(-1)!.body.messages[1]!.content).toBe('写周报：["52"]')
})

test('a name that no step gives and no user was to fill in is asked about', async () => {
  const { flowAi, ...services } = flowServices()
  const llm = { key: 'n1', kind: 'llm', label: '写周报', prompt: '写周报：{{材料}}' }
  // The first reply uses 材料 and lists no inputs, which brings on the second request. The second
  // gives the name in braces and with a description, and that has to count as the plain name.
  const replies = [
    { nodes: [llm], inputs: [] },
    { inputs: [{ name: '{{材料}}', desc: '本周的工单' }], nodes: [llm] },
  ]
  const server = await connectModel(
    services,
    replies.map(reply => JSON.stringify(reply)),
  )
  expect((await flowAi.plan({ text: '写周报' })).questions).toEqual([])
  expect(server.requests[1]!.body.messages[1]!.content).toContain('用了「材料」，但没有哪一步给出它')
})

test('what a step gives becomes the file that the order wants', async () => {
  const { flows, flowAi, out, ...services } = flowServices()
  addScript(services, '汇总', "return { rows: [{ 部门: '行政', 合计: 120.5 }] }")
  const file = { path: '{{月份}}汇总.csv', contentPath: 'rows' }
  // Steps without keys are numbered by position, so the link below can call the loop n4 and the
  // step in its round n5. `file` may be a bare path or an object, and its path takes variables.
  const nodes = [
    { tool: '汇总', file },
    { kind: 'llm', label: '周报', prompt: '写周报：{{last}}', outputVar: '周报', file: '{{月份}}周报.docx' },
    { kind: 'vars', label: '通知', name: '通知', value: '请看：{{周报}}', file: { path: '通知.txt' } },
    { kind: 'loop', label: '逐行', list: '{{周报}}', collect: '行', file: '行.xlsx' },
    { kind: 'vars', label: '一行', name: '内容', value: '{{item}}' },
  ]
  const edges = [{ from: 'n4', to: 'n5', fromPort: 'body' }]
  await connectModel(services, [JSON.stringify({ nodes, edges, inputs: ['月份'] }), '# 周报\n行政 120.5 元'])
  const plan = await flowAi.plan({ text: '把报销按部门汇总，给我一张表，再写一份周报 Word' })
  expect(plan.questions).toEqual([])
  const { id } = flows.save(plan)
  const run = await flows.test(id, { 月份: '5月' })
  // Writing a spreadsheet from text alone isn't possible, so the file is stored as CSV instead and
  // the summary tells the user of the other name.
  expect(run.summary).toContain('「行.xlsx」没法直接由文字写成，已存成「行.csv」')
  const read = (name: string) => readFileSync(join(out, name), 'utf8')
  // A table begins with a byte order mark and ends its rows with CRLF. Its header comes from the
  // keys of the rows.
  expect(read('5月汇总.csv')).toBe('\ufeff部门,合计\r\n行政,120.5\r\n')
  expect(paragraphsOf(join(out, '5月周报.docx'))).toEqual(['周报', '行政 120.5 元'])
  expect(read('通知.txt')).toBe('请看：# 周报\n行政 120.5 元')
  // The loop was given a text and not a list, and goes through it by lines: two lines make two
  // rounds and two rows under 内容.
  expect(read('行.csv')).toBe('\ufeff内容\r\n# 周报\r\n行政 120.5 元\r\n')
})

test('a step whose tool its model has made up is asked about, unless the user hears of it', async () => {
  const { flows, flowAi, out, ...services } = flowServices()
  addScript(services, '查询工单', "return '打印机卡纸'")
  const invented = [
    { key: 'n1', tool: 'get_tickets', label: '查询' },
    { key: 'n2', kind: 'llm', label: '写周报', prompt: '{{last}}', outputVar: '周报' },
    { key: 'n3', tool: 'save_file', label: '保存', args: { path: '周报.docx', content: '{{周报}}' } },
  ]
  // The correction swaps the made-up tool for an existing one, lets the writing step store its own
  // file, and takes out the step that did nothing else.
  const second = {
    nodes: [
      { key: 'n1', tool: '查询工单' },
      { key: 'n2', file: '周报.docx' },
    ],
    remove: ['n3'],
  }
  // The last drawing uses an unknown tool too, but its own question already tells the user, so the
  // model isn't asked about it again.
  const drawings = [{ nodes: invented }, second, { nodes: invented.slice(2), questions: ['工具库里没有 save_file'] }]
  // Planning requests use up the drawings in order; any other request comes from the writing step
  // and gets its prompt back under a heading.
  const server = await connectModel(services, ({ body: { messages } }) =>
    messages[0]!.content.includes('编排规划器') ? JSON.stringify(drawings.shift()) : `# 周报\n${messages[1]!.content}`,
  )
  const { id } = flows.save(await flowAi.plan({ text: '查询工单，写成周报 Word' }))
  expect((await flows.test(id)).ok).toBe(true)
  expect(paragraphsOf(join(out, '周报.docx'))).toEqual(['周报', '打印机卡纸'])
  const asked = server.requests.length
  expect(await flowAi.plan({ text: '保存' })).toMatchObject({ missingTools: 1 })
  expect(server.requests.length).toBe(asked + 1)
})

test('steps that are drawn into a loop aren’t lost, and a beginning and an end are no steps', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const { nodes, edges, ...rest } = JSON.parse(drawn(EXPENSES, PLAIN))
  const [loop, branch, yes, no] = nodes
  // The branch sits inside the loop's `body` and carries its followers in `yes` and `no`, where
  // links would be expected. A start and an end surround the loop as if they were steps.
  const nested = [
    { key: 's', kind: 'start', label: '开始' },
    { ...loop, body: [{ ...branch, yes: [yes], no: [no] }] },
    { key: 'e', type: 'end' },
  ]
  const around = [
    { from: 's', to: 'n1' },
    { from: 'n1', to: 'e', fromPort: 'done' },
  ]
  // The correction lists the same steps flat, with the links that the nested drawing lacked.
  let second = JSON.stringify({ nodes: [branch, yes, no], edges })
  const server = await connectModel(services, request =>
    isAskedAgain(request) ? second : JSON.stringify({ ...rest, nodes: nested, edges: around }),
  )
  const plan = await flowAi.plan({ text: EXPENSES.says })
  // The start and the end raise neither a question nor a warning, and one correction is enough:
  // two requests in all.
  expect([plan.questions, plan.warnings, server.requests.length]).toEqual([[], [], 2])
  const run = await flows.test(flows.save(plan).id, { 清单: rowsOf(EXPENSES) })
  expect(run.vars!.结果).toEqual(wantedOf(EXPENSES))
  second = '这要看情况'
  // Without a usable correction the nested steps aren't silently dropped; the question names the
  // branch that was found inside.
  expect((await flowAi.plan({ text: EXPENSES.says })).questions[0]).toContain(
    '里面还写着步骤（报销超过2000的要主管审批）',
  )
})

test.each([
  ['no links at all', []],
  [
    'none for the other way',
    [
      { from: 'n1', to: 'n2' },
      { from: 'n2', to: 'n3', fromPort: 'yes' },
    ],
  ],
])('%s: a branch is asked where it leads', async (_what, edges) => {
  const { flows, flowAi, ...services } = flowServices()
  const drawing = { ...JSON.parse(drawn(EXPENSES, PLAIN)), edges }
  // The correction consists of the two exits alone, so the steps and the loop have to come from
  // the first drawing.
  await connectModel(services, request => JSON.stringify(isAskedAgain(request) ? { edges: EXITS } : drawing))
  const plan = await flowAi.plan({ text: EXPENSES.says })
  const run = await flows.test(flows.save(plan).id, { 清单: rowsOf(EXPENSES) })
  expect(run.vars!.结果).toEqual(wantedOf(EXPENSES))
})

/** What a flow asks a model while it runs, by what it is to look for. */
const ANSWERS: [cond: object, answers: Record<string, string>][] = [
  [
    { op: '==', right: '是' },
    { '是的，客户在等': '办', '很急。\n【判断】是': '办', 不紧急: '不办' },
  ],
  [
    { op: '等于', right: '合格' },
    { '结论：合格': '办', '不合格：缺签字': '不办' },
  ],
  [
    { op: 'contains', right: '不合格' },
    { 合格: '不办', '不合格：缺签字': '办' },
  ],
  [
    { op: '=', right: '高' },
    { 高: '办', '风险等级：高': '办', 中: '不办', 风险不高: '不办' },
  ],
  [
    { op: '≥', right: '60' },
    { '85': '办', 四十五分: '不办', '得分：45/100': '不办' },
  ],
]

test.each(ANSWERS)('a model’s answer is held against %j as it is meant', async (cond, answers) => {
  const { flows, flowAi, ...services } = flowServices()
  // Keys, kinds and links are all in Chinese here, some kinds with a remark in brackets, and the
  // branch names its variable without braces.
  const drawing = {
    节点: [
      { 标识: 'a', 类型: 'llm（AI 推理）', 名称: '看一看', 提示词: '{{材料}}', 输出变量: '结论' },
      { 标识: 'b', 类型: '条件分支（判断）', 名称: '判断', 条件: { 变量: '结论', ...cond } },
      { 标识: 'c', 类型: '变量组装', 名称: '办', 设置: [{ 名称: '办理', 值: '办' }] },
      { 标识: 'd', 类型: '变量组装', 名称: '不办', 设置: [{ 名称: '办理', 值: '不办' }] },
    ],
    连线: [
      { 从: 'a', 到: 'b' },
      { 从: 'b', 到: 'c', 出口: '是' },
      { 从: 'b', 到: 'd', 出口: '否' },
    ],
  }
  // A complete drawing that the reply itself discards. The later one has to win, or the flow would
  // only set x.
  const draft = JSON.stringify({ nodes: [{ kind: 'vars', name: 'x', value: '草稿' }] })
  let answer = ''
  await connectModel(services, ({ body: { messages } }) => {
    // Stands in for the model in every role: planner, the step that looks at the material, and
    // judge. The judge looks only at the passage between the two headings, since the rest of the
    // prompt may hold the same words.
    const [system, user] = messages.map(({ content }) => content)
    if (system.includes('编排规划器')) return `先画一版 ${draft}，不对。最终答案：${JSON.stringify(drawing)}`
    if (!system.startsWith('你只做判断')) return answer
    // Asked for a number, the model says 45, which is below 60 and leads to 不办. For '85' that
    // would be the wrong outcome, so a plain number must be read without asking.
    if (system.includes('数字')) return '45'
    return /不紧急|不合格|不高/.test(user.split('【当时的回答】')[1].split('【现在要判断的】')[0]) ? '否' : '是'
  })
  const { id } = flows.save(await flowAi.plan({ text: '看完材料再办' }))
  const went: Record<string, unknown> = {}
  // Assigns the variable that the server's callback reads, so each run of the one saved flow gets
  // the next answer.
  for (answer of Object.keys(answers)) {
    const run = await flows.test(id, { 材料: '…' })
    went[answer] = run.error || run.vars!.办理
  }
  expect(went).toEqual(answers)
})

test('a repair is read alike, and what it leaves unclear stops the flow until somebody has seen to it', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const inputs = { 清单: rowsOf(EXPENSES) }
  let text = drawn(EXPENSES, { ...PLAIN, cond: { ...BY_AMOUNT, op: '高出一截' } })
  await connectModel(services, request => (isAskedAgain(request) ? '不好说' : text))
  const { id } = flows.save(await flowAi.plan({ text: EXPENSES.says }))
  // This reply touches only n3. The unclear comparison in n2 stays as it was, and so does the mark
  // that stops the flow.
  text = JSON.stringify({ nodes: [{ key: 'n3', set: [{ name: '办理', value: '办' }] }] })
  const failed = await flowAi.repair({ id, inputs })
  expect([failed.ok, failed.flow!.nodes[1]!.unclear]).toEqual([false, expect.stringContaining('高出一截')])
  text = JSON.stringify({ nodes: [{ key: 'n2', cond: { ...BY_AMOUNT, op: '大于' } }] })
  const repaired = await flowAi.repair({ id, inputs })
  // Only the condition and the mark differ from before. The operator 大于 is stored as '>', just as
  // it would be in a plan.
  expect(repaired.flow!.nodes[1]).toEqual({ ...failed.flow!.nodes[1], unclear: undefined, cond: BY_AMOUNT })
  expect(repaired.result.vars!.结果).toEqual(wantedOf(EXPENSES))
})

test('a repair that is stopped while its model corrects the drawing changes and runs nothing more', async () => {
  const { flows, flowAi, ...services } = flowServices()
  const { id, nodes } = flows.save({
    name: '待修',
    nodes: [node('a', 'branch', { cond: { left: '{{x}}', op: '>', right: '1' } })],
  })
  // The flow is stopped in the middle of the question about the drawing, and the reply still
  // arrives afterwards. The repair must then reject, leaving the stored steps alone and the count
  // at the one run that came before.
  await connectModel(services, request => {
    if (isAskedAgain(request)) flows.stop(id)
    return JSON.stringify({ nodes: [{ key: 'a', cond: { left: '{{x}}', op: '高出一截', right: '1' } }] })
  })
  await expect(flowAi.repair({ id })).rejects.toThrow('已停止运行')
  expect(flows.get(id)).toMatchObject({ nodes, runs: 1 })
})
