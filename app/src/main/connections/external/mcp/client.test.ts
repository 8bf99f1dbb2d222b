import { copyFileSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedPlugin, serve, serveEverything } from '../../../../../test/support/external'
import { freePort } from '../../../../../test/support/free-port'
import { isRunning } from '../../../../../test/support/processes'
import { scratchDir } from '../../../../../test/support/scratch'
import type { McpSettings } from './channel'
import { McpClient } from './client'
import { sanitizeSchema } from './schema'
import { McpSessions } from './sessions'

function clientOf(settings: McpSettings): McpClient {
  const client = new McpClient(settings)
  onTestFinished(() => client.close())
  return client
}

function sessionsOf(settings: McpSettings): McpSessions {
  const sessions = new McpSessions(
    () => settings,
    () => {},
  )
  onTestFinished(() => sessions.dispose())
  return sessions
}

function fakeTime(...toFake: ('setTimeout' | 'clearTimeout' | 'performance')[]): void {
  vi.useFakeTimers({ toFake })
  onTestFinished(() => void vi.useRealTimers())
}

test('a server with bad manners is understood', async () => {
  const client = clientOf(scriptedPlugin('甲').plugin)
  const answerOf = async (tool: string, args = {}) => (await client.callTool(tool, args)).text
  expect(await answerOf('noisy')).toBe('好')
  expect(await answerOf('split')).toBe('钢筋')
  expect(await Promise.all([answerOf('hold'), answerOf('release')])).toEqual(['first', 'second'])
  await expect(answerOf('flood')).rejects.toThrow('MCP 返回的内容超过 8 MB')
  expect(await answerOf('echo')).toBe('甲:undefined')
  expect(await answerOf('ping')).toBe('pong {}')
  const content = [
    { type: 'image', mimeType: 'image/png', data: 'abcd' },
    { type: 'resource', resource: { uri: 'a:b' } },
    7,
    { type: 'x' },
  ]
  expect(await answerOf('raw', { result: { result: { content } } })).toEqual(
    expect.stringMatching(/^\[image image\/png 4 bytes\] 已保存：.*\.png\na:b\n\{"type":"x"\}$/),
  )
  expect(await answerOf('raw', { result: { content: [], structuredContent: { a: 1 } } })).toBe('{"a":1}')
  await expect(answerOf('raw', { error: { code: -1 } })).rejects.toThrow('MCP 错误 -1: 未知错误')
  await expect(answerOf('exit')).rejects.toThrow('MCP 进程意外退出（退出码 3）')
  await expect(answerOf('echo')).rejects.toThrow('MCP 进程未运行')
})

test('a key that arrives in two pieces reaches no log, and the words around it do', async () => {
  const logged: string[] = []
  const settings = { ...scriptedPlugin('甲').plugin, env: { TOKEN: 'sk-0123456789-s' } }
  const client = new McpClient(settings, line => logged.push(line.replace('[mcp:甲] stderr: ', '')))
  onTestFinished(() => client.close())
  const pieces = ['refused sk-01234', '56789-s, again sk-0123456789-s', ' and s', 'o on: sk-0123456789']
  for (const [index, text] of pieces.entries()) {
    await client.callTool('complain', { text })
    await vi.waitFor(() => expect(logged).toHaveLength(index + 1))
  }
  await client.close()
  await vi.waitFor(() => expect(logged).toEqual(['refused', '***, again', '*** and', 'so on:', '***']))
})

test.each([
  [{ command: 'server', env: { TOKEN: 'sk-0123456789', OTHER: 'x' }, args: ['--key=sk-0123456789\0'] }],
  [
    {
      transport: 'streamable-http' as const,
      url: 'http://127.0.0.1:1',
      headers: { Key: 'sk-0123456789\nsecond line' },
    },
  ],
])('settings that the system refuses are quoted without their key: %#', async settings => {
  const failure = await clientOf(settings).start().catch(String)
  expect(failure).toContain('***')
  expect(failure).not.toContain('0123456789')
})

test.each([
  [{ command: 'no-such-command' }, 'MCP 进程错误：找不到程序「no-such-command」'],
  [{ command: 'a\0b' }, '启动 MCP 服务失败：'],
  [{}, 'MCP stdio 服务未填写启动命令'],
  [{ transport: 'streamable-http' as const }, 'MCP HTTP 服务未填写 URL'],
])('%j does not start', (settings, message) => expect(clientOf(settings).start()).rejects.toThrow(message))

test('silence ends after 30 s', async () => {
  fakeTime('setTimeout', 'clearTimeout')
  const started = clientOf(scriptedPlugin('silent').plugin).start()
  vi.advanceTimersByTime(30_000)
  await expect(started).rejects.toThrow('MCP 请求超时（initialize，30s）')
})

test('closing fails who waits, and ends the launcher, the server and its child', async () => {
  const { plugin, pids } = scriptedPlugin('甲')
  const client = clientOf({
    command: 'npx',
    args: ['--offline', '-c', [plugin.command, ...plugin.args].map(word => `"${word}"`).join(' ')],
  })
  const child = Number((await client.callTool('child', {})).text)
  const waiting = expect(client.callTool('hold', {})).rejects.toThrow('MCP 连接已关闭')
  await client.callTool('pid', {})
  await client.close()
  await waiting
  expect([...pids(), child].map(isRunning)).toEqual([false, false])
})

test.each([
  ['without an id', 200, '{"result":{"content":[{"type":"text","text":"好"}]}}', { result: '好' }],
  [
    'behind a ping with its id',
    200,
    'data: {"id":3,"result":"好"}\n\ndata: {"id":3,"method":"ping"}\n',
    { result: '好' },
  ],
  [
    'that is only a notification',
    200,
    'data: {"method":"progress"}\n',
    { error: expect.stringMatching(/^MCP 服务未返回结果（tools\/call）。.*可能已经执行/) },
  ],
  ['with a failure', 500, '坏了', { error: 'MCP HTTP 500：坏了' }],
])('an answer over HTTP %s', async (_what, status, body, outcome) => {
  const url = await serve(async (request, response) => {
    const { id, method } = JSON.parse(await text(request))
    if (method === 'tools/call') response.writeHead(status).end(body)
    else response.end(JSON.stringify({ id, result: {} }))
  })
  expect(await sessionsOf({ transport: 'streamable-http', url }).call('p', 't', {})).toMatchObject(outcome)
})

test('a call to an HTTP server that was restarted is sent again', async () => {
  const port = await freePort()
  const { url, stop } = await serveEverything(port)
  const sessions = sessionsOf({ transport: 'streamable-http', url })
  expect(await sessions.tools('p')).toHaveLength(13)
  await stop()
  await serveEverything(port)
  const sums = await Promise.all([1, 2].map(a => sessions.call('p', 'get-sum', { a, b: 40 })))
  expect(sums.map(({ result }) => result)).toEqual([expect.stringContaining('41'), expect.stringContaining('42')])
})

test.each([
  ['has forgotten the session', 404, '', 'lost', 2],
  ['says so with another status', 400, '{"error":{"message":"Bad Request: No valid session ID provided"}}', 'lost', 2],
  ['does not say what is wrong, though it has forgotten the session', 400, 'Server not initialized', 'lost', 1],
  ['has booked and then fails at the mail', 400, '{"message":"mail address is invalid"}', 'kept', 1],
  ['answers the call that there is no such room', 404, '{"id":ID,"error":{"message":"no such room"}}', 'kept', 1],
  ['books sessions', 400, '{"message":"session 14 is booked, but its mail failed"}', 'kept', 1, 'book_session'],
])('a booking server that %s', async (_what, status, body, session, bookings, tool = 'book') => {
  let current = 1
  const booked: string[] = []
  const url = await serve(async (request, response) => {
    const { id, method, params } = JSON.parse(await text(request))
    if (method === 'initialize') response.setHeader('Mcp-Session-Id', String(current))
    const isKnown = method === 'initialize' || request.headers['mcp-session-id'] === String(current)
    if (method === 'tools/call') booked.push(params.arguments.room)
    const isRefused = !isKnown || (session === 'kept' && params?.arguments?.room === '7')
    if (isRefused) response.writeHead(status).end(body.replace('ID', id))
    else response.end(JSON.stringify({ id, result: method === 'tools/list' ? { tools: [{ name: tool }] } : '好' }))
  })
  const sessions = sessionsOf({ transport: 'streamable-http', url })
  await sessions.tools('p')
  if (session === 'lost') current++
  expect((await sessions.call('p', tool, { room: '7' })).success).toBe(bookings === 2)
  expect(booked).toHaveLength(bookings)
  expect(await sessions.call('p', tool, { room: '8' })).toMatchObject({ success: true })
})

test('a connection is replaced when its process was killed or its settings have changed', async () => {
  const { plugin, pids } = scriptedPlugin('甲')
  const sessions = sessionsOf(plugin)
  const waiting = sessions.call('p', 'hold', {})
  process.kill(Number((await sessions.call('p', 'pid', {})).result), 'SIGKILL')
  expect((await waiting).error).toContain('MCP 进程意外退出')
  expect((await sessions.call('p', 'echo', { text: 1 })).result).toBe('甲:1')
  plugin.args = plugin.args.with(1, '乙')
  expect((await sessions.call('p', 'echo', { text: 2 })).result).toBe('乙:2')
  await sessions.close('p')
  await vi.waitFor(() => expect(pids().map(isRunning)).toEqual([false, false, false]))
})

test('a dead plug-in is tried once in 30 s, and its keys are not quoted', async () => {
  fakeTime('performance')
  let attempts = 0
  const url = await serve((_request, response) => void response.writeHead(503).end(String(++attempts)))
  const sessions = sessionsOf({ name: '甲', transport: 'streamable-http', url: `${url}/?k=sk-1` })
  for (const [later, attempt] of [
    [0, 1],
    [29_999, 1],
    [1, 2],
  ] as const) {
    vi.advanceTimersByTime(later)
    await expect(sessions.tools('p')).rejects.toThrow(
      `MCP 插件「甲」连接失败：MCP HTTP 503：${attempt}（服务：${url}/?k=***）`,
    )
  }
})

test.each([
  [
    { transport: 'streamable-http' as const, url: 'http://me:sk-1@127.0.0.1:9/mcp?a=sk-2&b=sk-3' },
    'http://***@127.0.0.1:9/mcp?a=***&b=***',
  ],
  [
    {
      command: 'none',
      args: ['--api-key', 'sk-1', '--Token=sk-2', '-e', 'MY_SECRET=sk-3', 'db://u:sk-4@h/x', 'keys.js', '--port', '1'],
    },
    'none --api-key *** --Token=*** -e MY_SECRET=*** db://***@h/x keys.js --port 1',
  ],
])('a failure of %j names no key', async (settings, endpoint) => {
  const { error } = await sessionsOf(settings).call('p', 't', {})
  expect(error).toContain(`（服务：${endpoint}）`)
  expect(error).not.toContain('sk-')
})

const OBJECT = { type: 'object', properties: {} }
const holding = (properties: object) => ({ type: 'object', properties })

test.each([
  ['no schema', ['x'], OBJECT],
  [
    'a property named like a dropped key',
    { $schema: 'x', title: 'x', properties: { title: { type: 'string', title: 'x' } } },
    holding({ title: { type: 'string' } }),
  ],
  [
    'values without a type',
    { properties: { a: { enum: ['x'] }, b: { const: 1 }, c: { enum: [true, null] } } },
    holding({
      a: { enum: ['x'], type: 'string' },
      b: { const: 1, type: 'number' },
      c: { enum: [true], type: 'boolean' },
    }),
  ],
  [
    'a reference with a description of its own',
    {
      properties: { default: { $ref: '#/definitions/a~1b', description: '甲' } },
      definitions: { 'a/b': { type: 'integer', description: '乙' } },
    },
    holding({ default: { type: 'integer', description: '甲' } }),
  ],
  [
    'references into themselves and to nowhere',
    {
      properties: { a: { $ref: '#/$defs/n' }, b: { $ref: '#' }, c: { $ref: '#/x/y' } },
      $defs: { n: holding({ next: { $ref: '#/$defs/n' } }) },
    },
    holding({ a: holding({ next: OBJECT }), b: OBJECT, c: OBJECT }),
  ],
])('sanitizeSchema: %s', (_what, schema, cleaned) => expect(sanitizeSchema(schema)).toEqual(cleaned))

test('references that double forty times stay small', () => {
  const $defs = Array.from({ length: 40 }, (_, index) => ({
    anyOf: [1, 2].map(() => ({ $ref: `#/$defs/${index + 1}` })),
  }))
  expect(JSON.stringify(sanitizeSchema({ properties: { a: { $ref: '#/$defs/0' } }, $defs })).length).toBeLessThan(
    100_000,
  )
})

/** A server over HTTP whose tools and answers may change while it runs. */
async function changingServer() {
  const state = { tools: [{ name: 'a' }] as object[], content: [] as object[], calls: [] as string[] }
  const url = await serve(async (request, response) => {
    const body = await text(request)
    const { id, method, params } = JSON.parse(body)
    const start = Number(params?.cursor ?? 0)
    const results: Record<string, object> = {
      'tools/list': {
        tools: state.tools.slice(start, start + 2),
        ...(start + 2 < state.tools.length && { nextCursor: String(start + 2) }),
      },
      'tools/call': { content: state.content },
    }
    if (method === 'tools/call') state.calls.push(body.replace(/.*"arguments":/, '').slice(0, -2))
    response.end(JSON.stringify({ id, result: results[method] ?? {} }))
  })
  return { state, sessions: sessionsOf({ transport: 'streamable-http', url }) }
}

test('all pages of the tools are read, and those that have changed since', async () => {
  const { state, sessions } = await changingServer()
  const names = async () => (await sessions.tools('p')).map(({ name }) => name).join('')
  expect(await names()).toBe('a')
  state.tools = [...'bcdef'].map(name => ({ name }))
  expect(await names()).toBe('bcdef')
})

test('a server whose program has changed is started anew, once its calls have ended', async () => {
  const program = join(scratchDir(), 'server.mjs')
  copyFileSync(scriptedPlugin('').plugin.args[0]!, program)
  const { plugin } = scriptedPlugin('甲')
  const sessions = sessionsOf({ ...plugin, args: [program, ...plugin.args.slice(1)] })
  const pid = async () => Number((await sessions.call('p', 'pid', {})).result)
  const first = await pid()
  const waiting = sessions.call('p', 'hold', {})
  expect((await sessions.tools('p')).length).toBeGreaterThan(10)
  expect(await pid()).toBe(first)
  await sessions.compare(
    'p',
    (await sessions.tools('p')).map(({ name }) => name),
  )
  expect(await pid()).toBe(first)
  utimesSync(program, 1, 1)
  await sessions.tools('p')
  expect(await pid()).not.toBe(first)
  expect(isRunning(first)).toBe(true)
  const second = await pid()
  await sessions.compare('p', ['new'])
  const third = await pid()
  expect(third).not.toBe(second)
  await vi.waitFor(() => expect(isRunning(second)).toBe(false))
  process.kill(first)
  expect((await waiting).error).toContain('意外退出')
  await sessions.dispose()
  expect(isRunning(third)).toBe(false)
})

test('what models write arrives as the server has declared it', async () => {
  const { state, sessions } = await changingServer()
  const nullable = (schema: object) => ({ anyOf: [schema, { type: 'null' }] })
  const filter = {
    type: ['object', 'null'],
    properties: { id: { type: 'integer' }, state: nullable({ type: 'string' }) },
  }
  const properties = {
    filter,
    amount: { type: 'number' },
    card: { type: 'string' },
    page: nullable({ type: 'integer' }),
  }
  state.tools = [{ name: 'find', inputSchema: { type: 'object', properties } }]
  const [tool] = await sessions.tools('p')
  expect(tool!.inputSchema.properties).toMatchObject({
    filter: { type: 'object', properties: { id: { type: 'integer' }, state: { type: 'string' } } },
    page: { type: 'integer' },
  })
  const LONG = '1745678901234567891'
  await sessions.call('p', 'find', { filter: { id: LONG }, amount: '1,250.10', card: LONG, page: null })
  expect(state.calls).toEqual([`{"filter":{"id":${LONG}},"amount":1250.1,"card":"${LONG}"}`])
  expect((await sessions.call('p', 'find', { amount: '很多' })).error).toContain('参数「amount」要填数字')
  const ports = { type: 'object', additionalProperties: { type: 'object' } }
  const pay = { anyOf: [filter, { type: 'integer' }] }
  const anything = {
    items: { type: 'array' },
    flag: {},
    free: {},
    value: {},
    kind: { enum: ['a'] },
    ports,
    where: nullable(filter),
    pay,
  }
  state.tools = [{ name: 'find', inputSchema: { type: 'object', properties: anything, required: ['value'] } }]
  await sessions.tools('p')
  const given = {
    items: [{ n: 2 }, true, '7'],
    flag: '5',
    free: {},
    value: null,
    kind: '',
    where: {},
    ports: { '80/tcp': {} },
    pay: '{"id":1}',
  }
  await sessions.call('p', 'find', given)
  expect(state.calls[1]).toBe(
    '{"items":[{"n":2},true,"7"],"flag":"5","free":{},"value":null,"ports":{"80/tcp":{}},"pay":{"id":1}}',
  )
})

test('a call without what its tool demands doesn’t reach the server', async () => {
  const { state, sessions } = await changingServer()
  const properties = { order: { type: 'string' }, unit: { type: 'string', default: '件' } }
  state.tools = [{ name: 'cancel', inputSchema: { type: 'object', properties, required: ['order', 'unit'] } }]
  expect((await sessions.call('p', 'cancel', { order: null })).error).toBe('缺少必填参数：order。这次调用没有发出')
  await sessions.call('p', 'cancel', { order: 'A-1' })
  expect(state.calls).toEqual(['{"order":"A-1","unit":"件"}'])
})

test('escaped characters count as what they are, and bytes are saved as files', async () => {
  const { state, sessions } = await changingServer()
  const folder = scratchDir()
  const contract = '{"\\u7F16\\u53F7":"a\\u0022\\\\u7F16","id":1745678901234567891}'
  const wav = Buffer.from('RIFF').toString('base64')
  state.content = [
    { type: 'text', text: contract },
    { type: 'text', text: 'the pattern \\u7F16' },
    { type: 'audio', mimeType: 'audio/wav', data: wav },
    { type: 'resource', resource: { uri: 'file:///x/合同.pdf', mimeType: 'application/pdf', blob: wav } },
  ]
  const { result = '' } = await sessions.call('p', 'a', {}, folder)
  expect(result.split('\n')).toEqual([
    '{"编号":"a\\u0022\\\\u7F16","id":1745678901234567891}',
    'the pattern \\u7F16',
    expect.stringMatching(/^\[audio audio\/wav 8 bytes\] 已保存：.*\.wav$/),
    `[resource application/pdf 8 bytes] 已保存：${join(folder, '合同.pdf')}`,
  ])
  expect(readFileSync(join(folder, '合同.pdf'), 'utf8')).toBe('RIFF')
})
