/** "表 3": Word counts tables and pictures in their captions. A new one is counted, too, or the next would have its number. */
import { COUNTER, segmentsOf } from './paragraph-words'

export interface Counted {
  before: string
  counter: string
  behind: string
}

/** `source` is a caption whose looks the new one has. */
export function countedLike(source: string, text: string): Counted | undefined {
  const segments = segmentsOf(source)
  const at = segments.findIndex(({ fields = [] }) => fields.some(({ code }) => COUNTER.test(code)))
  const name = segments
    .slice(0, Math.max(0, at))
    .map(segment => segment.text)
    .join('')
    .trim()
  const [said, number] = (text.startsWith(name) && /^\s*(\d+)/.exec(text.slice(name.length))) || []
  if (at < 0 || !name || !said) return undefined
  const { start, end, fields } = segments[at]!
  const [opening, closing] = fields![0]!.marks
  const isSimple = source.startsWith('<w:fldSimple', opening!.start)
  const from = isSimple
    ? opening!.start
    : Math.max(...['<w:r>', '<w:r '].map(run => source.lastIndexOf(run, opening!.start)))
  const to = isSimple ? closing!.end : source.indexOf('</w:r>', closing!.end) + '</w:r>'.length
  return {
    before: name + said.slice(0, said.length - number!.length),
    counter: `${source.slice(from, start)}<w:t>${number}${source.slice(end, to)}`,
    behind: text.slice(name.length + said.length),
  }
}
