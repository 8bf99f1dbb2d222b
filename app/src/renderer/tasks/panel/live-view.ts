/**
 * A running task, drawn from what the page has received of it. News only mark their step; once a frame the cards of the
 * marked steps are made to show what is known by then.
 */
import type { StepEvent, StepFileCheck, TaskEvent } from '../../../shared/tasks'
import {
  $,
  beforeNextPaint,
  doerOf,
  elementOf,
  followEnd,
  html,
  type Markup,
  numbered,
  redraw,
  scrollToEnd,
  setMarkup,
  shortened,
  showText,
  state,
  verbatim,
  wordsOfWriting,
} from '../../common'
import type { LiveStep, TaskLiveModel } from '../records'
import { renderEventLine } from './event-line'
import { stepStatusText, tokText } from './figures'
import { fact, passage, said, stepHead, taskBadge, told } from './parts'

/**
 * Limits both the new lines taken at once and the lines that stay in a box.
 */
const LINES_MAX = 300
/**
 * Text shows its last characters, since it grows at the end; output below shows its first.
 */
const TEXT_SHOWN = 6000
const OUTPUT_SHOWN = 1500

/** Steps of the task on screen. */
const marked = new Set<number>()
/** The last event that each box of event lines has taken. */
const lastShown = new WeakMap<Element, StepEvent>()

/** Draws the panel of a running task anew. */
export function renderProcessFromModel(taskId: string): void {
  const live = state.tasksLive[taskId]
  const body = $('#process-body')
  setMarkup($('#process-head'), headOf(taskId, live))
  setMarkup(body, html`<div class="empty">任务已提交，等待执行…（过程将在此实时滚动）</div>`)
  setMarkup($('#result-body'), html`<div class="empty">（任务尚未完成）</div>`)
  // The old cards have just left the page. With an empty table paintStep builds new ones instead
  // of filling those.
  state.liveStepEls = { [taskId]: {} }
  // Every step is painted below from the model, so earlier marks have nothing left to ask for.
  marked.clear()
  live?.steps.forEach((_step, index) => {
    paintStep(live, index)
  })
  scrollToEnd(body)
}

/** Takes every task event, after the live model has it. */
export function renderLiveProcess({ taskId, stepIndex = -1, externalStatus, stepFileCheck }: TaskEvent): void {
  const live = taskId !== null && taskId === state.currentTaskId && state.tasksLive[taskId]
  if (!live) return
  state.processViewKind = 'task'
  state.liveTask = live
  // An event without a step belongs to the latest one. With no steps yet this gives -1, for which
  // paintStep finds nothing and returns.
  const index = stepIndex >= 0 ? stepIndex : live.steps.length - 1
  marked.add(index)
  if (externalStatus) showService(externalStatus)
  else if (stepFileCheck) {
    // Painted at once rather than with the next frame: the step's card must exist before the check
    // can be appended to it. A step that belongs to a stored view has no card here, and its check
    // is dropped.
    paintMarked()
    followEnd($('#process-body'), () => state.liveStepEls[taskId]?.[index]?.append(...fileCheck(stepFileCheck)))
  } else beforeNextPaint(paintMarked)
}

function paintMarked(): void {
  // A stored view keeps the steps that had begun when it was loaded.
  const news = [...marked].filter(index => !state.currentTask?.steps[index])
  // Cleared before the checks below, so marks for a view that is no longer shown don't pile up.
  // Coming back draws all steps from the model anyway.
  marked.clear()
  const live = state.liveTask
  // Between the mark and the frame the user may have opened another task or another kind of view,
  // so what is on screen is asked again here.
  if (news.length === 0 || live?.id !== state.currentTaskId || state.processViewKind !== 'task') return
  const cards = state.liveStepEls[live.id] ?? {}
  // Only a card that exists and has left the page counts; a step without a card gives undefined
  // and gets its card from paintStep.
  if (news.some(index => cards[index]?.isConnected === false)) {
    // Something else was drawn in their place.
    renderProcessFromModel(live.id)
    return
  }
  renderLiveHead(live.id)
  followEnd($('#process-body'), () => {
    for (const index of news) paintStep(live, index)
  })
}

/** Also when the task begins or ends to wait for its user. */
export function renderLiveHead(taskId: string): void {
  // A loaded task has a head of its own, which the live one must not replace.
  const isShown = taskId === state.currentTaskId && state.processViewKind === 'task' && !state.currentTask
  if (isShown) redraw($('#process-head'), headOf(taskId, state.tasksLive[taskId]))
}

function headOf(taskId: string, live: TaskLiveModel | undefined): Markup {
  const request = state.tasks.find(({ id }) => id === taskId)?.message ?? ''
  return html`
    <h3 class="clamp" translate="no">${shortened(request, 60) || html`<span translate="yes">（任务执行中）</span>`}</h3>
    <div class="facts">
      ${fact('状态', html`${taskBadge({ id: taskId, status: 'running' })} <span class="faint">实时过程（事件直达，仅显示已收到的部分）</span>`)}
      ${live?.mainFileName && fact('主载体', html`<div class="clamp" title="${live.mainFilePath}">${verbatim(live.mainFileName)}｜${verbatim(live.mainFilePath)}</div>`)}
    </div>`
}

/**
 * Builds the card when its step is first painted and afterwards only fills it, so unfolded parts
 * and event lines survive. Cards are appended in the order in which their steps are first painted.
 */
function paintStep(live: TaskLiveModel, index: number): void {
  const step = live.steps[index]
  if (!step) return
  state.liveStepEls[live.id] ??= {}
  const cards = state.liveStepEls[live.id]!
  if (!cards[index]) {
    const body = $('#process-body')
    $(':scope > .empty', body)?.remove()
    cards[index] = elementOf(EMPTY_CARD)
    body.append(cards[index])
  }
  showStep(cards[index], step, index)
}

/**
 * The order of these six children is what showStep takes them by, and each of its four text parts
 * needs a `.said` box. Change both together.
 */
const EMPTY_CARD = html`
  <article class="card step">
    <header class="step-head"></header>
    <details class="fold" open><summary>🧠 思考过程（<span></span> 字）</summary>${said('')}</details>
    ${passage('正文（实时）', said(''))}
    <div class="events"></div>
    ${passage('输出', said(''))}
    ${passage('错误', told('', 'bad'))}
  </article>`

function showStep(card: HTMLElement, step: LiveStep, index: number): void {
  const [head, reasoning, text, events, output, error] = card.children as unknown as HTMLElement[]
  redraw(head!, headOfStep(step, index))
  card.dataset.status = step.status
  const boxes = [reasoning, text, output, error].map(part => $('.said', part))
  const written = [step.text.slice(-TEXT_SHOWN), step.output.slice(0, OUTPUT_SHOWN)].map(__i18n.translateRemarks)
  // In the order of the boxes above: reasoning, text, output, error. The loop below pairs them by
  // place.
  const texts = [step.reasoning, ...written.map(wordsOfWriting), step.error]
  followEnd([...boxes.slice(0, 2), events!], () => {
    boxes.forEach((box, place) => {
      // Hides the whole part with its label, not just the box, as long as there is no text for it.
      box.parentElement!.hidden = !texts[place]
      showText(box, texts[place]!)
    })
    $('summary span', reasoning).textContent = String(step.reasoning.length)
    appendLines(events!, step.events)
  })
}

/**
 * Later rounds count their steps from one again: the fifth step of a task, being the first of
 * round 2, reads as step 1 of that round. Without a localIndex it falls back to its place in the
 * task, 5.
 */
function headOfStep(step: LiveStep, index: number): Markup {
  const { round, localIndex, agentName, modelLabel, status } = step
  const place = round > 1 ? `${numbered('task.round', round)} · 步骤 ${localIndex || index + 1}` : `步骤 ${index + 1}`
  const state = html`<span class="state">${stepStatusText(status)}</span>`
  return stepHead(html`${place}｜${verbatim(doerOf(agentName))}｜${state}`, modelLabel, tokText(step))
}

/**
 * Adds only what came after the last event taken. If that was at index 11 of 15 events, those at
 * 12 to 14 are new. The event is found by identity; if the list no longer holds it, lastIndexOf
 * gives -1 and the list is taken from its start.
 */
function appendLines(box: HTMLElement, events: readonly StepEvent[]): void {
  const last = lastShown.get(box)
  const fresh = events.slice(last ? events.lastIndexOf(last) + 1 : 0).slice(-LINES_MAX)
  if (fresh.length === 0) return
  // Set even if none of the new events gives a line, so they aren't gone through again at the next
  // paint.
  lastShown.set(box, fresh.at(-1)!)
  const lines = fresh.map(renderEventLine).filter(line => line !== null)
  box.append(...lines.map(line => elementOf(line)))
  // The oldest lines go first: 300 in the box and 5 new ones remove 5 at the top.
  while (box.childElementCount > LINES_MAX) box.firstElementChild!.remove()
}

function fileCheck({ name, changed, stepNo, agentName, tip }: StepFileCheck): HTMLElement[] {
  const step =
    stepNo && html`（${numbered('task.checked', stepNo)}${agentName && html`·${verbatim(doerOf(agentName))}`}）`
  const found = changed ? html`✅ ${verbatim(name)} 已真实修改` : html`⚠️ ${verbatim(name)} 未修改（等待确认）`
  const look = changed ? 'good' : 'warn'
  return [
    elementOf(fact(html`主载体文件校验${step}`, html`<span class="hint ${look}">${found}</span>`)),
    ...(tip ? [elementOf(passage('提示', told(tip, changed ? 'hint' : 'hint warn')))] : []),
  ]
}

/**
 * Put above the cards, so the latest notice comes first. It is kept only in the page:
 * renderProcessFromModel replaces the body and doesn't draw it again.
 */
function showService(service: NonNullable<TaskEvent['externalStatus']>): void {
  const body = $('#process-body')
  $(':scope > .empty', body)?.remove()
  body.prepend(
    elementOf(html`<div class="notice ${service.reachable ? 'good' : 'warn'}">${aboutService(service)}</div>`),
  )
}

function aboutService(service: NonNullable<TaskEvent['externalStatus']>): Markup {
  const { name, baseUrl, reachable, autoStarted, startMessage } = service
  const who = html`🌐 HTTP 服务「${verbatim(name)}」（${verbatim(baseUrl)}）`
  // Must be asked before the plain reachable case, which would otherwise take services that were
  // started just now.
  if (reachable && autoStarted) {
    return html`${who}检测到未运行，已按登记配置自动启动并连接成功（${verbatim(startMessage)}），Agent 将真实调用其接口获取数据`
  }
  if (reachable) return html`${who}已探测可达，Agent 将真实调用其接口获取数据`
  if (autoStarted) return html`${who}自动启动未就绪：${startMessage ? verbatim(startMessage) : '服务未响应'}`
  return html`${who}未探测到服务，Agent 将无法调用其接口；请点击「其他接口 → HTTP 服务 → ▶️ 启动」按钮，或先在登记中填写启动命令以便任务自动拉起服务`
}
