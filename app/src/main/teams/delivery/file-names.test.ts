/*
 * Tables of goals and proposed names pin down how file names are derived, including the fallbacks
 * to the team's name and to a default.
 */
import { expect, test } from 'vitest'
import { cleanContractFileName, targetDocName, wantsDocx } from './file-names'

// The first kind named in the goal wins, so 投标文件 comes before 技术标.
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
