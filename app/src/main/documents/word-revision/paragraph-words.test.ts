/** What Word makes itself, such as a page number, in a sentence that says something else now. */
import { expect, test } from 'vitest'
import { paragraphFrom } from './new-paragraph'
import { withWords, wordsIn } from './paragraph-words'
import { withSetIndices } from './set-indices'

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const field = (code: string, text: string) =>
  `${sign('begin')}<w:r><w:instrText> ${code} </w:instrText></w:r>${sign('separate')}${run(text)}${sign('end')}`
const simple = (code: string, text: string) => `<w:fldSimple w:instr="${code}">${run(text)}</w:fldSimple>`
const formula = '<m:oMath><m:r><m:t>x=2</m:t></m:r></m:oMath>'
const REFERENCE = [run('详见第'), field('PAGEREF _Toc1 \\h', '17'), run('页，价格见附件。')].join('')
const DATED = [run('签订日期'), simple('DATE', '2026年3月15日'), run('。')].join('')
const PAGES = [run('第'), field('PAGE', '1'), run('页')].join('')
const COUNTED = [run('按'), formula, run('计算，每月一次。')].join('')

test.each([
  ['a sentence with a reference', REFERENCE, '另行书面确认，价格见附件。', 0],
  ['another page', REFERENCE, '详见第18页，价格见附件。', 0],
  ['words beside a reference', REFERENCE, '详见第17页，价格见合同。', 1],
  ['another date', DATED, '签订日期2026年4月1日。', 0],
  ['words beside a date', DATED, '订立日期2026年3月15日。', 1],
  ['the line of a page number', PAGES, '内部资料', 0],
  ['a sentence with a formula', COUNTED, '另行商定，每月一次。', 0],
])('what Word makes itself goes with what is replaced, and stays else: %s', (_what, source, now, left) => {
  const changed = withWords(`<w:p>${source}</w:p>`, wordsIn(`<w:p>${source}</w:p>`).trim(), now)!
  expect(wordsIn(changed).trim()).toBe(now)
  expect(changed.match(/<w:fldSimple\b|"begin"|<m:oMath>/g) ?? []).toHaveLength(left)
  expect(changed.split('"begin"')).toHaveLength(changed.split('"end"').length)
  expect(changed.includes('instrText')).toBe(changed.includes('"begin"'))
})

test('a table that has another number is still counted by Word', () => {
  const name = `<w:p>${run('表')}${field('SEQ 表', '2')}${run(' 前三大合同')}</w:p>`
  expect(withWords(name, '表2 前三大合同', '表3 前三大合同', true)).toContain('SEQ 表')
  expect(wordsIn(withWords(name, '表2 前三大合同', '表3 前三大合同', true)!)).toBe('表3 前三大合同')
})

test('the number of a page is no text that could stand on all of them', () => {
  expect(withWords(`<w:p>${PAGES}</w:p>`, '第1页', '第3页')).toBeUndefined()
})

test('a control that is filled in shows no placeholder any longer, and its neighbour does', () => {
  const control = (text: string, isFree = true) =>
    `<w:sdt><w:sdtPr>${isFree ? '<w:showingPlcHdr/>' : ''}<w:text/></w:sdtPr><w:sdtContent><w:r>${isFree ? '<w:rPr><w:rStyle w:val="a3"/></w:rPr>' : '<w:rPr></w:rPr>'}<w:t xml:space="preserve">${text}</w:t></w:r></w:sdtContent></w:sdt>`
  const line = (...controls: string[]) => `<w:p>${run('姓名：')}${controls.join(run('，项目：'))}</w:p>`
  const free = line(control('单击输入姓名'), control('单击输入项目'))
  expect(withWords(free, '姓名：单击输入姓名，项目：单击输入项目', '姓名：蔡秋萍，项目：单击输入项目', true)).toBe(
    line(control('蔡秋萍', false), control('单击输入项目')),
  )
})

test('a number that Word holds in parts says another one', () => {
  const source = `<w:p>${['发货', '2', ',', '316', '单。'].map(run).join('')}</w:p>`
  expect(wordsIn(withWords(source, '发货2,316单。', '发货1,870单。', true)!)).toBe('发货1,870单。')
})

test('each line of an address says something else now', () => {
  const address = (...lines: string[]) => `<w:p><w:r><w:t>${lines.join('</w:t><w:br/><w:t>')}</w:t></w:r></w:p>`
  const [old, now] = [
    ['Mr Peter Lowe', '8 Chapel Rise'],
    ['Mrs Jean Abbott', '31 Dene Road'],
  ] as const
  const changed = withWords(address(...old), old.join('\n'), now.join('\n'), true)!
  expect(wordsIn(changed)).toBe(now.join('\n'))
})

test('the lines of a cell, which its row shows as one, stay apart', () => {
  const cell = ['1.', '2.', '签名：'].map(text => `<w:p>${run(text)}</w:p>`).join('')
  const changed = withWords(cell, '1. 2. 签名：', '1. 未扫腕带。 2. 放错药盘。 签名：沈静', true)!
  expect(wordsIn(changed)).toBe('1. 未扫腕带。\n2. 放错药盘。\n签名：沈静')
})

/** Raised words stand behind ^, lowered ones behind _. */
const indexed = (text: string) =>
  text.replace(/([_^]?)\{([^{}]*)\}|[^{}_^]+/g, (words, sign: string, index: string) => {
    const place = sign === '^' ? 'superscript' : 'subscript'
    return index ? `<w:r><w:rPr><w:vertAlign w:val="${place}"/></w:rPr><w:t>${index}</w:t></w:r>` : run(words)
  })
const indicesIn = (source: string) =>
  source
    .replace(
      /<w:r><w:rPr><w:vertAlign w:val="(super|sub)script"\/><\/w:rPr><w:t[^<>]*>([^<>]*)<\/w:t><\/w:r>/g,
      (_run, place, text) => (text ? `${place === 'super' ? '^' : '_'}{${text}}` : ''),
    )
    .replace(/<[^<>]*>/g, '')

test.each([
  ['Fe^{3+} 0.3', 'Mn²⁺ 0.1', 'Mn^{2+} 0.1'],
  ['3.1×10^{2}', '3.1×10³', '3.1×10^{3}'],
  ['3.1×10^{2}', '3.1×10⁻²', '3.1×10^{-2}'],
  ['3.1×10^{5}', '980', '980'],
  ['SO_{4}^{2-}高', '硫酸盐高', '硫酸盐高'],
  ['SO_{4}^{2-}', 'S²⁻', 'S^{2-}'],
  ['含Cr^{6+}的水', '含Cr³⁺、Ag⁺的水', '含Cr^{3+}、Ag^{+}的水'],
  ['COD_{Cr}', 'CODMn', 'COD_{Mn}'],
  [
    '11项均符合要求。其中SO_{4}^{2-}为48.6 mg/L，铅为2.5×10^{-3} mg/L，远低于限值。',
    '不符合要求。11项中，铅为2.5×10⁻² mg/L，超过限值0.01 mg/L，不合格；其余10项均合格，其中SO₄²⁻为48.6 mg/L，远低于限值。',
    '不符合要求。11项中，铅为2.5×10^{-2} mg/L，超过限值0.01 mg/L，不合格；其余10项均合格，其中SO₄^{2-}为48.6 mg/L，远低于限值。',
  ],
  ['V_{1}−V_{0}', 'V0−V1', 'V_{0}−V_{1}'],
])('an index keeps its place above or below the line: %s, then %s', (old, now, wanted) => {
  const source = `<w:p>${indexed(old)}</w:p>`
  const changed = withWords(source, wordsIn(source).trim(), now)!
  expect(indicesIn(changed)).toBe(wanted)
  expect(changed.split(/<w:t[ >]/)).toHaveLength(changed.split('</w:t>').length)
})

test('a run without a look of its own has not that of the next one', () => {
  const source = `<w:p>${run('7．(x＋3)　　8．2.5×10').replace('<w:t', '<w:rPr/><w:t')}${indexed('^{－5}')}</w:p>`
  expect(wordsIn(source)).toBe('7．(x＋3)　　8．2.5×10⁻⁵')
  const now = '8．(x＋3)　　9．2.5×10⁻⁵'
  expect(wordsIn(withWords(source, wordsIn(source), now, true)!)).toBe(now)
})

test.each([
  ['取10^{3}份', '取10⁻⁴份，加HNO₃。', '取10^{-4}份，加HNO_{3}。'],
  ['共30 m²，取10^{3}份', '共50 m²，取10⁴份', '共50 m²，取10^{4}份'],
  ['共30 m²', '取10⁴份', '取10⁴份'],
])('new indices are set as the document has its own: beside %s, %s', (own, now, wanted) => {
  const body = `<w:p>${indexed(own)}</w:p>`
  expect(indicesIn(withSetIndices(`${body}<w:p>${run(now)}</w:p>`, body))).toBe(own + wanted)
})

test.each([
  ['another figure', 'u=√(0.20²+0.33²)=0.39', 'u=√(0.20²+0.40²)=0.45', '0.20 0.40 0.45'],
  ['one of two equal ones', 'u=√(0.2²+0.2²)=0.28', 'u=√(0.2²+0.3²)=0.36', '0.2 0.3 0.36'],
  ['a unit behind it', 'u=√(3²+4²)=5', 'u=√(3²+4²)=5mg', '3 4 5mg'],
])('a formula with %s stays one', (_what, old, now, figures) => {
  const text = (words: string) => `<m:r><m:t>${words}</m:t></m:r>`
  const square = (words: string) => `<m:sSup><m:e>${text(words)}</m:e><m:sup>${text('2')}</m:sup></m:sSup>`
  const formulaOf = (one: string, other: string, result: string) =>
    `<w:p><m:oMath>${text('u=')}<m:rad><m:deg/><m:e>${square(one)}${text('+')}${square(other)}</m:e></m:rad>${text(`=${result}`)}</m:oMath></w:p>`
  const [, one, other, result] = /√\((.*)²\+(.*)²\)=(.*)/.exec(old)!
  const [first, second, last] = figures.split(' ')
  expect(withWords(formulaOf(one!, other!, result!), old, now, true)).toBe(formulaOf(first!, second!, last!))
  const longer = withWords(formulaOf(one!, other!, result!), old, old.replace(')', '+1²)'), true)!
  expect([wordsIn(longer), longer.includes('<w:t')]).toEqual([old.replace(')', '+1²)'), false])
})

test('a formula that is quoted becomes text, and one that a model writes in its own way stays', () => {
  const line = `<w:p><m:oMathPara>${formula}</m:oMathPara></w:p>`
  expect(withWords(line, 'x=2', '见附件', true)).toBe(`<w:p>${run('见附件')}</w:p>`)
  expect(withWords(line, 'x=2', 'x = 2', true)).toBe(line)
  expect(withWords(line, 'x=2', 'x=2y')).toBeUndefined()
})

test.each([
  ['甲方于四十五日内付款。', '甲方于', '四十五日', '内付款。'],
  ['甲方在收货后三十日内付款。', '甲方在收货后', '三十日', '内付款。'],
  ['甲方在六十个工作日内付款。', '甲方在', '六十个工作日', '内付款。'],
])('new words at the edge of bold ones are bold as a whole, or not at all: %s', (now, ...parts) => {
  const bold = (text: string) => run(text).replace('<w:r>', '<w:r><w:rPr><w:b/></w:rPr>')
  const paragraph = (before: string, term: string, behind: string) =>
    `<w:p>${run(before)}${bold(term)}${run(behind)}</w:p>`
  const source = paragraph('甲方在', '三十日', '内付款。')
  expect(withWords(source, wordsIn(source).trim(), now)).toBe(paragraph(...(parts as [string, string, string])))
})

test('underlined blanks are lines to write on: they are filled in, keep what comes beside them apart, and new ones are like them', () => {
  const line = (text: string) => run(text).replace('<w:r>', '<w:r><w:rPr><w:u w:val="single"/></w:rPr>')
  const question = (...runs: string[]) => `<w:p>${runs.join('')}</w:p>`
  const source = question(run('内角和是'), line('      '), run('．'))
  const read = '内角和是______．'
  expect(wordsIn(source)).toBe(read)
  expect(withWords(source, read, '内角和是______°．', true)).toBe(question(run('内角和是'), line('      '), run('°．')))
  expect(withWords(source, read, '内角和是720°．', true)).toBe(question(run('内角和是'), line('720°'), run('．')))
  expect(paragraphFrom(source, '边数是____条．')).toBe(question(run('边数是'), line('    '), run('条．')))
})

test.each([
  ['燃气公司\t抢修\t0571-96177', '消防\t火警\t119'],
  ['金涛\t\t工程部', '柳妍\t\t成本部经理'],
  ['退房\n16:50 回程', '13:25 回程'],
  ['1月28日\t下午\t蒋一鸣\t手腕恢复', '蒋一鸣不上门，电话询问手腕恢复情况。'],
  ['企业代表发言\t8家企业', '区税务局解读惠企政策\t区税务局'],
])('a line with other words between its tabs has as many of them: %s', (old, now) => {
  const source = `<w:p>${run(old.replaceAll('\t', '</w:t><w:tab/><w:t>').replace('\n', '</w:t><w:br/><w:t>'))}</w:p>`
  expect(wordsIn(withWords(source, old, now, true)!)).toBe(now)
})
