/** How the texts of a base rank among each other, with vectors that are given by hand. */
import { expect, test } from 'vitest'
import { cutText } from './indexing/chunking'
import { indexOf } from './indexing/index-data'
import { newVectors, placesOf, setRow } from './indexing/vectors'
import { searchBases } from './search'

/** One text in a file of its own, and how near its vector is to whatever is asked. */
type Passage = readonly [text: string, nearness?: number]

/**
 * A vector of length 1 whose product with `pointing(1)`, which is (1, 0, 0), is `nearness` itself:
 * 0.9 gives about (0.9, 0.44, 0). The third number stays 0, so ELSEWHERE has nothing in common
 * with any of them.
 */
const pointing = (nearness: number) => Float32Array.of(nearness, Math.sqrt(1 - nearness ** 2), 0)
const ELSEWHERE = Float32Array.of(0, 0, 1)

function baseOf(passages: readonly Passage[]) {
  const index = indexOf(
    passages.map(([text], place) => ({ rel: `${place}.txt`, size: 1, mtimeMs: 1, reader: 1, ...cutText(text) })),
  )
  const vectors = newVectors('m', 3, index.layout, placesOf(index.layout))
  // A row belongs to a chunk, so `place` fits as long as each text is short enough to stay one
  // chunk.
  for (const [place, [, nearness]] of passages.entries()) {
    if (nearness !== undefined) setRow(vectors, [place], pointing(nearness))
  }
  const hasVectors = passages.some(([, nearness]) => nearness !== undefined)
  return {
    index,
    vectors: hasVectors ? vectors : undefined,
    root: '/',
    isReachable: true,
    parentExpand: false,
    count: 9,
  }
}

/**
 * A sentence with the greeting gets likeness 0 to every passage, so what a letter finds by vectors
 * comes from its other sentences.
 */
const meaningOf = (text: string) => (text.includes('您好') ? ELSEWHERE : pointing(1))

async function ranked(query: string, bases: readonly (readonly Passage[])[], before: string[] = []) {
  const pick = await searchBases(bases.map(baseOf), query, async texts => texts.map(meaningOf), before)
  return pick(9, new Set()).map(({ hit, score }) => ({ text: hit().text, score }))
}

/**
 * Likeness 0 lies below MIN_VEC_SCORE and adds nothing, so these come up by shared words alone.
 */
const OTHERS: Passage[] = ['混凝土养护', '电梯检修', '消防通道', '临时用电'].map(text => [text, 0])

// In the first case 0.9 becomes (0.9 - 0.3) / 0.7 = 0.86 and scores 0.7 * 0.86 = 0.6. The text
// without a vector borrows that nearness for its words: 0.6 + 0.3 = 0.9. In the second, 0.35 is
// worth 0.05, too little to make up for fewer words.
test.each<[string, string, Passage[][], string[]]>([
  [
    'a text that has no vector yet stands where its words put it, above one that is only near',
    '塔吊限载',
    [[['塔吊限载八吨'], ['起重机的额定重量', 0.9], ...OTHERS]],
    ['塔吊限载八吨', '起重机的额定重量'],
  ],
  [
    'it gains nothing where no vector is near',
    '塔吊限载多少吨',
    [[['塔吊限载'], ['塔吊限载多少', 0.35], ...OTHERS]],
    ['塔吊限载多少', '塔吊限载'],
  ],
  [
    'so does a whole base without vectors beside another',
    '塔吊限载',
    [[['塔吊限载八吨']], [['起重机的额定重量', 0.9], ...OTHERS]],
    ['塔吊限载八吨', '起重机的额定重量'],
  ],
  [
    'of an article, its number counts for more than what is near',
    '安全法第七条',
    [[['第七条　应当履行', 0.2], ['安全生产的规定', 1], ...OTHERS]],
    ['第七条　应当履行', '安全生产的规定'],
  ],
  [
    'each sentence of a letter finds what is near to it',
    `您好！我们的消防通道已完成。${'感谢贵公司的支持。'.repeat(9)}额定重量是多少？`,
    [[['起重机铭牌', 0.9], ...OTHERS]],
    ['起重机铭牌', '消防通道'],
  ],
  [
    'in a letter, what is asked without a mark counts for more than what is told',
    `配送很准时，大件商品也送上了楼。${'感谢贵公司的支持。'.repeat(9)}另外，发票的抬头写错了怎么办。祝好。`,
    [[['配送：大件商品送上楼。'], ['发票：抬头有误可以重开。'], ...OTHERS]],
    ['发票：抬头有误可以重开。', '配送：大件商品送上楼。'],
  ],
  [
    'of a letter about a machine, the name counts for more than what is near',
    `KM-310 用了三年，一直很好。${'感谢贵公司的支持。'.repeat(12)}`,
    [[['KM-310 的空气开关', 0.2]], [['配电总述', 1], ...OTHERS]],
    ['KM-310 的空气开关', '配电总述'],
  ],
])('%s', async (_what, query, bases, order) => {
  // The lists are whole: a text that scores 0 is not picked, so one too many fails as well.
  expect((await ranked(query, bases)).map(({ text }) => text)).toEqual(order)
})

// `before` has the last request first. Each request is scaled to its own highest score, then the
// earlier one is divided by 4, so its length can't outweigh the last.
test.each([
  ['the last request', ['白鹤滤芯怎么换']],
  ['it, however much the one before says of another', ['白鹤好用吗', '海豚的保修期是两年吗？海豚的滤芯每月更换吗？']],
])('equal texts are told apart by %s, which lifts none above a better answer', async (_what, before) => {
  const passages = ['海豚：保修期两年', '白鹤：保修期三年', '海豚：滤芯每月更换', '白鹤：每天擦拭', '消防通道']
  const found = await ranked('保修期多长', [passages.map(text => [text] as const)], before)
  expect(found.slice(0, 2).map(({ text }) => text)).toEqual(['白鹤：保修期三年', '海豚：保修期两年'])
  // The best text that is also nearest in context gets (1 * 1.5 + 0.1) / 1.6 = 1, the upper limit.
  expect(found[0]!.score).toBeLessThanOrEqual(1)
  expect(found.map(({ text }) => text)).not.toContain('消防通道')
})

// All scores by words are 0 here, so the context gives the one hit its 0.1 / 1.6 = 0.0625.
test('where the question has a word of no text, what it goes on from answers alone', async () => {
  const found = await ranked('多久一次？', [[['海豚：滤芯'], ['白鹤：滤芯'], ['消防通道']]], ['白鹤好用吗'])
  expect(found.map(({ text }) => text)).toEqual(['白鹤：滤芯'])
})
