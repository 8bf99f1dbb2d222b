/** Pictures that an answer names in lines of their own: "![雨伞](/a/1.png)". They come into a Word file in place of these. */
import { pictureIn as pictureNamedIn } from '../markdown-blocks'
import { PlacedPictures } from '../picture-files'
import type { Body, Piece } from '../revision/body'
import {
  escaped,
  hasPicture,
  pictureLetter,
  placeOf,
  type Standing,
  scaled,
  standingAt,
  withPictureLetters,
  withPicturesInCells,
  wordFile,
} from '../word-writer'
import { inlineIn, markOf, pictureBeside } from './pictures-as-letters'
import { pictureIn } from './word-body'
import { childIn, elementsIn } from './word-elements'

interface NamedPictures {
  /** Without those that don't exist. */
  text: string
  missing: string[]
  /** A Word file that holds the others, one below the other. */
  file: Uint8Array | undefined
  /** How many have taken another's place. */
  changes: number
  count: number
  /** The body that is made with the text, and in it the pictures of that file as they have come into the document. */
  changed(
    own: string,
    brought: string,
    change: (own: string, text: string) => string,
    bodyOf: (own: string) => Body,
  ): string
}

const PAIR = /(【原文】)([^【]*)(【改为】)([^【]*)/g
const MARK = /(〔[^〔〕\n]+〕)(?:[ \t]*\{[^{}\n]*\})?/g
const SIZE = /<wp:extent cx="(\d+)" cy="(\d+)"/

/** A record of many has all of one width, and in one place. */
function likeOthers(picture: string, pieces: readonly Piece[], isSized: boolean): string {
  const drawn = pieces.flatMap(({ lines: [line], source }) => (line?.drawn && SIZE.test(source) ? source : []))
  const widths = drawn.map(source => Number(SIZE.exec(source)![1]))
  const isOneWidth = drawn.length > 1 && Math.max(...widths) < 1.02 * Math.min(...widths)
  const [place, ...others] = new Set(drawn.map(source => childIn(source, 'w:pPr')))
  const placed =
    drawn.length > 1 && others.length === 0 ? picture.replace(childIn(picture, 'w:pPr'), () => place!) : picture
  return isOneWidth && !isSized ? inSizeOf(placed, drawn[0]!) : placed
}

function inSizeOf(picture: string, other: string): string {
  const [[, width, height], [, room, top]] = [SIZE.exec(picture) ?? [], SIZE.exec(other) ?? []]
  return width && room ? scaled(picture, Math.min(+room / +width, +top! / +height!)) : picture
}

/** What is drawn there has words of its own, such as where it stands. */
const wordsAround = (paragraph: string): string =>
  paragraph
    .split('<w:drawing>')
    .map((part, at) => (at === 0 ? part : part.slice(part.indexOf('</w:drawing>'))))
    .join('')
    .replace(/<[^<>]*>/g, '')
    .trim()

const lettersOf = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, '')

interface InPlace {
  content: string
  text: string
  /** The pictures that stood there, by the letters of the new ones. */
  replaced: Map<string, { drawing: string; standing: Standing }>
}

/**
 * "〔图片：塔吊〕" that becomes "![配电柜](…)" gives it its place. The letter of the new one then stands there before and after.
 * `alone` has those that stand in lines of their own, by their letters.
 */
function inPlaces(content: string, text: string, alone: ReadonlyMap<string, string>): InPlace {
  const found: InPlace = { content, text, replaced: new Map() }
  const named = (said: string) =>
    Array.from(alone).reduce(
      (rest, [letter, line]) => (found.replaced.has(letter) ? rest : rest.replace(letter, () => line)),
      said,
    )
  found.text = text.replace(PAIR, (pair: string, label: string, old: string, becomes: string, now: string) => {
    const gone = Array.from(old.matchAll(MARK)).filter(([, mark]) => !now.includes(mark!))
    if (gone.length === 0) return pair
    const said = Array.from(alone).reduce((rest, [letter, line]) => rest.replace(line, letter), now)
    const letters = Array.from(said).filter(each => hasPicture(each) && !found.replaced.has(each))
    let quoted = old
    for (const [at, [written, mark]] of gone.entries()) {
      const letter = letters[at]
      const place = inlineIn(found.content).find(({ drawing }) => markOf(drawing) === mark)
      if (!letter || !place) continue
      const { drawing, at: start } = place
      found.replaced.set(letter, { drawing, standing: standingAt(found.content, start, drawing) })
      found.content = found.content.replace(drawing, () => `<w:t xml:space="preserve">${letter}</w:t>`)
      quoted = quoted.replace(written, letter)
    }
    const becoming = named(said)
    return quoted.trim() === becoming.trim() ? '' : label + quoted + becomes + becoming
  })
  return found
}

export function picturesNamedIn(version: string, folder: string): NamedPictures {
  const pictures = new PlacedPictures(folder)
  const [missing, content]: string[][] = [[], []]
  /** Those in lines of their own. */
  const alone = new Map<string, string>()
  const sized = new Set<string>()
  const letterFor = (named: string) => {
    const picture = pictureNamedIn(named)
    const xml = pictures.place(picture)
    if (!xml) missing!.push(named)
    const letter = xml && pictureLetter(content!.push(xml) - 1)
    if (letter && picture!.width !== undefined) sized.add(letter)
    return letter
  }
  const lines: string[] = []
  // Between the marks of a pair, a line may begin behind one.
  for (const each of version.split('\n')) {
    const start = Math.max(0, each.lastIndexOf('!['))
    const line = each.slice(start).trimEnd()
    const isAlone = /(?:^|】)\s*$/.test(each.slice(0, start)) && !each.includes('\t') && pictureNamedIn(line)
    lines.push(isAlone ? each : withPictureLetters(each, letterFor))
    const letter = isAlone && letterFor(line)
    if (letter) alone.set(letter, line)
  }
  const text = missing!.reduce((rest, line) => rest.replace(line, ''), lines.join('\n'))
  const named: NamedPictures = {
    text,
    missing: missing!,
    changes: 0,
    count: content!.length,
    file: content!.length > 0 ? wordFile(content!, { size: 24, pictures: pictures.all }) : undefined,
    changed(before, brought, change, bodyOf) {
      const { content: own, text: exchanged, replaced } = inPlaces(before, text, alone)
      named.changes = replaced.size
      const paragraphs = elementsIn(brought).filter(({ name }) => name === 'w:p')
      const elements = elementsIn(own)
      const places = new Map<string, string>()
      const others = Array.from(alone).filter(([letter]) => !replaced.has(letter))
      const { pieces } = others.length > 0 ? bodyOf(own) : { pieces: [] }
      let said = exchanged
      for (const [letter, line] of others) {
        const source = likeOthers(paragraphs[placeOf(letter)]!.source, pieces, sized.has(letter))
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
      const written = elementsIn(change(own, said))
        .map(({ source }) => places.get(wordsAround(source)) ?? source)
        .join('')
      const drawn = paragraphs.map(({ source }, at) => {
        const letter = pictureLetter(at)
        return sized.has(letter)
          ? source
          : inSizeOf(source, replaced.get(letter)?.drawing ?? pictureBeside(written, letter) ?? '')
      })
      const standing = drawn.map((_, at) => replaced.get(pictureLetter(at))?.standing)
      return withPicturesInCells(written, drawn, standing)
    },
  }
  return named
}
