/**
 * The running text of PDFs that word processors and browsers make: `objects.ts` takes the file apart, `content.ts`
 * follows what each page shows, `fonts.ts` turns that into characters. Scans, locked and broken files give little text
 * or none, never an error.
 */
import { extractFromContent } from './content'
import { type Decoder, fontDecoder, withoutMap } from './fonts'
import { dictOf, type Objects, referenceIn, scanObjects, streamOf } from './objects'

export function extractPdfText(bytes: Buffer): { text: string; pages: number; mode: 'pdf' } {
  const objects = scanObjects(bytes.toString('latin1'))
  const decoders = new Map<number, Decoder>()
  const decoderOf = (font: number | undefined): Decoder => {
    if (font === undefined) return withoutMap
    if (!decoders.has(font)) decoders.set(font, fontDecoder(objects, font))
    return decoders.get(font)!
  }
  const pages = [...objects]
    .sort(([a], [b]) => a - b)
    .map(([, body]) => dictOf(body))
    .filter(page => /\/Type\s*\/Page(?!\w)/.test(page) && contentsOf(page).length > 0)
    .map(page => {
      const fonts = fontsOf(objects, page)
      const linesOf = (stream: number) =>
        extractFromContent(streamOf(objects.get(stream)) ?? '', name => decoderOf(fonts.get(name)))
      return contentsOf(page).flatMap(linesOf).join('\n')
    })
  const text = pages
    .filter(Boolean)
    .join('\n\n')
    .replaceAll('\r', '\n')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/[ \t]\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return { text, pages: pages.length, mode: 'pdf' }
}

function contentsOf(page: string): number[] {
  const entry = /\/Contents\s*(\[[^\]]*\]|\d+\s+\d+\s+R)/.exec(page)?.[1] ?? ''
  return [...entry.matchAll(/(\d+)\s+\d+\s+R/g)].map(([, number]) => Number(number))
}

/** The objects of the fonts, by the names that the page's content calls them. */
function fontsOf(objects: Objects, page: string): Map<string, number> {
  const follow = (dictionary: string, key: string) => dictOf(objects.get(referenceIn(dictionary, key) ?? -1))
  let owner = page
  // Resources are inherited. A broken tree may run in a circle.
  for (let depth = 0; depth < 64 && owner && !/\/(Resources|Font)\b/.test(owner); depth++)
    owner = follow(owner, 'Parent')
  const resources = follow(owner, 'Resources') || owner
  const fonts = /\/Font\s*<<(.*?)>>/s.exec(resources)?.[1] ?? follow(resources, 'Font')
  return new Map(
    [...fonts.matchAll(/\/([\w#.+-]+)\s+(\d+)\s+\d+\s+R/g)].map(([, name = '', font]) => [name, Number(font)]),
  )
}
