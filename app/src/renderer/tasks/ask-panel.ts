/**
 * Questions about a task's progress. Every task keeps its latest question, so an answer goes on arriving while another
 * task is on screen.
 */
import { type AskEvent, OTHER_VENDOR } from '../../shared/tasks'
import {
  $,
  $$,
  API,
  beforeNextPaint,
  confirmBox,
  followEnd,
  html,
  setMarkup,
  shortened,
  showText,
  showWriting,
  speak,
  state,
  toast,
  verbatim,
  whileBusy,
} from '../common'
import { isUnderWay, requestOf } from './chat/running'
import { activateTask } from './chat/shown-task'
import type { AskRecord } from './records'

const FOCUS_DELAY_MS = 60

/**
 * Only what differs from a finished answer has a text here; `showHead` takes its own for the rest.
 */
const STATUS_TEXTS: Partial<Record<AskRecord['status'], string>> = {
  running: '⏳ 正在回答…',
  error: '❌ 回答失败',
  aborted: '⏹ 已停止回答',
}

/**
 * Both hints are made once, because `renderAskPanel` compares them by identity with `built`. Made
 * anew for each call, they would rebuild the area each time.
 */
const NO_TASK = html`<p class="hint">请先在右侧任务列表点击一个任务（或在任务卡片点「❓」），再提问。</p>`
const NO_QUESTION = html`
  <p class="hint">不会打断任务：软件用一个独立通道读取该任务的实时进度（当前步骤/推理片段/工具调用/已用时）来回答你。<br>适合问“现在到哪一步了”“为什么没动静”“在等什么”。</p>`

/** What the answer area was built for. As long as that stays, only its texts change. */
let built: unknown

/**
 * A function, so that each task gets an object of its own to be written into.
 */
const blank = (): AskRecord => ({ askId: null, q: '', a: '', reasoning: '', status: 'idle', model: '', error: '' })

function askRec(taskId: string): AskRecord {
  state.askByTask[taskId] ??= blank()
  return state.askByTask[taskId]
}

/**
 * Picks what the area is about: the task's record, or one of the two hints. The markup is rebuilt
 * only when that object changes, and a new question brings a new record. For the same record the
 * elements stay, and with them a fold that the user has opened.
 */
export function renderAskPanel(): void {
  const id = state.currentTaskId
  const record = id ? askRec(id) : undefined
  showControls(id, record?.status === 'running')
  const subject = record ? (record.q ? record : NO_QUESTION) : NO_TASK
  if (built !== subject) setMarkup($('#ask-answer'), 'q' in subject ? answerView(subject) : subject)
  // Must come before `flushAskAnswer`, which paints nothing unless the record is the one that was
  // built.
  built = subject
  // The hints have no `.ask-head`, which `showHead` needs.
  if (!record?.q) return
  showHead(record)
  flushAskAnswer(id)
}

function showControls(id: string | null, isRunning: boolean): void {
  $('#ask-panel').hidden = !state.askOpen
  // `toggle` returns whether the class is set now, so the class and the ARIA state can't differ.
  $('#btn-ask').ariaExpanded = String($('#btn-ask').classList.toggle('on', state.askOpen))
  setMarkup($('#ask-target'), id ? targetLine(id) : html`（当前未选中任务）`)
  $('#btn-ask-stop').hidden = !isRunning
  const send = $<HTMLButtonElement>('#btn-ask-send')
  send.disabled = isRunning || !id
  send.textContent = isRunning ? '回答中…' : __i18n.t('ask.send')
}

function showHead({ status, model, error }: AskRecord): void {
  const head = $('#ask-answer .ask-head')
  head.classList.toggle('bad', status === 'error')
  head.classList.toggle('busy', status === 'running')
  setMarkup(
    head,
    html`${STATUS_TEXTS[status] ?? '✅ 回答完成'}${model && html`｜${verbatim(model)}`}${error && `｜${error}`}`,
  )
}

/**
 * A task without a known request is named by the first 8 characters of its id.
 */
const targetLine = (id: string) =>
  html`（问的是：${verbatim(shortened(requestOf(id), 30) || id.slice(0, 8))}${isUnderWay(id) ? ' · 运行中' : ' · 已结束'}）`

/** Those are the page's words, not the user's. */
const isReadyMade = (question: string) => $$('[data-ask-q]').some(({ dataset }) => dataset.askQ === question)

/**
 * Only the frame: head, count, reasoning and answer are empty until `showHead` and
 * `flushAskAnswer` fill them. `reasonOpen` counts at this moment only.
 */
const answerView = ({ q }: AskRecord) => html`
  <strong class="ask-question">❓ ${isReadyMade(q) ? q : verbatim(q)}</strong>
  <div class="ask-head hint"></div>
  <details class="fold" ${state.reasonOpen && 'open'} hidden>
    <summary>🧠 回答过程中的思考（<span class="count"></span> 字）</summary>
    <div class="ask-reasoning" translate="no"></div>
  </details>
  <div class="ask-text" translate="no"></div>`

/** Paints what has streamed in, if the task is the one on screen. */
export function flushAskAnswer(taskId: string | null): void {
  const record = state.askByTask[taskId ?? '']
  if (!record || record !== built) return
  const area = $('#ask-answer')
  const reasoning = $('.ask-reasoning', area)
  followEnd([area, reasoning], () => {
    $('details', area).hidden = !record.reasoning
    $('.count', area).textContent = String(record.reasoning.length)
    showText(reasoning, record.reasoning)
    showWriting($('.ask-text', area), record.a)
  })
}

/**
 * Looks up the task when it paints, as another one may be on screen by then.
 */
const flushShown = () => flushAskAnswer(state.currentTaskId)
const scheduleAskFlush = () => beforeNextPaint(flushShown)

/**
 * Each event goes into its record first, whether or not the task is shown. A start or an end
 * changes controls and head and so renders the whole panel; a piece of text only books a paint.
 */
export function onAskEvent(event: AskEvent): void {
  const { taskId, started, done, aborted } = event
  const record = askRec(taskId)
  take(record, event)
  if (taskId !== state.currentTaskId) {
    if (done) toast(html`问进展已有回答（任务：${verbatim(shortened(requestOf(taskId), 20))}）`, 'info', 6000)
    return
  }
  if (done && !aborted) speak(record.error || verbatim(record.a))
  if (started || done) renderAskPanel()
  else scheduleAskFlush()
}

function take(record: AskRecord, event: AskEvent): void {
  const { askId, started, model = '', delta = '', reasoningDelta = '', done, aborted, error = '', text } = event
  record.askId = askId
  // Cleared before the deltas are added, so a piece that comes with the start is kept.
  if (started) Object.assign(record, { status: 'running', a: '', reasoning: '', error: '', model })
  record.a += delta
  record.reasoning += reasoningDelta
  if (!done) return
  record.status = aborted ? 'aborted' : error ? 'error' : 'done'
  record.error = error
  // The full text, if there is one, replaces the pieces. After "ab" and "c", an end without text
  // leaves "abc".
  record.a = text || record.a
}

export async function askSubmit(text: string): Promise<void> {
  const taskId = state.currentTaskId
  const question = text.trim()
  if (!taskId) return toast('请先选择一个任务再问进展', 'error')
  if (!question) return toast('请输入想问的内容', 'error')
  if (askRec(taskId).status === 'running') return toast('上一次提问还在回答中：可点「⏹ 停止回答」后再提问', 'warn')
  // Marked as running before the call goes out, so a second question is refused meanwhile. The
  // code below holds on to this record, and its result lands there even if the user changes to
  // another task.
  const record: AskRecord = { ...blank(), q: question, status: 'running' }
  state.askByTask[taskId] = record
  $<HTMLInputElement>('#ask-input').value = ''
  renderAskPanel()

  let answer = await API.taskAsk({ taskId, question })
  // This refusal is a question to the user. Only a yes sends the same question again, with
  // `otherVendor` set.
  if (!answer.ok && answer.error.code === OTHER_VENDOR) {
    if (await confirmBox(`${answer.error.message}。是否继续？`)) {
      answer = await API.taskAsk({ taskId, question, otherVendor: true })
    } else {
      record.status = 'aborted'
      return renderAskPanel()
    }
  }
  // The status is left alone, since events may already have ended the answer.
  if (answer.ok) record.askId = answer.value.askId
  else {
    Object.assign(record, { status: 'error', error: answer.error.message || '提问失败' })
    toast(record.error, 'error', 6000)
  }
  renderAskPanel()
}

/**
 * The task is activated first, because rendering and `askSubmit` go by `currentTaskId`. A question
 * that `askSubmit` refuses stays in the field.
 */
export function openAskPanel(taskId: string | null, question = ''): void {
  if (taskId && taskId !== state.currentTaskId) activateTask(taskId)
  state.askOpen = true
  renderAskPanel()
  const input = $<HTMLInputElement>('#ask-input')
  input.value = question
  if (question) void askSubmit(question)
  else focusQuestion()
}

export function focusQuestion(): void {
  setTimeout(() => $('#ask-input').focus(), FOCUS_DELAY_MS)
}

export async function stopAnswer(): Promise<void> {
  // Still null until an event or the answer to `taskAsk` has brought the id; a stop does nothing
  // until then. The record gets its new status through `take`.
  const askId = state.askByTask[state.currentTaskId ?? '']?.askId
  if (!askId) return
  const answer = await whileBusy($('#btn-ask-stop'), () => API.taskAskStop(askId))
  if (answer.ok) toast('已停止本次回答（任务本身不受影响，仍在继续执行）', 'success')
  else toast(answer.error.message || '停止回答失败', 'error')
}
