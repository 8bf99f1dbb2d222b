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

/** In Word's units. */
const widthOf = (picture: string): number => Number(/<wp:extent cx="(\d+)"/.exec(picture)?.[1] ?? 0)

/** How wide the cell is that a place stands in; nothing where it stands in none, or none that says so. */
function roomAt(xml: string, at: number): number | undefined {
  const cell = xml.lastIndexOf('<w:tcW ', at)
  if (cell < 0 || cell < xml.lastIndexOf('</w:tc>', at)) return undefined
  const tag = xml.slice(cell, xml.indexOf('>', cell))
  const [, width] = (tag.includes('"dxa"') && /\bw:w="(\d+)"/.exec(tag)) || []
  return width ? (Number(width) - MARGINS) * UNITS : undefined
}

/** Where a picture stands, or the one whose place another takes. Word gives it its room, however narrow its cell says to be. */
export interface Standing {
  room: number | undefined
  width: number
}

export const standingAt = (xml: string, at: number, picture: string): Standing => ({
  room: roomAt(xml, at),
  width: widthOf(picture),
})

/** `paragraphs` hold the pictures by the places that their letters tell. None becomes wider than its cell. */
export function withPicturesInCells(
  xml: string,
  paragraphs: readonly string[],
  standing: readonly (Standing | undefined)[] = [],
): string {
  if (paragraphs.length === 0) return xml
  return xml
    .replace(LETTER, (letter, at: number) => {
      const paragraph = paragraphs[placeOf(letter)] ?? ''
      const [start, end] = ['<w:drawing>', '</w:drawing>'].map(tag => paragraph.indexOf(tag)) as [number, number]
      if (start < 0) return letter
      const [room, before] = [roomAt(xml, at), standing[placeOf(letter)]]
      const most = room && Math.max(room, room === before?.room ? before.width : 0)
      const scale = most ? Math.min(1, most / widthOf(paragraph)) : 1
      // One that just fills its cell stays as it is.
      const drawing = scaled(paragraph.slice(start, end + '</w:drawing>'.length), scale > 0.95 ? 1 : scale)
      return `</w:t>${drawing}<w:t xml:space="preserve">`
    })
    .replaceAll(`${NOTHING}<w:drawing>`, '<w:drawing>')
    .replaceAll(`</w:drawing>${NOTHING}`, '</w:drawing>')
}

const NOTHING = '<w:t xml:space="preserve"></w:t>'
