/*
 * Checks how a step's request, the previous result and the attachments are fitted into a token
 * budget. The shares are tested first as plain numbers, then through the composed text, whose size
 * is measured with the same estimate that the code uses.
 */
import { expect, test } from 'vitest'
import { estimateTokens } from '../../../system/util'
import { composeUserPart, fairShares } from './user-part'

// Shares are given out from the smallest text up. For 10, 500 and 20 within 100, the 10 is below
// 33 and the 20 below 45, so both stay whole and 70 is left for the 500.
test.each([
  ['all fit', [10, 20, 30], 100, [10, 20, 30]],
  ['small texts leave the rest to the large one', [10, 500, 20], 100, [10, 70, 20]],
  ['large texts share alike', [500, 10, 900], 100, [45, 10, 45]],
])('shares of a budget: %s', (_what, sizes, budget, shares) => {
  expect(fairShares(sizes, budget)).toEqual(shares)
})

const attached = (text: string) => ({ text, cutNote: '（其余在别处）' })

test('a request, the last result and each attachment reach the model, however long they are', () => {
  const texts = { request: '请求', previousOutput: '成果', attachments: ['附件', '清单'].map(attached) }
  expect(composeUserPart(texts, 1000).text).toBe('请求\n\n【上一步的执行结果】\n成果\n\n附件\n\n清单')
  expect(composeUserPart({ ...texts, previousOutput: '', attachments: [] }, 1000)).toEqual({
    text: '请求',
    wanted: 2,
    isCut: false,
    cut: [],
  })

  const long = {
    request: '请求。'.repeat(9000),
    previousOutput: '成果。'.repeat(9000),
    attachments: ['附件。'.repeat(9000), '清单。'.repeat(9000), '短'].map(attached),
  }
  // Request, result and attachments get 1000 each. The short attachment stays whole, and the two
  // long ones split the rest at about 500 each.
  const { text: cut, cut: attachments } = composeUserPart(long, 3000)
  expect(attachments).toEqual(long.attachments.slice(0, 2))
  expect(cut.match(/（其余在别处）/g)).toHaveLength(2)
  // The closing note is added on top of the budget, hence a limit slightly above 3000.
  expect(estimateTokens(cut)).toBeLessThan(3100)
  for (const part of ['请求', '成果', '附件', '清单']) expect(cut.split(part).length).toBeGreaterThan(150)
  expect(cut).toMatch(/按上下文窗口截断.*）$/)
})

test('what has room for all of it cuts nothing, whatever the lengths', () => {
  for (let length = 3900; length < 3912; length++) {
    const texts = {
      request: '总结',
      previousOutput: '成果',
      attachments: ['字', 'word '].map(each => attached(each.repeat(length))),
    }
    // An infinite budget cuts nothing and so yields the exact size that the next call gets as its
    // budget.
    const { wanted } = composeUserPart(texts, Number.POSITIVE_INFINITY)
    expect(composeUserPart(texts, wanted).cut).toEqual([])
    // With a little less, a little is missing.
    const { text, cut } = composeUserPart(texts, wanted - 10)
    // The smaller texts are served first, so the whole shortfall falls on the larger attachment.
    // The two fillers have 1 and 5 characters, which makes 6 for each repetition.
    expect([cut.length, text.length > 0.98 * 6 * length]).toEqual([1, true])
  }
})

test.each(['成果。', 'result '])('a request whose end says how to answer loses its middle: %s', filler => {
  const request = `角色${filler.repeat(9000)}只输出 JSON`
  const { text, isCut } = composeUserPart({ request, cutMiddle: true, previousOutput: '', attachments: [] }, 3000)
  expect(isCut).toBe(true)
  expect(text).toMatch(/^角色.+\n…（内容过长，中间部分已省略）…\n.+只输出 JSON\n/)
  // The lower bound makes sure that the room is used and not cut away needlessly.
  expect(estimateTokens(text)).toBeGreaterThan(2700)
  expect(estimateTokens(text)).toBeLessThan(3100)
})
