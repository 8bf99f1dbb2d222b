/*
 * Checks how readPlan copes with the loose ways in which models fill in a plan. Two tables vary
 * one field each, first dependsOn and then changedAttachment, and a last test covers single values
 * in place of lists. What can't be resolved must show up in openQuestions.
 */
import { expect, test } from 'vitest'
import type { TeamRecord } from '../../../shared/teams'
import { readPlan, resolveMember } from './plan-reply'

const TEAM = {
  members: ['甲', '乙', '丙'].map(name => ({ id: `m-${name}`, name, agentName: `${name}工` })),
} as TeamRecord

// The third assignment carries the value under test. "x1" is found as an entry's id, while "a2"
// matches no id and is taken as the second place, so 乙.
test.each<[unknown, string[]]>([
  [
    ['m-甲', '乙'],
    ['甲', '乙'],
  ],
  ['甲工', ['甲']],
  ['甲,乙', ['甲', '乙']],
  ['@甲、「乙」（造价）', ['甲', '乙']],
  [1, ['甲']],
  ['1,2', ['甲', '乙']],
  [
    ['步骤1', '第二步', 'a2'],
    ['甲', '乙', '乙'],
  ],
  ['任务1和任务2', ['甲', '乙']],
  [[{ memberId: 'm-甲', reason: '要用目录' }], ['甲']],
  ['x1', ['甲']],
  ['无', []],
  [null, []],
])('who is needed before, written as %j, is understood', (dependsOn, names) => {
  const assignments = ['甲', '乙', '丙'].map((name, index) => ({ id: `x${index + 1}`, memberId: name, task: '写' }))
  const plan = readPlan(TEAM, { assignments: [...assignments.slice(0, 2), { ...assignments[2], dependsOn }] })
  expect(plan.assignments[2]!.dependsOn).toEqual(names.map(name => resolveMember(TEAM, name)))
  expect(plan.openQuestions).toEqual([])
})

// null says that nothing is changed, but undefined lets the deliverables decide, hence 合同.docx.
// The picture is attached yet can't be changed. Two matches keep the first and raise one question.
test.each<[unknown, string | undefined, number]>([
  [null, undefined, 0],
  ['无', undefined, 0],
  ['《合同.docx》（修改）', '合同.docx', 0],
  ['合同.docx（修改）', '合同.docx', 0],
  ['D:\\资料\\合同.docx', '合同.docx', 0],
  ['照片.png', undefined, 0],
  [undefined, '合同.docx', 0],
  [['合同.docx', '报价.xlsx'], '合同.docx', 1],
  [{ file: '合同.docx', newName: '二月的合同' }, '二月的合同.docx', 0],
])('that %j is to be changed means %s', (changedAttachment, name, questions) => {
  const attachments = ['合同.docx', '报价.xlsx', '照片.png'].map(file => ({ name: file, path: `/a/${file}` }))
  const plan = readPlan(
    TEAM,
    { assignments: { memberId: '甲', task: '改', deliverables: ['合同.docx'] }, changedAttachment },
    [],
    attachments,
  )
  expect([plan.changes?.name, plan.openQuestions.length]).toEqual([name, questions])
})

test('a plan of one assignment needs no lists; who waits for somebody unknown is asked about', () => {
  const assignments = {
    memberId: '甲',
    task: ['写目录', '写正文'],
    dependsOn: '附录组',
    deliverables: { name: '甲.md', desc: '目录与正文' },
    forbidden: '无',
  }
  const plan = readPlan(TEAM, { assignments, openQuestions: '哪一版？' })
  expect(plan.assignments).toMatchObject([
    { task: '写目录\n写正文', dependsOn: [], deliverables: ['甲.md'], forbidden: [] },
  ])
  // The unknown 附录组 is left out of dependsOn and asked about, ahead of the model's own question.
  expect(plan.openQuestions).toEqual([expect.stringContaining('「甲」要等「附录组」的成果'), '哪一版？'])
  expect(plan.report).toContain('附录组')
})
