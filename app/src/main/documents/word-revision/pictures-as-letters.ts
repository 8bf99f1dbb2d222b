/**
 * A model reads "〔图片：塔吊〕" where a picture stands, in a line, a row or a cell, and may move, size or take it out like any
 * word. So a letter stands for each while texts are compared.
 */
import { decodeEntities } from '../office-file/xml'
import { markOfPicture, numberedMark } from '../word-file/text'
import { pictureLetter, type Standing, standingAt, withPicturesInCells } from '../word-writer'
import { inSize } from './sized-pictures'

/** There are no more letters. */
const MOST = 256
const [BEGIN, END] = ['<w:drawing>', '</w:drawing>']

interface Lettered {
  content: string
  text: string
  /** How many have another size. */
  changes: number
  /** With the pictures again. */
  drawn(content: string): string
}

/** Only of those that the answer names. The letters before `first` are those of new ones. */
export function withPicturesAsLetters(content: string, answer: string, first: number): Lettered {
  const all = answer.includes('〔') ? inlineIn(content) : []
  const marks = all.map(({ drawing }) => markOf(drawing))
  const isMeant = (mark: string) => answer.includes(mark) && marks.indexOf(mark) === marks.lastIndexOf(mark)
  let [lettered, text, changes] = [content, answer, 0]
  const shown = Array<string>(first).fill('')
  const standing: Standing[] = []
  for (const [index, { drawing, at }] of all.entries()) {
    const mark = marks[index]!
    if (!isMeant(mark) || shown.length >= MOST) continue
    const letter = pictureLetter(shown.length)
    let own = drawing
    text = text
      .replaceAll(mark, letter)
      .replace(new RegExp(`${letter}[ \\t]*\\{([^{}\\n]*)\\}`, 'g'), (_all, look: string) => {
        own = inSize(drawing, look) ?? own
        return letter
      })
    lettered = lettered.replace(drawing, () => `<w:t xml:space="preserve">${letter}</w:t>`)
    if (own !== drawing) changes++
    standing[shown.length] = standingAt(content, at, drawing)
    shown.push(own)
  }
  const drawn = (changed: string) => withPicturesInCells(changed, shown, standing)
  return { content: lettered, text, changes, drawn }
}

/** One in the row or the table that a letter stands in. */
export function pictureBeside(content: string, letter: string): string | undefined {
  const at = content.indexOf(letter)
  const parts = ['w:tr', 'w:tbl'].map(name =>
    content.slice(content.lastIndexOf(`<${name}`, at), content.indexOf(`</${name}>`, at)),
  )
  const part = parts.find(each => each.includes(BEGIN))
  return part?.slice(part.indexOf(BEGIN), part.indexOf(END) + END.length)
}

/** What floats over the text stands in no line. */
export const inlineIn = (content: string): Drawing[] =>
  placesIn(content).filter(({ drawing }) => drawing.includes('<wp:inline'))

interface Drawing {
  drawing: string
  at: number
}

function placesIn(content: string): Drawing[] {
  const places: Drawing[] = []
  for (let at = content.indexOf(BEGIN); at >= 0; ) {
    const end = content.indexOf(END, at)
    if (end < 0) break
    places.push({ drawing: content.slice(at, end + END.length), at })
    at = content.indexOf(BEGIN, end)
  }
  return places
}

/** As a model has read it. */
export function markOf(drawing: string): string {
  const [properties = ''] = /<wp:docPr\b[^<>]*>/.exec(drawing) ?? []
  const attribute = (name: string) => decodeEntities(new RegExp(`\\b${name}="([^"]*)"`).exec(properties)?.[1] ?? '')
  const mark = markOfPicture({ name: attribute('name'), words: attribute('descr') })
  return numberedMark(mark, Number(COUNT.exec(properties)?.[1] ?? 1))
}

export const WORDS = /<w:t(?: [^<>]*)?>\s*[^<\s]/
const COUNT = / w:count="(\d+)"/

/** While it changes, a body knows which of several pictures with one name each is. */
export function withPicturesKnown(content: string, change: (content: string) => string): string {
  const counts = new Map<string, number>()
  let [known, done] = ['', 0]
  for (const { drawing, at } of placesIn(content)) {
    // A model doesn't read of those beside words.
    const begin = Math.max(content.lastIndexOf('<w:p ', at), content.lastIndexOf('<w:p>', at))
    if (!drawing.includes('<a:blip') || WORDS.test(content.slice(begin, content.indexOf('</w:p>', at)))) continue
    const mark = markOf(drawing)
    const count = (counts.get(mark) ?? 0) + 1
    counts.set(mark, count)
    if (count === 1) continue
    known += content.slice(done, at) + drawing.replace('<wp:docPr', `$& w:count="${count}"`)
    done = at + drawing.length
  }
  known += content.slice(done)
  return withoutCounts(change(known))
}

export const withoutCounts = (content: string): string => content.replace(new RegExp(COUNT, 'g'), '')
