/** Pictures that an answer names in lines of their own: "![雨伞](/a/1.png)". They come into a Word file in place of these. */
import { pictureIn } from '../markdown-blocks'
import { PlacedPictures } from '../picture-files'
import { wordFile } from '../word-writer'
import { escaped } from './paragraph-words'
import { elementsIn } from './word-elements'

interface NamedPictures {
  /** Without those that don't exist. */
  text: string
  missing: string[]
  /** A Word file that holds the others, one below the other. */
  file: Uint8Array | undefined
  /** The body with the pictures of that file, as they have come into the document. */
  shownIn(body: string, brought: string): string
}

export function picturesNamedIn(text: string, folder: string): NamedPictures {
  const pictures = new PlacedPictures(folder)
  const [shown, missing, content]: string[][] = [[], [], []]
  // Between the marks of a pair, a line may begin behind one.
  for (const each of text.split('\n')) {
    const line = each.slice(Math.max(0, each.lastIndexOf('!['))).trimEnd()
    const picture = pictureIn(line)
    if (!picture) continue
    const xml = pictures.place(picture)
    if (xml) content!.push(xml)
    ;(xml ? shown : missing)!.push(line)
  }
  return {
    text: missing!.reduce((rest, line) => rest.replace(line, ''), text),
    missing: missing!,
    file: content!.length > 0 ? wordFile(content!, { size: 24, pictures: pictures.all }) : undefined,
    shownIn(body, brought) {
      const paragraphs = elementsIn(brought).filter(({ name }) => name === 'w:p')
      const places = new Map(shown!.map((line, index) => [escaped(line), paragraphs[index]!.source]))
      return elementsIn(body)
        .map(({ source }) => places.get(source.replace(/<[^<>]*>/g, '').trim()) ?? source)
        .join('')
    },
  }
}
