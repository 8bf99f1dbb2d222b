/** Where a task stands at this moment, as a text for a model to explain. */
import type { StepEvent } from '../../../shared/tasks'
import { readToolResult } from '../../../shared/tasks/tool-results'
import { awakeMs } from '../../../system/awake-time'
import { streamedText, toolEventsOf } from '../events'
import type { LiveStep, LiveTask } from '../records'
import { extractArtifacts } from '../task-views'

/**
 * Serves both tasks and steps, through statusText. A status that has no entry here is shown as it
 * stands, and an empty one as 未知.
 */
const STATUS_TEXTS: Record<string, string> = {
  running: '执行中',
  stopping: '正在停止',
  stopped: '已被用户停止',
  done: '已完成',
  failed: '失败',
  pending: '待执行',
}
/**
 * Only a silence longer than this gets the remark; exactly 60 seconds doesn't.
 */
const LONG_SILENCE_MS = 60_000
const TAIL_CHARS = 1200

/** `waiting` are the agents whose steps are still to come. */
export function buildProgressContext(
  task: LiveTask,
  awaitsConfirmation: boolean,
  waiting: readonly string[],
  now = Date.now(),
): string {
  // findIndex gives -1 when no step runs, and steps.at(-1) is then the last step. So a task that
  // has ended or waits still shows the details of its latest step, while a task without steps has
  // no focus and gets the line that nothing has begun.
  const { steps, projectDir, mainFile } = task
  const begin = task.createdAt || now
  const current = steps.findIndex(({ status }) => status === 'running')
  const focus = steps.at(current)
  const done = steps.filter(({ status }) => status === 'done').length
  // Waiting agents are numbered after the steps that exist: with two steps, the first of them is
  // 第3步.
  const planned = lines(
    ...waiting.map(
      (name, index) => `  第${steps.length + index + 1}步「${name.slice(0, 40)}」：${STATUS_TEXTS.pending}`,
    ),
  )
  const files = extractArtifacts(task).map(({ path }) => path)
  // Entries that come out false, undefined or empty are dropped by lines, so a missing folder,
  // file or step leaves no blank line.
  return lines(
    `[任务] ${task.message.slice(0, 800) || '（无描述）'}`,
    `[状态] ${statusText(task.status)}｜第 ${task.round || 1} 轮｜模式：${task.mode || 'single'}` +
      `｜已耗时：${askFmtDur(awakeMs(begin, task.endedAt ?? now))}${fact('错误', task.error, 300)}`,
    `[进度] 步骤共 ${steps.length + waiting.length} 个，已完成 ${done} 个${current < 0 ? '' : `，当前第 ${current + 1} 步执行中`}`,
    projectDir && `[输出目录] ${projectDir}`,
    mainFile && `[主载体文件] ${mainFile.path}（每步完成后软件会校验是否真实改动并请用户确认）`,
    files.length > 0 && `[已产出文件] ${filesShown(files)}`,
    focus
      ? lines(
          '[各步骤]',
          ...steps.map((step, index) => stepLine(step, index, begin, now)),
          planned,
          details(focus, begin, now),
        )
      : lines('[各步骤] 尚未开始执行任何步骤（可能刚创建、或正在准备附件）。', planned),
    // A task that waits has finished its step.
    awaitsConfirmation
      ? '[等待用户确认] 是：任务正停在“主载体文件校验”确认弹窗上等用户点确认/停止'
      : current >= 0 && '[等待用户确认] 否（未处于等待确认状态）',
  )
}

function filesShown(files: string[]): string {
  const first = files.slice(0, 12)
  return (first.length < files.length ? `共 ${files.length} 个，其中有：` : '') + first.join('；')
}

function stepLine(step: LiveStep, index: number, taskBegin: number, now: number): string {
  const { status, endedAt } = step
  const begin = step.startedAt || taskBegin
  const unfinished = status === 'running' ? `${askFmtDur(awakeMs(begin, now))}（进行中）` : '未开始'
  // The final output goes first here, while details prefers the streamed text, as it shows the
  // tail of what is being written.
  const written = step.output || streamedText(step) || step._partialText || ''
  return (
    `  第${index + 1}步「${(step.agentName || step.agentId || 'Agent').slice(0, 40)}」：${statusText(status)}` +
    `｜耗时 ${endedAt ? askFmtDur(awakeMs(begin, endedAt)) : unfinished}｜工具调用 ${toolEventsOf(step).length} 次` +
    `｜已生成 ${written.length} 字${fact('错误', step.error, 200)}`
  )
}

function details(step: LiveStep, taskBegin: number, now: number): string {
  // Counts from the newest event that has a time, else from the step's start, else from the
  // task's.
  const silence = awakeMs(step.events.findLast(({ time }) => time)?.time || step.startedAt || taskBegin, now)
  const thoughts = step.events.map(({ data }) => (data?.chunk?.type === 'reasoning-delta' && data.chunk.text) || '')
  // Reasoning that is merged but not yet sent on is in no event, so it is added at the end to keep
  // the tail up to date.
  const reasoning = thoughts.join('') + (step._accReason ?? '')
  const text = streamedText(step) || step.output || step._partialText
  const calls = toolEventsOf(step).slice(-40)
  const listed = calls.slice(-10)
  const remark = silence > LONG_SILENCE_MS ? '（较久没有新动作，可能正在长时间生成或执行脚本）' : ''
  return lines(
    `[最近动作] 距最后一次事件约 ${askFmtDur(silence)}${remark}`,
    reasoning && `[模型推理（尾段）]\n…${reasoning.slice(-TAIL_CHARS)}`,
    calls.length > 0 &&
      lines(`[最近工具调用（共 ${calls.length} 条，未尾 ${listed.length} 条）]`, ...listed.map(toolLine)),
    text && `[当前步骤已生成正文（尾段）]\n…${text.slice(-TAIL_CHARS)}`,
  )
}

function toolLine({ type, data }: StepEvent): string {
  const name = data?.name || data?.call?.name || data?.tool
  // The arguments may stand under any of four names. The empty string at the end makes fact leave
  // the part out when none is there.
  const args = data?.arguments ?? data?.call?.arguments ?? data?.args ?? data?.call?.args ?? ''
  const given = fact('参数', typeof args === 'string' ? args : JSON.stringify(args), 200)
  return `  - ${type}${name ? `(${name})` : ''}${given}${fact('结果', readToolResult(data).output, 240)}`
}

const lines = (...texts: (string | false | null | undefined)[]): string => texts.filter(Boolean).join('\n')
const fact = (label: string, text: string, most: number): string => (text ? `｜${label}：${text.slice(0, most)}` : '')
const statusText = (status: string): string => STATUS_TEXTS[status] ?? (status || '未知')

/**
 * Rounds to seconds before it picks the units, so 59,600 ms is “1 分 0 秒” and not 60 秒. From an
 * hour on the seconds are dropped: 3,725,000 ms gives 62 minutes, shown as “1 小时 2 分”. A negative
 * span counts as 0.
 */
export function askFmtDur(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (seconds < 60) return `${seconds} 秒`
  return minutes < 60 ? `${minutes} 分 ${seconds % 60} 秒` : `${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分`
}
