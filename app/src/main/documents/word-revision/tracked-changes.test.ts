/** Changes that come under tracking: accepted, they are what they would be without it, and refused, the document is as it was. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from './word-file'

const run = (text: string, look = '') =>
  `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t xml:space="preserve">${text}</w:t></w:r>`
const paragraph = (...runs: string[]) => `<w:p>${runs.join('')}</w:p>`
const row = (...cells: string[]) => `<w:tr>${cells.map(cell => `<w:tc>${paragraph(run(cell))}</w:tc>`).join('')}</w:tr>`
const CONTRACT = [
  paragraph(run('第一条 ', '<w:b/>'), run('预付款为总价的30%，于5日内付清。')),
  paragraph(run('第二条 ', '<w:b/>'), run('质保期12个月。')),
  paragraph(run('第三条 ', '<w:b/>'), run('争议由法院管辖。')),
  `<w:tbl>${row('培训', '2期', '4800元')}${row('维护', '12个月', '7200元')}</w:tbl>`,
  paragraph(run('双方盖章：')),
].join('')

async function textWith(file: string, text: string): Promise<string> {
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '改一下' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  return (await readWordText(file)).text
}

test.each([
  [
    'words',
    '【原文】第一条 预付款为总价的30%，于5日内付清。【改为】第一条 预付款为总价的20%，于7日内付清。',
    /<w:del\b[^<>]*><w:r><w:delText[^<>]*>30</,
  ],
  ['a new paragraph', '【原文】第二条 质保期12个月。【此后新增】第三条 免费升级。', /<w:pPr><w:rPr><w:ins\b/],
  ['a paragraph that goes', '【原文】第二条 质保期12个月。【改为】（删除）', /<w:pPr><w:rPr><w:del\b/],
  ['cells', '【原文】培训\t2期\t4800元【改为】培训\t3期\t7200元', /<w:delText[^<>]*>4800</],
  ['a new row', '【原文】培训\t2期\t4800元【此后新增】差旅\t实报\t3000元', /<w:trPr><w:ins\b/],
  ['a row that goes', '【原文】维护\t12个月\t7200元【改为】（删除）', /<w:trPr><w:del\b/],
])('%s', async (_what, change, mark) => {
  const [file, plain] = ['a.docx', 'b.docx'].map(name => writeWordXml(join(scratchDir(), name), CONTRACT)) as [
    string,
    string,
  ]
  const { text: before } = await readWordText(file)
  const wanted = await textWith(plain, `${change}\n【完】`)
  expect(wanted).not.toBe(before)
  expect(await textWith(file, `【修订模式】\n${change}\n【完】`)).toBe(wanted)
  const tracked = readFileSync(file)
  expect(strFromU8(unzipSync(tracked)['word/document.xml']!)).toMatch(mark)
  expect(await textWith(file, '【原文】【修订】全部【改为】（接受）【完】')).toBe(wanted)
  writeFileSync(file, tracked)
  expect(await textWith(file, '【原文】【修订】全部【改为】（拒绝）【完】')).toBe(before)
})
