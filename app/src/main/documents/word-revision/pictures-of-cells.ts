/**
 * Pictures that stand in cells of a table or beside each other: photos side by side, the portrait of a form. A model reads "〔图片：塔吊〕" there and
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
  const all = answer.includes('〔') ? drawingsIn(content) : []
  const marks = all.map(({ drawing }) => markOf(drawing))
  const isMeant = (mark: string) => answer.includes(mark) && marks.indexOf(mark) === marks.lastIndexOf(mark)
  let [lettered, text, changes] = [content, answer, 0]
  const shown: string[] = []
  for (const [at, { drawing, isInText }] of all.entries()) {
    const mark = marks[at]!
    if (!isMeant(mark) || FIRST + shown.length > LAST) continue
    const letter = pictureLetter(FIRST + shown.length)
    // One that stands in a line of its own may come into a row, too.
    const before = text
    text = isInText
      ? text.replaceAll(mark, letter)
      : text.replace(PART, part => (/[|\t]/.test(part) ? part.replaceAll(mark, letter) : part))
    if (text === before) continue
    let own = drawing
    text = text.replace(new RegExp(`${letter}[ \\t]*\\{([^{}\\n]*)\\}`, 'g'), (_all, look: string) => {
      own = inSize(drawing, look) ?? own
      return letter
    })
    if (isInText) {
      lettered = lettered.replace(drawing, () => `<w:t xml:space="preserve">${letter}</w:t>`)
      if (own !== drawing) changes++
    }
    shown.push(own)
  }
  const drawn = (changed: string) =>
    shown.length > 0 ? withPicturesInCells(changed, [...Array<string>(FIRST).fill(''), ...shown]) : changed
  return { content: lettered, text, changes, drawn }
}

/** Behind the marks of a pair. */
const PART = /[^【】\n]+/g

/** One in the row or the table that a letter stands in. */
export function pictureBeside(content: string, letter: string): string | undefined {
  const at = content.indexOf(letter)
  const parts = ['w:tr', 'w:tbl'].map(name =>
    content.slice(content.lastIndexOf(`<${name}`, at), content.indexOf(`</${name}>`, at)),
  )
  const part = parts.find(each => each.includes(BEGIN))
  return part?.slice(part.indexOf(BEGIN), part.indexOf(END) + END.length)
}

function drawingsIn(content: string): { drawing: string; isInText: boolean }[] {
  const beginOf = (name: string, at: number) =>
    Math.max(content.lastIndexOf(`<${name}>`, at), content.lastIndexOf(`<${name} `, at))
  const found: { drawing: string; isInText: boolean }[] = []
  for (let at = content.indexOf(BEGIN); at >= 0; at = content.indexOf(BEGIN, at + 1)) {
    const drawing = content.slice(at, content.indexOf(END, at) + END.length)
    const isInCell = beginOf('w:tc', at) > content.lastIndexOf('</w:tc>', at)
    const paragraph = content.slice(beginOf('w:p', at), content.indexOf('</w:p>', at))
    // What floats over the text stands in no line.
    if (drawing.includes('<wp:inline')) found.push({ drawing, isInText: isInCell || paragraph.split(BEGIN).length > 2 })
  }
  return found
}

/** As a model has read it. */
export function markOf(drawing: string): string {
  const [properties = ''] = /<wp:docPr\b[^<>]*>/.exec(drawing) ?? []
  const attribute = (name: string) => decodeEntities(new RegExp(`\\b${name}="([^"]*)"`).exec(properties)?.[1] ?? '')
  return markOfPicture({ name: attribute('name'), words: attribute('descr') })
}
