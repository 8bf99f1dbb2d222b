/**
 * Takes every event of every task, shown or not, into the task's live model and its chat. Events of a task that the page
 * doesn't know yet wait: the runner may send the first ones before its answer to the start.
 */

import type { TaskEvent, TaskStatus } from '../../../shared/tasks'
import { $, html, shortened, speak, state, toast, verbatim } from '../../common'
import { chunkOf, withPiece } from '../chunks'
import { saysInChat } from '../in-chat'
import { loadTaskDetail, refreshTaskList, renderLiveProcess, scheduleTaskListRender, switchPanelTab } from '../panel'
import { dropStepConfirms, showStepConfirm } from '../step-confirm'
import { addHits, addStepEvent, closeAnswer, openAnswer } from './answers'
import { applyLiveEvent, taskLive } from './live-model'
import { addChatSystem, chatLogOf, endPending, tellEnding } from './log'
import { aboutFileCheck, aboutHits, aboutMainFile } from './notices'
import { inParagraphs } from './paragraphs'
import { markTaskEnded, requestOf } from './running'
import { chatKey } from './view'

const CHAT_BUF_MAX = 400
const LIST_DELAY_MS = 1000

const isKnownTask = (id: string): boolean =>
  Object.hasOwn(state.tasksLive, id) || Object.hasOwn(state.chatLog, id) || state.tasks.some(task => task.id === id)

export function onTaskEvent(given: TaskEvent): void {
  const { taskId: id } = given
  if (!id) return
  if (!isKnownTask(id)) {
    holdBack(id, given)
    return
  }
  replayEvents(id)
  const event = inParagraphs(given)
  applyLiveEvent(event)
  tellInChat(id, event)
  renderLiveProcess(event)
  const { stepStart, stepEnd, videoProgress, stepFileCheck, taskStopping, taskEnd } = event
  if (stepStart || stepEnd || videoProgress) {
    taskLive(id).progress = videoProgress
    scheduleTaskListRender()
  }
  if (stepFileCheck) showStepConfirm(id, stepFileCheck)
  if (taskStopping) beginStop(id)
  if (taskEnd) endTask(id, taskEnd)
}

function tellInChat(id: string, { stepIndex = -1, ...news }: TaskEvent): void {
  const { mainFileInfo, stepStart, event, stepEnd, stepKbHits, kbRoot, kbNotes, stepFileCheck } = news
  if (mainFileInfo) addChatSystem(id, aboutMainFile(mainFileInfo))
  if (stepStart) openAnswer(id, stepIndex)
  if (event) addStepEvent(id, stepIndex, event)
  if (stepEnd) closeAnswer(id, stepIndex, stepEnd)
  const hits = aboutHits(stepKbHits, kbRoot, kbNotes)
  if (hits) addHits(id, stepIndex, hits)
  if (stepFileCheck && !stepFileCheck.original) addChatSystem(id, aboutFileCheck(stepFileCheck))
}

/** Streamed pieces are joined, so that a late answer costs no text. */
function holdBack(id: string, event: TaskEvent): void {
  if (!state.chatBuffered[id]) setTimeout(findStranger, LIST_DELAY_MS, id)
  state.chatBuffered[id] ??= []
  const held = state.chatBuffered[id]
  const joined = joinPieces(held.at(-1), event)
  if (joined) held.pop()
  held.push(joined ?? event)
  if (held.length > CHAT_BUF_MAX) held.shift()
}

/** A task that this window hasn't begun is in the list by now. */
function findStranger(id: string): void {
  if (state.chatBuffered[id]) void refreshTaskList()
}

function joinPieces(first: TaskEvent | undefined, second: TaskEvent): TaskEvent | null {
  if (!first?.event || !second.event || first.stepIndex !== second.stepIndex) return null
  const [one, other] = [chunkOf(first.event), chunkOf(second.event)]
  if (!one.type?.endsWith('-delta') || one.type !== other.type) return null
  return withPiece(first, one.text + other.text)
}

/** Hands out what was held back for a task that the page knows by now. */
export function replayEvents(id: string): void {
  const held = state.chatBuffered[id]
  if (!held) return
  delete state.chatBuffered[id]
  held.forEach(onTaskEvent)
}

/** For listed tasks only: one that is being sent gets its events once its panel is set up. */
export function flushBufferedEvents(): void {
  for (const id of Object.keys(state.chatBuffered)) if (state.tasks.some(task => task.id === id)) replayEvents(id)
}

function beginStop(id: string): void {
  endPending(id)
  tellEnding(id, '正在停止任务…', true)
  dropStepConfirms(id)
  markTaskEnded(id, 'stopped')
}

function endTask(id: string, { status, error }: NonNullable<TaskEvent['taskEnd']>): void {
  const live = taskLive(id)
  const isFirstEnd = !live.ended
  live.ended = true
  markTaskEnded(id, status)
  dropStepConfirms(id)
  endPending(id)
  for (const entry of chatLogOf(id)) if ('streaming' in entry) entry.streaming = false
  // Whoever has taken a change back reads what has become of it.
  const latest = chatLogOf(id).findLast(({ kind }) => kind === 'offer' || kind === 'user')
  const isTakenBack = status === 'stopped' && latest?.kind === 'offer' && latest.isDeclined
  const newsWith = (reason: string) => (isTakenBack && error) || (ENDS[status] ?? `任务失败 ❌ ${reason}`.trim())
  const news = newsWith(saysInChat(id, error) ? '' : error)
  tellEnding(id, news)
  if (state.currentTaskId === id) {
    if (isFirstEnd) speak(news)
    // At once: a second end would overtake the first one's answer.
    if (isFirstEnd) switchPanelTab('process')
    void loadTaskDetail(id)
  } else if (live.toldIn !== chatKey() && !isBehindGroupChat(id)) tellEnd(id, status, newsWith(error))
  void refreshTaskList()
}

/** A round is many tasks. Their chat tells of each, and a pile of toasts would hide what it asks the user. */
const isBehindGroupChat = (id: string): boolean =>
  Boolean($('.full-view:not([hidden])') && state.tasks.find(task => task.id === id)?.teamId)

const ENDS: Partial<Record<TaskStatus, string>> = { done: '任务完成 ✅', stopped: '任务已停止 ⏹' }

function tellEnd(id: string, status: TaskStatus, news: string): void {
  const request = verbatim(shortened(requestOf(id), 22) || id.slice(0, 8))
  const message = html`${news}｜任务：${request}（当前界面正在查看其它任务，可点右上「并行任务」徽标或任务列表切回查看）`
  toast(message, status === 'done' ? 'success' : 'warn', 9000)
}
