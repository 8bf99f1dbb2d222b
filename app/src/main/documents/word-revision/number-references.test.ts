import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from './word-file'

const run = (content: string) => `<w:r>${content}</w:r>`
const clause = (content: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${content}</w:p>`
const REFERENCE = ['begin', ' REF _Ref1 \\r \\h ', 'separate', '第二条', 'end']
  .map(part => (/^\w+$/.test(part) ? run(`<w:fldChar w:fldCharType="${part}"/>`) : part))
  .map(part => (part.startsWith(' ') ? run(`<w:instrText>${part}</w:instrText>`) : part))
  .map(part => (part.startsWith('<') ? part : run(`<w:t>${part}</w:t>`)))
  .join('')
const CONTRACT = [
  clause(run('<w:t>价款十万元。</w:t>')),
  clause(`<w:bookmarkStart w:id="0" w:name="_Ref1"/>${run('<w:t>到货后验收。</w:t>')}<w:bookmarkEnd w:id="0"/>`),
  clause(`${run('<w:t>按</w:t>')}${REFERENCE}${run('<w:t>验收后付款。</w:t>')}`),
].join('')
const NUMBERING =
  '<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>'

test.each([
  ['moves on with its clause', '【原文】第一条 价款十万元。【此后新增】第二条 含税。\n', '第三条', true],
  ['means another clause now', '', '第一条', false],
])('a reference that %s', async (_what, before, number, isField) => {
  const file = writeWordXml(join(scratchDir(), '合同.docx'), CONTRACT, { numbering: NUMBERING })
  const text = `${before}【原文】按第二条验收后付款。【改为】按${number}验收后付款。【完】`
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '引用一起改' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect((await readWordText(file)).text).toContain(`按${number}验收后付款。`)
  expect(strFromU8(unzipSync(readFileSync(file))['word/document.xml']!).includes('REF _Ref1')).toBe(isField)
})
