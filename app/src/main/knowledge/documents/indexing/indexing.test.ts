/*
 * Checks how a document becomes searchable: files are listed and decoded, their text is cut into
 * pieces with a heading path and a lead, and tokens and article words are taken from it. Most
 * cases hand a string straight to one step and compare a compact result; those on the walk and on
 * encodings write real files into a scratch folder first. Each case makes its own input, so none
 * needs another to have run. Expected offsets and leads depend on the limits for cutting, and
 * change with them.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { piecesOf, writeFiles } from '../../../../../test/support/knowledge-bases'
import { scratchDir } from '../../../../../test/support/scratch'
import { tokenTexts } from '../../../../../test/support/tokens'
import { readWholeText, WordFileReader } from '../../../documents/document-text'
import { cutText } from './chunking'
import { articleWords, wordsOfClause } from './clauses'
import { listFolder, readText } from './scanning'

const x = (length: number) => 'x'.repeat(length)

// Pieces are written as start+length. Without breaks they are 500 long and overlap by 80, hence 0,
// 420, 840. A full stop at 300 comes too early to end a piece, so the first runs on to 500 and the
// second goes back to 301; one place later it does end the piece, at 302. A \r\n counts as one
// character: 450 + 1 = 451.
test.each([
  ['no breaks', x(1000), '0+500 420+500 840+160'],
  ['a late line feed', `${x(450)}\r\n${x(69)}`, '0+451 451+69'],
  ['a break at 300', `${x(300)}。${x(200)}`, '0+500 301+200'],
  ['a break at 301', `${x(301)}？${x(199)}`, '0+302 302+199'],
  ['sentences that overlap', `${x(399)}。${x(49)}。“${x(20)}。”${x(100)}`, '0+473 400+173'],
  ['English', `${x(399)}. See No. 5. "${x(49)}" X${x(100)}`.replace('"x', '"X'), '0+412 401+164'],
  ['a sentence that is too long', `${x(410)}，${x(60)}，${x(200)}`, '0+472 411+261'],
  ['nothing but NUL', '\0', ''],
])('pieces: %s', (_what, text, pieces) => {
  // Starts and ends alternate in one flat array, so piece n lies between places 2n and 2n + 1.
  const { cuts } = cutText(text)
  const starts = cuts.filter((_, place) => place % 2 === 0)
  expect(starts.map((start, piece) => `${start}+${cuts[2 * piece + 1]! - start}`).join(' ')).toBe(pieces)
})

test('headings make paths, and what only looks like one does not', () => {
  // A lone \r ends a line too. Step 2 has level 2, so it drops B from the path but keeps A.
  const chunks = piecesOf('前言\n# A ##\n####### x\n#x\n# #\n # x\n### B\r## Step 2#\n')
  expect(chunks.map(({ level, path }) => `${level}:${path}`)).toEqual(['0:', '1:A', '3:A,B', '2:A,Step 2'])
})

const article = (number: string, length: number) => `${number}　${'应当履行'.repeat(length / 4)}。\n`

// 第一百二十条之二 gives __120 and __120_of_2, and 5.2 gives __5_2. A question must give the same words in
// the same order.
test.each([
  ['第一百二十条之二', '《刑法》第１２０条之二', '刑法120条之二'],
  ['第一百二十条', '§120', 'Article 120', '民法典一百二十条'],
  ['5.2', '第5.2条', '合同5.2款', 'Clause 5.2'],
  ['五、', '第五条', '合同第 5 条'],
])('the clause %s is asked for as %s or %s', (number, ...questions) => {
  for (const question of questions) expect(articleWords(question)).toEqual(wordsOfClause(number))
})

test.each(['提出10条建议', '长1.5米'])('%s asks for no article', text => expect(articleWords(text)).toEqual([]))

/**
 * Eighty rows don't fit into one piece, so later pieces need the table's head beside them.
 */
const rows = (row: string) =>
  Array.from({ length: 80 }, (_, place) => row.replaceAll('N', String(place + 1))).join('\n')

test.each([
  ['an article that goes on', article('第一百二十三条', 900), ['', '第一百二十三条 …']],
  ['an inserted article in a list', `- ${article('第 十 条之一', 900)}`, ['', '第 十 条之一 …']],
  ['a line that speaks of an article', article('第三条规定的人', 900), ['']],
  ['a contract with chapters alone', `一、标的\n二、${x(900)}`, ['', '二、 …']],
  ['the next article', article('第五条', 440) + article('第六条', 440), ['']],
  ['a clause of a contract', `## 付款\n${article('3.2', 600)}## 其他\n无`, ['', '3.2 …']],
  ['a price that begins a line', `1.5 元\n${x(900)}`, ['']],
  [
    'a table in Word with two rows of heads',
    `价格表\n\n单位：万元\n\n名称\t单价\t\n\t含税\t不含税\n${rows('电缆N\tN.5\tN')}`,
    ['', '价格表\n单位：万元\n名称\t单价\n\t含税\t不含税'],
  ],
  [
    'a table in HTML',
    `<p>单位：万元</p>\n\t<table>\n\t<tr><th>名称</th><th>含税<br>单价</th></tr>\n${rows('\t<tr><td>电缆</td><td>N.5</td></tr>')}</table>`,
    ['', '单位：万元\n名称\t含税 单价'],
  ],
  ['a table in Markdown', `| 名称 | 规格 |\n| --- | --- |\n${rows('| 电缆 | YJV |')}\n\n说明`, ['', '| 名称 | 规格 |']],
])('what stands beside the pieces of %s', (_what, text, leads) => {
  // Repeated leads count once, in order of appearance; the empty one belongs to the first piece.
  expect([...new Set(piecesOf(text).map(({ lead }) => lead))]).toEqual(leads)
})

// Chinese characters pair up across letters and punctuation, and one alone gives no token.
test.each([
  ['Hello, 世界 World_2!', 'hello world_2 world2 世界'],
  ['一a\u9fff，中', 'a 一\u9fff \u9fff中'],
  ['中', ''],
  ['Ünïcode', 'n code'],
  ['YJV-3×25+2*16', 'yjv 3 25 2 16 yjv3 3x25 2x16'],
  ['2026-03-12 state-of-the-art', '2026 03 12 state of the art'],
])('tokens of %s', (text, tokens) => {
  expect(tokenTexts(text).join(' ')).toBe(tokens)
})

test.each([
  ['km310', 'KM-310', 'KM310', 'km 310', 'ＫＭ－３１０', 'KM_310_手册', 'KM–310型', 'KM－310', 'KM - 310', 'KM.310'],
  ['km310s', 'KM-310S', 'KM310-S', 'km 310s'],
  ['jgj130', 'JGJ 130-2011', 'JGJ130—2011', '《ＪＧＪ130》'],
  ['s71200', 'S7-1200', 'S7 1200', 'S71200'],
  ['na2s2o3', 'Na₂S₂O₃', 'Na2S2O3'],
])('the name %s is known in %s, %s and %s', (name, ...texts) => {
  for (const text of texts) expect(tokenTexts(text)).toContain(name)
})

test('the walk takes texts and Word files, follows no link, and reads 4 MiB at most', async () => {
  const names = [
    'node_modules/a.md',
    '.git/b.md',
    '.quorvane-kb/c.md',
    '.hidden/Notes.MD',
    'r.DOCX',
    '~$r.docx',
    'scan.pdf',
  ]
  const root = writeFiles(scratchDir(), {
    ...Object.fromEntries(names.map(name => [name, ''])),
    'z.txt': '文'.repeat(2e6),
  })
  // Node heeds the type on Windows only, where a junction needs no special rights.
  symlinkSync(join(root, '.hidden'), join(root, 'link'), 'junction')
  expect(listFolder(root)?.entries.map(({ rel }) => rel)).toEqual([join('.hidden', 'Notes.MD'), 'r.DOCX', 'z.txt'])
  // Each 文 takes three bytes: 4,194,304 / 3 leaves 1,398,101 whole ones, and the odd byte must not
  // become a replacement character. Comparing first keeps a failure from printing the whole text.
  expect((await readText(join(root, 'z.txt'), new WordFileReader()))?.text === '文'.repeat(1_398_101)).toBe(true)
})

const RULE = '# 塔吊\r\n限载八吨，不得超载。'
/**
 * A new buffer for each call, since swap16 changes its buffer in place.
 */
const inUtf16 = () => Buffer.from(`\ufeff${RULE}`, 'utf16le')

test.each([
  ['UTF-8 with its mark', Buffer.from(`\ufeff${RULE}`), RULE],
  ['UTF-8 that ends in half a character', Buffer.from(`${RULE}完`).subarray(0, -1), `${RULE}\ufffd`],
  ['UTF-16', inUtf16(), RULE],
  ['UTF-16 with the high byte first', inUtf16().swap16(), RULE],
  ['GBK that begins like UTF-8', Buffer.from('e4b8b9a4c1aacda8', 'hex'), '涓工联通'],
])('a text in %s is read alike for an index and for triples', async (_what, bytes, text) => {
  const file = join(writeFiles(scratchDir(), { 'a.txt': bytes }), 'a.txt')
  // Only the index's text has its line ends made \n; the other reader keeps \r\n.
  expect((await readText(file, new WordFileReader()))?.text).toBe(text.replaceAll('\r\n', '\n'))
  expect(await readWholeText('text', file)).toBe(text)
})
