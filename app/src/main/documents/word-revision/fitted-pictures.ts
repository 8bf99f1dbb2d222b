/** Pictures that have come into a Word file keep to the room between its margins. Their own file may have had more. */
import { scaled } from '../word-writer'
import { elementsIn, SECTION } from './word-elements'

/** Word measures pictures in these, and pages in twentieths of a point. */
const UNITS = 635

/** `own` is the body from before, whose pictures stay as they are. */
export function fittedPictures(body: string, own: string): string {
  if (!body.includes('<wp:inline')) return body
  const fitted: string[] = []
  let room = Number.POSITIVE_INFINITY
  // What is said of a page stands behind it.
  for (const { source } of elementsIn(body).reverse()) {
    if (source.includes('<w:sectPr')) room = roomIn(SECTION.exec(source)![0])
    const scale = room / widthOf(source)
    const isNewAndWide = scale < 1 && !own.includes(source)
    fitted.push(isNewAndWide ? scaled(source, scale) : source)
  }
  return fitted.reverse().join('')
}

/** As it is seen: a turned picture has its height across. 0 for what isn't one picture in a line of its own. */
function widthOf(source: string): number {
  const [, across, down] = /<wp:inline\b[^<>]*>\s*<wp:extent cx="(\d+)" cy="(\d+)"/.exec(source) ?? []
  const isPicture = source.startsWith('<w:p') && source.split('<a:ext cx').length === 2 && !/<w:t[ >]/.test(source)
  return isPicture ? Number(/\brot="(?:5400000|16200000)"/.test(source) ? down : (across ?? 0)) : 0
}

function roomIn(section: string): number {
  const sizeOf = (name: string) => Number(new RegExp(`\\bw:${name}="(\\d+)"`).exec(section)?.[1] ?? 0)
  const room = sizeOf('w') - sizeOf('left') - sizeOf('right') - sizeOf('gutter')
  return room > 0 ? room * UNITS : Number.POSITIVE_INFINITY
}
