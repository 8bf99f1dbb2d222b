/*
 * Feeds joinDrafts drafts that share chapters, and checks which text survives and where it stands.
 */
import { expect, test } from 'vitest'
import { joinDrafts } from './joined-drafts'

const titles = (text: string) => text.match(/^#+ .+$/gm)

test('of a chapter in two drafts the newer text counts, in the place of the first', () => {
  // Both drafts have one title at level 1, so level 2 splits the chapters and 小结 stays inside 安全.
  const old = { text: '# 方案\n引言\n## 一、总则\n旧总则\n## 二、工期\n旧工期', mtimeMs: 1 }
  const next = { text: '# 方案\n## 二、工期\n新工期\n## 三、安全\n### 小结\n安全小结\n', mtimeMs: 2 }
  const joined = joinDrafts([old, next])
  expect(titles(joined)).toEqual(['# 方案', '## 一、总则', '## 二、工期', '## 三、安全', '### 小结'])
  expect(joined).toContain('引言')
  expect(joined).toContain('新工期')
  expect(joined).not.toContain('旧工期')
  // The newer one may also be the first.
  expect(
    joinDrafts([
      { ...next, mtimeMs: 3 },
      { ...old, mtimeMs: 2 },
    ]),
  ).toContain('新工期')
})

test('a draft that repeats itself is told once, and equal titles with other texts stay', () => {
  // The second 甲 equals the first and goes; within one draft 乙 and 另一段 differ, so both stay.
  const text = '## 一\n甲\n## 二\n乙\n## 一\n甲\n## 二\n另一段'
  expect(joinDrafts([{ text, mtimeMs: 1 }])).toBe('## 一\n甲\n\n## 二\n乙\n\n## 二\n另一段')
  expect(joinDrafts([{ text: '没有标题的正文', mtimeMs: 1 }])).toBe('没有标题的正文')
})
