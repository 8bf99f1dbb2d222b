import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openPage } from '../../../../test/support/page-window'
import { scratchDir } from '../../../../test/support/scratch'
import { readPdfText } from '../document-text'
import { extractPdfText } from '.'

const fixture = (name: string) => join(import.meta.dirname, `../../../../test/fixtures/pdf/${name}.pdf`)
const chineseIn = (text: string) => text.replace(/[^\u2e80-\u2fff\u4e00-\u9fff]/g, '')

async function printed(): Promise<string> {
  const { page, folder } = await openPage()
  const path = join(folder, 'printed.pdf')
  await page.setContent('<p lang="zh-CN">高大模板支撑体系施工方案</p><p>立杆长度与门洞高度，由项目负责人组织验收。</p>')
  await page.pdf({ path })
  return path
}

function rewritten(file: string, ...options: string[]): string {
  const target = join(scratchDir(), 'rewritten.pdf')
  execFileSync('qpdf', [...options, file, target])
  return target
}

test.each(['chromium', 'libreoffice', 'reportlab'])(
  'a PDF of %s gives the characters that pdftotext gives',
  async maker => {
    const file = maker === 'chromium' ? await printed() : fixture(maker)
    const expected = chineseIn(execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' }))
    expect(expected).toContain('高大模板支撑体系施工方案')
    for (const each of [file, rewritten(file, '--object-streams=generate')]) {
      expect(chineseIn(await readPdfText(each))).toBe(expected)
    }
  },
)

test('locked and cut files give less text, and no error', () => {
  const locked = rewritten(fixture('libreoffice'), '--encrypt', 'a', 'b', '256', '--')
  expect(extractPdfText(readFileSync(locked)).text).toBe('')
  const whole = readFileSync(fixture('reportlab'))
  for (let length = 0; length < whole.length; length += 997) extractPdfText(whole.subarray(0, length))
})

test.each([
  ['(a\\101\\)(b)) Tj', 'aA)(b)'],
  ['[(a) -250 (b]) -120 <63>] TJ', 'a b]c'],
  ["(a) Tj 10 0 Td (b) Tj 0 -14 Td (c) Tj (d) '", 'a b\nc\nd'],
  ['/F1 9 Tf <001000110012 0099> Tj /F2 9 Tf (x) Tj', '一丁丂x'],
  ['(a) Tj [(b) Tj', 'a'],
])('the content %s reads %j, with fonts that the page inherits', (content, text) => {
  const objects = [
    '<< /Type /Pages /Resources << /Font << /F1 4 0 R >> >> >>',
    '<< /Type /Page /Parent 1 0 R /Contents [3 0 R] >>',
    `<< >> stream\n${content}\nendstream`,
    '<< /Subtype /Type0 /ToUnicode 5 0 R >>',
    '<< >> stream\nbeginbfrange <0010> <0012> <4E00> endbfrange beginbfchar <0011> <0041> endbfchar endstream',
  ]
  const file = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('')
  expect(extractPdfText(Buffer.from(file))).toEqual({ text, pages: 1, mode: 'pdf' })
})
