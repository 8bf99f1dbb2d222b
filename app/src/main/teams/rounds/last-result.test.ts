/** What a team that goes on with its last result reads beside it. */
import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withoutOlder } from './last-result'

const CLAUSES = ['第一条 甲方采购水泵。', '第二条 六十日内交货。', '第三条 总价4200元。', '第四条 违约金1%。']

test('a contract that comes along again gives way to what was made of it, and a price list or a newer version stays', async () => {
  const folder = scratchDir()
  const fileOf = (name: string, lines: readonly string[]) => {
    const path = join(folder, name)
    writeFileSync(path, lines.join('\n'))
    return { name, path }
  }
  const [old, prices] = [fileOf('合同.md', CLAUSES), fileOf('价目.md', ['水泵 4200元'])]
  // Three of four clauses are kept and the penalty goes from 1% to 3%: made from the contract,
  // though not the same text.
  const finalFile = fileOf('最终.md', [...CLAUSES.slice(0, 3), '第四条 违约金3%。']).path
  // The result's time is moved, not the attachments': they count by the latest of birth, change
  // and modification, which `utimesSync` can't set back. It takes seconds, hence the division.
  const savedAt = (time: number) => utimesSync(finalFile, time / 1000, time / 1000)
  savedAt(Date.now() + 60_000)
  expect(await withoutOlder([old, prices], finalFile)).toEqual([prices])
  savedAt(Date.now() - 60_000)
  // Now both attachments are later than the result, so the contract stays in spite of its
  // likeness.
  expect(await withoutOlder([old, prices], finalFile)).toEqual([old, prices])
  expect(await withoutOlder([old], null)).toEqual([old])
})
