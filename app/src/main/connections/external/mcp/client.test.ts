import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedPlugin, serve, serveEverything } from '../../../../../test/support/external'
import { freePort } from '../../../../../test/support/free-port'
import { isRunning } from '../../../../../test/support/processes'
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
  expect(await answerOf('flood')).toBe('after')
  expect(await answerOf('ping')).toBe('pong {}')
  const content = [
    { type: 'image', mimeType: 'image/png', data: 'abcd' },
    { type: 'resource', resource: { uri: 'a:b' } },
    7,
    { type: 'x' },
  ]
  expect(await answerOf('raw', { result: { result: { content } } })).toBe(
    '[image image/png 4 bytes]\na:b\n{"type":"x"}',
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
  [{ command: 'no-such-command' }, 'MCP 进程错误：spawn no-such-command ENOENT'],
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
  ['that is only a notification', 200, 'data: {"method":"progress"}\n', { error: 'MCP 服务未返回结果（tools/call）' }],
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
  await vi.waitFor(() => expect(pids().map(isRunning)).toEqual([false, false, false]), 10_000)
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
