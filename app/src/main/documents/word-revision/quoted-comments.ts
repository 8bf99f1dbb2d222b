/** Comments that are to go. Models read them behind the text, each in a line: "【批注】「6次」：至少7次". */

import type { Changed } from '../revision/body'
import { passagesIn } from '../revision/passage-forms'
import { changeBody } from '../word-joining'
import type { NewPackage } from '../word-joining/new-package'
import { wordsIn } from './paragraph-words'
import { elementsIn } from './word-elements'

/**
 * With `m`, each line of a passage counts by itself, and only what follows the colon is captured:
 * the comment's words, without the text it is about.
 */
const COMMENT = /^【批注】「.*?」：(.*)$/gm
const bare = (text: string): string => text.replace(/\s/g, '')

const idOf = (element: string): string => /\bw:id="([^"]*)"/.exec(element)?.[1] ?? ''

type Outcome = Omit<Changed, 'content'>

export async function withoutComments(file: NewPackage, version: string, outcome: Outcome): Promise<Outcome> {
  // A passage with anything in its place is not a removal and is left alone here.
  const quoted = passagesIn(version).filter(({ old, now }) => !now && old.startsWith('【批注】'))
  if (quoted.length === 0) return outcome
  const gone = new Set<string>()
  const done = new Set<string>()
  for (const part of await file.texts('comments')) {
    for (const { old } of quoted) {
      for (const [, said = ''] of old.matchAll(COMMENT)) {
        // Blanks are ignored on both sides, since line breaks and spacing may differ between the
        // file and the quote.
        const found = elementsIn(part.content).find(({ source }) => bare(wordsIn(source)) === bare(said))
        if (!found) continue
        // Taken out at once, so a second quoted line with the same words finds the next such
        // comment rather than this one again.
        part.content = part.content.replace(found.source, '')
        gone.add(idOf(found.source))
        done.add(old)
      }
    }
  }
  const isGone = (mark: string) => gone.has(idOf(mark))
  // The body points to comments by id. Marks of the ones taken out go too, or they would refer to
  // nothing; all others stay.
  await changeBody(file, own =>
    own
      .replace(/<w:commentRange(?:Start|End)\b[^<>]*\/>/g, mark => (isGone(mark) ? '' : mark))
      .replace(/<w:commentReference\b[^<>]*\/>/g, mark => (isGone(mark) ? '' : mark)),
  )
  const unplaced = outcome.unplaced.filter(each => !done.has(each))
  // Counts the ids of comments taken out, not passages: one passage that quotes two comments adds
  // 2.
  return { ...outcome, unplaced, changes: outcome.changes + gone.size }
}
