/** The files of pictures that a text names in lines of their own. */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { percentDecoded } from '../../system/util'
import type { Run } from './emphasis'
import { type NamedPicture, pictureIn } from './markdown-blocks'
import {
  linkOfPicture,
  type Picture,
  pictureLetter,
  pictureXml,
  readPicture,
  table,
  withPictureLetters,
  withPicturesInCells,
} from './word-writer'

function fileOf({ path }: NamedPicture, folder: string): string {
  const written = resolve(folder, path)
  return existsSync(written)
    ? written
    : resolve(folder, percentDecoded(path.replace(/^file:\/{2,3}(?=[A-Za-z]:|\/)/i, '')))
}

/** As they are named. */
export const missingPictures = (text: string, folder: string): string[] =>
  text.split('\n').flatMap(line => {
    const picture = pictureIn(line)
    return picture && !existsSync(fileOf(picture, folder)) ? picture.path : []
  })

/** Those of a Word file, while its body is put together. */
export class PlacedPictures {
  readonly all: Picture[] = []

  constructor(private readonly _folder = '') {}

  /** Answers its paragraph, and nothing where there is no such picture. */
  place(named: NamedPicture | undefined): string | undefined {
    const picture = named && readPicture(fileOf(named, this._folder))
    if (!picture) return undefined
    this.all.push(picture)
    return pictureXml(picture, { ...named, link: linkOfPicture(this.all.length - 1), id: this.all.length })
  }

  /** With the pictures that its cells name. */
  table(block: Parameters<typeof table>[0]): string {
    const placed: string[] = []
    const letterFor = (named: string) => {
      const picture = this.place(pictureIn(named))
      return picture && pictureLetter(placed.push(picture) - 1)
    }
    const withLetters = (run: Run) => ({ ...run, text: withPictureLetters(run.text, letterFor) })
    const rows = block.rows.map(cells => cells.map(runs => runs.map(withLetters)))
    return withPicturesInCells(table({ ...block, rows }), placed)
  }
}
