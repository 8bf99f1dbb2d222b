/*
 * Tests extraction from its smallest text steps up to whole jobs. The first tables call the pure
 * functions directly: naming a relation, reading a reply, cleaning triples, weighing denials,
 * finding the sentence behind a fact and cutting text. From `extraction` on, a service runs
 * against a model server that answers by a script, and its store comes from `tripleBases`. Jobs
 * run in the background, so those tests start one, wait for the server or the status, and then
 * compare requests, stored triples and review queue.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Script, startModelServer } from '../../../../../test/support/model-server'
import { tripleBases } from '../../../../../test/support/triples'
import type { ModelConfig } from '../../../../shared/connections/chat-models'
import { EXTRACTION_RUNS } from '../../../../shared/knowledge/triples'
import { TavrinExtractService } from '.'
import { normalizeTriples, parseTriples } from './dialogue'
import { normalizePredicate } from './dictionary'
import { evidenceIn } from './evidence'
import { chunk } from './sources'

// An empty key means that no relation fits. 不属于 and 没有上限 contain known words (属于, 上限) but deny
// them, so they mustn't be taken for these relations. 最大值 stays unknown too: the table lists 最小值
// for the lower limit, but no such word for the upper one.
test.each([
  ['《规范 依据》', '适用规范'],
  ['最小限值要求', '最小限值'],
  ['不符条款号', '违反条款'],
  ['应不超过', '最大限值'],
  ['不属于', ''],
  ['最低限值', '最小限值'],
  ['不应大于', '最大限值'],
  ['不得少于', '最小限值'],
  ['至少', '最小限值'],
  ['没有上限', ''],
  ['免除责任单位', ''],
  ['最大值', ''],
])('the predicate %s is "%s"', (written, key) => expect(normalizePredicate(written)).toBe(key))

const ITEM = '{"s":"甲","p":"位于","o":"乙"}'

// What counts as a readable answer: fenced, wrapped in an object, surrounded by prose, one object
// to a line, or plain words that nothing was found. The object inside `<think>` must not be
// counted, so that reply has one item and not two.
test.each([
  [`\`\`\`JSON\n[${ITEM}]\n\`\`\`[完]`, 1],
  [`{"三元组":[${ITEM}]}`, 1],
  [`如下：[${ITEM},${ITEM}]。`, 2],
  [`${ITEM}\n${ITEM},\n${ITEM}`, 3],
  ['没有可抽取的内容：[]', 0],
  ['没有可抽取的内容', 0],
  ['无法从这段文本中抽取三元组。', 0],
  ['本段为目录，未发现三元组。', 0],
  ['Nothing to extract.', 0],
  ['（无）', 0],
  ['<think>{"s":"乙"}，不对</think>[["甲","位于","乙"]]', 1],
  ['{"Head":"甲","Relation":"位于","Tail":"乙"}', 1],
])('the reply %j has %i items', (reply, count) => {
  // An honest "nothing found" is whole as well, with 0 items, and differs from the `undefined` of
  // the next table.
  expect(parseTriples(reply)).toMatchObject({ items: { length: count }, isWhole: true })
})

// `undefined` keeps refusals, billing messages and unfinished thoughts apart from an empty result.
// 没有可用额度 starts like 没有可抽取的内容 but says nothing about the text. The last reply breaks off before
// its first item is complete, so nothing can be saved from it.
test.each([
  '甲位于乙，乙位于丙。',
  '抱歉，我无法处理该请求。',
  '没有可用额度，请充值',
  '<think>还在想',
  '{"message":"好的"}',
  '["甲位于乙"]',
  '[{"s":"甲',
])('%j is no answer', reply => expect(parseTriples(reply)).toBeUndefined())

// The third object ends inside its `o`, so two items are left, and `isWhole` is false to tell the
// caller that more may have been meant.
test('of a list that breaks off, the whole items count, and it is known', () => {
  const { items, isWhole } = parseTriples(`[\n${ITEM},\n${ITEM},\n{"s":"丙","p":"位于","o":"丁`)!
  expect([items.length, isWhole]).toEqual([2, false])
})

// The empty second argument allows every relation, as `dictKeys` does where none is named.
test('a list of objects is as many triples', () => {
  const { rows } = normalizeTriples([{ subject: '张三', predicate: '责任单位', object: ['甲公司', '乙公司'] }], [])
  expect(rows.map(({ s, o }) => [s, o])).toEqual([
    ['张三', '甲公司'],
    ['张三', '乙公司'],
  ])
})

// The model gives only 5%, which alone would state the limit without its condition. The stored
// value runs on in the text up to the full stop, which is left out.
test('a value keeps the exception behind it that a model leaves away', () => {
  const text = '违约金不超过 5%，但《补充协议》另有约定的除外。'
  const { rows } = normalizeTriples([{ s: '违约金', p: '最大限值', o: '5%' }], [], evidenceIn(text, 'a.txt'))
  expect(rows).toMatchObject([{ lit: '5%，但《补充协议》另有约定的除外', sentence: text }])
})

// The first two items become the same triple once brackets, the list dash and stray punctuation
// are gone, so one row is left and the repeat gives no reason. The minus of -5℃ has to survive
// that cleaning. An object of 0 isn't taken for a missing one: that item falls only because 《》 is
// empty after cleaning.
test('items are cleaned, and dropped with a reason', () => {
  const items = [
    { 主语: '《浇筑》', 关系: '不低于', 宾语: '：-5℃，' },
    { s: '- 浇筑', p: '最小限值', o: '-5℃' },
    { s: '甲', p: '位于', o: '乙' },
    { s: '甲', p: '喜欢', o: '乙' },
    { s: '《》', p: '下限', o: 0 },
    { s: '步距', p: '下限', o: { value: 1.8, unit: 'm' } },
    7,
  ]
  const { rows, dropped } = normalizeTriples(items, ['最小限值'])
  expect(rows).toEqual([{ s: '浇筑', p: '最小限值', o: '', lit: '-5℃', note: '' }])
  expect(dropped.map(({ reason }) => reason)).toEqual([
    '关系「所在部位」本次未启用',
    '关系「喜欢」不在词典',
    '清洗后主语或宾语为空',
    '主语或宾语为空',
  ])
})

// Each row has the text, the triple as a model gives it, and the relation to be stored. The text
// wins: 每班不得少于 3人 given as 最大限值 is stored as 最小限值, and a forbidden place becomes 不得位于 instead of
// 所在部位. A denial that belongs to something else changes nothing, as in 未验收的塔吊, where 未 is about
// the acceptance and not about who is responsible.
test.each([
  ['仓库不得位于3号楼南侧。', '仓库', '所在部位', '3号楼南侧', '不得位于'],
  ['仓库不得位于3号楼南侧。', '仓库', '不得位于', '3号楼南侧', '不得位于'],
  ['仓库不得位于A楼、3号楼。', '仓库', '所在部位', '3号楼', '不得位于'],
  ['脚手架步距不得超过1.2m、纵距不得超过1.8m。', '脚手架', '最大限值', '1.8m', '最大限值'],
  ['未验收的塔吊，责任单位为甲公司。', '塔吊', '责任单位', '甲公司', '责任单位'],
  ['每班不得少于 3人。', '每班', '最大限值', '3人', '最小限值'],
  ['步距不得超过1.8m。', '步距', '最大限值', '1.8m', '最大限值'],
  ['临时用地不适用《管理办法》。', '临时用地', '适用规范', '管理办法', '不适用'],
  ['赔偿不以总价的30%为限。', '赔偿', '最大限值', '总价的30%', '不以…为限'],
  ['禁止在学校周边设置网吧。', '网吧', '所在部位', '学校周边', '禁止在…设置'],
  ['《旧办法》不再作为依据，本办法施行。', '本办法', '依据文件', '旧办法', '依据文件'],
  ['验收由各方负责，监理单位除外。', '验收', '责任单位', '监理单位', '…除外'],
  ['比例不应当低于80%且不得超过90%。', '比例', '最小限值', '90%', '最大限值'],
  ['免除甲方的赔偿责任。', '甲方', '免除责任', '赔偿责任', '免除责任'],
  ['退款：-￥1,250.00，冲销：1,250.00-', '退款', '上限', '-￥1,250.00', '最大限值'],
  ['退款：-￥1,250.00，冲销：1,250.00-', '冲销', '上限', '1,250.00-', '最大限值'],
  [
    `甲方赔偿${'一'.repeat(90)}，但是不可抗力除外。`,
    '甲方',
    '控制要点',
    `赔偿${'一'.repeat(90)}，但是不可抗力除外`,
    '控制要点',
  ],
])('from "%s", %s %s %s is stored as %s', (text, s, p, o, stored) => {
  // The sentences around it make sure that the right one is picked out. A text without a full
  // stop, such as the one on 退款, runs on into 附则, hence `stringContaining` below.
  const { rows } = normalizeTriples([{ s, p, o }], [], evidenceIn(`总则。${text}附则。`, 'a.txt'))
  expect(rows).toMatchObject([{ s, p: stored, sentence: expect.stringContaining(text) }])
  // A triple has its object either in `o` or, as a value, in `lit`, and the other is empty. Joined
  // they must equal what was given, so a sign before or behind an amount may not get lost.
  expect(rows[0]!.o + rows[0]!.lit).toBe(o)
})

// Here the model also says which words deny the relation, and that is only a hint. With an empty
// answer 仓库不得位于3号楼 is still stored as 不得位于, while 无, none, `null` and `false` are no denials.
// Characters that look negative inside a word, as in 无障碍, 无害化 and 非承重墙, must not turn a fact
// round.
test.each([
  ['塔吊停止作业后由甲公司负责检修。', '塔吊', '责任单位', '甲公司', '', '责任单位'],
  ['支架未经验收合格，不得使用。', '支架', '验收要求', '验收合格', '', '验收要求'],
  ['塔吊停止作业后不再由甲公司检修。', '塔吊', '责任单位', '甲公司', '不再由', '不再由'],
  ['除监理单位以外由甲公司负责。', '监理单位', '责任单位', '甲公司', '除…以外由', '除…以外由'],
  ['步距不得超过1.8m。', '步距', '最小限值', '1.8m', '不得超过', '最大限值'],
  ['The step spacing must not exceed 1.8 m.', 'step spacing', '最大限值', '1.8 m', 'No', '最大限值'],
  ['塔吊不应当由甲公司检修。', '塔吊', '责任单位', '甲公司', undefined, '不应当由…检修'],
  ['无障碍电梯由甲公司检修。', '无障碍电梯', '责任单位', '甲公司', '无', '责任单位'],
  ['废油无害化处置由环保公司承担。', '废油', '责任单位', '环保公司', undefined, '责任单位'],
  ['废油无害化处置由环保公司承担。', '废油', '责任单位', '环保公司', null, '责任单位'],
  ['非承重墙拆除由乙公司负责。', '墙', '责任单位', '乙公司', false, '责任单位'],
  ['仓库不得位于3号楼。', '仓库', '所在部位', '3号楼', '', '不得位于'],
  ['仓库不得位于3号楼。', '仓库', '所在部位', '3号楼', 'none', '不得位于'],
  ['仓库不得位于3号楼。', '仓库', '所在部位', '3号楼', '仓库不得位于3号楼', '不得位于'],
  ['步距不符合 6.2.3 条。', '步距', '违反条款', '6.2.3', undefined, '违反条款'],
  ['材料不得在验收前存放于3号楼。', '材料', '所在部位', '3号楼', undefined, '不得在验收前存放于'],
])('in "%s", %s has %s %s, which the model says is denied by %j: stored is %s', (text, s, p, o, denied, stored) => {
  const { rows } = normalizeTriples([{ s, p, o, denied }], [], evidenceIn(text, 'a.txt'))
  expect(rows).toMatchObject([{ s, p: stored }])
})

// A denied relation is stored in the text's own words, so its subject must be the one that the
// text has in front of them: 顺丰快递, 不负责, 偏远地区, even if the model gave the two the other way round.
// The last row isn't denied and keeps the model's direction, since 责任单位 leads from the task to
// whoever is responsible.
test.each([
  ['顺丰快递不负责偏远地区。', ['偏远地区', '责任单位', '顺丰快递', '不负责'], ['顺丰快递', '不负责', '偏远地区']],
  ['顺丰快递不负责偏远地区。', ['偏远地区', '责任单位', '顺丰快递', ''], ['顺丰快递', '不负责', '偏远地区']],
  ['顺丰快递不负责偏远地区。', ['顺丰快递', '责任单位', '偏远地区', '不负责'], ['顺丰快递', '不负责', '偏远地区']],
  ['中文不能用于文件名。', ['文件名', '控制要点', '中文', '不能用于'], ['中文', '不能用于', '文件名']],
  [
    'Dental Ltd is not responsible for home visits.',
    ['home visits', '责任单位', 'Dental Ltd', 'is not responsible for'],
    ['Dental Ltd', 'is not responsible for', 'home visits'],
  ],
  ['塔吊不再由甲公司检修。', ['塔吊', '责任单位', '甲公司', '不再由'], ['塔吊', '不再由', '甲公司']],
  ['顺丰快递负责偏远地区。', ['偏远地区', '责任单位', '顺丰快递', ''], ['偏远地区', '责任单位', '顺丰快递']],
])('"%s" keeps its direction, whichever a model gives it: %j', (text, [s, p, o, denied], stored) => {
  const { rows } = normalizeTriples([{ s, p, o, denied }], [], evidenceIn(text, 'a.txt'))
  expect(rows.map(row => [row.s, row.p, row.o])).toEqual([stored])
})

test.each([
  [
    'a.pdf',
    '一、总则\n扣件式支撑架的立杆步距在任何情况下都不\n得超过1.8 m。其他。',
    '立杆步距',
    '1.8m',
    '扣件式支撑架的立杆步距在任何情况下都不得超过1.8 m。',
  ],
  ['a.docx', '责任单位\n甲公司\n乙公司', '责任单位', '乙公司', '责任单位 甲公司 乙公司'],
  ['a.docx', '步距不得超过1.8米。间距另定。', '步距', '不超过1.8米', '步距不得超过1.8米。'],
  ['a.docx', '步距不得超过1.8米。', '塔吊', '南侧', ''],
])('in %s the sentence is found that holds a fact', (name, text, s, o, sentence) =>
  expect(evidenceIn(text, name)(s, o).sentence).toBe(sentence.replaceAll('\n', ' ')),
)

// A piece has at most 4500 characters and repeats 250 of the one before. So 20,000 characters give
// 21,000 in five pieces, with four overlaps. In the second row the cut is made at the line break,
// and the next piece has 250 + 1 + 500 = 751.
test.each([
  ['字'.repeat(4500), [4500]],
  [`${'字'.repeat(4000)}\n${'字'.repeat(500)}`, [4000, 751]],
  ['字'.repeat(20_000), [4500, 4500, 4500, 4500, 3000]],
])('text %# is cut into overlapping pieces', (text, lengths) =>
  expect(chunk(text).map(({ length }) => length)).toEqual(lengths),
)

// Without its heads a row from the middle of a table would be a bare number to the model, so they
// are repeated on top of each later piece.
test.each([
  ['价格.xlsx', ',', '【工作表：价格】\n单位：元\n'],
  ['价格.docx', '\t', '单位：元\n'],
])('a piece from the middle of a table in %s has its heads, and no half row', (name, separator, above) => {
  const head = `${above}${['品名', '含税价'].join(separator)}`
  // Counting from 1000 makes all rows equally long: 1500 rows of 8 characters with their line
  // breaks are 12,000, enough for three pieces.
  const rows = Array.from({ length: 1500 }, (_, row) => ['电缆', row + 1000].join(separator))
  const [, second = '', third = ''] = chunk([head, ...rows].join('\n'), name)
  for (const piece of [second, third]) {
    expect(piece.startsWith(`${head}\n电缆${separator}`)).toBe(true)
    // The repeated heads count towards the limit too.
    expect(piece.length).toBeLessThanOrEqual(4500)
  }
})

/**
 * Sets up a service with its own server and store. The server must be up first, because the
 * model's configuration needs its address. `start` only begins a job, so a test has to await
 * `ended` or something the server saw before it looks at results.
 */
async function extraction(script: Script) {
  const server = await startModelServer(script)
  onTestFinished(() => server.close())
  const bases = await tripleBases()
  const model = { name: '甲', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true } as ModelConfig
  const service = new TavrinExtractService({ tavrin: bases.tavrin, models: { get: () => model }, log: () => {} })
  const start = (request: object) => service.start({ kbId: bases.kb.id, modelConfigId: 'm', ...request })
  const ended = () =>
    vi.waitFor(() => {
      // Throws until the job has ended, which makes `waitFor` try again.
      expect(service.status().running).toBe(false)
      return service.status().job!
    })
  return { ...bases, server, service, start, ended, queue: () => service.listReview(bases.kb.id, { status: 'all' }) }
}

/**
 * Only row 1 opens the list and none closes it, so that rows from several replies make up one list
 * that is never complete.
 */
const row = (index: number) => `${index === 1 ? '[' : ''}{"s":"甲${index}","p":"不得超过","o":"1.8m"},\n`

const reply = (...subjects: string[]) => [JSON.stringify(subjects.map(s => ({ s, p: '不得超过', o: '1.8m' })))]

// The replies are used up in order: a blank one and a good one for the PDF, then three blanks for
// the pasted text, which is given up. Both pieces count as done. The two errors are 无.txt, which
// can't be read, and the pasted text.
test('a PDF becomes triples and review items, after a blank reply too', async () => {
  const { start, ended, server, said, queue, folder } = await extraction([[' '], reply('步距'), [''], [''], ['']])
  const pdf = join(import.meta.dirname, '../../../../../test/fixtures/pdf/libreoffice.pdf')
  start({ files: [pdf, join(folder, '无.txt')], text: '这一段模型始终没有给出回答', maxTriples: 200 })
  const job = await ended()
  expect(job).toMatchObject({ status: 'done', created: 1, llmCalls: 5, doneChunks: 2, errors: { length: 2 } })
  // A repeat after a blank reply may be half as long again (8192 × 1.5 = 12,288), and the next
  // piece starts from 8192.
  expect(server.requests.map(({ body }) => body.max_tokens)).toEqual([8192, 12_288, 8192, 12_288, 12_288])
  // The 200 asked for by `maxTriples` is held to 80, and the repeat tells the model that its last
  // answer was empty.
  expect(server.requests[1]!.body.messages[1]!.content).toMatch(
    /最多输出 80 条.*立杆步距不得超过 1\.8m.*上一次没有输出内容/s,
  )
  expect(said()).toEqual(['步距|最大限值|"1.8m"'])
  expect(queue().items).toMatchObject([{ source: 'AI抽取:libreoffice.pdf', chunk: '1/1', status: 'pending' }])
})

// In the first case each reply adds one row before its limit. In the second, request 0 breaks off
// with nothing whole, and request 1 brings two rows.
test.each<[string, Script]>([
  ['is cut at its limit again and again', ({ index }) => [row(index + 1), { finish: 'length' }]],
  ['breaks off each time', ({ index }) => [...(index === 1 ? [row(1), row(2)] : []), '{"s":"', { cut: true }]],
])('of a reply that %s, the whole triples are kept, and the piece is asked about again', async (_what, script) => {
  const { start, ended, said } = await extraction(script)
  start({ text: '立杆步距不得超过 1.8m。' })
  const { created, errors } = await ended()
  // As many are stored as were counted, so a repeated piece neither loses nor doubles what came
  // before.
  expect(said()).toHaveLength(created)
  expect(said().slice(0, 2)).toEqual(['甲1|最大限值|"1.8m"', '甲2|最大限值|"1.8m"'])
  expect(errors).toEqual([expect.stringContaining('没有写完或读不全')])
})

// 不能 in the sentence on 损失 belongs to the repair and not to who pays, and 不能缺席 confirms the
// guard's duty. Words alone can't settle this, so one further request asks about the doubtful
// triples together. 仓库 is plainly denied by the text and becomes 不得位于.
test('what the text seems to deny and the model hasn’t is asked about once more', async () => {
  const items = [
    { s: '仓库', p: '所在部位', o: '3号楼', denied: '' },
    { s: '损失', p: '责任单位', o: '甲方', denied: '无' },
    { s: '脚手架', p: '责任单位', o: '乙公司', denied: '' },
    { s: '夜间值守', p: '责任单位', o: '保安', denied: '' },
  ]
  const { start, ended, said, server } = await extraction([
    [JSON.stringify(items)],
    ['{"1": "是", "2": "否", "3": "否"}'],
  ])
  start({ text: '仓库不得位于3号楼。损失不能修复时由甲方承担。脚手架由乙公司搭设。保安不能缺席夜间值守。' })
  expect(await ended()).toMatchObject({ llmCalls: 2, errors: [] })
  expect(server.requests[1]!.body.messages[1]!.content).toContain('原文：损失不能修复时由甲方承担。')
  expect(server.requests[1]!.body.messages[1]!.content).toContain('关系：夜间值守｜责任单位｜保安')
  const facts = ['仓库|不得位于|3号楼', '损失|责任单位|甲方', '脚手架|责任单位|乙公司', '夜间值守|责任单位|保安']
  expect(said()).toEqual(facts)
})

// Status 429 usually means to wait and try again, but no waiting fills an empty account. One
// request is made, and the provider's own words reach the errors.
test('a provider that wants money is not asked again about the same text', async () => {
  const { start, ended, server } = await extraction(() => ({
    status: 429,
    error: '余额不足或无可用资源包',
    code: '1113',
  }))
  start({ text: '立杆步距不得超过 1.8m。' })
  expect(await ended()).toMatchObject({ llmCalls: 1, doneChunks: 1, errors: [expect.stringContaining('余额不足')] })
  expect(server.requests).toHaveLength(1)
})

// Each emoji takes two UTF-16 units, and the single character in front shifts them, so a cut at
// 4500 would fall between the halves of one. The 14,001 units make four pieces.
test('no request holds half a character, wherever the text is cut', async () => {
  const { start, ended, server } = await extraction(() => ['[]'])
  start({ text: `字${'😀'.repeat(7000)}` })
  await ended()
  expect(server.requests.map(({ body }) => body.messages[1]!.content.isWellFormed())).toEqual(Array(4).fill(true))
})

// Request 1 is held back until the reviews are done, request 2 never gets its answer, and request
// 3 belongs to the next job.
test('reviews during a job stay, a stop closes the request, and the next job loses nothing', async () => {
  const reviewed = Promise.withResolvers<void>()
  const { start, ended, server, service, kb, said, queue, tavrin } = await extraction(async ({ index }) => {
    if (index === 1) await reviewed.promise
    return [reply('甲', '乙'), reply('丙'), [{ stall: true as const }], reply('丁', '甲')][index]!
  })
  start({ text: '字'.repeat(14_000) })
  await vi.waitFor(() => expect(server.requests).toHaveLength(2))
  expect(() => start({ text: '另一个' })).toThrow(expect.objectContaining({ code: EXTRACTION_RUNS }))
  // The queue lists the newest first, so 乙 comes before 甲.
  const [second, first] = queue().items.map(({ id }) => id)
  // Both at once, without waiting for each other: neither review may overwrite the other's result.
  await Promise.all([service.actReview(kb.id, first!), service.actReview(kb.id, [second!], 'delete')])
  reviewed.resolve()
  await vi.waitFor(() => expect(server.requests).toHaveLength(3))
  expect(service.stop()).toEqual({ ok: true })
  // Starts right after the stop, while the stopped run may still be unwinding. 甲 is in the store
  // already and counts as duplicated, 丁 is created.
  start({ text: '下一个任务的十个字以上的文字' })
  expect(await ended()).toMatchObject({ created: 1, duplicated: 1 })
  await vi.waitFor(() => expect(server.requests[2]!.closedAt).not.toBeNull())
  expect(queue().items.map(({ s, status }) => s + status)).toEqual([
    '丁pending',
    '丙pending',
    '乙deleted',
    '甲approved',
  ])

  // Takes away the triple behind a pending item, so the update of all pending items below fails
  // for 丙 and succeeds for 丁. 丙 then stays pending and is the one item that `clear` leaves.
  await tavrin.removeEntity(kb.id, '丙')
  const updated = await service.actReview(kb.id, [], 'update', { p: '所在部位', o: '南侧' })
  expect(updated).toMatchObject({ changed: 1, fails: [{ reason: '未找到该三元组' }], review: { items: [{ s: '丙' }] } })
  expect(said()).toEqual(['甲|最大限值|"1.8m"', '丁|所在部位|南侧'])
  expect((await service.actReview(kb.id, [], 'clear')).review.total).toBe(1)
})

// Four pieces: request 0 answers the first, request 1 is stopped, requests 2 to 4 fail on the
// second piece, and 5 and 6 answer the other two.
test('a stopped job goes on, also in another process, and only what failed is asked again', async () => {
  const text = '字'.repeat(14_000)
  const { start, server, service, queue, tavrin, kb } = await extraction(({ index }) =>
    index === 1 ? [{ stall: true as const }] : index > 1 && index < 5 ? ['说不清'] : [reply(`甲${index}`)][0]!,
  )
  start({ text })
  await vi.waitFor(() => expect(server.requests).toHaveLength(2))
  service.stop()
  // The second piece fails three times, and the others are done.
  const model = { name: '甲', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true } as ModelConfig
  // A new service shares only the files with the first, as another process would.
  const next = new TavrinExtractService({ tavrin, models: { get: () => model }, log: () => {} })
  const finished = async (request: object) => {
    next.start({ kbId: kb.id, modelConfigId: 'm', text, ...request })
    return vi.waitFor(() => {
      expect(next.status().running).toBe(false)
      return next.status().job!
    })
  }
  const second = await finished({})
  expect(second).toMatchObject({ llmCalls: 5, doneChunks: 4, created: 2 })
  expect(second.log.at(-1)).toContain('第 2 段（粘贴文本）')
  // Only the second piece is left to ask about. With that nothing is outstanding, so the same
  // extraction begins anew below and asks about all four.
  expect(await finished({})).toMatchObject({ llmCalls: 1, doneChunks: 4, created: 1 })
  expect(queue().total).toBe(4)
  expect(await finished({})).toMatchObject({ llmCalls: 4 })
})

test('a job ends with its base', async () => {
  const { start, server, service, tavrin, kb } = await extraction([[{ stall: true as const }]])
  start({ text: '立杆步距不得超过 1.8m。' })
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  // The base has to be gone before `endWithBase` is called, which leaves a job alone as long as
  // its base exists.
  await tavrin.remove(kb.id)
  service.endWithBase()
  expect(service.status()).toMatchObject({ running: false, job: { phase: '知识库已删除' } })
  await vi.waitFor(() => expect(server.requests[0]!.closedAt).not.toBeNull())
})
