/** The tab in which a model extracts triples: starting a job and following it. The job itself outlives the dialog. */

import { $ } from '../../../drawing/dom'
import { html, setMarkup } from '../../../drawing/html'
import { EXTRACTION_RUNS, type ExtractionJob } from '../../../shared/knowledge/triples'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { say } from '../../common/say'
import { choicesView, extractionChoices } from './extraction-choices'
import { onPress } from './parts'
import { reviewList, reviewView } from './review'
import { answerOf, complain, confirmDone, type Frame, neededKb, type Pane, UI, whileCurrent } from './state'

/**
 * The interval doesn't wait for an answer, so with a slow one two polls can overlap. `poll` allows
 * for that.
 */
const POLL_MS = 1000

/**
 * Just the parts that are painted, so that the pane can make up a job itself right after a start
 * or a stop, before the backend has reported one.
 */
type ShownJob = Pick<
  ExtractionJob,
  'status' | 'phase' | 'totalChunks' | 'doneChunks' | 'created' | 'duplicated' | 'log'
>

const NOTHING_YET = { totalChunks: 0, doneChunks: 0, created: 0, duplicated: 0, log: [] }
const MARKS = { running: '⏳', done: '✅', stopped: '⏹️', error: '❌' }
const DESCRIPTION =
  '抽取说明：文件会被切成若干段，每段交模型按上面的关系词典抽三元组；抽出的每一条都会先进下面的复核列表，确认后再算最终数据。'

/**
 * With no chunks counted yet the share is left out, which also avoids dividing by 0. With 3 of 8
 * chunks done it reads `3/8 段（38%）`, as 37.5 is rounded up.
 */
function progressOf({ status, phase, totalChunks, doneChunks, created, duplicated }: ShownJob): string {
  const share = totalChunks
    ? `· ${doneChunks}/${totalChunks} 段（${Math.round((doneChunks / totalChunks) * 100)}%）`
    : ''
  return `${MARKS[status]} ${phase} ${share} · 新增 ${created} 条 / 重复 ${duplicated} 条`
}

const sameKb = ({ kbId }: ExtractionJob): boolean => kbId === UI.kbRef

const view = () => html`
  ${choicesView()}
  <div class="row form-end">
    ${button('stop', '停止')}${button('forget', '清除记录')}
    <span class="hint grow tv-phase" role="status"></span>
    ${button('start', '开始自动抽取并入库', 'main')}
  </div>
  <pre class="notice tv-code tv-log">${DESCRIPTION}</pre>
  <div class="section tv-review">${reviewView()}</div>`

const buttonFor = (action: string, pane: HTMLElement) => $<HTMLButtonElement>(`[data-do=${action}]`, pane)

/**
 * Without a job it paints the idle state: no phase, the description in place of the log, and only
 * the start button enabled. Start and stop are opposites at all times.
 */
function paintJob(pane: HTMLElement, job: ShownJob | undefined): void {
  const isRunning = job?.status === 'running'
  const log = $('.tv-log', pane)
  const phase = $('.tv-phase', pane)
  phase.textContent = job ? progressOf(job) : ''
  phase.classList.toggle('busy', isRunning)
  phase.classList.toggle('bad', job?.status === 'error')
  log.textContent = job ? job.log.join('\n') : DESCRIPTION
  // Goes after the text is set, because the height to scroll to depends on it.
  log.scrollTop = log.scrollHeight
  buttonFor('start', pane).disabled = isRunning
  buttonFor('stop', pane).disabled = !isRunning
}

/**
 * Only the error that a job is already running is handled here; other answers go back unchanged.
 * After the stop it tries once more and returns whatever comes, so it can't loop.
 */
async function send(request: Parameters<typeof API.tvExtractStart>[0]) {
  const answer = await API.tvExtractStart(request)
  if (answer.ok || answer.error.code !== EXTRACTION_RUNS) return answer
  // One of another base, or of an earlier opening, which the user can no longer see or stop.
  await API.tvExtractStop()
  return API.tvExtractStart(request)
}

export function extractionPane(pane: HTMLElement, frame: Frame): Pane {
  setMarkup(pane, view())
  buttonFor('forget', pane).title = say('清掉上一次的抽取记录（不动已经入库的三元组）')
  const choices = extractionChoices(pane)
  const review = reviewList($('.tv-review', pane), frame)
  let shown: ShownJob | undefined
  let timer: ReturnType<typeof setInterval> | undefined

  // Starts a timer only if there is none, so repeated calls don't double the polling.
  function ensureExtractPolling(): void {
    timer ??= setInterval(poll, POLL_MS)
  }

  // Setting `timer` to undefined does two things: `ensureExtractPolling` can start again, and a
  // poll that is still waiting notices that its answer is out of date.
  function stopPolling(): void {
    clearInterval(timer)
    timer = undefined
  }

  const resetExtractPane = () => renderJob(undefined)

  // The one place where `shown` is set. Any state but `running` ends the polling, so callers
  // needn't do it themselves.
  function renderJob(job: ShownJob | undefined): void {
    shown = job
    if (job?.status !== 'running') stopPolling()
    paintJob(pane, job)
  }

  async function poll(): Promise<void> {
    // The dialog is gone, so only the asking ends; the job goes on.
    if (!pane.isConnected) return stopPolling()
    // Remembers which timer the question belongs to. If the user presses stop during the wait,
    // `timer` is undefined by the time of the answer, and a late `running` can't overwrite the
    // stopped state. For the same reason, of two overlapping polls only the first reports the end
    // of the job.
    const asking = timer
    const answer = await API.tvExtractStatus()
    const job = answer.ok && answer.value.job
    if (!job || asking !== timer) return
    // A job of another base is not shown here. The reset also stops the polling.
    if (!sameKb(job)) return resetExtractPane()
    renderJob(job)
    if (job.status === 'running') return
    // `renderJob` has already stopped the timer, so this closing part runs once for a job. It also
    // runs after an error, since triples may have been added before it.
    await review.renderReview()
    await frame.reloadAll()
    if (job.status === 'done') confirmDone(`抽取完成：新增 ${job.created} 条，请到下面逐条复核`)
  }

  // Without a base `request` becomes falsy too, and the function ends after `neededKb`. The
  // made-up job at the end disables the start button at once, as the first real status comes a
  // second later.
  async function startExtract(): Promise<void> {
    const kb = neededKb('请先在上面选择知识库')
    if (kb && shown?.status === 'running') return complain('正在抽取中，如需换模型请先点「停止」')
    const request = kb && (await whileCurrent(choices.request()))
    if (!request || !(await whileCurrent(answerOf(send({ kbId: kb.id, ...request }), '启动失败')))) return
    // Comes after the successful start, so after a failed one the pane's edits aren't forgotten.
    window.forgetEdits(pane)
    renderJob({ ...NOTHING_YET, status: 'running', phase: '准备', log: ['已启动，正在读文件并分块…'] })
    ensureExtractPolling()
  }

  async function renderExtractPane(): Promise<void> {
    await Promise.all([choices.load(), review.renderReview()])
    // While its tab was hidden, the log couldn't follow its end.
    if (shown) renderJob(shown)
  }

  onPress(pane, {
    start: startExtract,
    async stop() {
      const stopped = await whileCurrent(answerOf(API.tvExtractStop(), '停止失败'))
      // Without an answer nothing more is said here. An answer that isn't `ok` may carry a
      // message, and then the job on screen stays as it is.
      if (!stopped?.ok) return stopped?.message && complain(stopped.message)
      // The order of the spreads counts: zeros first, then the counts and log that were last
      // shown, then the new status and phase over them. Progress made before the stop thus stays
      // visible.
      renderJob({ ...NOTHING_YET, ...shown, status: 'stopped', phase: '已停止' })
      confirmDone('已停止，可以更换模型后重新点「开始自动抽取并入库」')
      await review.renderReview()
      return frame.reloadAll()
    },
    async forget() {
      const cleared = await answerOf(API.tvExtractClear(), '清除失败')
      if (!cleared?.ok) return cleared?.message && complain(cleared.message)
      resetExtractPane()
      return confirmDone('已清除上一次的抽取记录（库里的三元组没动）')
    },
  })

  return {
    show: renderExtractPane,
    // Drops what belonged to the earlier state and, by way of `resetExtractPane`, stops the
    // polling. The review is read anew only if this tab is open; otherwise `renderExtractPane`
    // does it when the tab is next shown.
    reset() {
      choices.forgetFiles()
      resetExtractPane()
      review.forget()
      return UI.tab === 'extract' && review.renderReview()
    },
  }
}
