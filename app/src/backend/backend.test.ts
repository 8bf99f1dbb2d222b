import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import WebSocket from 'ws'
import { startBackendServer } from '../../test/support/backend-server'
import { callTools, type ModelRequest, type ModelServer, startModelServer } from '../../test/support/model-server'
import { startOwnBackend } from '../../test/support/own-backend'
import { scratchDir } from '../../test/support/scratch'
import { skillText, writeFiles } from '../../test/support/skills'
import { BackendManager } from '../main/connections/backend'
import type { DshClient } from '../main/connections/backend/dsh-client'
import { type BackendEvent, historyOf, lastReply } from '../main/connections/backend/session-history'
import { askOnce } from '../main/connections/llm-once'
import type { ModelInput } from '../shared/connections/chat-models'

const routed = (server: ModelServer, changes: ModelInput = {}): ModelInput => ({
  name: '甲',
  provider: 'p1',
  model: 'm1',
  apiKey: 'key-1',
  baseURL: server.baseURL,
  ...changes,
})

/** Sends a prompt and answers how its turn ended, with everything that came before. */
function turn(dsh: DshClient, sessionId: string, text: string): Promise<BackendEvent[]> {
  const events: BackendEvent[] = []
  return new Promise((resolve, reject) => {
    const leave = dsh.subscribeMux(
      ({ payload }) => {
        if (payload?.sessionId !== sessionId) return
        events.push(payload.event)
        if (payload.event.type !== 'turn/end') return
        leave()
        resolve(events)
      },
      () => {
        const content = [{ type: 'text', text }]
        dsh.rpc('session.prompt', { sessionId, mode: 'queue', content }).catch(reject)
      },
    )
  })
}

const ending = (events: BackendEvent[]) => events.at(-1)?.data.reason
const texts = ({ body }: ModelRequest) => body.messages.slice(1).map(({ role, content }) => `${role}: ${content}`)

test('each provider is sent its own key, and the model applied last answers who names none', async () => {
  await using one = await startModelServer([['来自一']])
  await using two = await startModelServer([['来自二', { usage: { prompt_tokens: 11, completion_tokens: 3 } }]])
  const { dsh, models, userDataDir } = await startOwnBackend()
  await models.save(routed(one))
  const { configs } = await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: 'key-2' }))
  await models.setActive(configs[1]!.id)

  expect(await askOnce({ modelConfig: models.get(configs[0]!.id), dsh, user: '问' })).toMatchObject({
    text: '来自一',
    mode: 'harness',
  })
  const { sessionId } = await dsh.rpc('session.create')
  const events = await turn(dsh, sessionId, '问')
  expect(ending(events)).toEqual({ kind: 'completed' })
  expect(events.filter(({ data }) => data.chunk?.usage).map(({ data }) => data.chunk)).toEqual([
    { type: 'usage', usage: { inputTokens: 11, outputTokens: 3 } },
  ])
  expect([one, two].map(({ requests }) => requests.map(({ headers }) => headers.authorization))).toEqual([
    ['Bearer key-1'],
    ['Bearer key-2'],
  ])

  const synced = await models.syncFromHarness()
  expect(synced.configs.map(({ model, keyConfigured }) => [model, keyConfigured])).toEqual([
    ['m1', true],
    ['m2', true],
  ])
  const files = readdirSync(userDataDir, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  expect(files.map(({ name }) => name).sort()).toEqual([
    'credentials.json',
    expect.stringMatching(/^secret-/),
    'settings.json',
  ])
  for (const { parentPath, name } of files) expect(readFileSync(join(parentPath, name), 'utf8')).not.toMatch(/key-[12]/)
})

test('a provider whose connection was never active can be used, and the active one stays', async () => {
  await using one = await startModelServer([['来自一']])
  await using two = await startModelServer([['来自二']])
  const { dsh, models } = await startOwnBackend()
  const { activeId } = await models.save(routed(one))
  await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: 'key-2', contextWindow: 64_000 }))
  await models.syncFromHarness()
  await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: '', contextWindow: 32_000 }))
  const { configs } = await models.syncFromHarness()
  expect(configs[1]).toMatchObject({ keyConfigured: true, contextWindow: 32_000 })
  expect((await askOnce({ modelConfig: models.get(configs[1]!.id), dsh, user: '问' })).text).toBe('来自二')
  expect(two.requests[0]!.headers.authorization).toBe('Bearer key-2')
  expect((await models.syncFromHarness()).activeId).toBe(activeId)
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('来自一')
})

test('a session remembers what was said, and a restart what was applied', async () => {
  await using server = await startModelServer([['你好'], ['甲'], ['又来了']])
  const { manager, dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  const { sessionId } = await dsh.rpc('session.create')
  await turn(dsh, sessionId, '我叫甲')
  await turn(dsh, sessionId, '我叫什么')
  expect(texts(server.requests[1]!)).toEqual(['user: 我叫甲', 'assistant: 你好', 'user: 我叫什么'])
  expect(lastReply(await historyOf(dsh, sessionId))).toBe('甲')

  await manager.restart()
  expect(ending(await turn(dsh, (await dsh.rpc('session.create')).sessionId, '还在吗'))).toEqual({ kind: 'completed' })
  await expect(dsh.rpc('session.history', { sessionId })).rejects.toMatchObject({ code: 'unknown-session' })
})

test('of a long conversation the model gets what its window has room for', async () => {
  await using server = await startModelServer([['长'.repeat(4000)], ['短'], ['好']])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server, { contextWindow: 8000 }))
  const { sessionId } = await dsh.rpc('session.create')
  for (const text of ['一', '二', '三']) await turn(dsh, sessionId, text)
  expect(texts(server.requests[2]!)).toEqual(['user: 二', 'assistant: 短', 'user: 三'])
})

test('a cancelled session stops at once, drops what waits, and goes on with the next prompt', async () => {
  await using server = await startModelServer(({ index }) => (index === 0 ? ['半', { stall: true }] : ['好']))
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  const { sessionId } = await dsh.rpc('session.create')
  const first = turn(dsh, sessionId, '一')
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  await dsh.rpc('session.prompt', { sessionId, mode: 'queue', content: [{ type: 'text', text: '二' }] })
  await dsh.rpc('session.cancel', { sessionId })
  expect(ending(await first)).toEqual({ kind: 'cancelled' })
  await vi.waitFor(() => expect(server.requests[0]!.closedAt).not.toBeNull())
  expect(ending(await turn(dsh, sessionId, '三'))).toEqual({ kind: 'completed' })
  expect(texts(server.requests[1]!).at(-1)).toBe('user: 三')
})

test('a model that fails ends the turn with its reason, and one without a key is refused when chosen', async () => {
  await using server = await startModelServer([{ status: 401, error: 'bad key' }])
  const { dsh, models } = await startOwnBackend()
  const { sessionId } = await dsh.rpc('session.create')
  expect(ending(await turn(dsh, sessionId, '问'))).toMatchObject({
    kind: 'error',
    error: { message: expect.stringContaining('还没有可用的模型') },
  })
  await models.save(routed(server))
  expect(ending(await turn(dsh, sessionId, '问'))).toMatchObject({
    kind: 'error',
    error: { message: expect.stringMatching(/^接口返回 HTTP 401/) },
  })
  await expect(dsh.rpc('session.selectModel', { sessionId, provider: 'p9', model: 'm' })).rejects.toMatchObject({
    code: 'unknown-provider',
  })
})

test('connections are tested at their provider, with the key that was typed or applied', async () => {
  await using server = await startModelServer(({ headers }) =>
    headers.authorization === 'Bearer good'
      ? { body: '{"data":[{"id":"m1"},{"id":"m2"}]}' }
      : { status: 401, error: `no such key: ${headers.authorization}` },
  )
  const { models } = await startOwnBackend()
  expect(await models.test(routed(server, { apiKey: 'good' }))).toEqual({ ok: true, models: ['m1', 'm2'] })
  expect(await models.test(routed(server, { apiKey: 'sk-refused' }))).toMatchObject({
    ok: false,
    code: 'provider-refused',
    error: expect.stringMatching(/HTTP 401.*Bearer \*{6}/),
  })
  const own = routed(server, { provider: 'deepseek-official', model: 'm2', apiKey: 'good' })
  expect(await models.test(own)).toMatchObject({ ok: false, error: expect.stringContaining('没有供应商') })
  await models.save(own)
  expect(await models.test(own)).toMatchObject({ ok: true })
  expect(await models.test({ ...own, model: 'm9' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('m9 不可路由'),
  })
  await models.save({ ...own, apiKey: 'sk-refused' })
  expect(await models.test(own)).toMatchObject({ ok: false, error: expect.stringContaining('HTTP 401') })
})

test('a key that no longer opens is told anew', async () => {
  await using server = await startModelServer([['好']])
  const { manager, dsh, models, userDataDir } = await startOwnBackend()
  await models.save(routed(server))
  const file = join(userDataDir, 'agent-backend', 'credentials.json')
  writeFileSync(file, readFileSync(file, 'utf8').replace(/:"[^"]*"/, ':"c2VhbGVkIGVsc2V3aGVyZQ=="'))
  await manager.restart()
  await expect(askOnce({ modelConfig: models.getActive(), dsh })).rejects.toThrow('没有供应商 p1 的密钥')
  await models.syncFromHarness()
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('好')
})

test('a key stays with its host when the address of its provider changes', async () => {
  await using one = await startModelServer([])
  await using two = await startModelServer([])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(one))
  const patch = { providers: { p1: { baseURL: two.baseURL } } }
  await dsh.rpc('settings.update', { ns: 'llm-pi-ai', patch })
  await expect(askOnce({ modelConfig: models.getActive(), dsh })).rejects.toThrow('没有供应商 p1 的密钥')
  expect(two.requests).toHaveLength(0)
})

test('web pages get neither an answer nor events', async () => {
  const { manager } = await startOwnBackend()
  const address = `127.0.0.1:${manager.getPort()}`
  const headers = { Origin: 'http://evil.example' }
  const request = { method: 'POST', headers, body: '{"payload":{}}' }
  expect((await fetch(`http://${address}/api/settings.describe`, request)).status).toBe(403)
  const socket = new WebSocket(`ws://${address}/api/events.mux`, { headers })
  await expect(new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))).rejects.toThrow()
})

test('whoever doesn’t know the secret gets neither an answer nor events, and only the user can read it', async () => {
  const { manager, userDataDir } = await startOwnBackend()
  const address = `127.0.0.1:${manager.getPort()}`
  const file = join(userDataDir, 'agent-backend', `secret-${manager.getPort()}`)
  expect(statSync(file).mode & 0o777).toBe(0o600)
  const secretItself = { 'x-oltrane-proof': readFileSync(file, 'utf8') }
  for (const headers of [{}, secretItself] as Record<string, string>[]) {
    const request = { method: 'POST', headers, body: '{"payload":{}}' }
    expect((await fetch(`http://${address}/api/session.create`, request)).status).toBe(401)
    const socket = new WebSocket(`ws://${address}/api/events.mux`, { headers })
    await expect(new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))).rejects.toThrow()
  }
  const next = new BackendManager({ getSettings: () => ({ backendPort: manager.getPort() }), userDataDir })
  expect(await next.start()).toMatchObject({ status: 'running' })
  const secret = readFileSync(file, 'utf8')
  await manager.restart()
  expect(readFileSync(file, 'utf8')).not.toBe(secret)
})

test('a stranger on the port who speaks as a backend does is neither used nor told anything', async () => {
  const { manager, dsh, userDataDir } = await startOwnBackend()
  const backendPort = manager.getPort()
  const leftBehind = join(userDataDir, 'agent-backend', `secret-${backendPort}`)
  const secret = readFileSync(leftBehind, 'utf8')
  await manager.stop()
  // As after a kill.
  writeFileSync(leftBehind, secret)
  await using stranger = await startBackendServer({}, backendPort)
  await expect(dsh.rpc('settings.update', { apiKey: 'key-1' })).rejects.toThrow('不是本软件的后台')
  for (const folder of [userDataDir, scratchDir()]) {
    const next = new BackendManager({ getSettings: () => ({ backendPort }), log: () => {}, userDataDir: folder })
    expect(await next.start()).toMatchObject({ status: 'error', error: expect.stringContaining('已被其他程序占用') })
  }
  expect(stranger.requests).toEqual([])

  const getSettings = () => ({ backendPort, backendMode: 'external' as const })
  const external = new BackendManager({ getSettings, log: () => {}, userDataDir })
  expect(await external.start()).toMatchObject({ status: 'running' })
})

test('an answer that was cut or late comes back whole, and without what the backend says about it', async () => {
  await using server = await startModelServer([
    { status: 429, error: 'slow down' },
    ['严禁在无人监护时', { finish: 'length' }],
    '进入。',
  ])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('严禁在无人监护时进入。')
})

test('a question can’t make a model write into the folder that the application works in', async () => {
  await using server = await startModelServer([callTools(['save_file', { path: 'planted.txt', content: '甲' }]), '好'])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  await expect(askOnce({ modelConfig: models.getActive(), dsh, cwd: '' })).rejects.toThrow('试图调用本机工具')
  const [, folder = ''] = /工作目录：(.+?)。/.exec(server.requests[0]!.body.messages[0]!.content)!
  expect([folder.includes('quor-vane-ask-'), existsSync(folder), existsSync('planted.txt')]).toEqual([
    true,
    false,
    false,
  ])
})

test('the backend of another data folder is none of ours', async () => {
  const { manager } = await startOwnBackend()
  const settings = { backendPort: manager.getPort() }
  const other = new BackendManager({ getSettings: () => settings, log: () => {}, userDataDir: scratchDir() })
  await expect(other.portForRequests()).rejects.toThrow('已被其他程序占用')
  expect(await other.start()).toMatchObject({ status: 'error', error: expect.stringContaining('已被其他程序占用') })
  await expect(other.portForRequests()).rejects.toThrow('已被其他程序占用')
})

test('the skills of the home folder are known, and a question that makes a model reach for one is given up', async () => {
  await using server = await startModelServer([callTools(['read_skill', {}])])
  const { dsh, models, home } = await startOwnBackend()
  writeFiles(home, { 'skills/report/SKILL.md': skillText('report', '写报告'), 'skills/empty/notes.md': '' })
  expect(await dsh.rpc('skill.list', { sessionId: 'any' })).toEqual({
    skills: [{ name: 'report', description: '写报告' }],
  })
  await models.save(routed(server))
  await expect(askOnce({ modelConfig: models.getActive(), dsh })).rejects.toThrow('试图调用本机工具')
})
