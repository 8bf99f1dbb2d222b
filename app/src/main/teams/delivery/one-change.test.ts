/*
 * Runs bringIn on real files in scratch folders: the report as delivered, a copy of it as the
 * document to change, and a member's new text with a fixed reply for `ask`. The outcome is read
 * back as words without heading marks, so Markdown and Word can be compared by one rule.
 */
import { copyFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { bringIn } from './one-change'
import { readArtifactText } from './texts'

const REPORT = `# 安全检查报告

## 一、检查情况

3月5日检查了三号楼工地，发现临边防护缺失两处。

配电箱未上锁。

## 二、整改要求

3月10日前补齐防护，由张三负责。

配电箱当日上锁，由李四负责。

## 三、结论

复查合格方可施工。`
const SHORTER = `# 安全检查报告

## 一、检查情况

三号楼临边防护缺失两处，配电箱未上锁。

## 二、整改要求

3月10日前补齐防护（张三），配电箱当日上锁（李四）。`

const wordsIn = (text: string) => text.split('\n').flatMap(line => line.replace(/^[#\s]+/, '') || [])

test.each([
  ['报告.md', SHORTER, '全文'],
  ['报告.docx', SHORTER, '全文'],
  ['报告.md', SHORTER.slice(SHORTER.indexOf('## 二')), '无'],
])(
  'a document that a member has written anew is that text alone where its author says so: %s',
  async (name, text, said) => {
    const [path, earlier] = [join(scratchDir(), name), join(scratchDir(), name)]
    writeFileSync(earlier, name.endsWith('.md') ? REPORT : await renderDocxFromMd(REPORT))
    copyFileSync(earlier, path)
    const chapter = { author: '甲', text, isWord: false, pictures: 0 }
    await bringIn(path, chapter, { words: '再短一点' }, earlier, async () => said)
    const lines = wordsIn(await readArtifactText(path))
    // With 全文 the text stands alone; the third case lacks the first chapter, so 一、检查情况 can only
    // come from the report.
    expect([lines.join() === wordsIn(text).join(), lines.includes('一、检查情况')]).toEqual([said === '全文', true])
  },
)
