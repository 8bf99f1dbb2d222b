/*
 * Pins which task wordings count as a review when a member depends on another's work: judging
 * chapters does, writing or merging them doesn't.
 */
import { expect, test } from 'vitest'
import { isReview } from './chapters'

test.each([
  ['审核各章并给出意见', true],
  ['核对三章内容，指出问题', true],
  ['挑错并提出修改建议', true],
  ['评估各章成果是否达标，编写评估报告', true],
  ['Check all chapters and write a list of problems', true],
  ['审核第一章，并编写第二章', false],
  ['审核并汇总各章', false],
  ['风险评估及应对措施清单', false],
  ['编写质量检查制度', false],
])('who is told "%s" reviews: %s', (task, reviews) => {
  expect(isReview({ task, dependsOn: ['m1'] })).toBe(reviews)
})
