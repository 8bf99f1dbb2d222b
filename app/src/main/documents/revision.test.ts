/** Over Markdown, whose sections are changed in the same way as those of Word files. */
import { expect, test } from 'vitest'
import { joinMarkdown } from './joined-markdown'

const OVERVIEW = '# 第一章 工程概况\n\n## 1.1 要点\n\n工程位于滨江新区，占地38600平方米。\n\n质量目标为省优。'
const PLAN = '# 第二章 应急预案\n\n## 2.1 要点\n\n发现险情后十分钟内上报并疏散人员。\n\n## 2.2 物资\n\n常备沙袋300只。'
const BASE = `${OVERVIEW}\n\n${PLAN}`

test.each([
  [
    'a sentence more in a short section',
    '把工期补充进第一章',
    OVERVIEW.replace('质量目标', '工期540天。\n\n质量目标'),
    BASE.replace('质量目标', '工期540天。\n\n质量目标'),
  ],
  ['a chapter named by its number goes with all that is in it', '删除第二章', OVERVIEW, OVERVIEW],
  [
    'a chapter of which only a part is to go',
    '删除第二章中关于疏散的内容',
    PLAN.replace('并疏散人员', '').replace(/\n\n## 2\.2.*/s, ''),
    BASE.replace('并疏散人员', ''),
  ],
])('%s', (_what, wish, version, wanted) => {
  expect(joinMarkdown({ texts: [BASE], versions: [version], wish }).trim()).toBe(wanted)
})
