/*
 * Checks the numbers that keep a conversation within a model's window: where its size comes from,
 * what a provider's refusal tells of it, how texts and tool results are cut, and the bounds of the
 * settings. The expectations of the first test share one cache and depend on their order.
 */
import { expect, test, vi } from 'vitest'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { ctxLimitFromErrorText, getContextWindow, learnContextWindow } from './context-window'
import { clipToolResult, truncateToBudget } from './cut-texts'
import { maxToolRounds, toolResultCompactAfter, toolResultMaxChars } from './limits'

const connection = (rest: Partial<ModelConfig>) => ({ provider: 'p', model: 'm', ...rest }) as ModelConfig

test('a window is configured, listed by the agent backend or learned, and the learned one wins until the user names another', async () => {
  const rpc = vi.fn(async () => ({ groups: [{ id: 'p', models: [{ id: 'm', contextWindow: 65_536 }] }] }))
  const context = { ctxCache: new Map<string, number>(), deps: { dsh: { rpc: rpc as never } } }
  expect(await getContextWindow(context, connection({ model: 'other', standalone: true }))).toBe(128_000)
  expect(rpc).not.toHaveBeenCalled()
  expect(await getContextWindow(context, connection({}))).toBe(65_536)
  expect(await getContextWindow(context, connection({}))).toBe(65_536)
  // The second question was answered from the cache.
  expect(rpc).toHaveBeenCalledTimes(1)
  const configured = connection({ contextWindow: 128_000 })
  // 999 is too small to be believed: the answer is 0 and the configured 128,000 stays.
  expect(learnContextWindow(context, configured, 999)).toBe(0)
  expect(await getContextWindow(context, configured)).toBe(128_000)
  expect(learnContextWindow(context, configured, 37_120)).toBe(37_120)
  expect(await getContextWindow(context, configured)).toBe(37_120)
  // The learned 37,120 holds against the 128,000 it was learned under; a newly configured 64,000
  // wins over it.
  expect(await getContextWindow(context, connection({ contextWindow: 64_000 }))).toBe(64_000)
})

// Where a text has several numbers, the limit counts and not the size of the prompt: `n_ctx` 8192,
// not 14429. The last three give 0: a number too small, no number, and a limit on the answer
// rather than the window.
test.each([
  ["This model's maximum context length is 37120 tokens. However, your prompt contains 37121 tokens", 37_120],
  ['context window of 4096 tokens exceeded', 4096],
  ['prompt is too long: at most 200000 tokens', 200_000],
  ['<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 30720]', 30_720],
  ['Invalid request: Your request exceeded model token limit: 8192 (requested: 20000)', 8192],
  ['{"message":"the request exceeds the available context size","n_prompt_tokens":14429,"n_ctx":8192}', 8192],
  ['maximum context length is 999 tokens', 0],
  ['输入长度超过上下文上限', 0],
  ['max_tokens is too large: at most 8192 tokens', 0],
])('the window in %s', (text, window) => {
  expect(ctxLimitFromErrorText(text)).toBe(window)
})

test('a text is cut to its budget, but never to nothing', () => {
  const note = '…（内容过长已截断）'
  expect(truncateToBudget('字'.repeat(150), 100)).toBe('字'.repeat(150))
  expect(truncateToBudget('字'.repeat(150), 50)).toBe(`${'字'.repeat(150)}\n${note}`)
  const cut = truncateToBudget('字'.repeat(100_000), 3000)
  expect(cut.length).toBeLessThan(4600)
  expect(cut.length).toBeGreaterThan(3000)
})

test('a long tool result keeps both ends within its cap', () => {
  const result = `开头${'中'.repeat(9991)}最后的错误原文`
  const clipped = clipToolResult(result, 3000)
  expect(clipped).toHaveLength(3000)
  // The result has 10,000 characters. The ends keep 1728 + 1152 = 2880, split 60 to 40, so 7120
  // are left out and 120 remain for the note with its line breaks.
  const ends = clipped.split(/\n…（工具结果过长：中间 7120 字符已省略.*\n/)
  expect(ends.map(({ length }) => length)).toEqual([1728, 1152])
  expect(clipToolResult('x'.repeat(3000), 3000)).toHaveLength(3000)
})

// Too high or too low is moved to the nearest bound, while 0 rounds counts as not set. The
// expected 30 and the last 0 are defaults, which hold only while the environment doesn't set them.
test.each([
  [{ maxToolRounds: 500, toolResultMaxChars: 100, toolResultCompactAfter: 250 }, [200, 800, 100]],
  [{ maxToolRounds: 0, toolResultMaxChars: 50_000 }, [30, 20_000, 0]],
])('the limits of %j', (settings, limits) => {
  expect([maxToolRounds(settings), toolResultMaxChars(settings), toolResultCompactAfter(settings)]).toEqual(limits)
})
