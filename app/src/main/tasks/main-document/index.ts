/**
 * The one document that the steps of a task work on, and the pause after each of them.
 *
 * `choice.ts` says which document it is, `drafts.ts` makes it out of what the first step writes, `preview.ts` is what
 * steps are told of it. After a step, `step-check.ts` finds what has happened to it, and the task waits in
 * `confirmations.ts`. Meanwhile the user may mark it and hand it back (`hand-back.ts`).
 */
import type { FileFingerprint } from '../../../shared/tasks'
import { fileFingerprint, isSameFingerprint } from '../../../system/file-version'
import { samePath } from '../../../system/paths'
import type { RunContext } from '../context'
import type { LiveStep, LiveTask } from '../records'
import { isCurrent, isOver, type Round } from '../round'
import { notesOf } from '../step-notes'
import { checkStep } from './step-check'

const STOPPED_AT_CHECK = '用户在主载体文件校验后选择停止'

interface Runner {
  context: RunContext
  saveNow(task: LiveTask): Promise<void>
}

/** What the user looks at: where a step has changed another document and not this one, that. */
async function lookedAt(path: string, step: LiveStep, before: FileFingerprint): Promise<Parameters<typeof checkStep>> {
  const [other] = notesOf(step, 'worked-in', 'made-new').filter(note => !samePath(note.path, path))
  if (!other || !isSameFingerprint(before, await fileFingerprint(path))) return [path, step, before]
  const size = (other.kind === 'worked-in' && other.sizeBefore) || 0
  return [other.path, step, { exists: other.kind === 'worked-in', size, mtime: 0, hash: '' }]
}

/** Shows the user what a finished step has done to the document, and waits. Fails when it is no Word file any more. */
export async function checkMainFileAfterStep(
  { context, saveNow }: Runner,
  round: Round,
  step: LiveStep,
  before: FileFingerprint,
): Promise<void> {
  const { task } = round
  const { confirmations, deps } = context
  const stepFileCheck = await checkStep(...(await lookedAt(task.mainFile!.path, step, before)))
  // The wait may be long. Whatever ends the application meanwhile, the step is known to be done.
  await saveNow(task)
  if (isOver(round)) return
  const decision = confirmations.wait(task.id, stepFileCheck)
  deps.emit('task', { taskId: task.id, stepIndex: step.index, stepFileCheck })
  if ((await decision) === 'continue' || isOver(round)) return
  step.isRejected = true
  Object.assign(task, { status: 'stopped', error: STOPPED_AT_CHECK, endedAt: Date.now() })
  await saveNow(task)
  if (isCurrent(round)) deps.emit('task', { taskId: task.id, taskEnd: { status: 'stopped', error: STOPPED_AT_CHECK } })
}
