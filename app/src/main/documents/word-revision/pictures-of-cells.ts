/**
 * Pictures that stand in cells of a table: photos side by side, the portrait of a form. A model reads "〔图片：塔吊〕" there and
 * may move, replace or size it like any word of the row. So a letter stands for each while texts are compared.
 */
import { decodeEntities } from '../office-file/xml'
import { markOfPicture } from '../word-file/text'
import { pictureLetter, withPicturesInCells } from '../word-writer'
import { inSize } from './sized-pictures'

/** Those before it are for new pictures. */
const [FIRST, LAST] = [128, 255]
const [BEGIN, END] = ['<w:drawing>', '</w:drawing>']

interface Lettered {
  content: string
  text: string
  /** How many have another size. */
  changes: number
  /** With the pictures again. */
  drawn(content: string): string
}

/** Only of those that the answer names. Of two with one name, nobody knows which is meant. */
export function withCellPictures(content: string, answer: string): Lettered {
  const drawings = answer.includes('〔') ? drawingsInCells(content) : []
  const marks = drawings.map(markOf)
  const meant = drawings
    .filter((_, at) => answer.includes(marks[at]!) && marks.indexOf(marks[at]!) === marks.lastIndexOf(marks[at]!))
    .slice(0, LAST - FIRST)
  let [lettered, text] = [content, answer]
  const shown = meant.map((drawing, place) => {
    const letter = pictureLetter(FIRST + place)
    let own = drawing
    text = text.replaceAll(markOf(drawing), letter)
    text = text.replace(new RegExp(`${letter}[ \\t]*\\{([^{}\\n]*)\\}`, 'g'), (_all, look: string) => {
      own = inSize(drawing, look) ?? own
      return letter
    })
    lettered = lettered.replace(drawing, () => `<w:t xml:space="preserve">${letter}</w:t>`)
    return own
  })
  const drawn = (changed: string) =>
    shown.length > 0 ? withPicturesInCells(changed, [...Array<string>(FIRST).fill(''), ...shown]) : changed
  const changes = shown.filter((own, place) => own !== meant[place]).length
  return { content: lettered, text, changes, drawn }
}

function drawingsInCells(content: string): string[] {
  const found: string[] = []
  for (let at = content.indexOf(BEGIN); at >= 0; at = content.indexOf(BEGIN, at + 1)) {
    const cell = Math.max(content.lastIndexOf('<w:tc>', at), content.lastIndexOf('<w:tc ', at))
    const drawing = content.slice(at, content.indexOf(END, at) + END.length)
    // What floats over the text stands in no cell.
    if (cell > content.lastIndexOf('</w:tc>', at) && drawing.includes('<wp:inline')) found.push(drawing)
  }
  return found
}

/** As a model has read it. */
function markOf(drawing: string): string {
  const [properties = ''] = /<wp:docPr\b[^<>]*>/.exec(drawing) ?? []
  const attribute = (name: string) => decodeEntities(new RegExp(`\\b${name}="([^"]*)"`).exec(properties)?.[1] ?? '')
  return markOfPicture({ name: attribute('name'), words: attribute('descr') })
}
