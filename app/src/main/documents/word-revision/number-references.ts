/**
 * References to the number of a clause, "按4.2验收合格后", which Word looks up by itself. One that says another number now
 * stays such a reference where the clause has that number, and is plain text where another clause is meant.
 */

import { withDifferences } from '../revision/wording'
import { NUMBER_REFERENCE, segmentsOf, withoutField } from './paragraph-words'
import { type Read, wordBody } from './word-body'

export const hasNumberReferences = (content: string): boolean => /<w:instrText\b[^<>]*>\s*REF\s/.test(content)

/** `read` begins with the text, since numbers count on. */
export function withTrueReferences(content: string, before: string, read: Read): string {
  const numbers = new Map<string, string>()
  for (const { source, lines } of wordBody(content, read).pieces) {
    for (const [, name = ''] of source.matchAll(/<w:bookmarkStart\b[^<>]*\bw:name="([^"]*)"/g))
      numbers.set(name, bare(lines[0]?.number ?? ''))
  }
  const changed = (paragraph: string): string => {
    if (before.includes(paragraph)) return paragraph
    const segments = segmentsOf(paragraph)
    const references = new Set(
      segments.flatMap(({ fields = [] }) => fields.filter(({ code }) => NUMBER_REFERENCE.test(code))),
    )
    const untrue = [...references].filter(field => {
      const [begin, end] = field.marks
      if (!begin || !end || before.includes(paragraph.slice(begin.start, end.end))) return false
      const said = segments.flatMap(({ fields, text }) => (fields?.includes(field) ? text : [])).join('')
      const number = numbers.get(NUMBER_REFERENCE.exec(field.code)?.[1] ?? '')
      return !number || !bare(said).endsWith(number)
    })
    return withDifferences(
      paragraph,
      untrue.flatMap(({ marks }) => marks.map(mark => ({ ...mark, text: withoutField(paragraph, mark) }))),
    )
  }
  return content
    .split(/(?=<w:p[ >])|(?<=<\/w:p>)/)
    .map(changed)
    .join('')
}

/** Word leaves out the stop behind it. */
const bare = (number: string): string => number.replace(/\s|[.．、]\s*$/g, '')
