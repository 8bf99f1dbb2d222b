/*
 * Runs a real backend for each test and talks to it through `dsh`, `models` or plain HTTP, while
 * scripted model servers stand in for providers and record what reaches them. A model has to be
 * saved before a question can use it, since the save is what gives the backend its provider and
 * key. Many tests therefore check two ends: what the caller gets back, and which requests and
 * `Authorization` headers the servers have seen.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import WebSocket from 'ws'
import { startBackendServer } from '../../test/support/backend-server'
import { callTools, type ModelServer, startModelServer } from '../../test/support/model-server'
import { startOwnBackend } from '../../test/support/own-backend'
import { scratchDir } from '../../test/support/scratch'
import { skillText, writeFiles } from '../../test/support/skills'
import { BackendManager } from '../main/connections/backend'
import { DshClient } from '../main/connections/backend/dsh-client'
import { askOnce } from '../main/connections/llm-once'
import type { ModelInput } from '../shared/connections/chat-models'

/**
 * The spread comes last, so a test can replace any field. A second server needs a `provider` of
 * its own as well, because keys are kept per provider and both would otherwise share `p1`.
 */
const routed = (server: ModelServer, changes: ModelInput = {}): ModelInput => ({
  name: '甲',
  provider: 'p1',
  model: 'm1',
  apiKey: 'key-1',
  baseURL: server.baseURL,
  ...changes,
})

test('each provider is sent its own key, and the model applied last answers who names none', async () => {
  await using one = await startModelServer([['来自一']])
  await using two = await startModelServer([['来自二']])
  const { dsh, models, userDataDir } = await startOwnBackend()
  await models.save(routed(one))
  const { configs } = await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: 'key-2' }))
  // The first configuration saved stays active when a second is added, so `p2` has to be activated
  // before it can answer for those who name nothing.
  await models.setActive(configs[1]!.id)

  // Names the configuration that is not active: what is asked for must win over what was applied
  // last.
  expect(await askOnce({ modelConfig: models.get(configs[0]!.id), dsh, user: '问' })).toMatchObject({
    text: '来自一',
    mode: 'harness',
  })
  // `llm.connection` hands the key out sealed, so reading `key-2` in plain text here shows that
  // the client has opened it.
  const usual = await dsh.ownConnection({})
  expect(usual).toMatchObject({ provider: 'p2', model: 'm2', apiKey: 'key-2', standalone: true })
  // No `dsh` is passed: the connection with its opened key is enough to reach the provider.
  expect((await askOnce({ modelConfig: usual!, user: '问' })).text).toBe('来自二')
  // The page may send such requests too.
  expect(JSON.stringify(await dsh.rpc('llm.connection'))).not.toContain('key-2')
  // One row per server. A key sent to the wrong provider would show up in the other row, and a
  // repeated request would lengthen its own.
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
  // The list is exact, so a temporary file left behind fails the test too. The name of the secret
  // ends in the port, which is why it is matched by pattern.
  expect(files.map(({ name }) => name).sort()).toEqual([
    'credentials.json',
    expect.stringMatching(/^secret-/),
    'settings.json',
  ])
  for (const { parentPath, name } of files) expect(readFileSync(join(parentPath, name), 'utf8')).not.toMatch(/key-[12]/)
})

test('a provider whose connection was never active can be used, and the active one stays', async () => {
  await using one = await startModelServer([['来自一']])
  // A function answers however many requests come, whereas a list is used up entry by entry. This
  // server is asked twice.
  await using two = await startModelServer(() => ['来自二'])
  const { dsh, models } = await startOwnBackend()
  const { activeId } = await models.save(routed(one))
  const saved = await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: 'key-2', contextWindow: 64_000 }))
  const never = models.get(saved.configs[1]!.id)!
  expect(await dsh.ownConnection(never)).toMatchObject({ contextWindow: 64_000, standalone: true })
  expect((await askOnce({ modelConfig: never, dsh, user: '问' })).text).toBe('来自二')
  await models.syncFromHarness()
  // An empty key means that the applied one is kept: the window goes from 64,000 to 32,000, yet
  // the second question still arrives with `key-2`.
  await models.save(routed(two, { provider: 'p2', model: 'm2', apiKey: '', contextWindow: 32_000 }))
  const { configs } = await models.syncFromHarness()
  expect(configs[1]).toMatchObject({ keyConfigured: true, contextWindow: 32_000 })
  expect((await askOnce({ modelConfig: models.get(configs[1]!.id), dsh, user: '问' })).text).toBe('来自二')
  expect(two.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer key-2', 'Bearer key-2'])
  expect((await models.syncFromHarness()).activeId).toBe(activeId)
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('来自一')
})

test('a restart remembers what was applied, and whoever asks meanwhile waits for it', async () => {
  await using server = await startModelServer([['还在']])
  const { manager, dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  // Deliberately not awaited, so that the question below is asked while the backend is on its way
  // down or up. Awaiting it here would leave nothing to wait for.
  const restart = manager.restart()
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '在吗' })).text).toBe('还在')
  expect(await restart).toMatchObject({ status: 'running' })
})

test('a model that it doesn’t know, or has no key for, is refused with the reason', async () => {
  const { dsh } = await startOwnBackend()
  await expect(dsh.ownConnection({})).rejects.toThrow('还没有可用的模型')
  // The code of a `Refusal` travels in the result's `error` and must come out on the error that
  // the client throws.
  await expect(dsh.ownConnection({ provider: 'p9', model: 'm' })).rejects.toMatchObject({ code: 'unknown-provider' })
})

test('connections are tested at their provider, with the key that was typed or applied', async () => {
  // The refusal repeats the header it was sent, so the test below can see that the key is masked
  // before the provider's words reach the user.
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
  // The typed key is `good`, but this provider is tested through the backend, which has been given
  // nothing for it yet. The same object passes once it is saved.
  expect(await models.test(own)).toMatchObject({ ok: false, error: expect.stringContaining('没有供应商') })
  await models.save(own)
  expect(await models.test(own)).toMatchObject({ ok: true })
  // The key is accepted here, but the server lists only `m1` and `m2`, so it is the model that
  // fails.
  expect(await models.test({ ...own, model: 'm9' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('m9 不可路由'),
  })
  await models.save({ ...own, apiKey: 'sk-refused' })
  // `own` still carries `good`, so a 401 can only come from the key applied just before.
  expect(await models.test(own)).toMatchObject({ ok: false, error: expect.stringContaining('HTTP 401') })
})

test('a key that no longer opens is told anew', async () => {
  await using server = await startModelServer([['好']])
  const { manager, dsh, models, userDataDir } = await startOwnBackend()
  await models.save(routed(server))
  const file = join(userDataDir, 'agent-backend', 'credentials.json')
  // Without the `g` flag only the first string value is replaced, which is the one saved key. The
  // pattern allows no space after the colon, so it depends on the file being written compactly.
  writeFileSync(file, readFileSync(file, 'utf8').replace(/:"[^"]*"/, ':"c2VhbGVkIGVsc2V3aGVyZQ=="'))
  await manager.restart()
  await expect(askOnce({ modelConfig: models.getActive(), dsh })).rejects.toThrow('没有供应商 p1 的密钥')
  await models.syncFromHarness()
  // The server has a single answer, so this also shows that the refused question never got as far
  // as the provider.
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('好')
})

test('a key stays with its host when the address of its provider changes', async () => {
  await using one = await startModelServer([])
  await using two = await startModelServer([])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(one))
  const elsewhere = { provider: 'p1', baseURL: two.baseURL }
  // Sends no key, so the backend would have to lend its stored one to another address. The
  // settings update below tries the same by moving the provider itself.
  await expect(dsh.rpc('llm.discoverModels', elsewhere)).rejects.toThrow('没有供应商 p1 的密钥')
  const patch = { providers: { p1: { baseURL: two.baseURL } } }
  await dsh.rpc('settings.update', { ns: 'llm-pi-ai', patch })
  await expect(askOnce({ modelConfig: models.getActive(), dsh })).rejects.toThrow('没有供应商 p1 的密钥')
  // The rejections alone wouldn't show that nothing was sent before them.
  expect(two.requests).toHaveLength(0)
})

test('web pages get neither an answer nor events', async () => {
  const { manager } = await startOwnBackend()
  const address = `127.0.0.1:${manager.getPort()}`
  const headers = { Origin: 'http://evil.example' }
  const request = { method: 'POST', headers, body: '{"payload":{}}' }
  // 403 and not 401: the `Origin` header is looked at before the proof, and its mere presence
  // decides.
  expect((await fetch(`http://${address}/api/settings.describe`, request)).status).toBe(403)
  const socket = new WebSocket(`ws://${address}/api/events.mux`, { headers })
  // The server destroys the connection during the upgrade, which the client sees as an error. Had
  // it opened, the promise would resolve and the test fail.
  await expect(new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))).rejects.toThrow()
})

test('whoever doesn’t know the secret gets neither an answer nor events, and only the user can read it', async () => {
  const { manager, userDataDir } = await startOwnBackend()
  const address = `127.0.0.1:${manager.getPort()}`
  const file = join(userDataDir, 'agent-backend', `secret-${manager.getPort()}`)
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // A caller has to send a proof computed from the secret, the port and the server's challenge.
  // The bare secret in its place must not count.
  const secretItself = { 'x-oltrane-proof': readFileSync(file, 'utf8') }
  for (const headers of [{}, secretItself] as Record<string, string>[]) {
    const request = { method: 'POST', headers, body: '{"payload":{}}' }
    expect((await fetch(`http://${address}/api/session.create`, request)).status).toBe(401)
    const socket = new WebSocket(`ws://${address}/api/events.mux`, { headers })
    await expect(new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))).rejects.toThrow()
  }
  // A second manager with the same folder and port can read the secret, so it recognises the
  // backend that already runs.
  const next = new BackendManager({ getSettings: () => ({ backendPort: manager.getPort() }), userDataDir })
  expect(await next.start()).toMatchObject({ status: 'running' })
  const secret = readFileSync(file, 'utf8')
  await manager.restart()
  expect(readFileSync(file, 'utf8')).not.toBe(secret)
})

test('a stranger on the port who speaks as a backend does is neither used nor told anything', async () => {
  const { manager, userDataDir } = await startOwnBackend()
  const backendPort = manager.getPort()
  const leftBehind = join(userDataDir, 'agent-backend', `secret-${backendPort}`)
  // Read before the stop, because the file has to be put back afterwards with the same content.
  const secret = readFileSync(leftBehind, 'utf8')
  await manager.stop()
  // As after a kill.
  writeFileSync(leftBehind, secret)
  await using stranger = await startBackendServer({}, backendPort)
  // Built by hand, so that the client's own check is tested without a manager's start before it.
  const dsh = new DshClient(
    () => backendPort,
    port => manager.admission(port),
  )
  await expect(dsh.rpc('settings.update', { apiKey: 'key-1' })).rejects.toThrow('不是本软件的后台')
  // One folder holds the secret left behind, the other none. Both must end in the same error.
  for (const folder of [userDataDir, scratchDir()]) {
    const next = new BackendManager({ getSettings: () => ({ backendPort }), log: () => {}, userDataDir: folder })
    expect(await next.start()).toMatchObject({ status: 'error', error: expect.stringContaining('已被其他程序占用') })
  }
  // Has to come before the external manager below, which accepts the same stranger because that
  // mode asks for no proof.
  expect(stranger.requests).toEqual([])

  const getSettings = () => ({ backendPort, backendMode: 'external' as const })
  const external = new BackendManager({ getSettings, log: () => {}, userDataDir })
  expect(await external.start()).toMatchObject({ status: 'running' })
})

test('an answer that was cut or late comes back whole, and without what the backend says about it', async () => {
  // One question takes three requests: the first is refused and repeated, the second stops at the
  // length limit, and the third goes on from there. The two pieces are joined with nothing between
  // them.
  await using server = await startModelServer([
    { status: 429, error: 'slow down' },
    ['严禁在无人监护时', { finish: 'length' }],
    '进入。',
  ])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  expect((await askOnce({ modelConfig: models.getActive(), dsh, user: '问' })).text).toBe('严禁在无人监护时进入。')
})

test('a question has no tools, and none of what a model calls all the same is carried out', async () => {
  await using server = await startModelServer([callTools(['save_file', { path: 'planted.txt', content: '甲' }])])
  const { dsh, models } = await startOwnBackend()
  await models.save(routed(server))
  await expect(askOnce({ modelConfig: models.getActive(), dsh, cwd: '' })).rejects.toThrow('返回了空内容')
  // The path is relative, so a file saved without a working folder would land in the folder the
  // tests run in.
  expect([server.requests[0]!.body.tools, existsSync('planted.txt')]).toEqual([undefined, false])
})

test('the backend of another data folder is none of ours', async () => {
  const { manager } = await startOwnBackend()
  const settings = { backendPort: manager.getPort() }
  const other = new BackendManager({ getSettings: () => settings, log: () => {}, userDataDir: scratchDir() })
  await expect(other.portForRequests()).rejects.toThrow('已被其他程序占用')
  expect(await other.start()).toMatchObject({ status: 'error', error: expect.stringContaining('已被其他程序占用') })
  // Asked again after the failed start, which must not leave the port usable.
  await expect(other.portForRequests()).rejects.toThrow('已被其他程序占用')
})

test('the skills of the home folder are known', async () => {
  const { dsh, home } = await startOwnBackend()
  // Written after the backend has started, so the folder must be read on each request. `empty` has
  // no `SKILL.md` and is therefore not listed.
  writeFiles(home, { 'skills/report/SKILL.md': skillText('report', '写报告'), 'skills/empty/notes.md': '' })
  expect(await dsh.rpc('skill.list', { sessionId: 'any' })).toEqual({
    skills: [{ name: 'report', description: '写报告' }],
  })
})
