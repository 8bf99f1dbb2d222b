/**
 * What somebody else has saved is spared by calls that nothing watches. Whether such a call knew it shows only in what it
 * leaves: whoever goes on from a document keeps what its colleague has changed there.
 */
import { createReadStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { errorText } from '../../../system/util'
import { replaceFileLater } from '../../../system/whole-files'
import { keepsChangesIn } from '../../documents/compared-versions'
import { readMarkedText } from '../../documents/document-text'
import { isDocx } from '../../documents/file-kinds'
import { picturesIn } from '../../documents/picture-count'
import type { DocxMark } from '../../documents/word-marks'

/** What the platform knows of a document beside its path. */
export interface DocumentHistory {
  /** Where it lies as the step has found it; empty when it wasn't kept. */
  before: string
  /** What the user wants changed. */
  wish: string
  /** Copies the document as it is now to where it can stay, and answers where that is. */
  keep(path: string): Promise<string>
}

interface Versions {
  before: string
  theirs: string
  now: string
}

/** A copy of the document as it is now. Once it is settled, a version that doesn't go on from it is gone. */
export async function keepForeignVersion(
  path: string,
  { before, wish, keep }: DocumentHistory,
): Promise<{ settle(isChanged: boolean, isKnown: boolean): Promise<boolean> }> {
  const theirs = await keep(path)
  return {
    /** Answers whether the document had to be put back. Whoever has been seen to read it may change it. */
    async settle(isChanged, isKnown) {
      const isLost = isChanged && !isKnown && !(await goesOnFrom({ before, theirs, now: path }, wish))
      if (isLost) await putBack(theirs, path)
      if (isLost || !isChanged) await rm(theirs, { force: true }).catch(() => {})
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

async function goesOnFrom(versions: Versions, wish: string): Promise<boolean> {
  try {
    return (await keepsChangesIn(versions, wish)) && (await keepsMarksAndPictures(versions))
  } catch {
    return false
  }
}

/** Only those that have come with the colleague's version. */
async function keepsMarksAndPictures({ before, theirs, now }: Versions): Promise<boolean> {
  if (!isDocx(now)) return true
  const marksIn = async (path: string) => (path ? (await readMarkedText(path)).marks : [])
  const known = new Set((await marksIn(before)).map(markKey))
  const { marks, paras } = await readMarkedText(now)
  const left = new Set(marks.map(markKey))
  const text = paras.join('\n')
  const isGone = (mark: DocxMark) => !known.has(markKey(mark)) && !left.has(markKey(mark)) && text.includes(mark.t)
  if ((await marksIn(theirs)).some(isGone)) return false
  const [old, added, kept] = [before ? await picturesIn(before) : 0, await picturesIn(theirs), await picturesIn(now)]
  return added <= old || kept >= added
}

const markKey = ({ t, s, comment }: DocxMark): string => JSON.stringify([t, s, comment])
