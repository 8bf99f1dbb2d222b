/*
 * Checks which requests count as asking for a file, and what becomes of an answer that brings
 * none. The first test calls wantsFile on hand-made rounds; the others run whole tasks against a
 * scripted model server that replies in order. Where requests are counted, the count shows whether
 * a model was asked once more.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { callTools, type Reply, startModelServer } from '../../../../test/support/model-server'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf } from '../../../../test/support/word'
import type { Round } from '../round'
import { wantsFile } from './wanted-files'

// A making word has to come before a file word: 整理成 and then Excel match, while 合同.docx after 总结
// has no such word before it. 另存 is enough alone.
test.each([
  ['把清单整理成 Excel', true],
  ['写一份投标方案，保存为 方案.docx', true],
  ['生成一个 Word 文档', true],
  ['Create a short Word document about safety', true],
  ['export the list to prices.xlsx', true],
  ['翻译成英文，另存一份', true],
  ['总结附件 合同.docx 的要点', false],
  ['这份文档讲了什么？', false],
  ['写一首诗', false],
  ['What does the file report.pdf say?', false],
])('%s asks for a file: %s', (request, expected) => {
  const roundOf = (task: object) => ({ task, number: 1, params: { message: request }, options: {} }) as Round
  expect(wantsFile(roundOf({}))).toBe(expected)
  // The team is looked at before the words, so even the rows that expect true give false here.
  expect(wantsFile(roundOf({ teamId: 't' }))).toBe(false)
})

test.each<[string, Reply[], string[], string]>([
  [
    'saves it then',
    [callTools(['save_file', { path: '方案.docx', content: '方案' }]), '已保存'],
    ['方案.docx'],
    '已保存',
  ],
  ['says that none is wanted', ['不用。'], [], '方案如下'],
  ['says so in other words', ['您只是在问方法，没有要文件。', 'no'], [], '方案如下'],
  ['only claims it', ['已保存为 Word 文档。', 'yes'], [], '方案如下\n\n⚠️ 结果核验：本步没有生成或改动文件'],
  [
    'can’t be reached any more',
    Array(2).fill({ status: 401, error: 'no' }),
    [],
    '方案如下\n\n⚠️ 结果核验：本步没有生成或改动文件',
  ],
])('a model that only answers is reminded of the file, and %s', async (_what, replies, files, output) => {
  await using server = await startModelServer(['方案如下', ...replies])
  const message = '写一份方案，保存为 Word 文档'
  const task = await taskRunner(server).finish({ message, skillIds: ['写作'] })
  expect([readdirSync(task.projectDir), task.finalText]).toEqual([files, output])
  // One request for the first answer and one for each reply of the row: a question too many or too
  // few fails here.
  expect(server.requests).toHaveLength(1 + replies.length)
})

test('a model that only claims to have changed a file is told so once, and then does it', async () => {
  const rename = callTools(['save_file', { path: '名单.txt', content: '李四' }])
  await using server = await startModelServer(['好的，已修改并保存到 名单.txt。', rename, '张三已改成李四。'])
  const task = await taskRunner(server).finish({ message: '把张三改成李四', skillIds: ['写作'] })
  expect([readdirSync(task.projectDir), task.finalText]).toEqual([['名单.txt'], '张三已改成李四。'])
  expect(server.requests[1]!.body.messages.at(-1)!.content).toContain('没有改动或保存任何文件')
})

test('a stop while a model is reminded of the file leaves its answer as it was, and "继续" still wants the file', async () => {
  await using server = await startModelServer(['方案如下', ['好的，', { stall: true }], '方案在上面', '不用'])
  const { run, finish, seen, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写一份方案，保存为 Word 文档', skillIds: ['写作'] })
  // The stop has to fall into the reminder, when the first answer is complete and the second has
  // only begun.
  await vi.waitUntil(() => eventsOf(id).some(({ event }) => event?.data.chunk?.text === '好的，'))
  await run.stopTask(id)
  expect(await seen(id, 'taskEnd')).toMatchObject({ taskEnd: { status: 'stopped' } })
  const { steps } = await finish({ message: '继续', continueTaskId: id, skillIds: ['写作'] })
  expect(steps.map(({ output }) => output)).toEqual(['方案如下', '方案在上面'])
  // "继续" itself matches no file request. The fourth request, answered with 不用, comes from the wish
  // of the earlier round.
  expect(server.requests).toHaveLength(4)
})

test.each<[string, string, string[], string, string[]]>([
  [
    'names it',
    '翻成英文，另存一份',
    ['好的：\n【交付0000：Notice.docx】\n# Notice\n\nClosed.\n【完0000】'],
    'Notice.docx',
    ['Notice', 'Closed.'],
  ],
  [
    'only answers',
    '写一份通知，保存为 Word 文档',
    ['以下是通知。\n\n# 停电通知\n\n周二停电。', '3-5'],
    '停电通知.docx',
    ['停电通知', '周二停电。'],
  ],
  ['has only a question', '写一份通知，保存为 Word 文档', ['哪天停电？', 'none'], '', []],
  ['is asked for none', '通知应当写些什么？', ['时间和地点。'], '', []],
])('a model without tools makes a file that its user wants, and %s', async (_what, message, replies, name, lines) => {
  await using server = await startModelServer(({ index, body }) => {
    // The four digits that mark a delivered file are known only from the request, so the replies
    // are written with 0000 and get the real ones here. With 4821 in the request, 【完0000】 is sent
    // as 【完4821】.
    const [, sign = ''] = /【交付(\d{4})/.exec(JSON.stringify(body.messages)) ?? []
    return [replies[index]!.replace(/(?<=【(?:交付|完))0000/g, sign)]
  })
  const { projectDir } = await taskRunner(server).finish({ message })
  expect(readdirSync(projectDir)).toEqual(name ? [name] : [])
  if (name) expect(paragraphsOf(join(projectDir, name))).toEqual(lines)
  expect(server.requests).toHaveLength(replies.length)
})
