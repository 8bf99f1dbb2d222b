/*
 * Checks what a round is said to have brought, from its steps alone: an answer, a reason for
 * having none, or nothing at all.
 */
import { expect, test } from 'vitest'
import type { TaskStep } from '../../../shared/tasks'
import { resultOfRound } from './result-view'

/**
 * The cast lets a step carry just the three fields that resultOfRound reads.
 */
const step = (status: string, output = '', error = '') => ({ status, output, error }) as TaskStep

// Each row holds a description, the steps in order and the expected result.
test.each([
  ['the last answer counts', [step('done', '甲'), step('done', '乙')], { output: '乙' }],
  ['a blank one does not', [step('done', '甲'), step('done', ' \n')], { output: '甲' }],
  ['nor what a failed step had begun', [step('done', '甲'), step('failed', '半')], { output: '甲' }],
  ['a failure tells its reason', [step('failed', '', '密钥无效')], { note: '该轮执行失败：', reason: '密钥无效' }],
  ['a stop', [step('stopped', '半')], { note: '该轮任务被停止' }],
  ['done without a text', [step('done')], { note: '该轮无文本输出' }],
  ['no step', [], undefined],
])('what a round has brought: %s', (_what, steps, result) => {
  expect(resultOfRound(steps)).toEqual(result)
})
