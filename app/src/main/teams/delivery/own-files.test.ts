/*
 * Lays out a round's folder with two assignments' folders in it and checks which files ownFiles
 * gives to the first, and in which order. The files are empty, so nothing here rests on content.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import type { TeamAssignment, TeamRound } from '../round'
import { fileOf } from './file-names'
import { ownFiles } from './own-files'

const written = (path: string): string => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
  return path
}

test('whatever lies in its folder is an assignment’s, but neither what others have made or given nor its helper scripts', async () => {
  const outDir = scratchDir()
  const [甲, 乙] = ['甲', '乙'].map(
    name =>
      ({
        deliverables: [`${name}章.docx（含图）`, '统计.py'],
        artifacts: [],
        folder: join(outDir, name),
      }) as never as TeamAssignment,
  )
  const round = {
    assignments: [甲, 乙],
    attachments: [fileOf(join(outDir, '招标.docx'))],
    outDir,
  } as never as TeamRound
  for (const name of [
    '第10节.md',
    '第2节.md',
    '甲章.docx',
    '甲章.内容.md',
    'a.tmp',
    '图/1.png',
    '过程文件/汇编.py',
    'Work files/统计.py',
  ])
    written(join(outDir, '甲', name))
  // Of these only 合订.docx is left: the first is an attachment, and the third lies in the other
  // assignment's folder.
  const named = ['招标.docx', '合订.docx', '乙/乙章.docx'].map(name => fileOf(written(join(outDir, name))))
  const { files } = await ownFiles(round, 甲!, named)
  // Both files named like 甲章 have place 0 and 统计.py has 1; the rest share 2 and keep the order in
  // which they were found, where 2 comes before 10.
  expect(files.map(({ name }) => name)).toEqual([
    '甲章.内容.md',
    '甲章.docx',
    '统计.py',
    '第2节.md',
    '第10节.md',
    '1.png',
    '合订.docx',
  ])
})
