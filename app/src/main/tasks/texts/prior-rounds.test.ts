/*
 * Checks how earlier rounds are retold to the next one within a number of tokens.
 * buildPriorContext tells requests and results, earlierFilesText the files that came of them. Both
 * get plain objects with just the fields they read, and the paths under /out are never created.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { estimateTokens } from '../../../system/util'
import type { LiveStep } from '../records'
import { noTokens } from '../totals'
import { buildPriorContext, earlierFilesText } from './prior-rounds'

const step = (round: number, agentName: string, output: string, ended: Partial<LiveStep> = {}) =>
  ({ round, agentName, output, status: 'done', error: '', ...ended }) as LiveStep

test('the earlier rounds are told with requests, results and what went wrong', () => {
  // A step without a name is called 步骤, and an output of blanks counts as none. Only the stopped
  // step that isTextOnly gets the note on unfinished text. The request of round 3 is the current
  // one and must not appear.
  const steps = [
    step(1, '甲', '大纲'),
    step(1, '乙', '写到一半', { status: 'stopped', error: '用户手动停止', isTextOnly: true }),
    step(2, '', '', { status: 'failed', error: '余额不足' }),
    step(2, '丙', ' '),
  ]
  expect(buildPriorContext({ round: 3, steps, roundMsgs: ['写标书', '继续', '这一轮'], message: '写标书' }, 9000)).toBe(
    `〔第 1 轮〕用户要求：写标书
〔第 1 轮〕执行结果：
【甲】
大纲

【乙】该步未成功（已停止）：用户手动停止
写到一半
（↑ 这段正文没有写完。要继续写它时，请从头写出完整正文，已有的部分照抄）

---

〔第 2 轮〕用户要求：继续
〔第 2 轮〕执行结果：
【步骤】该步未成功（失败）：余额不足

【丙】（无文本输出）`,
  )
  expect(buildPriorContext({ round: 1, steps: [], roundMsgs: ['写标书'], message: '写标书' }, 9000)).toBe('')
})

test('a request counts although its round came to no step, or its steps are no longer kept', () => {
  const requests = { round: 3, roundMsgs: ['写标书', '补充工期', '继续'], message: '写标书' }
  // Round 2 has a request but no step, so a placeholder stands for its result.
  const stopped = buildPriorContext({ ...requests, steps: [step(1, '甲', '大纲')] }, 9000)
  expect(stopped).toMatch(/补充工期\n〔第 2 轮〕执行结果：\n（没有留下执行结果）$/)
  const archived = buildPriorContext(
    { ...requests, steps: [], archived: { round: 2, output: '第二稿…', tokens: noTokens() } },
    9000,
  )
  expect(archived).toContain('写标书')
  expect(archived).toMatch(/补充工期\n〔第 2 轮〕执行结果：\n第二稿…$/)
})

test('the last result comes whole where there is room, its end always, and the oldest go first', () => {
  const steps = Array.from({ length: 8 }, (_, index) =>
    step(index + 1, `第${index}步`, `开头${index}${'字'.repeat(9000)}结尾${index}`),
  )
  const told = (room: number) =>
    buildPriorContext({ round: 9, steps, roundMsgs: [], message: '请求'.repeat(9000) }, room)
  // The newest result fits whole. Round 7 gets what is left and loses its middle, after which too
  // little remains for round 6, so the text opens with the omission note.
  const text = told(12_200)
  // The omission note isn't counted against the room, hence the slack of 100.
  expect(estimateTokens(text)).toBeLessThan(12_300)
  expect(text).toContain(steps[7]!.output)
  expect(text).toContain('开头6')
  expect(text).toContain('结尾6')
  expect(text).not.toContain('开头5')
  expect(text).toMatch(/^…/)
  // Even the newest result is cut here, but keeps its end, which tells how far the work has come.
  expect(told(1000)).toContain('结尾7')
})

const filesIn = (folder: string, names: readonly string[]) => names.map(name => join(folder, name))

test('files of earlier rounds are listed, most worked on first', () => {
  const projectDir = '/out/任务'
  const files = filesIn(projectDir, ['附件.md', '图.png', '方案.docx'])
  const recorded = (...names: string[]) => filesIn(projectDir, names).map(path => ({ path, name: '' }))
  const artifactsByRound = { 1: recorded('附件.md', '方案.docx'), 2: recorded('方案.docx'), 3: recorded('方案.docx') }
  // 方案.docx was recorded in three rounds and 附件.md in one, which decides their order. The picture
  // is no result file, so it is only named under its folder.
  expect(earlierFilesText({ projectDir, artifactsByRound }, files, 1000)).toBe(
    `- ${files[2]} （第 1 轮生成，第 2/3 轮更新）\n- ${files[0]} （第 1 轮生成）\n- 输出目录 中的 1 个 .png 文件：图`,
  )
})

test('of hundreds of files each is named, and of too many at least their number', () => {
  // 300 is above the 40 files that get a line with their path. The names are sorted numerically,
  // so 2 comes before 10 as in this list.
  const names = Array.from({ length: 300 }, (_, index) => `录用通知_${index + 1}号`)
  const files = filesIn(
    '/out/通知',
    names.map(name => `${name}.docx`),
  )
  const told = earlierFilesText({ projectDir: '/out', artifactsByRound: null }, files, 5000)
  expect(told).toBe(`- 通知 中的 300 个 .docx 文件：${names.join('、')}`)
  // Names that no longer fit are counted, so the total stays known.
  expect(earlierFilesText({ projectDir: '/out', artifactsByRound: null }, files, 500)).toMatch(/300 个.*…另有 \d+ 个（/)
})
