/*
 * Follows LaTeX formulas from Markdown to what people would type, in three forms: text with tags
 * for raised and lowered signs, plain characters, and the runs of a finished Word file.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { withDocx } from '../../../test/support/word'
import { markedWithFormulas, withPlainFormulas } from './formulas'
import { renderDocxFromMd } from './markdown-to-word'

// A fraction gets brackets only beside a factor, as in (1/n)∑. A bracketed formula that begins a
// line stays as written, since `\(a\)` there may number a clause; behind 即 the same formula is
// converted.
test.each([
  ['$$P = \\frac{c_2 - c_1}{c_0} \\times 100\\%$$', 'P = (c<sub>2</sub> - c<sub>1</sub>)/c<sub>0</sub> × 100%'],
  ['$$\n\\rho = \\frac{A - A_0}{b \\times V}\n$$', 'ρ = (A - A<sub>0</sub>)/(b × V)'],
  ['\\[s=\\sqrt{\\frac{\\sum(x_i-\\bar{x})^2}{n-1}}\\]', 's=√((∑(x<sub>i</sub>-x̄)<sup>2</sup>)/(n-1))'],
  ['$$\\text{回收率}=\\frac{\\text{测得量}-本底}{\\text{加标量}}$$', '回收率=(测得量-本底)/加标量'],
  [
    '式中 $\\bar{x} = \\frac{1}{n}\\sum_{i=1}^{n} x_i$，$n$ 为次数',
    '式中 x̄ = (1/n)∑<sub>i=1</sub><sup>n</sup> x<sub>i</sub>，n 为次数',
  ],
  ['\\(\\lg\\frac{I_0}{I}\\)', '\\(\\lg\\frac{I_0}{I}\\)'],
  ['即 \\(\\lg\\frac{I_0}{I}\\)，$\\Delta t=25^\\circ\\text{C}$', '即 lg (I<sub>0</sub>/I)，Δt=25°C'],
  [
    '含 $\\mathrm{SO_4^{2-}}$ $2\\times10^{-3}\\,\\mathrm{mg/L}$',
    '含 SO<sub>4</sub><sup>2-</sup> 2×10<sup>-3</sup> mg/L',
  ],
  // All else is text.
  ...[
    'It costs $5 or $6, US$100/US$200, ($100-$200), 20$/m² or 30$/m.',
    '$HOME/$USER, =$A$1*$B$2, 价格$5，和$6',
    '甲店 $$ 与乙店 $$$',
    '\\[1\\] 文献，见 4\\(a\\)，C:\\(x\\)',
    '\\(a\\) The Supplier',
    '`$x$` 与 $$',
    '$$\n没有收尾',
    '甲\n```\n$x_1$\n```',
  ].map(text => [text, text]),
])('the formula in %j', (markdown, typed) => {
  // A formula over three lines becomes one line and two empty ones, so that the count of lines
  // holds. Trimming takes the empty ones away.
  const lines = markedWithFormulas(markdown!).map(({ text }) => text)
  expect(lines.join('\n').trim()).toBe(typed)
})

// Inner indices are resolved first: in `e^{-E_a/RT}` the `a` is no number and becomes plain, then
// the whole power is written ^(-Ea/RT).
test.each([
  ['$CV \\le 2^{(1 - 0.5 \\lg C)}$', 'CV ≤ 2^(1 - 0.5 lg C)'],
  ['$10^{-6}$，COD<sub>Cr</sub>，4<sup>th</sup>，$c_1e^{-E_a/RT}$', '10⁻⁶，CODCr，4th，c₁e^(-Ea/RT)'],
  ['`<sub>x</sub>`<br>$5', '`<sub>x</sub>`<br>$5'],
])('where words get their looks from elsewhere, %j reads %j', (markdown, plain) => {
  expect(withPlainFormulas(markdown)).toBe(plain)
})

test('formulas and indices stand in Word as people type them', async () => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd('$$c_1 = 10^{5}$$\n\n| COD<sub>Cr</sub> |\n|---|\n| **H<sub>2</sub>O** |'))
  // Lists the first paragraph and then the cells, row by row, each run with its text and its
  // index. Six letters of the alignment are kept, just enough for CENTER.
  const read = `
look = lambda p: [[r.text, r.font.subscript and 'sub' or r.font.superscript and 'sup' or ''] for r in p.runs]
cells = [c.paragraphs[0] for r in d.tables[0].rows for c in r.cells]
show([str(d.paragraphs[0].alignment)[:6], *[look(p) for p in [d.paragraphs[0], *cells]]])`
  // Bold isn't listed, so `**H<sub>2</sub>O**` shows only that emphasis and index can share a cell
  // without losing the index.
  expect(withDocx(file, read)).toEqual([
    'CENTER',
    [
      ['c', ''],
      ['1', 'sub'],
      [' = 10', ''],
      ['5', 'sup'],
    ],
    [
      ['COD', ''],
      ['Cr', 'sub'],
    ],
    [
      ['H', ''],
      ['2', 'sub'],
      ['O', ''],
    ],
  ])
})
