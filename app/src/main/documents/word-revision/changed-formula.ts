/** A formula that says something else now, such as a result that was calculated anew. */
import { escapeRegExp } from '../../../system/util'
import { elementsOf, XmlReader } from '../office-file/xml'
import { type Difference, differencesIn } from '../revision/wording'
import { equationText } from '../word-file/equations'
import { escaped } from '../word-writer'

const TEXTS = /(<m:t\b[^<>]*>)([^<]*)/g
/** Each place in it is tried. */
const LONGEST = 30_000
const PARTS = /<\/m:(?:r|sSup|sSub|sSubSup|f|rad|d)>/g

export function formulaText(source: string): string {
  const [element] = new XmlReader().read(source)
  return element ? elementsOf(element).map(equationText).join('') : ''
}

/** Nothing where the change isn't one of words within it, or nothing of it stays. */
export function changedFormula(source: string, now: string): string | undefined {
  if (source.length > LONGEST) return undefined
  const old = formulaText(source)
  let [changed, read]: [string | undefined, string] = [source, old]
  for (const difference of differencesIn(old, now, true).reverse()) {
    const { start, end, text } = besideWords(old, difference)
    if (end - start === old.length) return undefined
    const [gone, wanted] = [read.slice(start, end), read.slice(0, start) + text + read.slice(end)]
    // Which of several equal texts is meant shows in what the formula says then.
    const isNew = difference.start === difference.end
    const versions: string[] = [
      ...withEach(changed, gone, text),
      ...(isNew ? behindEach(changed, difference.text) : []),
    ]
    changed = versions.find(each => formulaText(each) === wanted)
    if (changed === undefined) return undefined
    read = wanted
  }
  return changed
}

/** New words take the place of the sign before them, too, since they stand where that does. */
const besideWords = (old: string, { start, end, text }: Difference): Difference =>
  start < end || start === 0 ? { start, end, text } : { start: start - 1, end, text: old[start - 1] + text }

function withEach(source: string, gone: string, text: string): string[] {
  const plain = gone.normalize('NFKC')
  const [before, after] = plain === gone ? [gone, text] : [plain, text.normalize('NFKC')]
  if (!before) return []
  return Array.from(source.matchAll(TEXTS)).flatMap(({ 1: opening = '', 2: words = '', index }) =>
    Array.from(words.matchAll(new RegExp(escapeRegExp(escaped(before)), 'g')), found => {
      const at = index + opening.length + found.index
      return source.slice(0, at) + escaped(after) + source.slice(at + escaped(before).length)
    }),
  )
}

/** A new term stands behind a whole part, such as a square. */
const behindEach = (source: string, text: string): string[] =>
  Array.from(source.matchAll(PARTS), ({ 0: end, index }) => {
    const at = index + end.length
    return `${source.slice(0, at)}<m:r><m:t>${escaped(text)}</m:t></m:r>${source.slice(at)}`
  })
