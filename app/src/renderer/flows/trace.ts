/** What a run did, step by step. */
import { html, type Markup, verbatim } from '../../drawing/html'
import { beginningOf, type FlowRunResult, type FlowTraceStep, SHOWN_CHARS } from '../../shared/flows/runs'
import { textOrJson } from '../../shared/json'
import { isEnglish, numbered } from '../common/format'
import { code, ICON, joined } from './parts'

/** A result may hold megabytes, of which only the beginning is shown: the rest isn't even written. */
const jsonStart = (value: unknown, chars: number, indent = 0): string =>
  JSON.stringify(beginningOf(value, { chars }), null, indent)?.slice(0, chars) ?? ''

const block = (text: string) => html`<pre translate="no">${text}</pre>`

const KIND_WORD = { tool: '调工具', vars: '变量组装', branch: '判断', loop: '循环', llm: 'AI 推理' }

type Part = (step: FlowTraceStep) => Markup | string | false | undefined
type Parts = Partial<Record<FlowTraceStep['kind'], Part>>

const timeOf: Part = ({ ms }) => Boolean(ms) && html` <span class="tag">${ms} 毫秒</span>`

/** What stands behind a step's name. */
const HEAD_ENDS: Parts = {
  vars: () => false,
  branch: ({ picked }) =>
    picked &&
    html`→ <b>走<span class="hint ${picked === 'yes' ? 'good' : 'warn'}">${picked === 'yes' ? '「是」' : '「否」'}</span></b>`,
  loop(step) {
    const { rounds = 0, collect, collectedCount = 0 } = step
    const counted = !isEnglish() ? '轮' : rounds === 1 ? 'round' : 'rounds'
    const collected = collect && html`，结果收集到 ${code(collect)}（${collectedCount} 条）`
    return html`跑了 <b>${rounds}</b> ${counted}${collected}${timeOf(step)}`
  },
}

const modelAndTime: Part = step => html`${step.model && `（${step.model}）`}${timeOf(step)}`

const BODIES: Parts = {
  tool({ params, result }) {
    const [sent, got] = isEnglish() ? ['parameters', 'result'] : ['参数', '结果']
    return block(jsonStart({ [sent]: params, [got]: result }, SHOWN_CHARS, 1))
  },
  vars: ({ wrote = {} }) => block(jsonStart(wrote, 2000, 1)),
  branch: ({ condText, left }) =>
    html`<div class="hint">条件：${condText}　实际值：${verbatim(textOrJson(left).slice(0, SHOWN_CHARS))}</div>`,
}

const outputOf: Part = ({ warn, output }) => {
  const text = typeof output === 'string' ? output.slice(0, 2500) : jsonStart(output, 2500, 1)
  return html`${warn && html`<div class="hint warn">${warn}</div>`}${output !== undefined && block(text)}`
}

function stepHtml(step: FlowTraceStep, index: number): Markup {
  const { kind = 'tool', label, number = index + 1, ok, skipped, error, wroteFile, fileError } = step
  const icon = skipped ? '⏭' : !ok ? '❌' : kind === 'node' ? '✅' : ICON[kind]
  const name = kind === 'node' ? verbatim(label) : html`${KIND_WORD[kind]}「${verbatim(label)}」`
  return html`
    <div class="card flow-step ${ok === false && !skipped && 'bad'}">
      <div>${icon} ${numbered('task.step', number)} · ${name}${skipped ? '（已跳过）' : (HEAD_ENDS[kind] ?? modelAndTime)(step)}</div>
      ${error && !fileError && html`<div class="hint bad">${error}</div>`}
      ${!skipped && (BODIES[kind] ?? outputOf)(step)}
      ${wroteFile && html`<div class="hint">已写入文件：${verbatim(wroteFile)}</div>`}
      ${fileError && html`<div class="hint bad">文件没写成：${fileError}</div>`}
    </div>`
}

export function traceHtml({ trace = [], steps = trace.length }: FlowRunResult): Markup {
  if (trace.length === 0) return html`<div class="hint">还没有执行记录</div>`
  const isPart = steps > trace.length
  return html`
    ${isPart && html`<div class="hint">一共 ${steps} 步，下面只列出没成功的、最前面的和最后面的</div>`}
    <div class="list">${trace.map(stepHtml)}</div>`
}

function varsHtml({ vars = {}, varNames = Object.keys(vars) }: FlowRunResult): Markup | false {
  const shown = varNames.map(
    name => html`${code(name)} = ${verbatim(Object.hasOwn(vars, name) ? jsonStart(vars[name], 200) : '')}`,
  )
  return shown.length > 0 && html`<div class="hint">跑完后得到的变量：${joined(shown, '　')}</div>`
}

const isWhole = ({ soft = [], notes = [] }: FlowRunResult) => soft.length + notes.length === 0

export const resultHtml = (result: FlowRunResult): Markup => html`
  <b class="hint flow-summary ${!result.ok ? 'bad' : isWhole(result) ? 'good' : 'warn'}">${verbatim(__i18n.translateSentence(result.summary || result.error))}</b>
  ${traceHtml(result)}
  ${varsHtml(result)}`
