/*
 * Checks how a model's reply becomes a tool, and whether the address of a tool answers. The
 * readers of parameter tables and of code are called directly; drafts, repairs and questions go
 * through a ToolAiService. For these, withModel plays a script of raw replies from a local model
 * server, and the tests compare the returned draft, the stored tool and the requests that the
 * server has recorded. One test puts a backend with sessions in place of that server, and the last
 * three let probe and checkTools loose on small HTTP servers. The tests share constants but no
 * state, since registries and servers are made anew inside them.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startBackendServer } from '../../../../test/support/backend-server'
import { serve } from '../../../../test/support/external'
import { freePort } from '../../../../test/support/free-port'
import { type Reply, type Script, startModelServer } from '../../../../test/support/model-server'
import { scriptOf, toolRegistry } from '../../../../test/support/tools'
import { refusalOf } from '../../../../test/support/vendor-refusals'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { DshClient } from '../../connections/backend/dsh-client'
import { normParamName, ToolAiService } from '.'
import { checkTools, probe } from './probe'
import { collectParamRefs, readParams } from './replies'

// toMatchObject compares just the fields a row spells out, but the length of the list counts, so
// null has to give no entries at all. In the schema row the top level has no string under `name`,
// which is why it isn't taken for a single entry; its property called `name` is an ordinary
// parameter, and `b` is optional because the `required` list leaves it out. The text 'false' is
// truthy and must still be read as a no.
test.each<[unknown, object[]]>([
  [{ name: 'a', required: 'false' }, [{ name: 'a', required: false }]],
  [
    ['a', 'b'],
    [{ name: 'a' }, { name: 'b' }],
  ],
  [
    { a: '路径', b: { type: 'int', required: '是' } },
    [
      { name: 'a', desc: '路径' },
      { name: 'b', type: 'number', required: true },
    ],
  ],
  [
    { type: 'object', properties: { name: { type: 'string' }, b: {} }, required: ['name'] },
    [
      { name: 'name', required: true },
      { name: 'b', required: false },
    ],
  ],
  [null, []],
])('a table of parameters may be written as %j', (given, params) => {
  expect(readParams(given, () => ({}))).toMatchObject(params)
})

// map hands over the index, which numbers the fallback: '1st' starts with a digit and becomes
// param1, while the third entry has no Latin letter left and becomes param3. 'kbPath' keeps its
// capital because a small letter stands right before it. ' KB  Path_' has no such pair, so it is
// put in small letters, its blanks become one underscore and the last underscore goes.
test('names of parameters are made legal', () => {
  expect(['1st', 'kbPath', '路径', ' KB  Path_'].map(normParamName)).toEqual(['param1', 'kbPath', 'param3', 'kb_path'])
})

/**
 * The result is used with `await using`, so it needs a disposer of its own. Spreading copies own
 * properties only: a helper that became a class with its disposer on the prototype would lose it
 * here. Where both parts have a key of the same name, the server's wins.
 */
async function withModel(script: Script) {
  const server = await startModelServer(script)
  const registry = toolRegistry()
  const config = { id: 'm', name: '甲', model: 'x', baseURL: server.baseURL, apiKey: 'sk-secret', standalone: true }
  // `get` answers with the one configuration whatever id it is given, and `list` marks none as
  // active, so a question that names no model can be asked as well.
  const models = {
    get: () => config as ModelConfig,
    list: () => ({ configs: [config as ModelConfig], activeId: null }),
  }
  const ai = new ToolAiService({ models, tools: registry.tools, getWorkDir: () => '', log: () => {} })
  return { ...registry, ...server, ai }
}

// The second row needs comments to be removed before line breaks are folded; the other way round,
// the // comment would swallow `ending` and `limit`. From `limit: most` the name before the colon
// counts, since that is what the caller passes. The last row has a call of run2, which must not
// pass for the head of `run`.
test.each([
  'async function run({ folder, ending = ".txt", limit: most }, ctx) {}',
  'const run = async ({\n  folder, // 文件夹\n  ending,\n  limit\n}) => 1',
  'module.exports = { async run({ folder, ending, limit } = {}) {} }',
  'async function run(input) { const { folder, ending } = input || {}; return input?.limit }',
  "exports.run = function (args) { return args.folder + args['ending'] + args.limit }",
  'async function run(params) { run2(command); return params.folder + params.ending + params.limit }',
])('the parameters of %s are known', code => {
  // Names come out grouped by the way they are read, first after a dot, then in brackets, then
  // taken apart, and not in the order of the code. Hence the sorting.
  expect(collectParamRefs(code).sort()).toEqual(['ending', 'folder', 'limit'])
})

test('a repaired tool may get a parameter more in the head of its code', async () => {
  const run = (names: string, body: string) =>
    `async function run({ ${names} }) {\n  return ${body}\n}\nmodule.exports = { run }`
  const params = ['folder', 'ending', 'limit'].map(name => ({ name }))
  await using model = await withModel([
    [JSON.stringify({ code: run('folder, ending, limit', '[folder, ending, limit]'), params })],
  ])
  // The stored tool starts with two names. `limit` occurs in the reply alone, in its table and
  // between the braces in the head of `run`, where no `params.limit` can be found.
  const { id } = model.add({ code: run('folder, ending', '[folder, ending]'), params: params.slice(0, 2) })
  await model.ai.repairStored({ id, modelId: 'm' })
  expect(model.tools.get(id)!.params.map(({ name }) => name)).toEqual(['folder', 'ending', 'limit'])
})

test('a draft is held against its code, which is neither run nor saved', async () => {
  // From the braces the name kbPath counts, not the local `path`. The pattern at the end is a
  // mistake on purpose: `[^>]*` also takes 'ab/', so it matches <w:tab/> where only <w:t> was
  // wanted, and the draft has to say so.
  const code = scriptOf('const { kbPath: path = 1 } = params; return params["size"] + /<w:t[^>]*>/')
  await using model = await withModel(() => [
    JSON.stringify({
      desc: '拆分',
      params: [{ name: 'KB_PATH', type: 'str', default: 0 }, { name: 'kb path' }, { param: 'spare', type: 'Int' }],
      code: `require('fs').writeFileSync(${JSON.stringify(join(model.folder, 'ran'))}, '');${code}`,
    }),
  ])
  const draft = await model.ai.draft({ modelId: 'm', name: '拆', hint: '拆分一个文件' })
  // 'KB_PATH' and 'kb path' both become kb_path, and readParams keeps the first, with its default
  // of 0, which must survive although it is falsy. Without case and underscore it equals kbPath,
  // the name the code reads, so it is renamed. `size` is read but was not listed and gets added;
  // `spare` is listed but never read and is reported.
  expect(draft).toMatchObject({
    name: '拆',
    params: [{ name: 'kbPath', default: 0 }, { name: 'spare', type: 'number' }, { name: 'size' }],
    renamed: [{ from: 'kb_path', to: 'kbPath' }],
    problems: ['参数 size', '「spare」', '<w:tab/>'].map(part => expect.stringContaining(part)),
  })
  // The code writes a file at its top level, outside `run`, so merely loading it as a module would
  // leave a trace here. The empty folder also shows that the draft was not stored.
  expect(readdirSync(model.folder)).toEqual([])
})

// The refusal in the first row repeats the configured key, which must not reach the message. The
// last row scripts two blank replies, so asking a second time brings nothing better.
test.each<[Script, string]>([
  [[{ status: 401, error: 'bad sk-secret' }], 'HTTP 401（密钥未被识别'],
  [[{ body: '<html>' }], '不是标准 JSON'],
  [[[' '], [' ']], '模型没有返回内容'],
])('a direct question fails: %j', async (script, message) => {
  await using model = await withModel(script)
  // The rejection is turned into text. Should the question succeed, the value would be an object,
  // and the comparison below would fail.
  const error = await model.ai.ask({ user: '问' }).catch(String)
  expect(error).toContain(message)
  expect(error).not.toContain('sk-secret')
})

test('a model of today that breaks off in the middle still gives the whole tool', async () => {
  const draft = JSON.stringify({ name: '拆', code: scriptOf('return 1') })
  const replies: Reply[] = [[draft.slice(0, 40), { finish: 'length' }], [draft.slice(40)]]
  // The right side of `??` runs only when there is no refusal, so a refused request uses up
  // neither half of the draft. The halves are cut at 40 characters, in the middle of the JSON, and
  // can be read only once joined without a gap.
  await using model = await withModel(request => refusalOf('gpt-5', request) ?? replies.shift()!)
  expect(await model.ai.draft({ modelId: 'm', hint: '做一个工具' })).toMatchObject({ code: scriptOf('return 1') })
})

// The counterpart to the failures above: the key is struck from error messages, but a successful
// answer that contains the same word comes back unchanged.
test('an answer may hold the word that a local server takes for its key', async () => {
  await using model = await withModel([['密钥填 sk-secret 即可']])
  expect((await model.ai.ask({ user: '问' })).text).toBe('密钥填 sk-secret 即可')
})

const COUNTING = scriptOf('const { text } = params\n  return String(text.length)')
const ABOUT = { name: '数字数', desc: '数一段文字有多少字', params: [{ name: 'text' }] }

// The length of each list is also the number of questions expected. Behind the JSON, the answer
// splits at its fences into five pieces; those at 1 and 3 lie inside a fence, the first is dropped
// because it starts with a brace, and the other is the code. `export` doesn't compile as the body
// of a function, and code alone brings no description or parameters, so these two rows need a
// second question.
test.each([
  ['in a fence', [JSON.stringify({ ...ABOUT, code: `\`\`\`js\n${COUNTING}\n\`\`\`` })]],
  [
    'behind the JSON',
    [`\`\`\`json\n${JSON.stringify({ ...ABOUT, code: '见下方' })}\n\`\`\`\n代码如下：\n\`\`\`js\n${COUNTING}\n\`\`\``],
  ],
  ['as a module at first', [`export ${COUNTING}`, COUNTING].map(code => JSON.stringify({ ...ABOUT, code }))],
  ['alone at first', [`好的：\n\`\`\`js\n${COUNTING}\n\`\`\``, JSON.stringify({ ...ABOUT, code: COUNTING })]],
])('a tool whose model writes the code %s can be used', async (_what, replies) => {
  await using model = await withModel(replies)
  const draft = await model.ai.draft({ modelId: 'm', hint: '数一段文字有多少字' })
  expect([draft.problems, model.requests.length]).toEqual([[], replies.length])
  expect((await model.tools.test(model.tools.install(draft).id, { text: '三个字' })).result).toBe('3')
})

test('a repair is saved only when it compiles and differs, and keeps what the model was not asked', async () => {
  const fixed = scriptOf('return params.URL')
  // Three repairs use up these four replies. The first gets broken code twice and gives up, the
  // second gets the old code with other blanks, which counts as no change, and the third gets
  // something new.
  await using model = await withModel([
    [JSON.stringify({ code: scriptOf('if (') })],
    [JSON.stringify({ code: scriptOf('if (') })],
    [`\`\`\`javascript\n${scriptOf('  throw   1')}\n\`\`\``],
    [JSON.stringify({ code: fixed, params: [{ name: 'URL', desc: '地址' }] })],
  ])
  const { tools, ai, addScript } = model
  // The model's table brings back just a name and a description, so `orig`, `default` and
  // `options` have to come from the stored tool.
  const params = [{ name: 'URL', orig: 'u-r-l', default: 'a', options: ['a'], desc: '地址' }]
  const before = addScript('throw 1', { params, timeoutMs: 300_000, returns: '文字' })
  const repair = () => ai.repairStored({ id: before.id, modelId: 'm', result: { error: '坏了', stdout: '日志' } })
  await expect(repair()).rejects.toThrow('有语法错误')
  expect(await repair()).toMatchObject({ changed: false, code: scriptOf('throw 1') })
  // updatedAt is compared here too, so neither the failed repair nor the one without a change may
  // have written anything. After the third repair it is masked, because saving moves it.
  expect(tools.get(before.id)).toEqual(before)
  expect(await repair()).toMatchObject({ changed: true, model: '甲' })
  expect({ ...tools.get(before.id), updatedAt: 0 }).toEqual({ ...before, updatedAt: 0 })
  expect(tools.readCode(before.id)).toBe(fixed)
  expect(model.requests[0]!.body.messages[1]!.content).toContain('运行报错：坏了\n控制台输出（前 1200 字）：\n日志')
})

test('a repair that leaves out code gets it back, or is asked for all of it', async () => {
  const code = `const fs = require('fs')

function total(rows) {
  return rows.length
}

async function run(params) {
  return total(fs.readdirSync(params.folder))
}

module.exports = { run }
`
  const better = code.replace('rows.length', 'rows.length - 1')
  const shortened = [
    `const fs = require('fs')\nconst path = require('path')\n// ……其余代码保持不变……`,
    `// ... existing code ...\nasync function run(params) {\n  return total(fs.readdirSync(params.folder || '.'))\n}\n\nmodule.exports = { run }`,
  ]
  // The first repair takes two replies: a remark in place of `run` can't be filled in, so all of
  // the code is asked for. The second takes one, because its remark stands before a whole `run`
  // and the missing head can be taken from the old code. The third is given the same stump twice
  // and is refused.
  const replies = [shortened[0], better, shortened[1], shortened[0], shortened[0]]
  await using model = await withModel(() => [JSON.stringify({ code: replies.shift() })])
  const repair = () => model.ai.repair({ modelId: 'm', tool: { code, runtime: 'node', params: [] } as never })
  expect((await repair()).code).toBe(better.trim())
  expect(model.requests[1]!.body.messages[1]!.content).toContain('code 必须是完整的代码')
  expect((await repair()).code).toBe(code.replace('params.folder', "params.folder || '.'").trim())
  await expect(repair()).rejects.toThrow('模型省略了部分代码，没有采用')
})

test('a repair that still uses a helper which it has dropped is asked for all of the code', async () => {
  const run =
    'async function run({ rows }) { return rows.map(withTax).map(({ sum }) => sum * RATE) }\nmodule.exports = { run }'
  const helpers = 'const RATE = 1.06\nconst withTax = row => ({ ...row, sum: row.net * RATE })\n'
  const better = run.replace('rows.map', '(rows ?? []).map')
  // The first reply calls withTax and RATE without defining them, which leads to a second
  // question. The last one drops the helpers as well but no longer uses either, so it is taken at
  // once.
  const replies = [better, helpers + better, better.replace('withTax', '(row => row)').replace('* RATE', '* 1.06')]
  await using model = await withModel(() => [JSON.stringify({ code: replies.shift() })])
  const repair = () =>
    model.ai.repair({ modelId: 'm', tool: { code: helpers + run, runtime: 'node', params: [] } as never })
  expect((await repair()).code).toBe(helpers + better)
  expect(model.requests[1]!.body.messages[1]!.content).toContain('却没有定义的有：withTax、RATE')
  expect((await repair()).code).not.toContain('RATE')
})

const PAGE = `查询客户
GET /customers
| 参数 | 说明 |
| City | 城市 |
| page-size | 每页条数 |
| 状态 | 是否有效 |`

// Names are matched without regard to case, dots, hyphens and underscores: page_size, pageSize and
// pagesize all lead to page-size. In the fourth row `city` is also a folder of the path, and the
// spelling has to come from the query, where it is City.
test.each([
  ['as the page has them', ['City', 'page-size', '状态'], PAGE],
  ['in small letters', ['city', 'page_size', '状态'], PAGE],
  ['as code has them', ['city', 'pageSize', '状态'], '按 City、page-size 和状态查客户'],
  ['beside a path of the same name', ['city', 'page_size', '状态'], 'GET /city/list?City=上海&page-size=10&状态=有效'],
  ['for a sentence without blanks', ['city', 'pagesize', '状态'], '按City查客户，每页page-size条，只看状态有效的'],
])('a service is called by its own names, which a model has written %s', async (_what, names, hint) => {
  const asked: unknown[] = []
  const baseUrl = await serve(({ url }, response) => {
    asked.push(Object.fromEntries(new URL(url!, 'http://localhost').searchParams))
    response.end('70')
  })
  // Both drafts stand in one reply. The first lacks the first name, so taking it instead of the
  // last would lose a parameter. The keys are Chinese too, and have to be recognised as
  // description, parameters and name.
  const drafts = [names.slice(1), names].map(all =>
    JSON.stringify({ 说明: '查客户', 参数: all.map(参数名 => ({ 参数名 })) }),
  )
  await using model = await withModel([[`先写 ${drafts[0]}，少了一个。最终：${drafts[1]}`]])
  const draft = await model.ai.draft({ modelId: 'm', name: '查客户', hint, runtime: 'http' })
  expect(draft.problems).toEqual([])
  const { id, params } = model.tools.install({ ...draft, http: { baseUrl, path: '/customers', method: 'GET' } })
  // The values are given under the tool's own names, whatever they have become; 状态, for one, has
  // no Latin letter to make a name of. Only the request that arrives must carry the service's
  // spelling.
  const [city, size, status] = params.map(({ name }) => name)
  const values = { [city!]: '上海', [size!]: '10', [status!]: '有效' }
  expect(await model.tools.invoke(id, values)).toMatchObject({ success: true, result: 70 })
  expect(asked).toEqual([{ City: '上海', 'page-size': '10', 状态: '有效' }])
})

const SHIP = '把订单标记为已发货。接口 POST http://127.0.0.1:18555/orders/{id}/ship，JSON 里可以带 carrier'
const LIST = '按日期查订单：GET 127.0.0.1:18555/orders?date=日期&shop=7，请求头 X-API-Key 是 key-77，返回 orders'

// The last column is compared exactly, so a part that the user has not typed must be missing. In
// the second row `date` is a parameter of a GET and leaves the path, whereas shop=7 stands in the
// hint and stays. In the third the hint says post, so PATCH is dropped. In the fourth the scheme
// comes from the hint, and /v1, /rooms and /state are found there one by one, although base and
// path are written apart.
test.each<[hint: string, method: string, url: string, http: object]>([
  [
    SHIP,
    'POST',
    'http://127.0.0.1:18555/orders/{id}/ship',
    { method: 'POST', baseUrl: 'http://127.0.0.1:18555', path: '/orders/{id}/ship' },
  ],
  [
    LIST,
    'get',
    'http://127.0.0.1:18555/orders?date={date}&shop=7',
    { method: 'GET', baseUrl: 'http://127.0.0.1:18555', path: '/orders?shop=7', headers: { 'X-API-Key': 'key-77' } },
  ],
  [
    'Books a room: post https://hotel.example/rooms/:id',
    'PATCH',
    'https://hotel.example/rooms/{id}',
    {
      baseUrl: 'https://hotel.example',
      path: '/rooms/{id}',
    },
  ],
  [
    'Base https://api.example/v1, then PUT /rooms/{id}/state',
    'PUT',
    'http://api.example/v1/rooms/{id}/state',
    { method: 'PUT', baseUrl: 'https://api.example', path: '/v1/rooms/{id}/state' },
  ],
  ['查快递走到哪里了', 'POST', 'https://api.kuaidi.example/query', {}],
  ['POST /orders/{id}/ship 标记发货', 'POST', '/orders/{id}/ship', { method: 'POST', path: '/orders/{id}/ship' }],
])('of an address for "%s" counts what stands there', async (hint, method, url, http) => {
  const params = ['id', 'date'].map(name => ({ name }))
  // The model claims both headers in each row. Name and value must both stand in the hint, which
  // holds for one of them in the second row and for none elsewhere.
  const headers = { 'X-API-Key': 'key-77', Accept: 'text/html' }
  await using model = await withModel([[JSON.stringify({ name: '工具', desc: '说明', params, method, url, headers })]])
  expect((await model.ai.draft({ modelId: 'm', hint, runtime: 'http' })).http).toEqual(http)
})

test('a service’s names that its model has translated are asked for once more', async () => {
  const draftWith = (names: string[]) => [JSON.stringify({ name: '发短信', desc: '发短信', params: names })]
  const translated = draftWith(['手机号', '内容'])
  // Two replies for each draft. The first draft is mended by its second reply; the second gets a
  // sentence without JSON and keeps the two parameters it had.
  await using model = await withModel([translated, draftWith(['phone', 'content']), translated, ['就是这样。']])
  const hint = 'POST /send，参数：phone 手机号（必填），content 内容（必填）'
  const { params, problems } = await model.ai.draft({ modelId: 'm', hint, runtime: 'http' })
  expect([params.map(({ name }) => name), problems]).toEqual([['phone', 'content'], []])
  expect((await model.ai.draft({ modelId: 'm', hint, runtime: 'http' })).params).toHaveLength(2)
})

// In the second and third rows nothing reads `path` while `file` is still read, so the stored name
// stays. The order of the stored table stays too, with additions at its end.
test.each<[what: string, reads: string, reply: string[], saved: string[]]>([
  ['a missing parameter', 'params.to + params.file + params.limit', ['file', 'limit', 'to'], ['to', 'file', 'limit']],
  [
    'one, and another name for what is read',
    'params.to + params.file + params.limit',
    ['to', 'path', 'limit'],
    ['to', 'file', 'limit'],
  ],
  ['nothing but another name', 'params.to + params.file', ['to', 'path'], ['to', 'file']],
  ['the same table', 'params.to + params.file', ['file', 'to'], ['to', 'file']],
])('a repair that brings %s with the same code', async (_what, reads, names, saved) => {
  const code = scriptOf(`return ${reads}`)
  await using model = await withModel([
    [JSON.stringify({ code, params: names.map(name => ({ name, desc: '新说明' })) })],
  ])
  const { id } = model.addScript(`return ${reads}`, { params: [{ name: 'to' }, { name: 'file' }] })
  const { changed } = await model.ai.repairStored({ id, modelId: 'm' })
  // Only the rows that gain a third parameter count as changed. New descriptions or another order,
  // with the same code, do not.
  expect([changed, model.tools.get(id)!.params.map(({ name }) => name)]).toEqual([saved.length > 2, saved])
})

// The user's value is filed under `file`, so code that reads `path` would no longer find it. In
// the last row collectParamRefs doesn't follow `given` back to `params`, and `path` is known from
// the reply's table alone.
test.each([
  ['return params.path', ['file']],
  ['return params.path', ['path']],
  ['const given = params; return given.path', ['path']],
])('a repair whose code reads another name than the user has filled in is not taken: %s, %j', async (body, params) => {
  await using model = await withModel([[JSON.stringify({ code: scriptOf(body), params })]])
  const { id } = model.addScript('return params.file', { params: [{ name: 'file' }] })
  await expect(model.ai.repairStored({ id, modelId: 'm' })).rejects.toThrow('不再读取参数「file」，改读「path」')
})

test('questions to an outside backend never mix, know their folder and leave no session', async () => {
  const asked = new Map<string, string>()
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId, content }) => {
      // The question must be noted before the turn ends: the history stays empty for a session
      // without one, and it may be fetched as soon as the event arrives.
      asked.set(sessionId, content[0].text)
      backend.event(sessionId, 'turn/end')
    },
    'session.history': ({ sessionId }) => {
      // The name is taken from the question that this very session was asked, so two mixed-up
      // sessions would show as swapped or missing names.
      const text = JSON.stringify({ name: /工具[甲乙]/.exec(asked.get(sessionId) ?? '')?.[0], code: scriptOf('') })
      const message = { role: 'assistant', content: [{ type: 'text', text }] }
      return {
        events: asked.has(sessionId)
          ? [{ event: { type: 'message', data: { message } } }, { event: { type: 'turn/end' } }]
          : [],
      }
    },
  })
  const { tools, folder } = toolRegistry()
  const cwd = join(folder, 'tool-ai')
  const config = { id: 'm', provider: 'p', model: 'x' } as ModelConfig
  const models = { get: () => config, list: () => ({ configs: [config], activeId: null }) }
  const dsh = new DshClient(() => backend.port)
  const ai = new ToolAiService({ models, dsh, tools, getWorkDir: () => cwd, log: () => {} })
  const drafts = await Promise.all(['工具甲', '工具乙'].map(name => ai.draft({ modelId: 'm', hint: `做一个${name}` })))
  expect(drafts.map(({ name }) => name)).toEqual(['工具甲', '工具乙'])
  expect([backend.payloads('session.create'), existsSync(cwd)]).toEqual([[{ cwd }, { cwd }], true])
  const sessions = (method: string) => backend.payloads(method).map(({ sessionId }) => sessionId)
  // A session may be disposed of after its draft has been returned, hence the waiting. The two run
  // side by side in no fixed order, hence the sorting.
  await vi.waitFor(() => expect(sessions('session.dispose').sort()).toEqual(sessions('session.prompt').sort()))
})

test('probes tell interfaces from pages and from what is not there', async () => {
  const base = await serve(({ url, headers }, response) => {
    if (url === '/guarded') response.writeHead(headers.authorization === `Basic ${btoa('a:b')}` ? 200 : 401).end()
    else if (url === '/out') response.writeHead(302, { location: `http://${headers.host}/guarded` }).end()
    else if (url === '/circle') response.writeHead(307, { location: url }).end()
    else if (url === '/cut') response.destroy()
    else if (url === '/moved') response.writeHead(302, { location: '/a.PDF' }).end()
    else if (url === '/endless') response.write('x')
    else if (url === '/post') response.writeHead(405, { 'content-type': 'text/html' }).end()
    else response.writeHead(url?.endsWith('/gone') ? 404 : 200).end()
  })
  // The redirect of /out names the same host but no user, and ends in 401: a login written into
  // the address is not carried along. /endless never finishes its body, so the verdict can't wait
  // for it. A 405 proves that something answers when PUT was meant, but is a failure for GET. A
  // 404 is excused while a placeholder such as {id} is still unfilled.
  for (const [address, method, findings] of [
    [`${base}/moved`, 'GET', { ok: true, isDocPage: true, finalUrl: `${base}/a.PDF` }],
    [`${base.replace('//', '//a:b@')}/guarded`, 'GET', { ok: true }],
    [`${base.replace('//', '//a:b@')}/out`, 'GET', { status: 401 }],
    [`${base}/circle`, 'GET', { ok: false, error: '连不上这个地址（网络层失败）' }],
    [`${base}/cut`, 'GET', { ok: false, error: '连不上这个地址（网络层失败）' }],
    ['http://', 'GET', { ok: false, status: 0 }],
    [`${base}/endless`, 'GET', { ok: true, isDocPage: false }],
    [`${base}/post`, 'PUT', { ok: true, isDocPage: false, status: 405 }],
    [`${base}/post`, 'GET', { ok: false, error: '地址返回 HTTP 405' }],
    [`${base}/{id}/gone`, 'GET', { ok: true, isDocPage: false, hint: expect.stringContaining('还没填参数') }],
    [`${base}/gone`, 'POST', { ok: false, hint: expect.stringContaining('404=') }],
    [base.replace('http', 'https'), 'GET', { error: expect.stringContaining('安全证书') }],
    [`http://127.0.0.1:${await freePort()}`, 'GET', { error: '对方拒绝连接（ECONNREFUSED）' }],
    ['ftp://a', 'GET', { ms: 0, error: '地址不是 http:// 或 https:// 开头' }],
  ] as const) {
    expect(await probe(address, method)).toMatchObject(findings)
  }
})

test('a probe brings along what the tool sends, to no other service', async () => {
  const keys: unknown[] = []
  const guarded = (location?: string) =>
    serve(({ headers }, response) => {
      keys.push(headers.token)
      response.writeHead(location ? 302 : headers.token ? 200 : 401, location ? { location } : {}).end()
    })
  const [own, other] = [await guarded(), await guarded()]
  const headers = { token: 'k' }
  const tool = (baseUrl: string) => ({ runtime: 'http' as const, http: { baseUrl, headers } })
  const { tools, add } = toolRegistry()
  // The second tool's service redirects to `other`. It gets the token itself, but `other` must
  // not, and answers 401.
  for (const baseUrl of [own, await guarded(other)]) add(tool(baseUrl))
  expect((await checkTools(tools.list())).map(({ status }) => status).sort()).toEqual([200, 401])
  expect(await probe(`${other}/x`, 'GET', false, { baseUrl: own, headers })).toMatchObject({ ok: false })
  // The two tokens went to `own` and to the redirecting service. The two requests without one both
  // reached `other`, once by the redirect and once by the direct probe, whose headers belong to
  // another base address. Sorting puts undefined last.
  expect(keys.sort()).toEqual(['k', 'k', undefined, undefined])
})

test('twenty addresses are asked six at a time, by GET', async () => {
  const waiting: (() => void)[] = []
  const methods: unknown[] = []
  const baseUrl = await serve(({ method }, response) => {
    methods.push(method)
    waiting.push(() => response.end('{}'))
  })
  const { tools, add, addScript } = toolRegistry()
  // A tool that is a script has no address to ask, so the counts below stay at twenty.
  addScript('')
  for (let count = 0; count < 20; count++) add({ runtime: 'http', http: { baseUrl, method: 'DELETE' } })
  const rows = checkTools(tools.list())
  // No answer is sent until a full batch is waiting, so the next requests can start only after
  // these end. `splice(0)` empties the list, and the count begins at zero again: 6 + 6 + 6 + 2 =
  // 20.
  for (const count of [6, 6, 6, 2]) {
    await vi.waitFor(() => expect(waiting.length).toBe(count))
    for (const answer of waiting.splice(0)) answer()
  }
  expect((await rows).filter(({ ok }) => ok).length).toBe(20)
  // The tools are set to DELETE. A check that used their own method could destroy what it was only
  // meant to find.
  expect(methods).toEqual(Array(20).fill('GET'))
})
