/*
 * Runs the text display in a real page, since selections, heights and positions exist only there.
 * `openBox` bundles the module, puts it on the page as `growing` and leaves a single box, into
 * which the tests feed texts piece by piece or whole. The main rule is that the box's
 * `textContent` equals the given text, whatever was shown before; only the tags that place lines,
 * tested at the end, are taken out. Around that the tests check looks, selection, copying, and how
 * much is drawn.
 */
import { join } from 'node:path'
import { build } from 'esbuild'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import type { showText, showWriting, writing } from './growing-text'

/**
 * Types alone: the callbacks given to `page.evaluate` run in the page, where this global exists,
 * and can't reach anything imported here.
 */
declare const growing: { showText: typeof showText; showWriting: typeof showWriting; writing: typeof writing }

async function openBox(): Promise<Page> {
  const { page } = await openPage()
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'growing-text.ts')],
    bundle: true,
    format: 'iife',
    globalName: 'growing',
    write: false,
  })
  // The assignment puts the bundle's variable on the global object, so that later evaluations find
  // it.
  await page.evaluate(`${outputFiles[0]!.text}; globalThis.growing = growing`)
  await page.evaluate(() => {
    document.body.innerHTML = '<div id="box" style="white-space: pre-wrap; width: 400px"></div>'
  })
  return page
}

/**
 * Holds a tag, an entity and `\r\n`, so that reading it as markup or changing its line ends would
 * alter the text.
 */
const LINE = '资质要求共九项，贵司已具备七项。<b>&amp;\r\n'

test('a text shows exactly as it is, however it comes', async () => {
  const page = await openBox()
  const wrong = await page.evaluate(line => {
    const box = document.querySelector<HTMLElement>('#box')!
    const texts = ['', '甲', '甲\n', `甲\n${line.repeat(300)}`, 'x'.repeat(9000), `${'x'.repeat(9000)}\n乙`, '乙', '']
    // The line has 26 characters, so 20 of them cover the longest piece of 399. The text grows to
    // 79,800 characters.
    let text = ''
    // Pieces of every length, with and without the end of a line.
    for (let count = 1; count < 400; count++) {
      text += line.repeat(20).slice(0, count)
      texts.push(text)
    }
    // From here on the beginning goes as the end grows.
    for (let count = 1; count < 400; count++) {
      // The first cut drops 49,801 characters at once; after that as many go at the beginning as
      // come at the end.
      text = (text + line.repeat(20).slice(0, count)).slice(-30_000)
      texts.push(text)
    }
    // The filter does the showing too, in one box and in this order, so each text meets what the
    // one before it left.
    return texts.filter(wanted => {
      growing.showText(box, wanted)
      return box.textContent !== wanted
    }).length
  }, LINE)
  expect(wrong).toBe(0)
})

test('blocks are neither seen nor copied, and a selection stays while the text grows', async () => {
  const page = await openBox()
  const seen = await page.evaluate(
    line => {
      const box = document.querySelector<HTMLElement>('#box')!
      // Without `\r` the line has 25 characters, which makes 12,500 in all: 9,000 are shown and
      // selected before the rest comes.
      const text = line.repeat(500)
      box.textContent = text
      // The height of the same text as one plain node is the measure: blocks must not add to it.
      const height = box.scrollHeight
      growing.showText(box, text.slice(0, 9000))
      getSelection()!.selectAllChildren(box)
      const selected = getSelection()!.toString().trim()
      growing.showText(box, text)
      const kept = getSelection()!.toString().trim()
      const sameHeight = height === box.scrollHeight
      return {
        sameHeight,
        copied: selected === text.slice(0, 9000).trim(),
        kept: kept.startsWith(selected),
      }
    },
    LINE.replace('\r', ''),
  )
  expect(seen).toEqual({ sameHeight: true, copied: true, kept: true })
})

/** As models write: nested lists, tables without an end, bold words that never close, a report between fences. */
const REPORT = [
  '# 资质分析\r\n\r\n**结论：**满足 `7` 项，2**3 与 4**5 照旧，<b>原样</b>&amp;\t尾部空格  \n> 引用 **重点**\n\n',
  '| 序号 | 要求 |\n|---|:--:|\n| 1 | **一级** \\| 资质 |\n| 2 | 没有写完\n正文\n',
  '项目 | 数量\n--- | ---:\n甲 | 1\n乙 `a` | 2 |\n\n不是 a | b 表格\n- 也 | 不是\n---\n',
  '1. 第一项\n   - 子项 **没有结束\n\t续行\n- [ ] 待办\n##二、无空格\n---\n',
  '```python\n# 注释 **不是粗体**\n| 不是 | 表格 |\n```\n',
  '```markdown\n## 在围栏里\n```js\nlet a\n```\n**仍是正文**\n```\n\n\n最后 **半开',
].join('')

test('a writing that is set like a document is shown, found and copied as it was written, however it comes', async () => {
  const page = await openBox()
  const wrong = await page.evaluate(report => {
    const box = document.querySelector<HTMLElement>('#box')!
    const long = report.repeat(12)
    const wrong: string[] = []
    const check = (wanted: string, how: string) => {
      if (box.textContent !== wanted) wrong.push(`${how} at ${wanted.length}`)
    }
    // The ends are 0, 1, 3, 6, 10 and so on, which cuts through signs and lines at many places.
    // Once in 23 rounds the step is 0, and the same text is shown again.
    for (let end = 0, step = 1; end < long.length; end += step++ % 23) {
      growing.showWriting(box, long.slice(0, end))
      check(long.slice(0, end), 'growing')
    }
    // The loop stops short of the whole text, so it is completed before its markup is kept for
    // comparison.
    growing.showWriting(box, long)
    const grown = box.innerHTML
    // Cuts in steps of 217 fall in the middle of lines, tables and fences, so what is left may
    // begin with half of any of them.
    for (let start = 0; start < 3000; start += 217) {
      const rest = (long + report).slice(start)
      growing.showWriting(box, rest)
      check(rest, 'losing its start')
    }
    // Shown in one go in a new element, the text must give the same markup. How a writing looks
    // may depend on its text, not on the pieces it came in.
    const fresh = document.createElement('div')
    growing.showWriting(fresh, long)
    if (fresh.innerHTML !== grown) wrong.push('what has grown looks different')
    return wrong
  }, REPORT)
  expect(wrong).toEqual([])
})

test('signs tell how a writing is set, and a selection across them is copied exactly', async () => {
  const page = await openBox()
  const text = REPORT.replaceAll('\r', '')
  const seen = await page.evaluate(text => {
    document.body.innerHTML = '<div id="box" class="said"></div>'
    const box = document.querySelector<HTMLElement>('#box')!
    // Cuts inside a table cell, so the selection is made while the last row is unfinished and must
    // outlast that row's completion.
    const cut = text.indexOf('没有写完')
    growing.showWriting(box, text.slice(0, cut))
    getSelection()!.selectAllChildren(box)
    const before = getSelection()!.toString()
    growing.showWriting(box, text)
    const kept = getSelection()!.toString()
    getSelection()!.selectAllChildren(box)
    const texts = (selector: string) => [...box.querySelectorAll(selector)].map(({ textContent }) => textContent)
    return {
      copied: getSelection()!.toString() === text,
      kept: kept.startsWith(before),
      headings: texts('.set-heading'),
      bold: texts('b:not(.set-heading)'),
      cells: texts('.set-cell'),
      items: texts('.set-item'),
      elements: box.querySelectorAll('img, script').length,
    }
  }, text)
  // The signs stay part of the text. Nothing is set inside the python fence, while the markdown
  // fence is set like the rest. An open `**` makes the last line bold but not the list item, and
  // `<b>` from the text makes no element.
  expect(seen).toEqual({
    copied: true,
    kept: true,
    headings: ['# 资质分析', '##二、无空格', '## 在围栏里'],
    bold: ['**结论：**', '**重点**', '**一级**', '**仍是正文**', '**半开'],
    cells: [
      '| 序号 ',
      '| 要求 |',
      '| 1 ',
      '| **一级** \\| 资质 |',
      '| 2 ',
      '| 没有写完',
      '项目 ',
      '| 数量',
      '甲 ',
      '| 1',
      '乙 `a` ',
      '| 2 |',
    ],
    items: ['- 也 | 不是', '1. 第一项', '   - 子项 **没有结束', '\t续行', '- [ ] 待办'],
    elements: 0,
  })
})

test('a long writing is set where it is read, and copied, selected and searched everywhere', async () => {
  const page = await openBox()
  // Leaves out the part with nested fences and repeats the rest 120 times, so most blocks lie far
  // outside the 500 pixels in view.
  const text = `${REPORT.replaceAll('\r', '').split('```markdown')[0]!.repeat(120)}完`
  const seen = await page.evaluate(text => {
    document.body.innerHTML = '<div id="box" class="said" style="height: 500px; overflow: auto"></div>'
    const box = document.querySelector<HTMLElement>('#box')!
    growing.showWriting(box, text)
    getSelection()!.selectAllChildren(box)
    const copied = getSelection()!.toString() === text
    getSelection()!.removeAllRanges()
    return { copied, elements: box.querySelectorAll('*').length }
  }, text)
  expect(seen.copied).toBe(true)
  // Fewer than one element per 15 characters shows that distant blocks are still plain text,
  // although copying has already given the whole.
  expect(seen.elements).toBeLessThan(text.length / 15)

  const block = page.locator('.set-block').nth(30)
  const isSet = () => block.locator('.set-heading, .set-row, .set-item').count()
  await expect.poll(isSet).toBe(0)
  await block.evaluate(block => {
    // Selects characters 7 to 150 of the block's one text node before it comes into view. Setting
    // the block splits that node, and the selection must still cover the same words.
    getSelection()!.setBaseAndExtent(block.firstChild!, 7, block.firstChild!, 150)
    block.scrollIntoView()
  })
  const selected = (await block.evaluate(block => block.textContent)).slice(7, 150)
  await expect.poll(isSet).toBeGreaterThan(0)
  await expect.poll(() => page.evaluate(() => getSelection()!.toString())).toBe(selected)

  // Blocks that wait to be set carry this attribute. Opening the search must set them all, without
  // changing the text.
  const waiting = page.locator('.set-block[data-fences^="["]')
  await expect.poll(() => waiting.count()).toBeGreaterThan(0)
  await page.keyboard.press('Control+f')
  await expect.poll(() => waiting.count()).toBe(0)
  await expect.poll(() => page.locator('#box').evaluate((box, text) => box.textContent === text, text)).toBe(true)
})

test('a long table grows at its end alone, and its columns stay in line', async () => {
  const page = await openBox()
  const seen = await page.evaluate(() => {
    const box = document.querySelector<HTMLElement>('#box')!
    const rows = Array.from({ length: 400 }, (_, row) => `${row} | 材料${'甲'.repeat(row % 7)} | ${row * 3}\n`)
    const table = `名称 | 说明 | 单价\n---|---|---\n${rows.join('')}`
    growing.showWriting(box, table)
    // These very elements must still be in the page after the table has grown, which shows that
    // early rows weren't drawn again.
    const early = [...box.querySelectorAll('.set-row')].slice(0, 300)
    const text = `${table}末 | 尾 | 0\n\n完 | 了`
    growing.showWriting(box, text)
    const shown = [...box.querySelectorAll('.set-row')]
    // Blocks far from the view have no real height.
    for (const block of box.querySelectorAll<HTMLElement>('.set-block')) block.style.contentVisibility = 'visible'
    const places = shown.slice(1).map(row => row.getBoundingClientRect())
    // 402 rows are the head, the 400 and the one added; the line of dashes isn't one, nor is `完 |
    // 了` after the blank line. One rounded left edge for all second cells means that the columns
    // are in line.
    return {
      isWhole: box.textContent === text,
      rows: shown.length,
      gaps: places.filter(({ top }, row) => row > 0 && Math.abs(top - places[row - 1]!.bottom) > 0.5).length,
      standing: early.filter(row => row.isConnected).length,
      places: new Set(shown.map(row => Math.round(row.children[1]!.getBoundingClientRect().left))).size,
      heads: shown.filter(row => getComputedStyle(row).fontWeight === '600').length,
    }
  })
  expect(seen).toEqual({ isWhole: true, rows: 402, gaps: 0, standing: 300, places: 1, heads: 1 })
})

test('lines that a tag parts stand below each other, also in a cell, and no tag is seen', async () => {
  const page = await openBox()
  const seen = await page.evaluate(() => {
    const box = document.querySelector<HTMLElement>('#box')!
    const text =
      '| 联系人 | 电话 |\n|---|---|\n| **汪洋<br>经理** | 1 |\n| 汪洋<br/>经理 | 2 |\n| 汪洋 | 3 |\n\n甲<br>乙\n'
    growing.showWriting(box, text)
    // The head row has one line and serves as the measure: the two rows with a tag must be over
    // 1.5 times as high, the last one not.
    const heights = [...box.querySelectorAll('.set-row')].map(row => row.getBoundingClientRect().height)
    // The tags take no width, yet they remain in `textContent`.
    const tags = [...box.querySelectorAll('.set-break')].map(tag => tag.getBoundingClientRect().width)
    const [above, below] = ['甲', '乙'].map(sign => {
      const range = document.createRange()
      const walker = document.createTreeWalker(box, NodeFilter.SHOW_TEXT)
      while (walker.nextNode())
        if (walker.currentNode.textContent!.startsWith(sign)) range.selectNode(walker.currentNode)
      return range.getBoundingClientRect()
    })
    // Allows one pixel of overlap between the two lines, but their left edges must agree exactly.
    const isBelow = below!.top >= above!.bottom - 1 && below!.left === above!.left
    return {
      isWhole: box.textContent === text,
      isTall: heights.map(height => height > 1.5 * heights[0]!),
      tags,
      isBelow,
    }
  })
  expect(seen).toEqual({ isWhole: true, isTall: [false, true, true, false], tags: [0, 0, 0], isBelow: true })
})

test('lines that begin with many blanks stay in view, and are copied as they are', async () => {
  const page = await openBox()
  // 300 blanks or 90 tabs would be wider than the box of 400 pixels if they were shown at full
  // width.
  const text = ['    甲', `${' '.repeat(300)}乙`, `${'\t'.repeat(90)}- 丙`, '丁'].join('\n')
  const seen = await page.evaluate(text => {
    const box = document.querySelector<HTMLElement>('#box')!
    growing.showWriting(box, text)
    const { right } = box.getBoundingClientRect()
    const range = document.createRange()
    range.selectNodeContents(box)
    const isInView = [...range.getClientRects()].every(part => part.right <= right)
    getSelection()!.selectAllChildren(box)
    return { isInView, copied: getSelection()!.toString() }
  }, text)
  expect(seen).toEqual({ isInView: true, copied: text })
})

test('texts that are rather data cost the page little more than others', async () => {
  const page = await openBox()
  const texts = {
    cells: '|'.repeat(20_000),
    columns: `${'| a '.repeat(2000)}\n${'|---'.repeat(2000)}\n`,
    marks: '**a '.repeat(5000),
    fences: '```markdown\n'.repeat(3000),
  }
  const costly = await page.evaluate(texts => {
    const box = document.querySelector<HTMLElement>('#box')!
    return Object.entries(texts).flatMap(([name, text]) => {
      growing.showWriting(box, text)
      // Characters of markup for each character of text. Texts that reach 10, or are shown
      // wrongly, are reported with their share.
      const share = box.innerHTML.length / text.length
      return share < 10 && box.textContent === text ? [] : [[name, share]]
    })
  }, texts)
  expect(costly).toEqual([])
})

const LETTER = [
  '<p align="left">尊敬的家长：</p>\n\n春游定在周五。\n\n# <center>回执</center>\n\n',
  '<div align="right">\n\n**三年级**\n\n2027年3月29日\n</div>\n以 `<p align="right">` 靠右，<b>粗</b>，<p> 与 a < b 照旧\n',
  '```html\n<p align="right">代码</p>\n```\n<p align="right">&nbsp;</p>\n<p align="right">周晓琳</p>\n<P style="text-align: center">甲<br>乙</P>\n完',
].join('')
/**
 * The tags that place lines are gone and `&nbsp;` has become the character itself. Tags in code,
 * `<b>`, a bare `<p>` in a sentence and `<br>` stay as text.
 */
const SHOWN_LETTER = [
  '尊敬的家长：\n\n春游定在周五。\n\n# 回执\n\n',
  '\n**三年级**\n\n2027年3月29日\n以 `<p align="right">` 靠右，<b>粗</b>，<p> 与 a < b 照旧\n',
  '```html\n<p align="right">代码</p>\n```\n\u00a0\n周晓琳\n甲<br>乙\n完',
].join('')

test('lines stand where their tags place them, and no tag is seen or copied, not even for a moment', async () => {
  const page = await openBox()
  const seen = await page.evaluate(letter => {
    document.body.innerHTML = '<div id="box" class="said"></div>'
    const box = document.querySelector<HTMLElement>('#box')!
    const halves = new Set<string>()
    // One character more each time, so every placing tag is met in each of its unfinished states.
    for (let end = 0; end <= letter.length; end++) {
      growing.showWriting(box, letter.slice(0, end))
      const words = [...box.querySelectorAll('.text-block > :not(.set-code)')].map(({ textContent }) => textContent)
      // Looks for a placing tag begun but not closed at the end of what is shown. Code blocks are
      // left out, and so are the tags behind a backtick or a comma, which the letter means
      // literally.
      for (const [half] of words.join('').matchAll(/(?<![`，])<\/?(?:p|di|ce)[^>]*$/g)) halves.add(half)
    }
    const grown = box.textContent
    const aside = [...box.querySelectorAll<HTMLElement>('.set-aside')].map(line => [
      line.textContent,
      line.dataset.side,
    ])
    // Also far from the view, where the rest is set later.
    growing.showWriting(box, letter.repeat(40))
    getSelection()!.selectAllChildren(box)
    return { halves: [...halves], grown, aside, copied: getSelection()!.toString() }
  }, LETTER)
  // `<br>` appears in the last entry because it is hidden by its looks, not taken out of the text
  // as the placing tags are.
  expect(seen).toEqual({
    halves: [],
    grown: SHOWN_LETTER,
    aside: [
      ['# 回执', 'center'],
      ['**三年级**', 'right'],
      ['2027年3月29日', 'right'],
      ['周晓琳', 'right'],
      ['甲<br>乙', 'center'],
    ],
    copied: SHOWN_LETTER.repeat(40),
  })
})
