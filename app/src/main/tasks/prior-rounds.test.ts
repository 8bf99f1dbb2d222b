/*
 * Checks how the rounds before the current one are put into words for the next: their requests and
 * results as text, and the files they left behind. The text is built from plain objects that carry
 * just the fields that are read, so no task has to run. The listing of files looks at the disk, so
 * its test creates real files in a scratch folder and deletes one again.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { estimateTokens } from '../../system/util'
import { buildPriorContext, priorArtifactText } from './prior-rounds'
import type { LiveStep, LiveTask } from './records'

/**
 * A step is done and without error unless the last argument says otherwise.
 */
const step = (round: number, agentName: string, output: string, ended: Partial<LiveStep> = {}) =>
  ({ round, agentName, output, status: 'done', error: '', ...ended }) as LiveStep

test('the earlier rounds are told with requests, results and what went wrong', () => {
  const steps = [
    step(1, '甲', '大纲'),
    step(1, '乙', '写到一半', { status: 'stopped', error: '用户手动停止' }),
    step(2, '', '', { status: 'failed', error: '余额不足' }),
    step(2, '丙', ' '),
  ]
  // The third request belongs to the round that is about to run, so it must not appear.
  expect(buildPriorContext({ round: 3, steps, roundMsgs: ['写标书', '继续', '这一轮'], message: '写标书' })).toBe(
    `〔第 1 轮〕用户要求：写标书
〔第 1 轮〕执行结果：
【甲】
大纲

【乙】该步未成功（已停止）：用户手动停止
写到一半

---

〔第 2 轮〕用户要求：继续
〔第 2 轮〕执行结果：
【步骤】该步未成功（失败）：余额不足

【丙】（无文本输出）`,
  )
  expect(buildPriorContext({ round: 1, steps: [], roundMsgs: ['写标书'], message: '写标书' })).toBe('')
})

test('a request counts although its round came to no step, or its steps are no longer kept', () => {
  const requests = { round: 3, roundMsgs: ['写标书', '补充工期', '继续'], message: '写标书' }
  const stopped = buildPriorContext({ ...requests, steps: [step(1, '甲', '大纲')] })
  expect(stopped).toMatch(/补充工期\n〔第 2 轮〕执行结果：\n（没有留下执行结果）$/)
  const archived = buildPriorContext({ ...requests, steps: [], summary: '第二稿…' })
  expect(archived).toContain('写标书')
  expect(archived).toMatch(/补充工期\n〔第 2 轮〕执行结果：\n第二稿…$/)
})

test('when the earlier rounds are too long, the oldest go first', () => {
  // Each result is cut to 2200 tokens by itself. Two of that size fit into 6000, a third doesn't.
  const steps = Array.from({ length: 8 }, (_, index) =>
    step(index + 1, `第${index}步`, `结果${index}${'字'.repeat(9000)}`),
  )
  const text = buildPriorContext({ round: 9, steps, roundMsgs: [], message: '请求'.repeat(9000) })
  // The note about what was left out isn't charged to the budget of 6000, hence the margin.
  expect(estimateTokens(text)).toBeLessThan(6100)
  expect(text).toContain('结果7')
  expect(text).toContain('结果6')
  expect(text).not.toContain('结果0')
  expect(text).toMatch(/^…/)
})

test('result files of earlier rounds are listed, most worked on first', () => {
  const projectDir = scratchDir()
  // Shares the project folder's whole path as a prefix, yet lies beside it: comparing the
  // beginnings of strings would let its file in.
  const neighbour = `${projectDir}-2`
  const file = (name: string) => ({ path: join(projectDir, name), name })
  const names = ['附件.md', '方案.docx', '图.png', '删了.docx']
  for (const name of names) writeFileSync(join(projectDir, name), '')
  rmSync(join(projectDir, '删了.docx'))
  const artifactsByRound = {
    1: [...names.map(file), { path: join(neighbour, 'x.md'), name: 'x.md' }],
    2: [file('方案.docx')],
    3: [file('方案.docx')],
  }
  // The picture is missing for its ending, the deleted file because it no longer exists. Three
  // rounds put 方案.docx before 附件.md, which has one.
  expect(priorArtifactText({ projectDir, artifactsByRound } as unknown as LiveTask)).toBe(
    `- ${join(projectDir, '方案.docx')} （第 1 轮生成，第 2/3 轮更新）\n- ${join(projectDir, '附件.md')} （第 1 轮生成）`,
  )
})
