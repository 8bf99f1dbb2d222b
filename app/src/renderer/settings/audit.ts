/** What the script guard wrote down: which scripts ran, what it kept them from, and who was let through. */
import type { GuardRecord, ScriptGuardAuditLine } from '../../shared/guard'
import { API, bracketed, html, listed, type Markup, setMarkup } from '../common'
import { shortPath } from './script-lists'

/**
 * How many records are asked for. The log may hold more, which is why total is shown beside the
 * number of records.
 */
const SHOWN = 100

/**
 * The box is rewritten at each stage, so the note about reading gives way to the failure, the note
 * about an empty log, or the records.
 */
export async function showAudit(box: HTMLElement): Promise<void> {
  setMarkup(box, html`正在读取审计日志…`)
  const answer = await API.scriptGuardAudit(SHOWN)
  if (!answer.ok) return setMarkup(box, html`读取审计日志失败：${answer.error.message}`)
  const { file, total, records } = answer.value
  if (records.length === 0) return setMarkup(box, html`暂无留痕：还没有脚本触发过越界拦截或白名单放行。`)
  setMarkup(
    box,
    html`
      <div>日志文件：<span translate="no">${file}</span>（共 ${total} 条，显示最近 ${records.length} 条）</div>
      ${records.map(record => html`<div>${new Date(record.time).toLocaleString()} ｜ ${lineOf(record)}</div>`)}`,
  )
}

const pathOf = (path: string) => html`<span translate="no">${shortPath(path)}</span>`

/**
 * Two kinds have a line of their own; what is left is a script that ran, whose lists may be
 * missing and then count as empty.
 */
function lineOf(record: ScriptGuardAuditLine): Markup {
  if (record.kind === 'whitelist') return html`白名单${record.action} ｜ ${pathOf(record.path)}`
  // Such a script was never started.
  if (record.kind === 'skill-gate') return html`已拦截敏感技能脚本（任务未要求） ｜ ${pathOf(record.script)}`
  const { script, skipped = [], allowed = [] } = record
  const counts = `脚本运行｜跳过越界删除 ${skipped.length} 处、白名单放行 ${allowed.length} 处`
  // Names three targets at most, skipped ones first. With 2 skipped and 4 allowed, the counts say
  // 2 and 4, and the names are both skipped ones and the first allowed.
  const items = listed([...skipped, ...allowed].slice(0, 3).map(itemOf))
  return html`${counts} ｜ ${pathOf(script)}${items && html` ｜ <span translate="no">${items}</span>`}`
}

const itemOf = ({ op, target }: GuardRecord) => op + bracketed(shortPath(target))
