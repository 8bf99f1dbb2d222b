/** Tracked changes that a model is shown, and settles. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from './word-file'

const BY = 'w:id="1" w:author="李明"'
const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
const added = (text: string) => `<w:ins ${BY}>${run(text)}</w:ins>`
const removed = (text: string) => `<w:del ${BY}><w:r><w:delText>${text}</w:delText></w:r></w:del>`
/**
 * `end` is the tracked mark of the paragraph's own end, which Word keeps in the run properties
 * within `w:pPr`. Without it, no properties are written.
 */
const paragraph = (content: string, end = '') => `<w:p>${end && `<w:pPr><w:rPr>${end}</w:rPr></w:pPr>`}${content}</w:p>`
/**
 * The mark stands on the row and again around its text, so settling has to deal with both. The
 * second cell stays empty.
 */
const row = (mark: string, text: string) =>
  `<w:tr><w:trPr><w:${mark} ${BY}/></w:trPr><w:tc>${paragraph(mark === 'ins' ? added(text) : removed(text))}</w:tc><w:tc><w:p/></w:tc></w:tr>`

/**
 * One case each: words replaced within a paragraph, a paragraph deleted with its end, an end
 * inserted by splitting, an inserted paragraph, a changed look (italic before, bold now), and a
 * table with an inserted and a deleted row.
 */
const CONTRACT = [
  paragraph(run('保密') + removed('2') + added('5') + run('年。')),
  paragraph(removed('口头除外。'), `<w:del ${BY}/>`),
  // Somebody has gone on behind this one, and so its end is the new one.
  paragraph(run('违约金10万元。'), `<w:ins ${BY}/>`),
  paragraph(added('到期返还。')),
  paragraph(
    `<w:r><w:rPr><w:b/><w:rPrChange ${BY}><w:rPr><w:i/></w:rPr></w:rPrChange></w:rPr><w:t>盖章生效。</w:t></w:r>`,
  ),
  `<w:tbl><w:tr><w:tc>${paragraph(run('附件'))}</w:tc><w:tc><w:p/></w:tc></w:tr>${row('ins', '清单')}${row('del', '图纸')}</w:tbl>`,
].join('')
/**
 * Both sides of the change stand in one line, the deleted words first, as in the paragraph's XML.
 */
const TERM = '【修订】李明：保密〔删除：2〕〔新增：5〕年。'
const RETURN = '【修订】李明：〔新增：到期返还。〕'

const bodyOf = (file: string): string => strFromU8(unzipSync(readFileSync(file))['word/document.xml']!)
const settle = (line: string, decision: string) => `【原文】${line}\n【改为】（${decision}）\n`
/**
 * `口头除外。` and `图纸` are missing here, because accepting a deletion takes the whole paragraph or row
 * away.
 */
const ACCEPTED = ['保密5年。', '违约金10万元。', '到期返还。', '盖章生效。', '附件', '清单']

// In the last case, the two lines quoted by themselves go before `全部`, which settles only the
// rest: the term goes back to 2 years, while the row `图纸` still goes. The pair about 违约金 shows
// that ordinary changes work in the same answer.
test.each([
  ['all are accepted', settle('【修订】全部', '接受'), ACCEPTED, '<w:r><w:rPr><w:b/></w:rPr>'],
  [
    'all are refused',
    settle('【修订】全部', '拒绝'),
    ['保密2年。', '口头除外。', '违约金10万元。', '盖章生效。', '附件', '图纸'],
    '<w:r><w:rPr><w:i/></w:rPr>',
  ],
  [
    'some are refused, the others accepted, and words change besides',
    `${settle(TERM, '拒绝')}${settle(RETURN, '拒绝')}${settle('【修订】全部', '接受')}【原文】违约金10万元。【改为】违约金50万元。\n`,
    ['保密2年。', '违约金50万元。', '盖章生效。', '附件', '清单'],
    '<w:r><w:rPr><w:b/></w:rPr>',
  ],
])('tracked changes: %s', async (_what, text, lines, look) => {
  const file = writeWordXml(join(scratchDir(), '协议.docx'), CONTRACT)
  // The three lines follow each other directly, so the paragraph with nothing tracked but its end
  // gets no line of its own.
  expect((await readWordText(file, { comments: true })).text).toContain(
    `${TERM}\n\n【修订】李明：〔删除：口头除外。〕\n\n${RETURN}`,
  )
  const change = changedWordFile({ file, version: { text: `${text}【完】` }, wish: '定稿' })
  const pieces: Uint8Array[] = []
  // Stepped by hand, because `for await` would drop the generator's return value, and that holds
  // `changes` and `unplaced`. The yielded pieces together are the new file.
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  expect(step.value).toMatchObject({ unplaced: [] })
  expect(step.value.changes).toBeGreaterThan(0)
  writeFileSync(file, Buffer.concat(pieces))
  const now = await readWordText(file, { comments: true })
  // Splitting at blanks drops tabs and empty cells, so each paragraph or filled cell is one entry,
  // and a paragraph left over with words would show up.
  expect(now.text.split(/\s+/).filter(Boolean)).toEqual(lines)
  expect(bodyOf(file)).toContain(look)
  // Whatever was decided, no tracking may be left once everything is settled.
  expect(bodyOf(file)).not.toMatch(/<w:(?:ins|del|rPrChange)\b/)
})

test('one change is accepted, and the others stay under tracking; a line that nobody has written is told', async () => {
  const file = writeWordXml(join(scratchDir(), '协议.docx'), CONTRACT)
  const text = `${settle(TERM, '接受')}${settle('【修订】李明：〔新增：免费。〕', '接受')}【完】`
  const change = changedWordFile({ file, version: { text }, wish: '接受第一条' })
  const pieces: Uint8Array[] = []
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  // Only the term counts as a change. The line that matches no paragraph comes back as it was
  // quoted.
  expect(step.value).toMatchObject({ changes: 1, unplaced: ['【修订】李明：〔新增：免费。〕'] })
  writeFileSync(file, Buffer.concat(pieces))
  const { text: now } = await readWordText(file, { comments: true })
  // `RETURN` is still listed as a revision, which shows that accepting one line leaves the others
  // undecided.
  expect([now.includes(TERM), now.includes(RETURN)]).toEqual([false, true])
})
