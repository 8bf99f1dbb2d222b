/**
 * What somebody else has saved is spared by calls that nothing watches. Whether such a call knew it shows only in what it
 * leaves: whoever goes on from a document keeps its texts, marks and pictures.
 */
import { createReadStream } from 'node:fs'
import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { errorText } from '../../../system/util'
import { replaceFileLater } from '../../../system/whole-files'
import { readMarkedText } from '../../documents/document-text'
import { picturesIn } from '../../documents/picture-count'
import type { DocxMark } from '../../documents/word-marks'

/** Automatic ones change when something is inserted above. */
const NUMBER = /^[\s\d.．、()（）第章节条款项一二三四五六七八九十百]+/

/** A copy of the document as it is now. Once it is settled, a version that doesn't go on from it is gone. */
export async function keepForeignVersion(path: string): Promise<{ settle(mayBeLost: boolean): Promise<boolean> }> {
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-kept-'))
  const copy = join(folder, basename(path))
  await copyFile(path, copy)
  return {
    /** Answers whether the document had to be put back. */
    async settle(mayBeLost) {
      const isLost = mayBeLost && !(await goesOnFrom(copy, path))
      if (isLost) await putBack(copy, path)
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      return isLost
    },
  }
}

async function putBack(copy: string, path: string): Promise<void> {
  try {
    await replaceFileLater(path, createReadStream(copy))
  } catch (error) {
    throw new Error(`「${basename(path)}」未能恢复成其他人保存的版本。该版本在：${copy}。${errorText(error)}`)
  }
}

async function goesOnFrom(earlier: string, path: string): Promise<boolean> {
  try {
    const [before, now] = [await readMarkedText(earlier), await readMarkedText(path)]
    const text = now.paras.join('\n')
    const marks = new Set(now.marks.map(markKey))
    return (
      before.paras.every(paragraph => text.includes(paragraph.replace(NUMBER, '').trim())) &&
      before.marks.every(mark => marks.has(markKey(mark))) &&
      (await picturesIn(earlier)) <= (await picturesIn(path))
    )
  } catch {
    return false
  }
}

const markKey = ({ t, s, comment }: DocxMark): string => JSON.stringify([t, s, comment])
