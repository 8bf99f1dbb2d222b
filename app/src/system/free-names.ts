/** Names for new files, folders and other things that take nothing's place. */
import { existsSync } from 'node:fs'
import { access, writeFile } from 'node:fs/promises'
import { extname } from 'node:path'

type IsTaken = (path: string) => boolean

/** "技术标.docx" itself, or else the first of "技术标_2.docx", "技术标_3.docx" … that isn't taken. */
export async function freeFilePath(wanted: string): Promise<string> {
  for (const path of candidates(...cutEnding(wanted))) {
    const isFree = await access(path).then(
      () => false,
      () => true,
    )
    if (isFree) return path
  }
  return wanted
}

/** The same with an empty file in its place, so that whoever asks at the same moment gets another name. */
export async function takeFreeFilePath(wanted: string): Promise<string> {
  for (;;) {
    const path = await freeFilePath(wanted)
    try {
      await writeFile(path, '', { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

/** For files that aren't on the disk, such as those of a package. */
export const freeFileName = (wanted: string, isTaken: IsTaken): string => firstFree(...cutEnding(wanted), isTaken)

/** A dot in a folder's name begins no ending. */
export const freeFolderPath = (wanted: string): string => firstFree(wanted, '', existsSync)

export const freeName = (wanted: string, isTaken: IsTaken, separator?: string): string =>
  firstFree(wanted, '', isTaken, separator)

function cutEnding(wanted: string): [stem: string, ending: string] {
  const ending = extname(wanted)
  return [wanted.slice(0, wanted.length - ending.length), ending]
}

function firstFree(stem: string, ending: string, isTaken: IsTaken, separator?: string): string {
  for (const name of candidates(stem, ending, separator)) if (!isTaken(name)) return name
  return stem + ending
}

function* candidates(stem: string, ending: string, separator = '_'): Generator<string> {
  yield stem + ending
  for (let number = 2; ; number++) yield stem + separator + number + ending
}
