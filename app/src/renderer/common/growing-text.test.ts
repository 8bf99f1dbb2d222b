import { join } from 'node:path'
import { build } from 'esbuild'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import type { showText } from './growing-text'

declare const growing: { showText: typeof showText }

async function openBox(): Promise<Page> {
  const { page } = await openPage()
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'growing-text.ts')],
    bundle: true,
    format: 'iife',
    globalName: 'growing',
    write: false,
  })
  await page.evaluate(`${outputFiles[0]!.text}; globalThis.growing = growing`)
  await page.evaluate(() => {
    document.body.innerHTML = '<div id="box" style="white-space: pre-wrap; width: 400px"></div>'
  })
  return page
}

const LINE = '资质要求共九项，贵司已具备七项。<b>&amp;\r\n'

test('a text shows exactly as it is, however it comes', async () => {
  const page = await openBox()
  const wrong = await page.evaluate(line => {
    const box = document.querySelector<HTMLElement>('#box')!
    const texts = ['', '甲', '甲\n', `甲\n${line.repeat(300)}`, 'x'.repeat(9000), `${'x'.repeat(9000)}\n乙`, '乙', '']
    let text = ''
    // Pieces of every length, with and without the end of a line.
    for (let count = 1; count < 400; count++) {
      text += line.repeat(20).slice(0, count)
      texts.push(text)
    }
    // From here on the beginning goes as the end grows.
    for (let count = 1; count < 400; count++) {
      text = (text + line.repeat(20).slice(0, count)).slice(-30_000)
      texts.push(text)
    }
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
      const text = line.repeat(500)
      box.textContent = text
      const height = box.scrollHeight
      growing.showText(box, text.slice(0, 9000))
      getSelection()!.selectAllChildren(box)
      const selected = getSelection()!.toString().trim()
      growing.showText(box, text)
      const kept = getSelection()!.toString().trim()
      const sameHeight = height === box.scrollHeight
      growing.showText(box, text, '（前文已省略）')
      return {
        sameHeight,
        copied: selected === text.slice(0, 9000).trim(),
        kept: kept.startsWith(selected),
        note: box.textContent!.startsWith('（前文已省略）\n资质'),
      }
    },
    LINE.replace('\r', ''),
  )
  expect(seen).toEqual({ sameHeight: true, copied: true, kept: true, note: true })
})
