/*
 * Runs a task against a scripted model server to check which refused saves end up in a step's
 * notes.
 */
import { mkdirSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, startModelServer } from '../../../../test/support/model-server'
import { taskRunner } from '../../../../test/support/task-runner'

test('a file that was refused is named whatever its model says, unless the step has saved it in the end', async () => {
  const save = callTools(['save_file', { path: '报告.md', content: '第一章' }])
  const replies = ['好', save, '报告.md 已保存。', save, save, '报告.md 已保存。']
  let path = ''
  await using server = await startModelServer(({ index }) => {
    // The save in reply 3 has already been refused because a folder bears the file's name.
    // Removing it before reply 4 lets that save succeed, which drops the refusal, so the last
    // round has no notes.
    if (index === 4) rmdirSync(path)
    return replies[index]!
  })
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ skillIds: ['写作'] })
  path = join(projectDir, '报告.md')
  mkdirSync(path, { recursive: true })
  const notes = async () => (await finish({ skillIds: ['写作'], continueTaskId: id })).steps.at(-1)!.notes
  expect(await notes()).toEqual([{ kind: 'not-written', paths: [path], reason: expect.stringContaining('文件夹') }])
  expect(await notes()).toEqual([])
})
