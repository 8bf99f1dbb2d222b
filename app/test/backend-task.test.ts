/**
 * Tasks on a model that stands in the platform's own agent backend, beside the same ones on a standalone model, with
 * every process and connection as in real use.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, type Piece, type Script, startModelServer } from './support/model-server'
import { startOwnBackend } from './support/own-backend'
import { scratchDir } from './support/scratch'
import { taskRunner } from './support/task-runner'
import { paragraphsOf, writeDocx } from './support/word'

async function routedTasks(script: Script) {
  const server = await startModelServer(script)
  const { manager, dsh, models, kill } = await startOwnBackend()
  await models.save({ name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL })
  const runner = taskRunner({ model: models.getActive()!, deps: { dsh, backendManager: manager } })
  return {
    ...runner,
    server,
    manager,
    kill,
    async [Symbol.asyncDispose]() {
      await runner.run.dispose()
      await server.close()
    },
  }
}

type Tasks = Awaited<ReturnType<typeof routedTasks>>

const restart = async ({ manager, run }: Tasks) => {
  const isUp = manager.restart()
  // Others may begin at this moment, as a team's next member does.
  const { id } = run.startTask({ mode: 'manual', message: '另一件事' })
  await isUp
  await expect.poll(() => run.getTask(id).status).toBe('done')
}

test.each([
  ['is killed', async ({ kill }: Tasks) => void kill()],
  ['is restarted', restart],
])('what a step does is the same as on a standalone model when the backend %s meanwhile', async (_what, disturb) => {
  const folder = scratchDir()
  const script = join(folder, 'send.py')
  writeFileSync(script, "import smtplib, sys\nopen(sys.argv[1], 'a').write('sent')")
  const tell = (road: string, during: () => Promise<void>): Script => {
    async function* answer(): AsyncGenerator<Piece> {
      yield '第一句。'
      await during()
      yield '第二句。'
    }
    return ({ body: { messages } }) => {
      if (JSON.stringify(messages).includes('另一件事')) return '好'
      return messages.at(-1)!.role === 'tool'
        ? answer()
        : callTools(['run_script', { script, args: [join(folder, road)] }])
    }
  }
  const params = { message: '寄信', skillIds: ['信'] }
  await using server = await startModelServer(tell('standalone', async () => {}))
  const twin = await taskRunner(server).finish(params)
  await using tasks: Tasks = await routedTasks(tell('routed', () => disturb(tasks)))
  const task = await tasks.finish(params)
  const seen = ({ status, error, finalText, steps }: typeof task) => {
    const events = steps[0]!.events.map(({ type, data }) => [type, data.name, data.chunk?.text])
    return { status, error, finalText, events, calls: steps[0]!.outsideCalls?.map(({ state }) => state) }
  }
  expect(seen(task)).toEqual(seen(twin))
  expect(seen(task)).toMatchObject({ status: 'done', finalText: '第一句。第二句。', calls: ['done'] })
  expect(readFileSync(join(folder, 'routed'), 'utf8')).toBe('sent')
})

test('a step whose backend has died still knows which version of the main document its model has seen', async () => {
  const folder = scratchDir()
  const [path, script] = [writeDocx(join(folder, '合同.docx'), ['原文']), join(folder, 'edit.py')]
  writeFileSync(script, `import docx\nd = docx.Document()\nd.save(${JSON.stringify(path)})`)
  await using tasks: Tasks = await routedTasks(({ index }) => {
    if (index === 0) tasks.kill()
    if (index === 0) writeDocx(path, ['同事的版本'])
    return index < 2 ? callTools(['run_script', { script }]) : '完成'
  })
  const { id } = tasks.run.startTask({ mode: 'manual', message: '改', attachments: [{ name: 'x', path }] })
  await tasks.seen(id, 'taskEnd')
  expect(paragraphsOf(path)).toEqual(['同事的版本'])
})

test('without anything bound to it a step hears of files in a few words, and the rules once it uses them', async () => {
  await using tasks = await routedTasks(({ index }) =>
    index < 2 ? callTools(['save_file', { path: `${index}.md`, content: '甲' }]) : '已保存',
  )
  const task = await tasks.finish({ message: '写两份文件' })
  expect(task.artifacts.map(({ name }) => name).sort()).toEqual(['0.md', '1.md'])
  const { messages, tools } = tasks.server.requests[2]!.body
  expect(JSON.stringify(tools).length).toBeLessThan(700)
  const results = messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content).rules)
  expect(results).toEqual([expect.stringContaining('append=true'), undefined])
})

test('such a step still keeps the original of what it writes over', async () => {
  const folder = scratchDir()
  const [path, script] = [join(folder, '清单.txt'), join(folder, 'edit.py')]
  writeFileSync(path, '原文')
  writeFileSync(script, `open(${JSON.stringify(path)}, 'w').write('新')`)
  await using tasks = await routedTasks(['好', callTools(['run_script', { script }]), '好'])
  const notes = async (message: string) =>
    (await tasks.finish({ message, attachments: [{ name: '清单.txt', path }] })).steps[0]!.notes
  expect(await notes('写了什么？')).toEqual([])
  const [note] = (await notes('改成新的')) as { paths: string[] }[]
  expect([readFileSync(path, 'utf8'), readFileSync(note!.paths[0]!, 'utf8')]).toEqual(['新', '原文'])
})
