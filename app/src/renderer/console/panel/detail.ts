/** A task as it is stored. */

/** Loads a task and shows it. With `switchTab` the panel turns to it. */
export async function loadTaskDetail(_taskId: string, _switchTab = false): Promise<void> {}
