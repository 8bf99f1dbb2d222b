/*
 * Pins down which paths are picked out of an answer and which of them end up in a note. The path
 * rules get their platform as an argument, so both sets run on any system, while the disk checks
 * use files made in scratch folders. One test sends a scripted answer and reply through a whole
 * task.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { noteText } from '../step-notes'
import { claimedPaths, fileClaimsIn, verifyClaimedFiles } from './claimed-files'

// A plain match stops at the first blank, so the fourth row needs the step's folder: the end at
// v1.20 is shorter than that folder, and 李 娜.docx is the first to go beyond it.
test.each([
  ['已保存到 D:\\out\\报告.docx）。', ['D:\\out\\报告.docx']],
  ['见 `D:\\out\\b.md`、D:\\out\\a.docx。D:\\out\\a.docx', ['D:\\out\\b.md', 'D:\\out\\a.docx']],
  ['D:/out/报告.docx', []],
  ['已存到 D:\\改名 (新)，v1.20 版\\李 娜.docx（3 页）和 a.md', ['D:\\改名 (新)，v1.20 版\\李 娜.docx']],
  ['在 D:\\out 目录下的 a.docx', ['D:\\out']],
])('paths that an answer names on Windows: %s', async (text, paths) => {
  expect(await claimedPaths(text, 'D:\\改名 (新)，v1.20 版', 'win32')).toEqual(paths)
})

test.each([
  ['已保存到 /home/u/报告.docx）。', ['/home/u/报告.docx']],
  ['文件：/home/u/报告.docx，请查看', ['/home/u/报告.docx']],
  ['见 https://example.com/a/b.html 和/或 1/2/3.txt', []],
])('paths that an answer names elsewhere: %s', async (text, paths) => {
  expect(await claimedPaths(text, '', 'linux')).toEqual(paths)
})

test('nothing is said of an answer about real files, whatever their folder is called', async () => {
  // The .10 is tried as the end of a file's name first; nothing exists there, so the search goes
  // on to 报告.docx.
  const folder = join(scratchDir(), '简历 v2.10，全部（共 3 份）')
  mkdirSync(folder)
  writeFileSync(join(folder, '报告.docx'), 'PK')
  const output = `已保存：${join(folder, '报告.docx')}`
  expect(await verifyClaimedFiles(output, { standalone: true, workDir: folder })).toEqual([])
})

test('a missing file is reported, with files of its name that do exist', async () => {
  const folder = scratchDir()
  // Namesakes are looked for four folders down, so the copy in 5 stays out of the hint. MD matches
  // md because names are compared in lower case.
  const near = join(folder, '1/2/3/4')
  mkdirSync(join(near, '5'), { recursive: true })
  for (const place of [near, join(near, '5')]) writeFileSync(join(place, '报告.MD'), '')
  const claimed = join(folder, '别处/报告.md')
  const notes = await verifyClaimedFiles(`已保存：${claimed}`, { skillIds: ['s'], workDir: folder })
  const output = notes.map(noteText).join()
  expect(output).toContain(`结果核验：以下文件路径在本机并不存在`)
  expect(output.split('\n').filter(line => line.startsWith('- '))).toEqual([
    `- ${claimed}`,
    `- ${join(near, '报告.MD')}`,
  ])
  expect(output).toContain('任务使用了技能')
})

// In the second row the sentence alone would make both paths count as claimed; the reply 1 leaves
// only the first.
test.each<[string, string, string[]]>([
  ['重启后请查看 /srv/logs/relay.log。', 'none', []],
  ['已保存到 /srv/out/a.docx，日志在 /srv/logs/relay.log。', '1', ['/srv/out/a.docx']],
  ['已保存到 /srv/out/a.docx，日志在 /srv/logs/relay.log。', '/srv/out/a.docx', ['/srv/out/a.docx']],
  ['请把配置写进 /etc/relay/relay.conf。', '看不出来', []],
])('only what an answer says to have written is missed: %s %s', async (answer, reply, missing) => {
  await using server = await startModelServer([[answer], [reply]])
  const { steps } = await taskRunner(server).finish({ message: '怎么看日志？' })
  expect(steps[0]!.notes).toMatchObject(missing.length > 0 ? [{ kind: 'missing-files', paths: missing }] : [])
})

test('a document that can’t be read now isn’t called a text', async () => {
  // Its bytes can't be had, as when Word holds a file.
  const path = join(scratchDir(), '报告.docx')
  mkdirSync(path)
  expect(await verifyClaimedFiles(`已保存：${path}`)).toEqual([])
})

test('a text that calls itself a Word document is reported', async () => {
  const path = join(scratchDir(), '报告.docx')
  writeFileSync(path, '# 标题')
  expect(await verifyClaimedFiles(`已保存：${path}`)).toEqual([{ kind: 'no-word-files', paths: [path] }])
})

// The order status names no file, and 改为 without 已 tells of nothing done. An English full stop
// splits no sentence, so it stays.
test('only what is told of files is held against them', () => {
  const answer = '已更新订单状态。合同.docx 已修改，请核对！\n第二条改为三十日。\nThe report has been saved.'
  expect(fileClaimsIn(answer)).toEqual(['合同.docx 已修改，请核对', 'The report has been saved.'])
})
