/** A running task, from what the page has received of it. */
import type { TaskEvent } from '../../../shared/tasks'

/** Draws the whole panel of a running task anew. */
export function renderProcessFromModel(_taskId: string): void {}

/** Takes every task event, after the live model has it. */
export function renderLiveProcess(_event: TaskEvent): void {}
