/** The real script, with a stand-in for the library that loads the model. */
import { once } from 'node:events'
import { readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { unitVectorOf } from '../../../../../test/support/embeddings-server'
import { freePort } from '../../../../../test/support/free-port'
import { documentBase, STAND_IN_MODEL, vectorsAre, writeFiles } from '../../../../../test/support/knowledge-bases'
import { scratchDir } from '../../../../../test/support/scratch'
import { resolveAppPath } from '../../../../system/folders'
import { runProcess } from '../../../../system/processes'
import { findPython } from '../../../../system/python'
import { DEFAULT_MODEL, EmbedClient } from '.'
import { LOG_FILE, readState, resolveServiceScript } from './local-service'

afterEach(() => void vi.unstubAllEnvs())

/**
 * Each call has a home of its own, and with it a state file and a log. The stubbed variables hold
 * for the whole process, so a second machine replaces them; `home` is therefore handed to the
 * client as well.
 */
async function machine(usualPort?: number) {
  const home = scratchDir()
  const environment = { HOME: home, USERPROFILE: home, PYTHONPATH: STAND_IN_MODEL, PYTHONDONTWRITEBYTECODE: '1' }
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  const options = { appRoot: join(resolveAppPath(), 'app'), home, port: usualPort ?? (await freePort()) }
  const client = (more = {}) => new EmbedClient({ ...options, getVectorConfig: () => ({}), log: () => {}, ...more })
  // The service is launched detached and would outlive the test.
  onTestFinished(async () => void (await client().shutdown()))
  const said = () => readFileSync(join(home, LOG_FILE), 'utf8')
  return { ...options, client, said, loads: () => said().match(/loading/g)?.length }
}

test('one service is started for all who ask, and a search that misses it brings it back', async () => {
  const { client, loads, said } = await machine()
  const embed = client()
  // The first two calls share one `start`; the other client launches a process of its own. That
  // the model is loaded only once shows that the surplus process gives way.
  const services = await Promise.all([embed, embed, client()].map(each => each.warm({ waitMs: 60_000 })))
  expect(services).toMatchObject(Array(3).fill({ model: DEFAULT_MODEL, dim: 64 }))
  const texts = Array.from({ length: 300 }, (_, place) => `第${place}段`)
  const progress: number[] = []
  expect(await embed.embedDocs(texts, { onProgress: done => progress.push(done) })).toEqual(texts.map(unitVectorOf))
  expect(progress).toEqual([256, 300])
  // Half a surrogate pair is sent as U+FFFD. The 64 zeros expected back also show that `normalize`
  // doesn't divide by 0.
  expect(await embed.embedQuery('\ud83d')).toEqual(new Float32Array(64))
  expect(loads()).toBe(1)

  const kb = (await documentBase({ 'a.md': '塔吊限载' })).start({ embed })
  await kb.restoreOrBuild()
  await vectorsAre('ready', kb)
  const mode = async () => (await kb.searchMany('塔吊', ['kb_default']))[0]!.mode
  expect(await embed.shutdown()).toBe(true)
  // Waits for the old service's last words, so that the searches below can't still reach it. The
  // first then finds keywords only, and later ones are hybrid again once a second load is done.
  await expect.poll(said).toContain('向量服务已结束')
  await expect.poll(mode).toBe('keyword')
  await expect.poll(mode).toBe('hybrid')
  expect(loads()).toBe(2)
})

test('each user has a service of their own, and nobody else can ask it or end it', async () => {
  const one = await machine()
  await one.client().warm({ waitMs: 60_000 })
  // The same port but another home: this user finds no state file, and has to get a service
  // although the port is taken.
  const other = await machine(one.port)
  expect(await other.client().warm({ waitMs: 60_000 })).toMatchObject({ model: DEFAULT_MODEL })
  expect(other.loads()).toBe(1)
  const { secret, port } = readState(one.home)!
  // The mask leaves the permission bits: only the owner may read or write the file with the
  // secret.
  expect([port, statSync(join(one.home, '.torlin_service.json')).mode & 0o777]).toEqual([one.port, 0o600])
  for (const path of ['shutdown', 'embed_query']) {
    // The bare secret in the header isn't enough, not even for `shutdown`. The query at the end
    // shows that the service is still running.
    const headers = { 'X-Oltrane-Proof': secret }
    const answer = await fetch(`http://127.0.0.1:${port}/${path}`, { method: 'POST', headers })
    expect(answer.status).toBe(401)
  }
  await one.client().embedQuery('塔吊')
})

// In the first case `JSON.stringify` drops the undefined secret, so `readState` finds no service.
// In the second the state is complete, and the stranger has to fail the introduction.
test.each([
  ['an older version has left its address', undefined],
  ['a service was killed', 'a'.repeat(64)],
])('a stranger on the port hears no text, though %s', async (_what, secret) => {
  const heard: string[] = []
  const stranger = createServer((request, response) => {
    heard.push(request.url!)
    // Claims to be healthy with the right model, so a plain health check would accept it. Its
    // `dim` of 1 tells it apart from the real service's 64.
    response.end(JSON.stringify({ ok: true, model: DEFAULT_MODEL, dim: 1, vec: [1] }))
  })
  await once(stranger.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void stranger.close())
  const { client, home, port } = await machine((stranger.address() as AddressInfo).port)
  writeFiles(home, { '.torlin_service.json': JSON.stringify({ host: '127.0.0.1', port, secret }) })
  await expect(client().embedQuery('机密')).rejects.toThrow('向量服务未就绪')
  expect(await client().warm({ waitMs: 60_000 })).toMatchObject({ dim: 64 })
  expect(await client().embedQuery('塔吊')).toEqual(unitVectorOf('塔吊'))
  // `/health` may be asked of anyone; a path that carries text must not show up.
  expect(heard.filter(path => path !== '/health')).toEqual([])
})

test('it ends when nobody asks', async () => {
  const places = await machine()
  const args = ['--model', 'm', '--port', String(places.port), '--idle-timeout', '0.2']
  const { code, stdout } = await runProcess(findPython(), [resolveServiceScript(places)!, ...args])
  expect([code, String(stdout)]).toEqual([0, expect.stringContaining('已就绪')])
})

test('one that was warmed, never asked and has ended is no failure', async () => {
  const { client, said } = await machine()
  const embed = client()
  await embed.warm()
  await expect.poll(said).toContain('已就绪')
  // The log says ready, but this client hasn't asked since, so it still counts as warming. Another
  // client sends the shutdown, which leaves the end to be noticed by `_watch` alone.
  expect(embed.warming).toBe(true)
  await client().shutdown()
  await expect.poll(() => embed.warming).toBe(false)
  expect(embed.lastError).toBe(null)
})

test('what keeps it from starting is said without waiting', async () => {
  const { client, home } = await machine()
  const reasonOf = async (embed = client()) => {
    // Ten minutes of patience: the test would run out of time if `warm` waited for its deadline
    // instead of the end of the process.
    expect(await embed.warm({ waitMs: 600_000 })).toBeUndefined()
    expect(embed.warming).toBe(false)
    return embed.lastError
  }
  expect(await reasonOf(client({ appRoot: home }))).toContain('未找到向量服务脚本')
  vi.stubEnv(
    'PYTHONPATH',
    writeFiles(join(home, 'broken'), { 'sentence_transformers.py': 'raise OSError("no\\nweights")' }),
  )
  // `lastLine` passes on a single line, so the break inside the error has to arrive as a space for
  // the reason to be whole.
  expect(await reasonOf()).toBe('启动向量服务失败：向量模型加载失败：OSError: no weights')
  vi.stubEnv('PYTHON', join(home, 'python3'))
  vi.stubEnv('PATH', home)
  expect(await reasonOf()).toMatch(/^启动向量服务失败：这里需要 Python/)
})
