/*
 * Checks how `ModelsService` stores model connections, guards their keys, tests them and keeps in
 * step with a backend, and how `testDirectly` words its failures. Each test builds its services
 * through `service()`, over an in-memory store and, where one is needed, a local server that
 * records what it receives. Two services over one store stand for a restart, since the store is
 * all that they share. Servers are held with `await using`, so they close when their test ends,
 * also when it fails. The later tests run syncs against backends that change or are slow, where
 * the order of saves, choices and syncs decides the outcome.
 */
import { expect, test, vi } from 'vitest'
import { BackendRefusal, type BackendServer, startBackendServer } from '../../../../test/support/backend-server'
import { freePort } from '../../../../test/support/free-port'
import { memoryCommon } from '../../../../test/support/memory-common'
import { type Reply, startModelServer } from '../../../../test/support/model-server'
import { refusalOf } from '../../../../test/support/vendor-refusals'
import type { ModelInput } from '../../../shared/connections/chat-models'
import { DshClient } from '../backend/dsh-client'
import { ModelsService } from '.'
import { testDirectly } from './connection-test'

/**
 * Without a backend the client is pointed at port 1, where nothing is expected to answer; that is
 * how the tests play "no backend runs". The store's members are copied into a new object here, so
 * a function replaced on `store` later doesn't reach a service that was already built.
 */
function service(store = memoryCommon(), backend?: BackendServer, edition = 'full'): ModelsService {
  return new ModelsService({ ...store, dsh: new DshClient(() => backend?.port ?? 1), getEdition: () => edition })
}

/**
 * Has a key and an address of its own and is used without the backend. Most tests vary this one
 * input, so a changed provider, model or address here shifts what counts as the same connection in
 * them.
 */
const standalone: ModelInput = {
  name: '甲',
  provider: 'glm',
  model: 'glm-4.5',
  apiKey: 'key-1',
  baseURL: 'http://a.example/v1',
  standalone: true,
}
/**
 * Goes through the backend, as `standalone` is missing. It has no key and no address either, so a
 * test that needs them adds them.
 */
const routed: ModelInput = { name: '乙', provider: 'zai-coding-cn', model: 'glm-4.7' }

test('a saved connection is active, survives a restart, and shows its key to nobody', async () => {
  const store = memoryCommon()
  // The name loses its surrounding spaces, and 32768.4 tokens become 32768.
  const { configs, activeId } = await service(store).save({ ...standalone, name: ' 甲 ', contextWindow: 32768.4 })
  expect(configs).toMatchObject([{ name: '甲', apiKey: '******', contextWindow: 32768 }])
  expect(activeId).toBe(configs[0]!.id)
  const restarted = service(store)
  // The whole list is searched as text, so the key may not turn up in any other field either.
  // `getActive()` is the way by which the real key is read.
  expect(JSON.stringify(restarted.list())).not.toContain('key-1')
  expect(restarted.getActive()).toMatchObject({ model: 'glm-4.5', apiKey: 'key-1' })
})

test('provider, model and kind tell whether a new input is the same connection', async () => {
  const models = service()
  await models.save(standalone)
  // Same provider, model and kind, so this renames the entry instead of adding one; the empty key
  // doesn't make it another account.
  await models.save({ ...standalone, name: '改名', apiKey: '' })
  expect(models.list().configs).toMatchObject([{ name: '改名' }])
  await models.save({ ...standalone, model: 'glm-4.7' })
  expect(models.list().configs).toHaveLength(2)
})

test('another address or key is another account, whose key replaces none', async () => {
  const models = service()
  await models.save(standalone)
  // Addresses are compared without regard to the case of the host or a slash at the end, so it is
  // the key alone that differs here: `key-2` against the saved `key-1`.
  expect(models.otherKeyOf({ ...standalone, baseURL: 'http://A.example/v1/', apiKey: 'key-2' })?.name).toBe('甲')
  expect(models.otherKeyOf(standalone)).toBeNull()
  // The same account written differently adds nothing. The next two saves add one entry each, and
  // as all three bring the same name, the later ones are numbered: 甲 2, 甲 3.
  await models.save({ ...standalone, baseURL: 'http://A.example/v1/' })
  await models.save({ ...standalone, apiKey: 'key-2' })
  await models.save({ ...standalone, baseURL: 'http://b.example/v1', apiKey: 'key-3' })
  const { configs, activeId } = models.list()
  expect(configs.map(({ id, name }) => [name, models.get(id)?.apiKey])).toEqual([
    ['甲', 'key-1'],
    ['甲 2', 'key-2'],
    ['甲 3', 'key-3'],
  ])
  // Saving further connections doesn't move the active one.
  expect(activeId).toBe(configs[0]!.id)
})

test('a second key for a provider of the backend is known before it replaces the first', async () => {
  const models = service()
  await models.save(standalone)
  await models.save({ ...routed, apiKey: 'key-1' })
  // Another model, yet the entry is found: behind the backend a key belongs to the provider, so a
  // second key would replace the first for all of that provider's models.
  expect(models.otherKeyOf({ ...routed, model: 'other', apiKey: 'key-2' })?.name).toBe('乙')
  expect(models.otherKeyOf({ ...routed, model: 'other', apiKey: 'key-1' })).toBeNull()
})

// Each row gives the changes to a saved connection with `key-1`, and the key expected afterwards.
// Empty and the mask from `list()` both mean "keep it", which is allowed while the host stays the
// same; a typed key counts without its spaces, on any host.
test.each([
  ['left empty', { apiKey: '' }, 'key-1'],
  ['sent back masked', { apiKey: '******' }, 'key-1'],
  ['another path on the same host', { apiKey: '', baseURL: 'http://A.example/v2/' }, 'key-1'],
  ['typed', { apiKey: ' key-2 ' }, 'key-2'],
  ['typed for another host', { apiKey: 'key-2', baseURL: 'http://b.example/v1' }, 'key-2'],
])('the key of an updated connection: %s', async (_what, changes, key) => {
  const models = service()
  const id = (await models.save(standalone)).activeId!
  await models.save({ ...standalone, id, ...changes })
  expect(models.get(id)?.apiKey).toBe(key)
})

test('a key goes to no other host than its own', async () => {
  await using other = await startModelServer([['x']])
  const models = service()
  const id = (await models.save(standalone)).activeId!
  // Only the address changes and no key is typed. Saving this throws, while testing it resolves to
  // `ok: false`; a caller has to handle both ways.
  const moved = { ...standalone, id, apiKey: '', baseURL: other.baseURL }
  await expect(models.save(moved)).rejects.toThrow('重新填写 API 密钥')
  expect(await models.test(moved)).toMatchObject({ ok: false, error: expect.stringContaining('重新填写') })
  // An error message alone wouldn't prove that the key stayed home; the other host must not have
  // been asked at all.
  expect(other.requests).toHaveLength(0)
  expect(models.get(id)).toMatchObject({ baseURL: standalone.baseURL, apiKey: 'key-1' })
})

test('the key of a connection through the backend stays with its provider and host', async () => {
  await using backend = await startBackendServer()
  const models = service(memoryCommon(), backend)
  const connection = { ...routed, apiKey: 'key-z', baseURL: 'http://z.example' }
  const id = (await models.save(connection)).activeId!
  const update = { ...connection, id, apiKey: '' }
  await expect(models.save({ ...update, baseURL: 'http://other.example' })).rejects.toThrow('重新填写 API 密钥')
  await models.save({ ...update, name: '改名' })
  expect(models.get(id)).toMatchObject({ name: '改名', apiKey: 'key-z' })
  // With another provider the old key has no meaning, so the save goes through and the key ends up
  // empty. With the same provider and a new host, as above, it is refused instead.
  await models.save({ ...update, provider: 'kimi', baseURL: 'http://other.example' })
  expect(models.get(id)?.apiKey).toBe('')
})

// Text that is no number and negative numbers become 0, and 9,000,000 is cut to the upper limit of
// 4,000,000. `undefined` says nothing about the window, so the 64,000 of the first save stays.
test.each([
  ['abc', 0],
  [0, 0],
  [-5, 0],
  [9_000_000, 4_000_000],
  [undefined, 64_000],
])('a context window of %s is saved as %s', async (contextWindow, saved) => {
  const models = service()
  await models.save({ ...standalone, contextWindow: 64_000 })
  const { configs } = await models.save({ ...standalone, contextWindow: contextWindow as number })
  expect(configs[0]!.contextWindow).toBe(saved)
})

// Users paste addresses with a slash or the full path at the end. Either way the request must
// arrive at `/v1/chat/completions`, with the path not doubled. The edited model is tested with the
// stored key, because the input has the `id` and an empty key.
test.each(['/', '/chat/completions'])('testing an edited connection whose address ends in %s', async end => {
  await using provider = await startModelServer(() => ['p'])
  const models = service()
  const id = (await models.save({ ...standalone, baseURL: provider.baseURL })).activeId!
  const edited = { ...standalone, id, model: 'glm-5', apiKey: '', baseURL: provider.baseURL + end }
  expect(await models.test(edited)).toEqual({ ok: true, models: ['glm-5'] })
  const { path, headers, body } = provider.requests[0]!
  expect([path, headers.authorization]).toEqual(['/v1/chat/completions', 'Bearer key-1'])
  expect(body).toEqual({ model: 'glm-5', messages: [{ role: 'user', content: 'ping' }], max_tokens: 1 })
})

test.each(['gpt-5', 'kimi-k2.6', 'qwen3-32b'] as const)('%s passes the test, whatever it refuses', async model => {
  // `'p'` is the answer only when `refusalOf` has no objection to the request. So a first refusal
  // mustn't end the test of a model that would accept another form of it.
  await using provider = await startModelServer(request => refusalOf(model, request) ?? 'p')
  const tested = { provider: 'p', model, apiKey: 'k', baseURL: provider.baseURL, api: '' }
  expect(await testDirectly(tested)).toEqual({ ok: true, models: [model] })
})

// The dot in these patterns stops at a line break, so a hint has to start on the line right after
// the server's words. The pattern for 429 ends with the JSON and thereby forbids a hint. Status
// 200 is no success by itself: a web page or foreign JSON fails too. Only the silent server gets a
// timeout of its own, 300 ms, to end soon.
test.each<[string, Reply, RegExp, timeoutMs?: number]>([
  ['401', { status: 401, error: 'no' }, /^HTTP 401：\{.*no.*\n（提示：HTTP 401 通常表示 API 密钥无效或未填写正确）$/],
  ['403', { status: 403, error: 'no' }, /^HTTP 403：.*\n（提示：该地址可能不是 API 接口地址/],
  ['404', { status: 404, error: 'no' }, /^HTTP 404：.*\n（提示：该地址可能不是 API 接口地址/],
  ['429', { status: 429, error: 'slow' }, /^HTTP 429：\{"error":\{"message":"slow"\}\}$/],
  ['a web page with status 200', { body: '<html>x' }, /^HTTP 200：<html>x\n（提示：该地址可能不是 API 接口地址/],
  ['JSON that is no answer', { body: '{"ok":true}' }, /^HTTP 200：.*\n（提示：/],
  ['a cut connection', [{ cut: true }], /^other side closed$/],
  ['silence', [{ stall: true }], /^请求超时/, 300],
])('a failed test says what may be wrong: %s', async (_what, reply, error, timeoutMs) => {
  await using provider = await startModelServer([reply])
  const tested = { provider: 'p', model: 'm', apiKey: 'k', baseURL: provider.baseURL, api: '' }
  expect(await testDirectly(tested, timeoutMs)).toEqual({ ok: false, error: expect.stringMatching(error) })
})

test('a server without encryption is told by its address', async () => {
  await using provider = await startModelServer([])
  // The server speaks plain HTTP, so an encrypted connection to it fails before any request is
  // read; hence it has no replies prepared.
  const baseURL = provider.baseURL.replace('http:', 'https:')
  const tested = await service().test({ ...standalone, baseURL })
  expect(tested).toEqual({ ok: false, error: expect.stringContaining('请把 https:// 改为 http://') })
})

// `localhost:11434/v1` is the tricky row: a URL parser accepts it, taking `localhost:` for the
// scheme, so parsing alone doesn't find the mistake. Names under `.invalid` are reserved and don't
// resolve. The free port is looked up while the tests are being collected, and nobody listens on
// it.
test.each([
  ['lacks its beginning', 'a.example/v1', /^地址无效/],
  ['lacks its beginning and has a port', 'localhost:11434/v1', /^地址无效/],
  ['was copied with its quotation marks', '"https://a.example/v1"', /^地址无效/],
  ['leads nowhere', 'http://nowhere.invalid/v1', /（提示：找不到该地址的服务器/],
  ['has nobody who answers', `http://127.0.0.1:${await freePort()}/v1`, /（提示：该地址没有程序应答/],
])('an address that %s is named as the reason', async (_what, baseURL, error) => {
  expect(await service().test({ ...standalone, baseURL })).toEqual({ ok: false, error: expect.stringMatching(error) })
})

test('an update that the disk refuses changes nothing in memory either', async () => {
  const store = memoryCommon()
  const models = service(store)
  await models.save(standalone)
  const before = models.list()
  store.storeWrite = () => {
    throw new Error('磁盘已满')
  }
  // Built after `storeWrite` was replaced, as the earlier service still holds the working one.
  // Both a refused save and a refused removal must leave the list as it was, or memory and disk
  // would disagree until the next start.
  const full = new ModelsService({ ...store, dsh: new DshClient(() => 1), getEdition: () => 'dev' })
  await expect(full.save({ ...standalone, name: '新' })).rejects.toThrow('磁盘已满')
  await expect(full.remove(before.activeId!)).rejects.toThrow('磁盘已满')
  expect(full.list()).toEqual(before)
})

test('providers routed through the backend each get their own key', async () => {
  await using backend = await startBackendServer()
  const models = service(memoryCommon(), backend)
  await models.save({ ...routed, apiKey: 'key-z', baseURL: 'http://z.example' })
  const { configs } = await models.save({ ...routed, provider: 'kimi', model: 'k2', apiKey: 'key-k' })
  // The first connection was told to the backend when it was saved, being active at once. The
  // second is told when it is chosen.
  await models.setActive(configs[1]!.id)
  const [zRef, kRef] = backend.payloads('credentials.set')
  expect([zRef.value, kRef.value]).toEqual(['key-z', 'key-k'])
  expect(zRef.ref).not.toBe(kRef.ref)
  // The settings carry the reference under which a key was stored, not the key. A connection
  // without a window is announced with 128,000, and one without an address leaves `baseURL` out.
  expect(backend.payloads('settings.update')).toEqual([
    {
      ns: 'llm-pi-ai',
      patch: {
        providers: {
          'zai-coding-cn': {
            baseURL: 'http://z.example',
            models: [{ id: 'glm-4.7', name: 'glm-4.7', contextWindow: 128_000 }],
            apiKeyEnv: zRef.ref,
          },
        },
      },
    },
    {
      ns: 'llm-pi-ai',
      patch: {
        providers: { kimi: { models: [{ id: 'k2', name: 'k2', contextWindow: 128_000 }], apiKeyEnv: kRef.ref } },
      },
    },
  ])
})

test("the backend's own provider keeps its names, and its key when none is given", async () => {
  await using backend = await startBackendServer()
  const models = service(memoryCommon(), backend)
  const input = { ...routed, provider: 'deepseek-official', model: 'deepseek-chat', contextWindow: 64_000 }
  await models.save(input)
  // Compares all requests, not just the settings: without a key there must be no
  // `credentials.set`, which would overwrite the key that the backend already has. This provider
  // also has a namespace and a key name of its own, and its models stand directly in the patch.
  expect(backend.requests.map(({ method, payload }) => [method, payload])).toEqual([
    [
      'settings.update',
      {
        ns: 'llm-deepseek',
        patch: { models: [{ id: 'deepseek-chat', name: 'deepseek-chat', contextWindow: 64_000 }] },
      },
    ],
  ])
  await models.save({ ...input, apiKey: 'key-d' })
  expect(backend.payloads('credentials.set')).toEqual([{ ref: 'DEEPSEEK_API_KEY', value: 'key-d' }])
})

test('while no backend runs, a connection to it is refused and the others can be used and removed', async () => {
  await using backend = await startBackendServer()
  const store = memoryCommon()
  const { configs } = await service(store, backend).save(routed)
  // Same store, but no backend any more. The active connection is a routed one, so the refused
  // edit below must leave it at `glm-4.7`.
  const models = service(store)
  await expect(models.save({ ...routed, model: 'new', id: configs[0]!.id })).rejects.toThrow()
  expect(models.getActive()?.model).toBe('glm-4.7')
  await models.save(standalone)
  await expect(models.remove(models.list().configs[1]!.id)).resolves.toMatchObject({ configs: [{ name: '乙' }] })
  await models.save(standalone)
  // Removes the active connection; the one that is left takes its place.
  expect(await models.remove(configs[0]!.id)).toMatchObject({ configs: [{ name: '甲' }] })
  expect(models.getActive()?.name).toBe('甲')
})

test('a routed connection is tested through the backend, in a session that is gone afterwards', async () => {
  await using backend = await startBackendServer({
    'session.models': () => ({ groups: [{ models: [{ id: 'deepseek-chat' }] }], failures: [{ message: '没有密钥' }] }),
    'llm.discoverModels': ({ provider }) => {
      if (provider === 'bad') throw new BackendRefusal('unknown-provider', '没有这个供应商')
      return { models: [{ id: 'a' }, { name: 'b' }, {}] }
    },
  })
  const models = service(memoryCommon(), backend)
  const own = { provider: 'deepseek-official', model: 'deepseek-chat' }
  expect(await models.test(own)).toEqual({ ok: true, models: ['deepseek-chat'] })
  expect(await models.test({ ...own, model: 'x' })).toEqual({ ok: false, error: '没有密钥' })
  // Waited for, since a session may be disposed of after the result is returned. Two tests ran,
  // one of them failed, and both sessions must go.
  await vi.waitFor(() => expect(backend.payloads('session.dispose')).toHaveLength(2))
  // Other providers are asked through `llm.discoverModels`. An entry is listed by its `id`, else
  // by its `name`, and one with neither is dropped. The result is good although `glm-4.7` isn't
  // among the models.
  expect(await models.test({ ...routed, apiKey: 'k' })).toEqual({ ok: true, models: ['a', 'b'] })
  expect(backend.payloads('llm.discoverModels')).toEqual([
    { settingsNs: 'llm-pi-ai', provider: 'zai-coding-cn', apiKey: 'k' },
  ])
  expect(await models.test({ ...routed, provider: 'bad' })).toEqual({
    ok: false,
    error: '没有这个供应商',
    code: 'unknown-provider',
  })
})

/** A backend that offers two models and names one as its default. */
async function offeringBackend() {
  // The handlers read this object at each call, so a test changes the backend's default by
  // assigning `state.model` while the server runs.
  const state = { model: 'one', keys: ['QUORVANE_MODEL_KEY'] }
  const backend = await startBackendServer({
    'llm.models': () => ({
      groups: [{ id: 'zai', name: '智谱', models: [{ id: 'one', contextWindow: 64_000 }, { id: 'two' }] }],
    }),
    'settings.describe': () => ({
      namespaces: [{ ns: 'agent-default-model', value: { provider: 'zai', model: state.model } }],
    }),
    'credentials.describe': ({ refs }) => ({
      credentials: Object.fromEntries(
        refs.filter((ref: string) => state.keys.includes(ref)).map((ref: string) => [ref, { configured: true }]),
      ),
    }),
  })
  // The spread takes over own properties only. The server's disposer has to be one of them, or
  // `await using` would throw on the result.
  return { ...backend, state }
}

test("a sync lists the backend's models once and leaves the user's own alone", async () => {
  await using backend = await offeringBackend()
  const models = service(memoryCommon(), backend)
  await models.save({ ...standalone, provider: 'zai', model: 'two' })
  // Two at once and one more afterwards must not add `one` twice. The backend's `two` isn't added
  // at all, because the user has a connection with that provider and model.
  await Promise.all([models.syncFromHarness(), models.syncFromHarness()])
  const { configs } = await models.syncFromHarness()
  expect(configs).toMatchObject([
    { name: '甲', standalone: true, fromHarness: false, contextWindow: 0 },
    { name: '智谱（one）', provider: 'zai', fromHarness: true, keyConfigured: true, contextWindow: 64_000 },
  ])
  expect(configs).toHaveLength(2)
})

test("the backend's default becomes active when nothing is, and when it changes, but undoes no choice", async () => {
  await using backend = await offeringBackend()
  const store = memoryCommon()
  const models = service(store, backend)
  await models.syncFromHarness()
  expect(models.getActive()?.model).toBe('one')

  await models.save(standalone)
  const own = models.list().configs.find(({ name }) => name === '甲')!
  await models.setActive(own.id)
  // For a restarted service `one` is still the default that was seen before, not a new one. Were
  // that forgotten with the restart, each start would undo the user's choice.
  await service(store, backend).syncFromHarness()
  await models.syncFromHarness()
  expect(models.getActive()?.name).toBe('甲')

  backend.state.model = 'two'
  await models.syncFromHarness()
  expect(models.getActive()?.model).toBe('two')
})

test('the first default ever seen replaces no active connection', async () => {
  await using backend = await offeringBackend()
  const models = service(memoryCommon(), backend)
  await models.save(standalone)
  await models.syncFromHarness()
  expect(models.getActive()?.name).toBe('甲')
})

test('a choice holds though the backend makes it its default, and the user has the same model twice', async () => {
  await using backend = await offeringBackend()
  const models = service(memoryCommon(), backend)
  await models.save({ ...standalone, provider: 'zai', model: 'two' })
  // This sync makes `one` the known default. Without it, `two` would later be the first default
  // ever seen, which replaces nothing anyway, and the test would prove little.
  await models.syncFromHarness()
  const { configs } = await models.save({ ...routed, provider: 'zai', model: 'two' })
  const twin = configs.find(({ standalone, model }) => !standalone && model === 'two')!
  await models.setActive(twin.id)
  backend.state.model = 'two'
  // Two entries now fit the new default by provider and model. The active one is among them and
  // has to stay, rather than the first that matches.
  expect((await models.syncFromHarness()).activeId).toBe(twin.id)
})

test("a model of the backend's that was removed stays away, though the backend goes on offering it", async () => {
  await using backend = await offeringBackend()
  const store = memoryCommon()
  const models = service(store, backend)
  const { configs } = await models.syncFromHarness()
  await models.remove(configs[0]!.id)
  await models.syncFromHarness()
  await models.save(standalone)
  const restarted = await service(store, backend).syncFromHarness()
  // The removal is remembered in the store, so `one` stays away after a restart too, even though
  // it is the backend's default.
  expect(restarted.configs.map(({ model }) => model)).toEqual(['two', 'glm-4.5'])
})

/** A backend that keeps keys, and whose default is the model that it was told of last. It takes its time. */
async function keepingBackend() {
  const held = new Map<string, string>()
  let value = {}
  const backend = await startBackendServer({
    'settings.update': async ({ patch }) => {
      // Reads the first provider of a patch and its first model, so it serves only for settings
      // that stand under `providers`.
      const [provider, { models }] = Object.entries<ReturnType<typeof JSON.parse>>(patch.providers)[0]!
      value = { provider, model: models[0].id }
      // The new default can be read before the update has been answered. These 20 ms give other
      // calls time to come in between.
      await new Promise(resolve => setTimeout(resolve, 20))
    },
    'settings.describe': () => ({ namespaces: [{ ns: 'agent-default-model', value }] }),
    'credentials.set': ({ ref, value }) => void held.set(ref, value),
    'credentials.describe': ({ refs }) => ({
      credentials: Object.fromEntries(refs.map((ref: string) => [ref, { configured: held.has(ref) }])),
    }),
  })
  return { ...backend, held }
}

test("what a sync writes into the backend is nobody's choice, also when two run at once", async () => {
  await using backend = await keepingBackend()
  const models = service(memoryCommon(), backend)
  await models.save({ ...routed, provider: 'first', apiKey: 'key' })
  await models.syncFromHarness()
  const { configs } = await models.save(standalone)
  const { id } = configs.find(({ standalone }) => standalone)!
  await models.setActive(id)
  // None of these becomes active, so they wait for a sync. Writing them moves the backend's
  // default from `first` to one of them, and a sync that took this for the user's wish would
  // switch away from `id`.
  for (const provider of ['a', 'b', 'c']) await models.save({ ...routed, provider, apiKey: 'key' })
  await Promise.all([models.syncFromHarness(), models.syncFromHarness()])
  expect((await models.syncFromHarness()).activeId).toBe(id)
})

test('the key that was saved last is the one that the backend keeps, though a sync is still sending another', async () => {
  await using backend = await keepingBackend()
  const models = service(memoryCommon(), backend)
  await models.save(standalone)
  await models.save({ ...routed, apiKey: 'old' })
  const sync = models.syncFromHarness()
  // Makes sure that the save falls into the middle of the sync: the backend has the update for
  // `old` and is still holding back its answer.
  await vi.waitFor(() => expect(backend.payloads('settings.update')).toHaveLength(1))
  await models.save({ ...routed, apiKey: 'new' })
  await sync
  await models.syncFromHarness()
  // One value in all: `old` is neither the last one written nor left behind under another
  // reference.
  expect([...backend.held.values()]).toEqual(['new'])
})

test('a connection that was chosen while no backend ran is told to the next one', async () => {
  await using backend = await keepingBackend()
  const store = memoryCommon()
  const models = service(store, backend)
  await models.save({ ...routed, apiKey: 'key-1' })
  const { configs } = await models.save({ ...routed, model: 'other', apiKey: 'key-2' })
  // The call fails because nobody can be told, but the choice is stored. The next sync therefore
  // sends `key-2`, which takes the place of `key-1`, as both belong to one provider.
  await expect(service(store).setActive(configs[1]!.id)).rejects.toThrow()
  await service(store, backend).syncFromHarness()
  expect([...backend.held.values()]).toEqual(['key-2'])
})

test('connections that were never active reach the backend with the next sync, and leave the active one alone', async () => {
  await using backend = await keepingBackend()
  const models = service(memoryCommon(), backend)
  // Answers with the keys that this one sync has sent, leaving out those from saves and earlier
  // syncs.
  const sync = async () => {
    const before = backend.payloads('credentials.set').length
    await models.syncFromHarness()
    return backend
      .payloads('credentials.set')
      .map(({ value }) => value)
      .slice(before)
  }
  await models.save({ ...routed, provider: 'a', apiKey: 'key-a' })
  await models.save({ ...routed, provider: 'a', model: 'other', apiKey: 'key-a2' })
  await models.save({ ...routed, provider: 'b', apiKey: 'key-b' })
  // `key-a` went out when it was saved, as the active one. `key-a2` is held back, since it would
  // replace the key that the active connection of provider `a` needs. That leaves `key-b`.
  expect(await sync()).toEqual(['key-b'])
  await models.save({ ...routed, provider: 'b', name: '改名' })
  expect(await sync()).toEqual([])
  await models.save({ ...routed, provider: 'b', apiKey: 'key-b2' })
  expect(await sync()).toEqual(['key-b2'])

  // Another backend has taken the place of this one.
  backend.held.clear()
  // `credentials.describe` now reports no key as configured, so both are sent again, `key-b2` in
  // its latest form and still without `key-a2`.
  expect(await sync()).toEqual(['key-a', 'key-b2'])
})

test('a backend that answers nothing leaves the list as it was', async () => {
  const models = service()
  await models.save(standalone)
  // An unreachable backend is no error for a sync; it resolves with the list as it stands.
  expect(await models.syncFromHarness()).toEqual(models.list())
})

test('the client edition knows only connections of its own', async () => {
  await using backend = await offeringBackend()
  const store = memoryCommon()
  const full = service(store, backend)
  await full.syncFromHarness()
  await full.save(standalone)
  const client = service(store, backend, 'client')
  // In the shared store the active connection is the backend's `one`, which this edition doesn't
  // list. It must fall back to one that it does list, so that `activeId` and `getActive()` agree.
  expect(await client.syncFromHarness()).toMatchObject({ configs: [{ name: '甲' }], activeId: client.getActive()!.id })
  expect(client.getActive()?.name).toBe('甲')
  await expect(client.save(routed)).rejects.toThrow('不支持「后台同步」')
  expect(await client.test(routed)).toMatchObject({ ok: false, error: expect.stringContaining('客户版') })
})
