/**
 * Sending: what stands in the input becomes a new task, or the next round of a finished one. Nothing waits for the
 * answer: the request stands in a draft chat at once, and the next one can be sent.
 */

import type { StartTaskParams, TaskRecord, TaskSummary } from '../../../shared/tasks'
import {
  $,
  API,
  callPage,
  html,
  noteSent,
  shortened,
  startOrAsk,
  state,
  toast,
  verbatim,
  wasJustSent,
} from '../../common'
import { refreshTaskList, renderProcessEmpty, roundsOf, switchSubTab } from '../panel'
import type { NoticeEntry } from '../records'
import { chosenParams, mediaAgentIn } from './choice'
import { warnOfClashes } from './clashes'
import { clearOpenTask, getOpenTask } from './continuation'
import { replayEvents } from './intake'
import { taskLive } from './live-model'
import { addChatSystem, chatLogOf, chatPush, endPending } from './log'
import { sendVideoGenTask } from './media-send'
import { anyTaskRunning, markTaskRunning } from './running'
import { activateTask } from './shown-task'
import { submitHint } from './submit-hint'
import { scrollChatBottom } from './view'

export async function sendTask(): Promise<void> {
  const input = $<HTMLTextAreaElement>('#chat-input')
  if (!input.value.trim()) return wasJustSent() ? undefined : toast('请输入任务内容', 'error')
  if (state.skdev?.status === 'running') {
    return toast('技能开发正在进行中：请先等待其完成，或在右侧任务列表停止后再发送任务', 'error', 6000)
  }
  if (state.mode === 'skdev') return void callPage('sendSkillDevFromChat', input.value.trim())
  const target = getOpenTask()
  const choice = await chosenParams()
  const message = input.value.trim()
  // While the models were read, the same request may have been sent once more.
  if (!choice || !message) return
  const agent = mediaAgentIn(choice)
  if (agent) return sendVideoGenTask(agent, message, { continueTaskId: target?.id ?? null })
  input.value = ''
  noteSent()
  await start({ message, continueTaskId: target?.id ?? null, ...choice }, target)
}

async function start(params: StartTaskParams, target: TaskSummary | null): Promise<void> {
  const key = target?.id ?? newDraftKey()
  const pending = writeDraft(key, params, target)
  if (!target && state.running) {
    toast('新任务已提交：界面将切换到新任务，原任务继续在后台并行执行（可在右侧任务卡片随时切回查看）', 'info', 7000)
  }
  activateTask(key, { draft: true })
  scrollChatBottom()
  showSubmitted(params.mode)

  const word = [{ name: 'Word', extensions: ['docx'] }]
  const answer = await startOrAsk(known => API.taskStart({ ...params, ...known }), word)
  if (!answer.ok) {
    const { message } = answer.error
    // Its own spinner alone: an earlier request may have continued the same task.
    pending.over = true
    addChatSystem(key, `任务提交失败：${message}`)
    // The right panel still says that the task is about to begin.
    if (MODES[params.mode ?? ''] && state.currentTaskId === key) target ? activateTask(key) : renderProcessEmpty()
    return toast(`任务提交失败：${message}`, 'error', 6000)
  }
  const { id } = answer.value
  adoptDraft(key, answer.value)
  warnOfClashes(answer.value)
  clearOpenTask()
  activateTask(id)
  showSubmitted(params.mode)
  replayEvents(id)
  void refreshTaskList()
}

const newDraftKey = () => `__draft_${Date.now()}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`

/** Answers the entry with the spinner. */
function writeDraft(key: string, params: StartTaskParams, target: TaskSummary | null): NoticeEntry {
  if (target) {
    taskLive(key).ended = false
    const request = verbatim(shortened(target.message, 36))
    addChatSystem(
      key,
      html`🔄 续接修改 · 第 ${roundsOf(target) + 1} 轮：将在「${request}」上一轮结果基础上继续完善。本次不新建任务条目，过程与结果在上轮基础上累计展示`,
    )
  }
  chatPush(key, { kind: 'user', text: params.message, meta: __i18n.t('chat.me') })
  addChatSystem(key, submitHint(params))
  const hint = '任务执行中，请耐心等待…模型生成通常需要 30 秒~3 分钟，过程进度将在下方实时滚动。'
  const others = anyTaskRunning()
    ? '（可继续输入新要求点【发送】新建任务并行执行；也可点「❓ 问进展」随时询问本任务情况）'
    : ''
  return chatPush(key, { kind: 'pending', text: hint + others })
}

/** The draft's chat becomes the task's, which may hold events already when the task list was faster than the answer. */
function adoptDraft(key: string, { id, projectDir, mainFile }: TaskRecord): void {
  if (key !== id) {
    const log = chatLogOf(key)
    log.push(...(state.chatLog[id] ?? []))
    state.chatLog[id] = log
    delete state.chatLog[key]
  }
  const live = taskLive(id)
  live.projectDir = projectDir
  live.mainFilePath ||= mainFile?.path ?? ''
  if (live.ended) endPending(id)
  else markTaskRunning(id)
}

const MODES: Record<string, string> = { multi: '多Agent串行', workflow: '多Agent编排' }

function showSubmitted(mode = ''): void {
  if (!MODES[mode] || state.liveTask?.steps.length) return
  switchSubTab('process')
  renderProcessEmpty(`任务已提交（${MODES[mode]}），等待${state.edition === 'client' ? '' : '后台'}执行…`)
}
