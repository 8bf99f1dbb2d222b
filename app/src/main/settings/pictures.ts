/** Pictures that the user has chosen on this machine, such as the logo, in the form in which the page shows them. */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'

const TYPES = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico']
const MAX_BYTES = 3 * 1024 * 1024

const typeOf = (path: string): string => extname(path).slice(1).toLowerCase()

export const isPicture = (path: string): boolean => TYPES.includes(typeOf(path))

/** Its content as an address. */
export async function pictureAddress(path: string): Promise<string> {
  if (!isPicture(path)) throw new Error('仅支持图片文件（png/jpg/gif/webp/bmp/ico）')
  if ((await stat(path)).size > MAX_BYTES) throw new Error('图片过大（限制 3MB 以内）')
  return `data:image/${typeOf(path).replace('jpg', 'jpeg')};base64,${await readFile(path, 'base64')}`
}
