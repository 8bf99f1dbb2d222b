/** Tasks that were running when the application ended: no process can be running them any more. */

import { MAY_BE_PAID } from '../../../shared/connections/media'
import { CANCELLED_MESSAGE } from '../../model-loop/cancelled'
import { STOPPED_BY_USER } from '../cancellation'
import { interruptedCallsNotes } from '../outside-calls'
import type { LiveTask } from '../records'
import { addNotes } from '../step-notes'
import { sumUp } from '../totals'
import { endUnfinished } from '../unfinished-steps'

const INTERRUPTED_STEP =
  '上次运行在步骤执行过程中被异常中断（软件或系统未正常结束，可能因电脑卡顿、强制关闭或重启）。' +
  '软件已自动将该任务标记为失败，避免一直停留在“执行中”；点击「🔄 续接修改」可从该步骤继续' +
  '（若为图片插入步骤，软件会重新检测主载体文件是否被占用）。'
const INTERRUPTED_WAITING =
  '上次运行在“等待您确认”等阶段被异常中断（软件被关闭或系统重启，确认弹窗无法保留）。' +
  '软件已自动将该任务标记为失败；可重新发起任务，或删除该任务重新开始。'

const ENDED_BY_QUIT = '退出软件时该任务正在执行，已随软件一起结束；已完成的内容都保留着，点击「🔄 续接修改」可接着做。'

/** The task's steps must be in memory. */
export function recoverInterrupted(task: LiveTask): void {
  const unfinished = task.steps.filter(({ status }) => status === 'running')
  // Its vendor has gone on with it, and the page asks after it as before.
  if (task.status === 'running' && unfinished.some(({ awaited }) => awaited)) return
  if (task.status === 'stopping') {
    task.status = 'stopped'
    task.error = STOPPED_BY_USER
    for (const step of unfinished) endUnfinished(step, 'stopped', CANCELLED_MESSAGE)
  } else {
    const interrupted = unfinished.length > 0 ? INTERRUPTED_STEP : INTERRUPTED_WAITING
    task.status = 'failed'
    task.error = task.endedByQuit ? ENDED_BY_QUIT : interrupted
    // A picture or video was being submitted.
    if (unfinished.some(({ kind }) => kind)) task.error += `\n${MAY_BE_PAID}`
    for (const step of unfinished) endUnfinished(step, 'failed', task.error)
  }
  for (const step of unfinished) addNotes(step, ...interruptedCallsNotes(step))
  delete task.endedByQuit
  task.endedAt ??= Date.now()
  sumUp(task)
}

/** A task that has ended in the list, whose details were written a moment before its end and never again. */
export function endStepsLeftRunning(task: LiveTask): void {
  const left = task.steps.filter(({ status }) => status === 'running')
  if (left.length === 0) return
  for (const step of left) {
    if (task.status === 'stopped') endUnfinished(step, 'stopped', CANCELLED_MESSAGE)
    else endUnfinished(step, 'failed', task.error)
    step.endedAt = task.endedAt
    addNotes(step, ...interruptedCallsNotes(step))
  }
  sumUp(task)
}
