/**
 * The one document that the steps of a task work on, and the pause after each of them.
 *
 * `choice.ts` says which document it is, `drafts.ts` makes it out of what the first step writes, `preview.ts` is what
 * steps are told of it. After a step, `step-check.ts` finds what has happened to it, and the task waits in
 * `confirmations.ts`. Meanwhile the user may mark it and hand it back (`hand-back.ts`).
 */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { FileFingerprint, StepFileCheck, StepNote } from '../../../shared/tasks'
import { fileFingerprint, isSameFingerprint } from '../../../system/file-version'
import { samePath } from '../../../system/paths'
import { errorText } from '../../../system/util'
import type { RunContext } from '../context'
import type { LiveStep, LiveTask } from '../records'
import { isCurrent, isOver, type Round } from '../round'
import { addNotes, notesOf, noteText } from '../step-notes'
import { sumUp } from '../totals'
import { checkStep, toldOn } from './step-check'

const STOPPED_AT_CHECK = '用户在主载体文件校验后选择停止'
const TAKEN_BACK = '已按你的要求撤回本次改动'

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

/**
 * Shows the user what a finished step has done to the document, and waits. Fails when it is no Word file any more. After a
 * single agent there is something to confirm only where a change can be taken back.
 */
export async function checkMainFileAfterStep(
  { context, saveNow }: Runner,
  round: Round,
  step: LiveStep,
  before: FileFingerprint,
): Promise<void> {
  const { task, plans, kept } = round
  const { confirmations, deps } = context
  const check = await checkStep(...(await lookedAt(task.mainFile!.path, step, before)))
  const isAlone = plans.length === 1
  const original = isAlone && check.changed ? originalOf(round, check.path) : ''
  if (isAlone && !original) return kept.endLook()
  const stepFileCheck = original ? { ...check, ...allChanged(round, check.path, original), tip: toldOn(step) } : check
  // The wait may be long. Whatever ends the application meanwhile, the step is known to be done, and so is a task of one.
  if (isAlone) {
    sumUp(task)
    task._completedRound = round.number
  }
  await saveNow(task)
  if (isOver(round)) return
  const decision = confirmations.wait(task.id, stepFileCheck)
  deps.emit('task', { taskId: task.id, stepIndex: step.index, stepFileCheck })
  const isUnwanted = (await decision) === 'stop' && !isOver(round) && original !== ''
  const outcomes = isUnwanted ? await takeAllBack(round, check.path, original) : []
  if (isUnwanted) {
    addNotes(step, ...outcomes)
    // Its answer has said that the file is changed.
    const stepEnd = { status: 'done' as const, output: step.output }
    deps.emit('task', { taskId: task.id, stepIndex: step.index, stepEnd })
  }
  await kept.endLook()
  if ((await decision) === 'continue' || isOver(round)) return
  step.isRejected = true
  const failures = outcomes.filter(({ kind }) => kind !== 'taken-back').map(noteText)
  const error = isUnwanted ? failures.join('\n') || TAKEN_BACK : STOPPED_AT_CHECK
  Object.assign(task, { status: 'stopped', error, endedAt: Date.now() })
  await saveNow(task)
  if (isCurrent(round)) deps.emit('task', { taskId: task.id, taskEnd: { status: 'stopped', error } })
}

/** Where the document is as it was. A step can't always change it in its place, and then it is there still. */
function originalOf({ task, kept }: Round, path: string): string {
  const version = task.madeFrom?.find(made => made.isVersion && samePath(made.path, path))
  return kept.originalOf(path) || (version && existsSync(path) ? version.from : '')
}

const othersThan = (path: string, { kept }: Round): string[] => kept.looked.filter(other => !samePath(other, path))

/** What the user is asked about: one answer holds for all that the step has changed. */
function allChanged(round: Round, path: string, original: string): Pick<StepFileCheck, 'name' | 'original'> {
  const others = othersThan(path, round)
  if (others.length === 0) return { name: basename(path), original }
  const copies = [original, ...others.map(other => round.kept.originalOf(other))]
  return { name: [path, ...others].map(file => basename(file)).join('、'), original: copies.join('、') }
}

async function takeAllBack(round: Round, path: string, original: string): Promise<StepNote[]> {
  const outcomes = [await takeBack(round, path, original)]
  for (const other of othersThan(path, round)) {
    outcomes.push(await takeBack(round, other, round.kept.originalOf(other)))
  }
  return outcomes
}

async function takeBack({ task, kept }: Round, path: string, original: string): Promise<StepNote> {
  if (!kept.originalOf(path)) {
    task.madeFrom = task.madeFrom?.filter(made => !samePath(made.path, path))
    task.mainFile = { mode: 'existing', name: basename(original), path: original }
    return { kind: 'taken-back', path: original, at: path }
  }
  try {
    return { kind: 'taken-back', path, at: await kept.takeBack(path) }
  } catch (error) {
    return { kind: 'not-taken-back', path, original, reason: errorText(error) }
  }
}
