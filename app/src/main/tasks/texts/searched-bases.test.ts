/*
 * Runs whole tasks against a local model server and judges the search by what arrives in the
 * requests, so choosing bases, searching and wording the instruction are tested together. Every
 * test lays out a folder of documents, starts the bases on it and switches vectors off before a
 * task runs. What the user sees is checked apart from that, through the hits on the steps and the
 * events of the chat.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { documentBase, writeFiles } from '../../../../test/support/knowledge-bases'
import { startModelServer } from '../../../../test/support/model-server'
import { taskRunner } from '../../../../test/support/task-runner'

test('a step is shown its own agent’s bases, or what was chosen for the task, and never others in their place', async () => {
  const { start, folder } = await documentBase({ '价格.md': '钢筋单价是四千元。' })
  const kb = start()
  kb.setVectorEnabled(false)
  // Both bases speak of 钢筋, so a search in the wrong one would find something too. 员工 stands only
  // in this one and 四千元 only in the default one, which shows where a passage came from.
  const root = writeFiles(join(folder, '人事'), {
    '工资.md': Array.from({ length: 30 }, (_, index) => `# 员工${index}\n\n员工${index}的钢筋工资是${index}元。`).join(
      '\n\n',
    ),
  })
  const { id: salaries } = (await kb.create({ name: '人事', root })).kbs[1]!
  // One agent has a base of its own, one has none and so falls back to the task's kb_default, and
  // one is bound to an id that no longer exists, which must not make it fall back.
  const agents = [
    { id: '人事', name: '人事', modelConfigId: 'm1', description: '', kbIds: [salaries] },
    { id: '翻译', name: '翻译', modelConfigId: 'm1', description: '' },
    { id: '旧', name: '旧', modelConfigId: 'm1', description: '', kbIds: ['deleted'] },
  ]
  // A later step searches with the answer of the step before it. This answer repeats the question,
  // so all three steps look for the same words, and it contains none of the signs looked for
  // below.
  await using server = await startModelServer(() => '钢筋工资')
  const { finish } = taskRunner({ ...server, agents, deps: { kb } })
  const told = async (kbEnabled = true) => {
    // The server keeps adding to one array. Emptied here, it holds only the requests of this call,
    // one per agent in the order of agentIds.
    server.requests.length = 0
    const request = {
      mode: 'multi',
      agentIds: ['人事', '翻译', '旧'],
      message: '钢筋工资',
      kbEnabled,
      kbIds: ['kb_default'],
    }
    const { steps } = await finish(request)
    const sees = server.requests.map(({ body }) =>
      ['员工', '四千元', '【尚未配置】'].filter(sign => JSON.stringify(body.messages).includes(sign)),
    )
    return { steps, sees }
  }
  const { steps, sees } = await told()
  expect(sees).toEqual([['员工'], ['四千元'], ['【尚未配置】']])
  expect(steps[0]!.kbHits[0]).toMatchObject({ file: join(root, '工资.md'), text: expect.stringContaining('元。') })
  expect(steps[2]!.events.map(({ data }) => data.text)).toContainEqual(
    expect.stringContaining('Agent「旧」绑定的知识库有 1 个已不存在'),
  )
  // The task's switch also overrules an agent's own bases, and then the missing base isn't
  // mentioned to the model either.
  expect((await told(false)).sees).toEqual([[], [], []])

  // Switched off for everybody, also after a restart.
  kb.close(salaries, 'everybody')
  expect(start().isClosed(salaries)).toBe(true)
  // The agent's list is filtered only after it was found not to be empty. With its one base closed
  // it searches nothing, instead of falling back to kb_default.
  expect((await told()).sees[0]).toEqual([])
})

test('a base whose folder is gone is missed aloud, by the model and in the chat', async () => {
  const { start, root } = await documentBase({ '价格.md': '钢筋单价是四千元。' })
  const kb = start()
  kb.setVectorEnabled(false)
  // Removed only after the start, so the base is still registered while its folder is gone.
  rmSync(root, { recursive: true })
  await using server = await startModelServer(() => '好')
  const { finish, eventsOf } = taskRunner({ ...server, deps: { kb } })
  const { id, steps } = await finish({ message: '钢筋单价', kbIds: ['kb_default'] })
  const told = server.requests[0]!.body.messages[0]!.content
  expect(told).toMatch(/⚠️ 知识库「默认知识库」：找不到知识库文件夹/)
  // 未命中 would tell the model that a search took place and found nothing.
  expect(told).not.toContain('未命中')
  expect(eventsOf(id).flatMap(({ kbNotes }) => kbNotes ?? [])).toEqual([expect.stringContaining('找不到知识库文件夹')])
  expect(steps[0]!.kbRoot).toBe('')
})

test('a model learns that it sees a few passages of many', async () => {
  const people = Object.fromEntries(
    Array.from({ length: 75 }, (_, index) => [`${index}.md`, `第${index}人有一级建造师证。`]),
  )
  const { start } = await documentBase(people)
  const kb = start()
  kb.setVectorEnabled(false)
  await using server = await startModelServer(() => '好')
  await taskRunner({ ...server, deps: { kb } }).finish({ message: '谁有一级建造师证', kbIds: ['kb_default'] })
  expect(server.requests[0]!.body.messages[0]!.content).toContain(
    '最相关的 5 个片段，所选知识库共有 75 个文件、75 个片段',
  )
})

test('the next round’s question is searched with what it goes on from', async () => {
  // The manuals differ only in the machine's name. 保修期多长 alone fits all nine equally well, so the
  // right file can be found only through the name in an earlier request.
  const manual = (name: string) => `# ${name} 压装机\n\n## 保修\n保修期自开机起算。`
  const machines = Array.from({ length: 9 }, (_, index) => `KM-3${index}0`)
  const { start } = await documentBase(Object.fromEntries(machines.map(name => [`${name}.md`, manual(name)])))
  const kb = start()
  kb.setVectorEnabled(false)
  await using server = await startModelServer(() => '好')
  const { finish } = taskRunner({ ...server, deps: { kb } })
  const kbIds = ['kb_default']
  const { id } = await finish({ message: 'KM-370 滤芯怎么换？', kbIds })
  // A round without any subject lies in between. Earlier requests are handed over newest first,
  // here 谢谢 and then the one that names KM-370, so the search must look past the latest.
  await finish({ message: '谢谢', kbIds, continueTaskId: id })
  const { steps } = await finish({ message: '保修期多长？', kbIds, continueTaskId: id })
  expect(steps.at(-1)!.kbHits[0]!.file).toMatch(/KM-370\.md$/)
})
