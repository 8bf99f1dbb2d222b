/**
 * A changed document is the old one with the change in it. Whoever writes a text anew, as models do, leaves out notes and
 * pictures, shortens what nobody has spoken of, or gives back the changed part alone. So a new version is compared with
 * the document line by line, and only what differs is written into the document's own lines.
 *
 * `lines.ts` says what two lines have in common and `alignment.ts` which belong together; `plan.ts` decides what stays,
 * goes and comes. A body carries that out in its own form: `word-body.ts`, `text-body.ts`, `csv-body.ts`.
 */
import { type Body, type Changed, type NewLine, placesIn, withChanges } from './body'
import { csvBody, csvLines } from './csv-body'
import { planOf } from './plan'
import { linesIn, textBody } from './text-body'
import { Wish } from './wish'

export type { Changed } from './body'
export { wantsLess } from './wish'

/** `wish` is what the user wants changed. */
export function changedBody(body: Body, version: readonly NewLine[], wish: string): Changed {
  const plan = planOf(
    placesIn(body).map(({ line }) => line),
    version,
    new Wish(wish),
  )
  return withChanges(body, version, plan)
}

/** Of a table in CSV where `isCsv`, else of Markdown or a plain text. */
export function changedText(text: string, version: string, wish: string, isCsv = false): Changed {
  if (!isCsv) return changedBody(textBody(text), linesIn(version), wish)
  const isMarkdown = /^\s*\|/m.test(version)
  return changedBody(csvBody(text), isMarkdown ? linesIn(version) : csvLines(version), wish)
}
