/*
 * Tables of answers, in Chinese and English, pin down how a model's yes or no is read. The same
 * kind of text goes through three readers: one that wants a clear verdict at the end, one that
 * strips the verdict line from the answer, and one for replies to a bare yes-or-no question. A
 * last test bounds the time taken on long runs of signs.
 */
import { expect, test } from 'vitest'
import { directVerdict, verdictIn, withoutVerdict } from './verdicts'

/** As models answer that were asked for the line: with prose around it, Markdown, full-width signs, in both languages. */
const ASKED: Record<'yes' | 'no' | 'unclear', string[]> = {
  yes: [
    '这封邮件很紧急，客户今天就要答复。\n【判断】是',
    '没有问题，可以发布。\n\n**【判断】是**',
    '附件齐全，签字完整。【判断】是。',
    '1. 封面：不完整，已补齐\n2. 附件：齐全\n\n【判断】：是',
    '> 【判断】“是”',
    '```\n【判断】是\n```',
    '### 结论\n报告合格。\n\n### 【判断】 是',
    'The report is complete.\n\n[Verdict] Yes',
    'No pages are missing.\n**Verdict:** YES.',
    '【判断】ＹＥＳ',
    '- 【判断】是 ✅',
    '<think>缺少签字？【判断】否……不对，签字在末页。</think>签字在末页。\n【判断】是',
    '不需要修改。\r\n【判断】是\r\n',
    '结论：是',
    '是',
    '**是的。**',
    '“合格”',
    'Yes.',
    'TRUE',
  ],
  no: [
    '不紧急。\n【判断】否',
    '没有重复条目。\n【判断】否',
    '是的，我逐条核对过了，第 3 页缺少签字。\n\n【判断】否',
    '合同写得很好，但缺少盖章，不能通过。【判断】否',
    '该报告整体符合要求；不过工期超出 5 天。\n__【判断】否__',
    '【判断】否（见第 3 条）\n【判断】否',
    '[判断] 否',
    '【判断】 — 否！',
    'Yes, I have checked it: two pages are missing.\nVerdict: no',
    'The offer meets all requirements except the price.\n\n*Answer: No.*',
    '【 判断 】否',
    '❌ 【判断】否',
    '用户要我先判断，合格就写【判断】是。……【判断】否',
    '合格就写：\n【判断】是\n不合格就写：\n【判断】否\n第 3 页缺签字，所以：\n【判断】否',
    '否。',
    '「否」',
    '不合格',
    '**不通过**',
    'No',
    ' no. ',
    'false',
  ],
  unclear: [
    '不紧急。',
    '没有重复条目。',
    '没有问题。',
    '是否合格：见下表',
    '【判断】是或否',
    '【判断】是 / 否',
    '【判断】是\n不对，缺少签字，应该退回。',
    '缺付款条款，不能写【判断】是',
    '【判断】是\n\n如需修改，请告诉我。',
    '不是不合格，只是还缺一页。',
    '是，但是缺少签字，不能通过。',
    'No. 3 is missing, the rest is fine.',
    'Yes and no.',
    '无法判断，请提供附件。',
    '有问题',
    '继续',
    'HT-2026-001',
    '上海无线电厂',
    '',
    '✅',
    '<think>应该是',
  ],
}

test.each(Object.entries(ASKED).flatMap(([verdict, answers]) => answers.map(answer => [answer, verdict])))(
  '%j is %s',
  (answer, verdict) => {
    // Undefined has to be told apart from false first, or an unclear answer would count as a no.
    const read = verdictIn(answer!)
    expect(read === undefined ? 'unclear' : read ? 'yes' : 'no').toBe(verdict)
  },
)

// A line that holds only the verdict goes, but blank lines around it stay. Where nothing else was
// said, the word itself is left: "**【判断】是**" gives "是".
test.each([
  ['不紧急。\n【判断】否', '不紧急。'],
  ['附件齐全。**【判断】是**', '附件齐全。'],
  ['甲\n【判断】是\n\n乙', '甲\n\n乙'],
  ['甲\n\n乙\n【判断】是', '甲\n\n乙'],
  ['**【判断】是**', '是'],
  ['没有那一行', '没有那一行'],
])('%j says %j', (answer, said) => expect(withoutVerdict(answer)).toBe(said))

// More lenient than verdictIn: "【判断】是" followed by a polite sentence is unclear above, but true
// here.
test.each([
  ['否，回答里说没有重复条目。', false],
  ['**是**。', true],
  ['No, it is not urgent.', false],
  ['是的，缺少签字。', true],
  ['不紧急。', undefined],
  ['是否紧急无法判断', undefined],
  ['Nobody knows.', undefined],
  ['不通过，第 3 页缺少签字', false],
  ['对 A 公司不适用', undefined],
  ['先看附件：是齐的。\n再看签字：缺一个。\n否', false],
  ['【判断】是\n\n如需修改，请告诉我。', true],
  ['不，我不能对合同作出法律判断', undefined],
])('asked for nothing else, %j is %j', (reply, verdict) => expect(directVerdict(reply)).toBe(verdict))

test('a long text of signs is no hard work', () => {
  const start = performance.now()
  // The letters at both ends matter: a line of signs alone would be passed over, and the final "b"
  // makes the search for a verdict at the line's end fail only after trying.
  for (const piece of ['*', '【', '判断 ', '\n判断：', '【判断】', '** ']) verdictIn(`a${piece.repeat(100_000)}b`)
  expect(performance.now() - start).toBeLessThan(5000)
})
