/** A Word file with the changes of a new version in it, which may be a text or another Word file. In workers only. */
import { dirname } from 'node:path'
import { withPlainFormulas } from '../formulas'
import { withoutTags } from '../markup'
import { OfficePackage } from '../office-file/package'
import { bodyWithAnswer, bodyWithFile } from '../revision'
import { type Changed, wholeLines } from '../revision/body'
import { passagesIn } from '../revision/passage-forms'
import type { Wanted } from '../revision/wish'
import { WordDocument } from '../word-file/document'
import { bring, changeBody, type WordFile } from '../word-joining'
import { newListLike } from '../word-joining/lists'
import { NewPackage, SourceFile } from '../word-joining/new-package'
import { withAskedLooks } from './asked-looks'
import { withoutBlankPages } from './blank-pages'
import { linesOfAnswer } from './captions'
import { fittedPictures } from './fitted-pictures'
import { withoutPicturesLeftOut } from './left-out-pictures'
import { picturesNamedIn } from './named-pictures'
import { NewComments } from './new-comments'
import { hasNumberReferences, withTrueReferences } from './number-references'
import { isPageEdge, withoutPageEdges, withPageEdges } from './page-edges'
import { withoutCounts, withPicturesAsLetters, withPicturesKnown } from './pictures-as-letters'
import { withCellsPlaced } from './placed-cells'
import { withoutComments } from './quoted-comments'
import { withNotes } from './quoted-notes'
import { QuotedRevisions } from './quoted-revisions'
import { withSetIndices } from './set-indices'
import { withoutOldSizes, withSizes } from './sized-pictures'
import { isTrackingAsked, withoutTrackingAsked, withTracking } from './tracked-changes'
import { wordBody } from './word-body'

export interface Change {
  /**
   * A path or something else; only a path has a folder in which the pictures that the text names
   * can be looked for.
   */
  file: WordFile
  /** In Markdown, or as a Word file. */
  version: { text: string } | { file: WordFile }
  /** What the user wants changed. */
  wish: Wanted
}

/**
 * The content is left out because it goes into the package, whose bytes are yielded.
 */
export type Outcome = Omit<Changed, 'content'>

/** A document may speak of the tags that models set letters with. */
const NAMES_TAGS = /&lt;\/?(?:p|div|center|span|font|u|br)\b|&amp;nbsp;/i

/** The same of the source of formulas. */
const NAMES_FORMULAS = /\$\$|\\(?:frac|times|sqrt)\b|&lt;su[bp]&gt;/

/** What ends a line within a cell. A new line there would end the row. */
const withBreaksInCells = (row: string): string => row.replace(/<br ?\/?>/gi, '\v')

/** Answers the file's bytes piece by piece, and at the end what has become of the changes. */
export async function* changedWordFile({ file, version, wish }: Change): AsyncGenerator<Uint8Array, Outcome> {
  // Stays open until the generator ends, also when something throws or the caller breaks off its
  // loop.
  await using base = await OfficePackage.open(file)
  const changed = await NewPackage.of(await SourceFile.in(base))
  const begin = await WordDocument.readerOf(base)
  const [lists] = await changed.texts('numbering')
  // Reads a body with a fresh begin() each time. Where the file has no numbering part, a new list
  // falls back to the id of the one it is like.
  const bodyOf = (own: string) => wordBody(own, begin(), like => (lists ? newListLike(lists, like) : like.id))
  const isOther = typeof wish !== 'string' && wish.isOther === true
  const formFor = (own: string, text: string) => (isOther ? withoutPicturesLeftOut(own, text) : own)
  // Set by take within the callbacks below, so the assertions further down rely on bring or
  // changeBody having called them.
  let outcome: Outcome | undefined
  const take = ({ content, ...rest }: Changed, own: string) => {
    outcome = rest
    return withoutBlankPages(withSetIndices(content, own), own)
  }
  if ('text' in version) {
    // Comments, quoted revisions and pictures are taken out of the text one after the other, each
    // from what the step before left. A changed order would hand a step marks that it doesn't
    // expect.
    const comments = new NewComments(withoutTrackingAsked(version.text))
    const uncommented = await comments.put(changed)
    const revisions = new QuotedRevisions(comments.rest)
    const pictures = picturesNamedIn(revisions.rest, typeof file === 'string' ? dirname(file) : '')
    let body = ''
    let before = ''
    // Changes one body to what `written` says. It also leaves `body` and `before` behind, which
    // the steps after the callbacks compare with.
    const change = (tracked: string, written = pictures.text) => {
      const given = formFor(revisions.settled(tracked), written)
      before = withoutCounts(given)
      // A text with nothing but comments, revisions or pictures leaves the body as it is. Without
      // this, the whole document would be matched against a text without passages. The changes are
      // 0 here because the others are added at the end.
      if ((revisions.areThere || comments.count + pictures.changes > 0) && passagesIn(written).length === 0) {
        body = given
        return take({ content: given, changes: 0, unplaced: [], known: 1, kept: [] }, given)
      }
      // Pictures stand as letters from here on, and drawn() takes the content back only after the
      // last step that works on them.
      const lettered = withPicturesAsLetters(given, withoutOldSizes(written), pictures.count)
      const sized = withSizes(lettered.content, lettered.text, bodyOf)
      const { content: own, text } = sized
      body = own
      // Where the document itself speaks of formula source or tags, those in the text may be meant
      // literally and stay.
      const typed = NAMES_FORMULAS.test(own) ? text : withPlainFormulas(text)
      // Breaks in rows have to be turned before the tags go: "a | b<br>c" becomes one line with a
      // vertical tab before c, so the row keeps its cells.
      const said = NAMES_TAGS.test(own) ? typed : withoutTags(typed.replace(/^.*[\t|].*$/gm, withBreaksInCells))
      const answered = bodyWithAnswer(bodyOf(own), withoutPageEdges(said), wish, linesOfAnswer(typed))
      // The zero keeps the changes of `answered`, which the spread copies, from being counted
      // twice in the sum below.
      const placed = NAMES_TAGS.test(own)
        ? { ...answered, changes: 0 }
        : withAskedLooks(answered.content, typed, bodyOf)
      const inCells = withCellsPlaced(placed.content, typed, bodyOf)
      const changes = [lettered, sized, answered, placed, inCells].reduce((all, each) => all + each.changes, 0)
      return take({ ...answered, content: lettered.drawn(inCells.content), changes }, own)
    }
    await using other = pictures.file ? await OfficePackage.open(pictures.file) : null
    if (other) {
      await bring(changed, await SourceFile.in(other), (own, brought) =>
        fittedPictures(
          withPicturesKnown(own, known => pictures.changed(known, brought, change, bodyOf)),
          own,
        ),
      )
    } else
      await changeBody(changed, own =>
        fittedPictures(
          withPicturesKnown(own, known => change(known)),
          own,
        ),
      )
    if (hasNumberReferences(body)) {
      await changeBody(changed, own => withTrueReferences(own, body, begin()))
    }
    // Page edges were taken out of the text before it was compared, so they are settled here from
    // the text that still has them.
    outcome = await withPageEdges(changed, revisions.rest, body, outcome!)
    outcome = await withoutComments(changed, revisions.rest, outcome)
    outcome = await withNotes(changed, revisions.rest, body, outcome)
    // Comes after every other change of the body, so that those are tracked too. `before` is the
    // form without the letters and sizes.
    if (isTrackingAsked(version.text)) await changeBody(changed, own => withTracking(own, before))
    yield* changed.content()
    // Of three comments with one that found no place, two count as changes and one goes to
    // `unplaced`. The outcome is the generator's return value, which a for await loop drops.
    outcome.changes += pictures.changes + revisions.changes + comments.count - uncommented.length
    outcome.unplaced.push(...revisions.unplaced, ...uncommented, ...pictures.missing)
  } else {
    await using other = await OfficePackage.open(version.file)
    const source = await SourceFile.in(other)
    const beginOther = await WordDocument.readerOf(other)
    let [body, said] = ['', '']
    await bring(changed, source, (before, brought, inItsFile) => {
      // Only there do its lists have their numbers.
      const { pieces } = wordBody(inItsFile, beginOther())
      // The text comes from the body in its own file and the XML from the brought one. They are
      // paired by position, so both have to split into the same pieces.
      const sources = wordBody(brought, beginOther()).pieces.map(({ source }) => source)
      const lines = wholeLines({ pieces: pieces.map((piece, at) => ({ ...piece, source: sources[at]! })) })
      // Still holds the page edges, which withPageEdges needs later, while the lines handed to
      // bodyWithFile go without them.
      said = lines.map(({ text }) => text).join('\n')
      const own = formFor(before, said)
      body = own
      const text = lines.filter(line => !isPageEdge(line.text))
      return fittedPictures(take(bodyWithFile(bodyOf(own), text, wish), own), own)
    })
    outcome = await withPageEdges(changed, said, body, outcome!)
    yield* changed.content()
  }
  return outcome!
}
