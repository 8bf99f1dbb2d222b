/** The steps of a stored task: what each was told, did and answered. */
import type { StepKbHit, TaskDetail, TaskStep } from '../../../shared/tasks'
import { $, doerOf, fileName, html, type Markup, numbered, verbatim, writing } from '../../common'
import { renderEventsHtml } from './events-block'
import { eventsOf, stepStatusText, strOf, tokText } from './figures'
import { drawForTask, fact, passage, said, statusBadge, stepHead, told } from './parts'

/**
 * In characters, cut before remarks are translated.
 */
const INPUT_SHOWN = 600
const OUTPUT_SHOWN = 1200

export function renderProcessView(task: TaskDetail): void {
  // Lower than what roundOf gives for a first round, so the first step gets a separator too. Steps
  // of rounds 1, 1, 2 get one above the first and one above the third.
  let round = 0
  const steps = task.steps.flatMap((step, index) => {
    // Gaps in the list are skipped but still counted: the step after a gap at index 1 is titled
    // step 3.
    if (!step) return []
    const isNew = roundOf(step) !== round
    const separator = isNew && roundSeparator(roundOf(step), round === 0)
    // Only now, since the separator above compares with the round of the step before.
    round = roundOf(step)
    // The panel's head or the chat says why the task has failed.
    const error = strOf(step.error) === task.error ? '' : strOf(step.error)
    return html`${separator}${stepCard({ ...step, error }, index)}`
  })
  drawForTask(
    $('#process-body'),
    task.id,
    steps.length > 0
      ? html`${steps}`
      : html`<div class="empty">${task.finalText ? '较早的任务只保留要求、最终输出和成果文件，见「结果」页' : '无步骤数据'}</div>`,
  )
}

/**
 * Records without a round, or with 0, belong to the first.
 */
export const roundOf = ({ round }: Pick<TaskStep, 'round'>): number => round || 1

const roundSeparator = (round: number, isFirst: boolean): Markup =>
  html`<div class="round">── ${numbered('task.round', round)} （${isFirst ? '初始执行' : '续接修改'}） ──</div>`

function stepCard(step: TaskStep, index: number): Markup {
  const round = roundOf(step)
  const title = html`${round > 1 && `${numbered('task.round', round)} · `}步骤 ${index + 1}｜${verbatim(doerOf(strOf(step.agentName)))}`
  const events = eventsOf(step)
  // A stopped step shows no error, only its status. Input and output are cut to their beginnings,
  // but the events are counted in full, even where renderEventsHtml leaves out the older blocks.
  return html`
    <article class="card step">
      <header class="step-head">${stepHead(title, strOf(step.modelLabel), tokText(step))}</header>
      ${knowledge(step)}
      ${fact('状态', statusBadge(step.status, stepStatusText(step.status)))}
      ${step.status !== 'stopped' && step.error && passage('错误', told(step.error, 'bad'))}
      ${passage('输入', said(__i18n.translateRemarks(strOf(step.input).slice(0, INPUT_SHOWN))))}
      ${passage('输出', said(writing(__i18n.translateRemarks(strOf(step.output).slice(0, OUTPUT_SHOWN)))))}
      ${passage(
        `执行过程（${events.length} 条事件）：`,
        html`<div class="events">${events.length > 0 ? renderEventsHtml(events) : html`<div class="hint">（无过程事件）</div>`}</div>`,
      )}
    </article>`
}

/**
 * Gives false when the step has neither a directory nor a hit that names its file. With a
 * directory alone it says that nothing was found there; with hits it lists their names and scores,
 * then the passages of those that have a text.
 */
function knowledge({ kbRoot, kbHits }: TaskStep): Markup | false {
  const hits = (kbHits ?? []).filter(({ file }) => file)
  if (!kbRoot && hits.length === 0) return false
  return html`
    ${kbRoot && fact('知识库目录', verbatim(kbRoot))}
    ${
      hits.length === 0
        ? fact('知识库', '本次未命中相关片段（仅在上述目录内检索）')
        : fact('知识库', html`命中 ${hits.map((hit, index) => html`${index > 0 && '、'}${nameAndScore(hit)}`)}`)
    }
    ${hits.filter(({ text }) => text).map((hit, index) => fact(`片段${index + 1}`, foundText(hit)))}`
}

function nameAndScore({ file, score, scoreType, vecScore }: StepKbHit): Markup {
  // Both are needed: a record marked as a vector match but without a numeric vecScore shows its
  // ordinary score.
  const isVector = scoreType === '向量相似度' && typeof vecScore === 'number'
  return html`${verbatim(fileName(file))}(${isVector ? `向量 ${vecScore}` : score})`
}

/** In characters; the rest unfolds. */
const PASSAGE_SHOWN = 160

function foundText({ file, text, headingPath, parent }: StepKbHit): Markup {
  // A missing path gives undefined > 0, which is false, so no empty brackets appear.
  const heading = headingPath?.length > 0 && ` 〔${headingPath.join(' / ')}〕`
  // A text of 160 characters stands as it is; one of 161 shows its first 160 as the summary and
  // unfolds to the whole text with its file.
  const found =
    text.length > PASSAGE_SHOWN
      ? html`
        <details class="fold" translate="no">
          <summary>${text.slice(0, PASSAGE_SHOWN)}…${heading}</summary>
          <div class="hint path">${file}</div>${said(text)}
        </details>`
      : html`<div class="faint" translate="no">${text}${heading}</div>`
  if (!parent?.text) return found
  // An empty path joins to an empty string, so || also falls back to the heading then.
  const section = parent.path?.join(' / ') || parent.heading
  return html`${found}<div class="faint">↳ 父层「${verbatim(section)}」：${verbatim(`${parent.text.slice(0, 120)}…`)}</div>`
}
