/**
 * Where no document was made, the text stands in the answers. A later round may answer only what it has changed in that:
 * then its answer becomes the whole text, which its user exports and goes on with.
 */
import { documentIn } from '../../documents/answered-text'
import { changeText } from '../../documents/changed-document'
import type { Round } from '../round'
import { answerOf, setAnswer } from '../step-notes'
import { limitsFor } from './placing'
import { type Asked, isOnlyChange } from './what-is-meant'

interface Work extends Asked {
  round: Pick<Round, 'task'>
  answer: string
}

export async function completeAnswer(work: Work): Promise<void> {
  const { round, step, place, answer } = work
  const before = round.task.steps.findLast(each => each.round < step.round && each.status === 'done')
  if (!before || !step.isTextOnly) return
  const [text, version] = [documentIn(answerOf(before)), documentIn(answer)]
  const isAsking = [place.wish, version].some(said => /[?？]\s*$/.test(said))
  if (isAsking || 2 * version.length >= text.length) return
  const { content, changes, unplaced } = await changeText({ text, version, wish: place.wish }, limitsFor(step))
  if (changes > 0 && unplaced.length === 0 && (await isOnlyChange(work, version))) setAnswer(step, content)
}
