/*
 * Checks wantsFile against requests in Chinese and English, some of which merely mention a file.
 */
import { expect, test } from 'vitest'
import { wantsFile } from './text-only'

test.each([
  ['把清单整理成 Excel', true],
  ['写一份投标方案，保存为 方案.docx', true],
  ['生成一个 Word 文档', true],
  ['Create a short Word document about safety', true],
  ['export the list to prices.xlsx', true],
  ['总结附件 合同.docx 的要点', false],
  ['这份文档讲了什么？', false],
  ['写一首诗', false],
  ['What does the file report.pdf say?', false],
])('%s asks for a file: %s', (request, expected) => {
  // The earlier 写成 Word must not count: the last message decides.
  expect(wantsFile({ roundMsgs: ['写成 Word', request], mainFile: null })).toBe(expected)
  // With a teamId the answer is false for every request.
  expect(wantsFile({ roundMsgs: [request], mainFile: null, teamId: 't' })).toBe(false)
})
