/** Pictures that an answer names in lines of their own: "![雨伞](/a/1.png)". They come into a Word file in place of these. */
import { pictureIn as pictureNamedIn } from '../markdown-blocks'
import { PlacedPictures } from '../picture-files'
import type { Body, Piece } from '../revision/body'
import { escaped, pictureLetter, scaled, withPictureLetters, withPicturesInCells, wordFile } from '../word-writer'
import { pictureBeside } from './pictures-of-cells'
import { pictureIn } from './word-body'
import { childIn, elementsIn } from './word-elements'

interface NamedPictures {
  /** Without those that don't exist. */
  text: string
  missing: string[]
  /** A Word file that holds the others, one below the other. */
  file: Uint8Array | undefined
  /** The body that is made with the text, and in it the pictures of that file as they have come into the document. */
  changed(own: string, brought: string, change: (text: string) => string, bodyOf: (own: string) => Body): string
}

const PLACE = /【原文】\s*(〔[^〔〕\n]+〕)\s*【改为】\s*$/
const SIZE = /<wp:extent cx="(\d+)" cy="(\d+)"/

/** The one in whose place it comes. A record of many has all of one width, too. */
function sizedLike(pieces: readonly Piece[], replaced: string | undefined): Piece | undefined {
  const drawn = pieces.filter(({ lines: [line], source }) => line?.drawn && SIZE.test(source))
  const widths = drawn.map(({ source }) => Number(SIZE.exec(source)![1]))
  const isOneWidth = drawn.length > 1 && Math.max(...widths) < 1.02 * Math.min(...widths)
  return drawn.find(({ lines: [line] }) => line!.drawn === replaced) ?? (isOneWidth ? drawn[0] : undefined)
}

function inSizeOf(picture: string, other: string): string {
  const [[, width, height], [, room, top]] = [SIZE.exec(picture) ?? [], SIZE.exec(other) ?? []]
  return width && room ? scaled(picture, Math.min(+room / +width, +top! / +height!)) : picture
}

/** At the left, where the other stood there. */
const inPlaceOf = (picture: string, other: string): string =>
  other ? picture.replace(childIn(picture, 'w:pPr'), () => childIn(other, 'w:pPr')) : picture

/** What is drawn there has words of its own, such as where it stands. */
const wordsAround = (paragraph: string): string =>
  paragraph
    .split('<w:drawing>')
    .map((part, at) => (at === 0 ? part : part.slice(part.indexOf('</w:drawing>'))))
    .join('')
    .replace(/<[^<>]*>/g, '')
    .trim()

const lettersOf = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, '')

export function picturesNamedIn(version: string, folder: string): NamedPictures {
  const pictures = new PlacedPictures(folder)
  const [shown, missing, content]: string[][] = [[], [], []]
  const inCells: string[] = []
  const isSized: boolean[] = []
  const letterFor = (named: string) => {
    const picture = pictureNamedIn(named)
    const xml = pictures.place(picture)
    if (!xml) missing!.push(named)
    else isSized.push(picture!.width !== undefined)
    return xml && pictureLetter(inCells.push(xml) - 1)
  }
  const lines: string[] = []
  // Between the marks of a pair, a line may begin behind one.
  for (const each of version.split('\n')) {
    const start = Math.max(0, each.lastIndexOf('!['))
    const line = each.slice(start).trimEnd()
    const isAlone = /(?:^|】)\s*$/.test(each.slice(0, start)) && !each.includes('\t')
    const picture = isAlone ? pictureNamedIn(line) : undefined
    lines.push(picture ? each : withPictureLetters(each, letterFor))
    if (!picture) continue
    const xml = pictures.place(picture)
    if (xml) content!.push(xml)
    ;(xml ? shown : missing)!.push(line)
  }
  const text = missing!.reduce((rest, line) => rest.replace(line, ''), lines.join('\n'))
  const all = [...content!, ...inCells]
  return {
    text,
    missing: missing!,
    file: all.length > 0 ? wordFile(all, { size: 24, pictures: pictures.all }) : undefined,
    changed(own, brought, change, bodyOf) {
      const paragraphs = elementsIn(brought).filter(({ name }) => name === 'w:p')
      const elements = elementsIn(own)
      const places = new Map<string, string>()
      const pieces = shown!.length > 0 ? bodyOf(own).pieces : []
      let said = text
      for (const [index, line] of shown!.entries()) {
        const [, replaced] = PLACE.exec(text.slice(0, text.indexOf(line))) ?? []
        const like = pictureNamedIn(line)?.width ? undefined : sizedLike(pieces, replaced)
        const other = replaced ? pieces.find(({ lines: [each] }) => each?.drawn === replaced) : undefined
        const source = inPlaceOf(inSizeOf(paragraphs[index]!.source, like?.source ?? ''), other?.source ?? '')
        const link = /\sr:embed="[^"]*"/.exec(source)![0]
        // Whoever repeats the text names those that it has already, behind the same line. Elsewhere one may stand again.
        const before = lettersOf(said.slice(0, said.indexOf(line)).trimEnd().split('\n').at(-1)!)
        const isBehindSame = (at: number) => {
          const own = elements[at - 1]?.source ?? ''
          const words = lettersOf(own.replace(/<[^<>]*>/g, '') || pictureIn(own))
          return words !== '' && before !== '' && (before.endsWith(words) || words.endsWith(before))
        }
        const known = elements.find(
          ({ name, source: own }, at) => name === 'w:p' && own.includes(link) && isBehindSame(at),
        )
        const name = (known && pictureIn(known.source)) || line
        said = said.replace(line, () => name)
        places.set(escaped(name), source)
      }
      const written = elementsIn(change(said))
        .map(({ source }) => places.get(wordsAround(source)) ?? source)
        .join('')
      const others = paragraphs
        .slice(shown!.length)
        .map(({ source }, at) =>
          isSized[at] ? source : inSizeOf(source, pictureBeside(written, pictureLetter(at)) ?? ''),
        )
      return withPicturesInCells(written, others)
    },
  }
}
