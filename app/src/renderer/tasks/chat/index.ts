/** The chat: what menu, toolbar, events and the right panel call of it. */
export { clearChat } from './clear'
export { goOnWith, updateContBar } from './continuation'
export { flushBufferedEvents, onTaskEvent } from './intake'
export { syncRunUI } from './running'
export { sendTask } from './send'
export { activateTask, clearTaskPanelIfCurrent, newTaskIntent } from './shown-task'
export { stopTask } from './stop'
export { flushChatPaint, renderChatFor, watchChat } from './view'
