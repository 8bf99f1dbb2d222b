/** The files of pictures that a text names in lines of their own. */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { percentDecoded } from '../../system/util'
import { type NamedPicture, pictureIn } from './markdown-blocks'

export function pathOfPicture({ path }: NamedPicture, folder = ''): string {
  const written = resolve(folder, path)
  return existsSync(written)
    ? written
    : resolve(folder, percentDecoded(path.replace(/^file:\/{2,3}(?=[A-Za-z]:|\/)/i, '')))
}

/** As they are named. */
export const missingPictures = (text: string, folder: string): string[] =>
  text.split('\n').flatMap(line => {
    const picture = pictureIn(line)
    return picture && !existsSync(pathOfPicture(picture, folder)) ? picture.path : []
  })
