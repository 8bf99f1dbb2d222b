/*
 * Checks which files extractArtifacts lists for a task and in what order. The files are really
 * written to scratch folders, because the listing asks the disk about each path. The tasks are
 * partial objects cast to LiveTask, with little more than what the listing reads.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { stepEvent } from '../model-loop/step-events'
import type { LiveTask } from './records'
import { extractArtifacts } from './task-views'

test('the files of a task are those that its tools name, in either shape, or its answers change, and that exist', () => {
  const folder = join(scratchDir(), '我的 任务')
  mkdirSync(folder)
  const file = (name: string) => {
    writeFileSync(join(folder, name), '')
    return join(folder, name)
  }
  // One path named twice gives one entry. The folder in the bash output exists too, but is dropped
  // because it is no file.
  const results = [
    { success: true, path: file('清单.md'), message: '已保存' },
    { success: true, path: file('清单.md'), message: '已追加' },
    { success: false, path: file('别人的.md'), message: '越界' },
    { success: true, path: join(folder, '已删除.md') },
    { name: 'bash', ok: true, output: `written to ${scratchDir()}, done` },
  ]
  const events = results.map(result => stepEvent('tool/result', result))
  // Only the changed copy under `at` is expected, not the user's original under `path`.
  const notes = [{ kind: 'worked-in-beside', path: file('合同.docx'), at: file('合同（已修改）.docx') }]
  const task = { steps: [{ events, notes }], artifactsByRound: null, projectDir: folder } as unknown as LiveTask
  const names = ['清单.md', '合同（已修改）.docx']
  expect(extractArtifacts(task)).toEqual(names.map(name => ({ name, path: join(folder, name) })))
})

test('what people open comes first, and scripts of a step stand last, or in a folder of their own', () => {
  const folder = scratchDir()
  mkdirSync(join(folder, '过程文件'))
  const names = ['报告.内容.md', 'gen.py', '图.png', '报告.docx', '过程文件/a.py', '过程文件/汇总.xlsx', '说明.md']
  const files = names.map(name => ({ name, path: join(folder, name) }))
  for (const { path } of files) writeFileSync(path, '')
  const listed = (teamId?: string) =>
    extractArtifacts({
      steps: [],
      artifactsByRound: { 1: files },
      teamId,
      projectDir: folder,
    } as unknown as LiveTask).map(({ name }) => name)
  // The draft 报告.内容.md ranks with the scripts because 报告.docx shares its stem. 汇总.xlsx ranks last
  // for its folder, but a.py, a script in there, is left out.
  expect(listed()).toEqual(['报告.docx', '说明.md', '图.png', '报告.内容.md', 'gen.py', '汇总.xlsx'])
  // With a teamId nothing is held back from the list.
  expect(listed('t')).toContain('a.py')
})
