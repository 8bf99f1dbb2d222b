/**
 * A round that the application's end has broken off leaves its files as they were in that moment. They are looked after at
 * the next start, as those of any other step that fails, and before anything goes on with them.
 */
import { statOf } from '../../../system/lenient-files'
import { errorText } from '../../../system/util'
import type { RunContext } from '../context'
import type { LiveStep, LiveTask } from '../records'
import { addNotes } from '../step-notes'
import { sumUp } from '../totals'
import { workInSaves } from './changed-documents'
import { KeptFiles } from './kept-files'

const underWay = new WeakMap<LiveStep, Promise<void>>()

/** Answers whether there was such a step. */
export async function settleLeftFiles(context: RunContext, task: LiveTask): Promise<boolean> {
  const step = task.steps.findLast(({ _keptFiles, status }) => _keptFiles && status !== 'running')
  if (!step) return false
  const settling = underWay.get(step) ?? settle(context, task, step)
  underWay.set(step, settling)
  await settling
  underWay.delete(step)
  return true
}

async function settle(context: RunContext, task: LiveTask, step: LiveStep): Promise<void> {
  const { log } = context
  const found = await Promise.all((step._keptFiles ?? []).map(async file => ((await statOf(file.copy)) ? [file] : [])))
  const kept = new KeptFiles(task.projectDir, found.flat())
  try {
    addNotes(step, ...(await kept.putBackStuck()))
    // One that was done has been looked after. Whatever has changed since, the user has.
    if (step.status !== 'done') {
      const wish = task.roundMsgs.at(-1) ?? ''
      const foreign = await noteForeign(step, kept)
      addNotes(step, ...(await workInSaves({ context, task, outDir: task.projectDir, kept, wish }, step)))
      addNotes(step, ...(await kept.settle(step, { foreign, wish })))
    }
    await kept.end()
    if (task.steps.at(-1) === step) sumUp(task)
    for (const each of task.steps) delete each._keptFiles
    if (kept.stuck.length > 0) step._keptFiles = kept.stuck
  } catch (error) {
    // The next start tries again.
    log(`[run] 改动前备份整理失败：${errorText(error)}`)
  }
}

/** Answers the document that somebody else has saved while the step was at work. */
async function noteForeign(step: LiveStep, kept: KeptFiles): Promise<string> {
  const theirs = await kept.theirsOfStep()
  const file = kept.files.find(each => each.theirs?.some(copy => theirs.includes(copy)))
  if (!file) return ''
  addNotes(step, { kind: 'changed-by-others', path: file.path, before: file.copy, theirs: theirs.join('、') })
  return file.path
}
