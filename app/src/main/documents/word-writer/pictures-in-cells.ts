/**
 * Pictures within the cells of tables, as forms and records of photos have them. Cells are put together as text, so a letter
 * that no text here has stands for each picture until they are written.
 */

/** In a cell, where bars and ends of lines part the texts. */
const NAMED = /!\[[^[\]\n|]{0,200}\]\((?:[^()\n|]|\([^()\n|]{0,99}\)){1,500}\)(?:\{[^{}\n|]{0,99}\})?/g
const FIRST = 0xa500
const LETTER = /[\ua500-\ua5ff]/g
/** Word's units in a twentieth of a point, and the room that a cell's margins take. */
const [UNITS, MARGINS] = [635, 160]

const SIZES = /<(?:wp:extent|wp:effectExtent|a:ext) [clt][^<>]*>/g

/** A picture of Word's in another size. */
export const scaled = (source: string, scale: number): string =>
  source.replace(SIZES, tag => tag.replace(/(?<==")\d+/g, size => `${Math.round(+size * scale)}`))

/** `letterFor` answers nothing for a picture that doesn't exist: its name stays as it is written. */
export const withPictureLetters = (text: string, letterFor: (named: string) => string | undefined): string =>
  text.includes('![') ? text.replace(NAMED, named => letterFor(named) ?? named) : text

export const pictureLetter = (place: number): string => String.fromCharCode(FIRST + place)

export const placeOf = (letter: string): number => letter.charCodeAt(0) - FIRST

/** A column needs as much room for a picture as for so many letters. */
export const withRoomForPictures = (text: string): string => text.replace(LETTER, '图'.repeat(12))

export const hasPicture = (text: string): boolean => text.search(LETTER) >= 0

/** `paragraphs` hold the pictures by the places that their letters tell. None is wider than its cell. */
export const withPicturesInCells = (xml: string, paragraphs: readonly string[]): string =>
  paragraphs.length === 0
    ? xml
    : xml
        .replace(LETTER, (letter, at: number) => {
          const paragraph = paragraphs[placeOf(letter)] ?? ''
          const [start, end] = ['<w:drawing>', '</w:drawing>'].map(tag => paragraph.indexOf(tag)) as [number, number]
          const cell = xml.lastIndexOf('<w:tcW ', at)
          const isInCell = cell > xml.lastIndexOf('</w:tc>', at)
          const [, width] = (isInCell && /^<w:tcW\b[^<>]*\bw:w="(\d+)"/.exec(xml.slice(cell, at))) || []
          const own = Number(/<wp:extent cx="(\d+)"/.exec(paragraph)?.[1])
          const scale = width ? Math.min(1, ((Number(width) - MARGINS) * UNITS) / own) : 1
          // One that just fills its cell stays as it is.
          const drawing = scaled(paragraph.slice(start, end + '</w:drawing>'.length), scale > 0.95 ? 1 : scale)
          return start < 0 ? letter : `</w:t>${drawing}<w:t xml:space="preserve">`
        })
        .replaceAll(`${NOTHING}<w:drawing>`, '<w:drawing>')
        .replaceAll(`</w:drawing>${NOTHING}`, '</w:drawing>')

const NOTHING = '<w:t xml:space="preserve"></w:t>'
