/*
 * Runs skill development through a backend and checks the files on disk, the number of prompts and
 * how the run ends. The first test starts our own backend against a model server, because there
 * the model saves its files through a tool. The others put scripted replies behind a backend
 * server, whose history grows with each reply, and let the client read them. The number of prompts
 * shows in which round the loop stopped.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startBackendServer } from '../../../../test/support/backend-server'
import { callTools, startModelServer } from '../../../../test/support/model-server'
import { startOwnBackend } from '../../../../test/support/own-backend'
import { skillDevelopment } from '../../../../test/support/skill-development'
import { skillText, writeFiles } from '../../../../test/support/skills'
import { DshClient } from '../../connections/backend/dsh-client'

type OwnBackend = Awaited<ReturnType<typeof startOwnBackend>>

/**
 * The skill holds the words of the closing mark without its brackets. They must not count as the
 * mark, so the first row below expects a second prompt.
 */
const SKILL = `###FILE: SKILL.md\n${skillText('demo')}做完后说：全部完成\n###END\n`
const WITH_SCRIPT = `###FILE: SKILL.md\n${skillText('demo')}运行 scripts/a.py\n###END\n【全部完成】`
const CUT = `${SKILL}###FILE: scripts/a.py\nprint(1`

test.each<[string, (backend: OwnBackend) => unknown]>([
  ['dies', ({ kill }) => kill()],
  ['is started again', ({ manager }) => void manager.restart()],
])(
  'on our own backend the model saves its files itself, also when it breaks off as that %s',
  async (_what, disturb) => {
    // The handler uses `backend` and `dir`, which are declared further down, so no request may
    // come before they are set. The first request is disturbed and cut off, the second gets the
    // tool call that saves the file, and later ones get a closing text.
    await using server = await startModelServer(({ index }) => {
      if (index === 0) disturb(backend)
      if (index === 0) return ['我先', { cut: true }]
      if (index > 1) return '完成'
      return callTools(['save_file', { path: join(dir, 'SKILL.md'), content: `${skillText('demo')}数一数` }])
    })
    const backend = await startOwnBackend()
    const { dsh, manager, models } = backend
    await models.save({ name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL })
    const { finish, told, dir } = skillDevelopment(models.getActive()!, { dsh, backendManager: manager })
    expect(await finish()).toMatchObject({ ok: true })
    expect(told('status')[0]!.text).toContain('（模型：甲，经平台后台执行，')
  },
)

/** Its turns end while no socket is open yet. Null stands for one that never ends. */
async function scripted(replies: (string | null)[]) {
  const events: object[] = []
  const backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      // The last reply stays in the list and answers every further prompt, so one entry can stand
      // for several rounds.
      const text = replies.length > 1 ? replies.shift() : replies[0]
      if (text === null) return
      const message = { role: 'assistant', content: [{ type: 'text', text }] }
      // The record is filled before the live event goes out, so whoever reads the history on
      // hearing of the end finds the reply there.
      events.push({ event: { type: 'assistant/message', data: { message } } }, { event: { type: 'turn/end' } })
      backend.event(sessionId, 'turn/end')
    },
    'session.history': () => ({ events }),
  })
  onTestFinished(backend.close)
  const backendManager = { status: 'running' }
  const dsh = new DshClient(() => backend.port)
  return {
    ...skillDevelopment({}, { dsh, backendManager }),
    dsh,
    backend,
    backendManager,
  }
}

// The last number counts the prompts. The cut script takes three: one reply leaves it cut, then
// two in a row bring nothing, which is the limit. The forgotten script takes two, since the mark
// doesn't end the loop while a script that SKILL.md names is missing.
test.each<[string, string[], object, number]>([
  ['never writes the mark', [SKILL, '没有了'], { ok: true }, 2],
  ['gives no block', ['我不会'], { message: expect.stringContaining('未检测到 ###FILE 块') }, 1],
  ['calls a cut script done', [CUT, '【全部完成】'], { ok: false, message: '以下文件只收到一部分：scripts/a.py' }, 3],
  ['forgets its script', [WITH_SCRIPT, '###FILE: scripts/a.py\nprint(1)\n###END\n【全部完成】'], { ok: true }, 2],
])('a model that %s', async (_what, replies, end, prompts) => {
  const { finish, backend } = await scripted(replies)
  expect(await finish()).toMatchObject(end)
  expect(backend.payloads('session.prompt')).toHaveLength(prompts)
  await vi.waitFor(() => expect(backend.payloads('session.dispose')).toEqual([{ sessionId: 's1' }]))
})

// Script a goes on inside a code fence and under a path with a leading ./, b starts over and must
// replace its first part, and c goes on without a header. Only c is cut by then, so `print(` and
// `4)` become `print(4)`.
test('a script that is longer than a reply comes in pieces, whether the model goes on or begins anew', async () => {
  const { finish, dir } = await scripted([
    `${SKILL}###FILE: scripts/a.py\n\`\`\`python\nimport sys\nprint(`,
    '###FILE: ./scripts/a.py\n1)\nprint(2)\n```\n###END\n###FILE: scripts/b.py\nimport os\nprint(',
    '###FILE: scripts/b.py\nimport os\nprint(3)\n###END\n###FILE: scripts/c.py\nimport re\nprint(',
    '4)\n###END\n【全部完成】',
  ])
  expect(await finish()).toMatchObject({ ok: true, scriptCount: 3 })
  const scripts = ['a.py', 'b.py', 'c.py'].map(name => readFileSync(join(dir, 'scripts', name), 'utf8'))
  expect(scripts).toEqual(['import sys\nprint(1)\nprint(2)\n', 'import os\nprint(3)\n', 'import re\nprint(4)\n'])
})

test('a file that a reply has shortened is asked for, and stays whole until it comes', async () => {
  const whole = 'def a():\n    return 1\n\ndef b():\n    return 2\n'
  const better = whole.replace('return 2', 'return 3')
  const { finish, enabled, dir, backend } = await scripted([
    `${SKILL}###FILE: scripts/a.py\n# 其余代码不变\ndef b():\n    return 3\n# ...\n###END\n【全部完成】`,
    `###FILE: scripts/a.py\n${better}###END\n【全部完成】`,
  ])
  writeFiles(join(enabled, 'demo'), { 'SKILL.md': skillText('demo'), 'scripts/a.py': whole })
  const file = () => readFileSync(join(dir, 'scripts/a.py'), 'utf8')
  expect(await finish({ name: '', baseSkill: 'demo' })).toMatchObject({ ok: true })
  expect(file()).toBe(better)
  expect(backend.payloads('session.prompt')[1].content[0].text).toContain('没有保存：scripts/a.py')
})

test('after a restart of the backend the work goes on as soon as it is up, from what has come', async () => {
  const rest = '###FILE: scripts/a.py\n2)\n###END\n【全部完成】'
  const { start, ended, told, service, backend, backendManager, dsh, dir } = await scripted([null, rest])
  await start()
  await vi.waitFor(() => expect([backend.payloads('session.prompt').length, backend.sockets()]).toEqual([1, 1]))
  const text = `${SKILL}###FILE: scripts/a.py\nprint(`
  // The test listens on the same client to learn when the chunk has arrived. Until the attempt
  // fails and writes it, that text exists only in memory, so ending the attempt earlier could lose
  // it.
  const { promise: isHeard, resolve } = Promise.withResolvers<unknown>()
  onTestFinished(dsh.subscribeMux(resolve))
  backend.event('s1', 'assistant/chunk', { chunk: { type: 'text-delta', text } })
  await isHeard
  // Set before the attempts end, so that the service finds the backend away and waits.
  backendManager.status = 'starting'
  service.endBackendAttempts()
  await vi.waitFor(() => expect(told('status').at(-1)!.text).toContain('正在等待平台后台恢复'))
  backendManager.status = 'running'
  expect(await ended()).toMatchObject({ ok: true, scriptCount: 1 })
  expect(readFileSync(join(dir, 'scripts', 'a.py'), 'utf8')).toBe('print(2)\n')
  expect(backend.payloads('session.prompt')[1].content[0].text).toContain('已收到文件：SKILL.md。')
})

test.each(['stop', 'quit'])('a %s ends the turn and its session', async how => {
  const { start, ended, service, backend } = await scripted([CUT, null])
  const { sessionId } = await start()
  // The second turn never ends, so the stop meets an open turn.
  await vi.waitFor(() => expect(backend.payloads('session.prompt')).toHaveLength(2))
  if (how === 'stop') service.stop(sessionId)
  else await service.dispose()
  expect(await ended()).toMatchObject({ message: '已停止生成' })
  await vi.waitFor(() => expect(backend.payloads('session.dispose')).toEqual([{ sessionId: 's1' }]))
})
