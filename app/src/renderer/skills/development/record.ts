/** What the page keeps of the one session in which a model writes a skill, and how that reads. */

import { html, type Markup, verbatim } from '../../../drawing/html'
import type { SkillDevResult, SkillDevTokens } from '../../../shared/skills/development'
import { numbered } from '../../common/format'

export interface LogLine {
  type: 'status' | 'delta' | 'tool' | 'err'
  /** Of a delta. */
  kind: 'text' | 'reasoning' | null
  text: string
  time: number
}

export interface SkillDevState {
  /** Nothing until the start has answered, or its first event has come. */
  sessionId: string | null
  status: 'running' | 'done' | 'error' | 'stopped'
  mode: 'create' | 'improve'
  modelId: string
  modelLabel: string
  baseName: string
  /** The wanted one, and in the end the one that the model gave. */
  name: string
  requirement: string
  /** The folder that the user chose. */
  outDir: string | null
  dir: string | null
  round: number
  continueDir: string | null
  startedAt: number
  finishedAt: number | null
  lines: LogLine[]
  result: SkillDevResult | null
  /** That it has installed itself, in words. */
  installed?: string
  errorMsg: string | null
  tokens: SkillDevTokens | null
  /** The user has asked for its stop. */
  stopping?: boolean
}

/** Others may lie in the same folder. */
export const countFiles = ({ files }: SkillDevResult): number => files.filter(({ isOther }) => !isOther).length

export function skdevTitle({ mode, baseName, result, name }: SkillDevState): Markup {
  if (mode === 'improve') return html`改进「${verbatim(baseName)}」`
  return result?.name || name ? verbatim(result?.name || name) : html`<span>新技能</span>`
}

export function skdevTokenText({ tokens }: SkillDevState): string {
  const { input = 0, output = 0, total = 0 } = tokens ?? {}
  return numbered('skdev.tokens', input, output, total || input + output)
}

export function skdevBadge({ status, result }: SkillDevState): Markup {
  const [look, text] = {
    running: ['busy', '运行中'],
    done: result?.ok ? ['good', '✅ 已完成'] : ['bad', '⚠️ 未通过校验'],
    stopped: ['', '已停止'],
    error: ['bad', '失败'],
  }[status]
  return html`<span class="badge ${look}">${text}</span>`
}

export function skdevToolText({ name, args = {} }: { name?: string; args?: Record<string, unknown> }): string {
  const { path = '', error, script = '', args: passed } = args
  if (name === 'save_file') return `📄 保存文件：${path}`
  if (name === '写入文件') return `📄 保存文件：${path}${error ? `（${error}）` : ''}`
  if (name === 'run_script') return `⚙️ 运行脚本：${[script, ...(Array.isArray(passed) ? passed : [])].join(' ')}`
  return name ? `🔧 工具 ${name}` : ''
}
