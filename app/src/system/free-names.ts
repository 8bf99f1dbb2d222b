/** Names for new files, folders and other things that take nothing's place. */
import { existsSync } from 'node:fs'
import { extname } from 'node:path'

type IsTaken = (path: string) => boolean

/** "技术标.docx" itself, or else the first of "技术标_2.docx", "技术标_3.docx" … that isn't taken. */
export function freeFilePath(wanted: string, isTaken: IsTaken = existsSync): string {
  const ending = extname(wanted)
  return firstFree(wanted.slice(0, wanted.length - ending.length), ending, isTaken)
}

/** A dot in a folder's name begins no ending. */
export const freeFolderPath = (wanted: string): string => firstFree(wanted, '', existsSync)

export const freeName = (wanted: string, isTaken: (name: string) => boolean, separator?: string): string =>
  firstFree(wanted, '', isTaken, separator)

function firstFree(stem: string, ending: string, isTaken: IsTaken, separator = '_'): string {
  let path = stem + ending
  for (let number = 2; isTaken(path); number++) path = stem + separator + number + ending
  return path
}
