import { expect, test } from 'vitest'
import type { TeamAssignment } from '../round'
import { cleanContractFileName, fileOf, ownFiles, targetDocName, wantsDocx } from './file-names'

test.each([
  ['做投标文件里的技术标，要Word', true, '投标文件.docx'],
  ['写一份市场调研报告，生成docx', true, '写一份市场调研报告.docx'],
  ['请写：ABCD项目设计说明书.docx', true, 'ABCD项目设计.docx'],
  ['参考 a.DOC 写', true, '一_队-最终交付汇总.docx'],
  ['keyword 和 a.document 的报告', false, '一_队-最终交付汇总.docx'],
])('%s', (goal, isWord, name) => {
  expect([wantsDocx(goal), targetDocName(goal, '一/ 队')]).toEqual([isWord, name])
})

test.each([
  [undefined, '实施方案-锁定.txt'],
  ['大纲（含目录，分工）', '大纲.txt'],
  ['../a:b.md', '..ab.md'],
  ['a.abcdefghij', 'a.abcdefghij.txt'],
  ['(说明)', '实施方案-锁定.txt'],
])('a proposed file name: %s', (proposed, name) => {
  expect(cleanContractFileName(proposed)).toBe(name)
})

test('a member has what it was to deliver first, and neither a neighbour’s files nor the user’s', () => {
  const assignments = [['技术标.docx（含图）'], ['商务标']].map(deliverables => ({ deliverables }) as TeamAssignment)
  const round = { assignments, attachments: [fileOf('/in/招标.docx')], outDir: '/out' }
  const given = ['/in/招标.docx', '/out/图.png', '/out/商务标.docx', '/out/商务标.内容.md', '/out/技术标.docx'].map(
    fileOf,
  )
  expect(ownFiles(round, assignments[0]!.deliverables, given).map(({ name }) => name)).toEqual([
    '技术标.docx',
    '图.png',
  ])
})
