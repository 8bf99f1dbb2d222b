/*
 * Checks the report on a folder after a delivery, once through a whole task and once by calling
 * the check directly. The files of the first test are written while the model answers, so they
 * count as made during the work.
 */
import { readdirSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { writeFiles } from '../../../../test/support/skills'
import { taskRunner } from '../../../../test/support/task-runner'
import { checkDeliverables, describeReport } from './deliverables'

test('a video that nobody mentions and a recording of the screen are reported, and stay', async () => {
  const folder = scratchDir()
  const outDir = join(folder, 'out')
  // Of the four sessions only the first is a hit: its time can't be parsed, which rules nothing
  // out. The others are too old, in a folder that merely shares the beginning of its name, or
  // broken JSON.
  const session = (delivered_to: string, created_at: string) =>
    JSON.stringify({ delivered_to, created_at, duration: 29.6 })
  await using server = await startModelServer(() => {
    writeFiles(outDir, { '多余.MP4': 'x'.repeat(300_000), '产品宣传片.mp4': '', '_草稿.mp4': '', '素材/一.mp4': '' })
    writeFiles(join(folder, 'skills/screen-recorder/sessions'), {
      'now/state.json': session(join(outDir, '素材/一.mp4'), '不知何时'),
      'old/state.json': session(join(outDir, '旧.mp4'), '2020-01-01 08:00:00'),
      'beside/state.json': session(`${outDir}2/别处.mp4`, ''),
      'broken/state.json': '{',
    })
    // This contains 多余, yet the video is still reported: a stem under four characters counts as
    // mentioned only with its ending.
    return '已做好产品宣传片，没有多余的。'
  })
  writeFiles(outDir, { '旧.mp4': '' })
  utimesSync(join(outDir, '旧.mp4'), 1, 1)
  const { finish, eventsOf } = taskRunner({ baseURL: server.baseURL, folder })
  const { id, deliverCheck, status } = await finish({ outDir })
  expect([status, deliverCheck?.unexpected, deliverCheck?.recorder]).toEqual(['done', 1, 1])
  expect(deliverCheck?.text.split('\n').filter(line => line.includes('·'))).toEqual([
    '  · 一.mp4（，录制 30 秒）',
    '  · 多余.MP4（0.3 MB）',
  ])
  expect(eventsOf(id).at(-2)).toEqual({ taskId: id, stepIndex: -1, deliverCheck })
  expect(readdirSync(outDir)).toHaveLength(5)
})

test('of many files the newest are named', async () => {
  const dir = scratchDir()
  for (let number = 1; number <= 8; number++) {
    writeFiles(dir, { [`${number}.wav`]: '' })
    utimesSync(join(dir, `${number}.wav`), number, number)
  }
  // The sessions are looked for in the scratch folder, so that no real recordings get into the
  // result.
  const text = describeReport(await checkDeliverables({ dir, sessionsRoot: dir }))
  expect(text).toMatch(/有 8 个视频\/音频文件没有出现在交付说明里（下列只列最近 5 个）：\n {2}· 8\.wav\n/)
})
