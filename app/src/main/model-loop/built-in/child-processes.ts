/** The processes that tasks start: ended with their task, and Word left behind without a window cleaned away. */

import { killTree } from '../../../system/process-trees'
import { startProcess } from '../../../system/processes'
import type { ToolContext } from './context'

/** Ends the scripts of one task, or of all. */
export function killActiveScripts({ scriptChildren }: Pick<ToolContext, 'scriptChildren'>, taskId?: string): void {
  const owners = taskId === undefined ? [...scriptChildren.keys()] : [taskId]
  for (const owner of owners) {
    for (const child of scriptChildren.get(owner) ?? []) killTree(child.pid)
    scriptChildren.delete(owner)
  }
}

type WordContext = Pick<ToolContext, 'runningTaskIds' | 'wordCleanupDeferred'>

/**
 * Stops Word processes without a window, which scripts leave behind. It reaches every one on the machine, so it waits
 * while another task runs whose script may still need its own.
 */
export function cleanupHeadlessWord(context: WordContext, taskId: string | null, stop = stopHeadlessWord): void {
  const othersRun = [...context.runningTaskIds].some(id => id !== taskId)
  context.wordCleanupDeferred = othersRun
  if (!othersRun) stop()
}

/** Makes up for a clean-up that had to wait. */
export function flushDeferredWordCleanup(context: WordContext, stop = stopHeadlessWord): void {
  if (!context.wordCleanupDeferred) return
  context.wordCleanupDeferred = false
  stop()
}

function stopHeadlessWord(): void {
  if (process.platform !== 'win32') return
  const command =
    "Get-Process WINWORD -ErrorAction SilentlyContinue | Where-Object { $_.MainWindowTitle -eq '' } | " +
    'Stop-Process -Force -ErrorAction SilentlyContinue'
  startProcess('powershell.exe', ['-NoProfile', '-Command', command]).once('error', () => {})
}
