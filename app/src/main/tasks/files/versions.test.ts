/*
 * Runs two rounds of one task against a scripted model server, with an attachment that lies
 * outside the task's folder. The second round continues the first by its id, and so meets the
 * notes that the first has left in its steps.
 */
import { readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'

test('whoever still has the old contract is told where the changed one is, and once', async () => {
  const path = join(scratchDir(), '合同.txt')
  const lines = ['第一条 甲方付款。', '第二条 乙方供货。', '第三条 三十日内付清。']
  writeFileSync(path, lines.join('\n'))
  // oldOriginals passes over an original that was modified at or after the step's start, so this
  // one is dated far back, to 1000 seconds after the epoch.
  utimesSync(path, 1000, 1000)
  const save = (days: string) =>
    callTools(['save_file', { path: '合同.txt', content: lines.join('\n').replace('三十', days) }])
  await using server = await startModelServer([save('四十五'), '改好了。', save('六十'), '又改好了。'])
  const { finish } = taskRunner(server)
  const attachments = [{ name: '合同.txt', path }]
  const { id, projectDir, finalText } = await finish({ message: '付款改成45天', skillIds: ['写作'], attachments })
  const copy = join(projectDir, '合同.txt')
  expect(finalText).toContain(`新的内容在任务文件夹里的这一份：${copy}；你原来的文件没有改动：${path}`)
  const later = await finish({ message: '改成60天', skillIds: ['写作'], continueTaskId: id })
  expect([later.finalText.includes('你原来的文件'), readFileSync(copy, 'utf8')]).toEqual([
    false,
    lines.join('\n').replace('三十', '六十'),
  ])
})
