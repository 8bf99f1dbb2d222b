/** What a local command's run has come to, and the texts that tell the user. */

import { recordIn } from '../../../shared/json'
import type { RoundArtifact } from '../../../shared/tasks'
import { readObject } from '../../../system/model-replies'
import type { ScriptRunResult } from '../../model-loop/built-in'
import type { LocalCommandMatch } from './matching'

interface LocalVerdict {
  ok: boolean
  /** Added when it has succeeded. */
  note: string
  /** Added when it has failed. */
  warning: string
}

const KB = 1024
const MB = KB * KB
const REPORTED = 'ok stop_reason delivered_to files content_check timings message warnings error'.split(' ')

/** Files never turn a failure into a success. The script's own word does, with the exit code named. */
export function judgeLocalResult(result: ScriptRunResult, files: readonly RoundArtifact[]): LocalVerdict {
  if (result.success) return { ok: true, note: '', warning: '' }
  const report = readObject(result.stdout, 'last').object
  if (report?.ok !== true) return { ok: false, note: '', warning: filesWarning(result, files) }
  const said = report.message || report.summary || report.state || ''
  const summary = (typeof said === 'string' ? said : JSON.stringify(said)).slice(0, 200)
  const note =
    `（注意：脚本进程退出码 ${exitCodeOf(result)}，但脚本自报执行成功（ok=true${summary && `，${summary}`}）；` +
    '已按完成记录，请核对下方产物与脚本输出）'
  return { ok: true, note, warning: '' }
}

const exitCodeOf = ({ exitCode }: ScriptRunResult) => exitCode ?? '未知'

function filesWarning(result: ScriptRunResult, files: readonly RoundArtifact[]): string {
  if (files.length === 0) return ''
  const lines = fileLines(files, 10, ({ name, size = 0, mode }) => {
    const small = size >= KB ? `${(size / KB).toFixed(1)}KB` : `${size}B`
    return `${name}（${megabytes(size) || small}，${mode === 'created' ? '新建' : '更新'}）`
  })
  return (
    `\n（注意：本步脚本以退出码 ${exitCodeOf(result)} 结束（脚本自身报错），但输出目录里检测到本步新产物 —— ` +
    `说明脚本可能已经完成了大部分工作，请先核对下面这些文件，再决定是否重跑：\n${lines})`
  )
}

function fileLines(files: readonly RoundArtifact[], most: number, describe: (file: RoundArtifact) => string): string {
  const rest = files.length > most ? [`…另有 ${files.length - most} 个`] : []
  return [...files.slice(0, most).map(describe), ...rest].map(line => `  · ${line}`).join('\n')
}

const megabytes = (size: number): string => (size >= MB ? `${(size / MB).toFixed(2)}MB` : '')

export function localOutputText(
  { rule, args }: LocalCommandMatch,
  result: ScriptRunResult,
  note: string,
  files: readonly RoundArtifact[],
): string {
  const { guard } = result
  const stdout = result.stdout?.trim() ?? ''
  const stderr = result.stderr?.trim()
  const report = recordIn(stdout)
  const members = REPORTED.filter(name => name in report).map(name => [name, report[name]])
  const withSize = ({ path, size = 0 }: RoundArtifact) =>
    `${path}（${megabytes(size) || `${Math.max(1, Math.round(size / KB))}KB`}）`
  return [
    '【本地直呼执行结果】未调用模型，恒为 0 token。',
    note,
    `规则：${rule.name}${rule.note && `（${rule.note}）`}`,
    `脚本：${rule.script}`,
    `参数：${JSON.stringify(args)}`,
    `退出码：${exitCodeOf(result)}（成功=${result.success ? '是' : '否'}）`,
    members.length > 0 && `结构化结果：${JSON.stringify(Object.fromEntries(members)).slice(0, 2000)}`,
    stdout && `脚本输出（末尾 4000 字符）：\n${stdout.slice(-4000)}`,
    stderr && `错误输出（末尾 2000 字符）：\n${stderr.slice(-2000)}`,
    files.length > 0 && `本步在输出目录内产出/更新的文件（${files.length} 个）：\n${fileLines(files, 20, withSize)}`,
    guard && `脚本红线检查：模式=${guard.mode}，被拦截动作 ${guard.skipped} 条，白名单放行 ${guard.allowed} 条。`,
  ]
    .filter(Boolean)
    .join('\n')
}

export const localErrorText = ({ rule, args }: LocalCommandMatch, result: ScriptRunResult, warning: string): string =>
  [
    `本地直呼执行失败（未调用模型）：${result.message || '脚本返回失败'}`,
    `脚本：${rule.script}`,
    `参数：${JSON.stringify(args)}`,
    result.stderr ? `错误输出（末尾）：\n${result.stderr.slice(-1500)}` : '（无错误输出）',
  ].join('\n') + warning
