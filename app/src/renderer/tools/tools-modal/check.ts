/** Whether the addresses of HTTP tools answer, and clearing away the tools of those that don't. */
import type { ToolCheckRow } from '../../../shared/tools'
import {
  $,
  API,
  answerOf,
  closeModal,
  confirmBox,
  html,
  modalShell,
  openModal,
  toast,
  verbatim,
  whileBusy,
  whileReading,
} from '../../common'

/** Nothing when the check has failed, or its dialog has gone meanwhile. */
async function runCheck(button: HTMLButtonElement): Promise<ToolCheckRow[] | undefined> {
  const answer = await whileReading(button, '检查中…（每个地址访问一次，最多十几秒）', () =>
    answerOf(API.toolCheckUrls(), '检查失败'),
  )
  // The toast comes before the look at the button, so a failed check is reported even after its
  // dialog was closed.
  if (!answer.ok) toast(answer.message, 'error', 9000)
  // Undefined and an empty list mean different things to the callers: the first ends them
  // silently, the second says that there are no HTTP tools.
  return answer.ok && button.isConnected ? answer.value : undefined
}

/** Answers whether the user has agreed. */
async function removeBroken(rows: readonly ToolCheckRow[]): Promise<boolean> {
  // The lookups run side by side, and `Promise.all` keeps their order, so `uses[index]` belongs to
  // `rows[index]`. One that fails doesn't hold up the question; its line then names no users.
  const uses = await Promise.all(rows.map(({ id }) => answerOf(API.usesOf(id), '')))
  const lines = rows.map(({ name, url }, index) => {
    const used = uses[index]!
    const users = used.ok ? used.value.map(user => user.name).join('、') : ''
    return `・${name}（${url}）${users && `——正在用它的：${users}`}`
  })
  const question = [
    `要清掉这 ${rows.length} 个用不了的工具吗？`,
    lines.join('\n'),
    '原因：地址打不开或是网页文档，留着只会在调用时报错。\n删除 = 移入工具目录的 trash 子目录，需要时可人工找回。',
  ]
  // Up to here nothing has been changed, so a refusal leaves all tools in place.
  if (!(await confirmBox(question.join('\n\n')))) return false
  // The tools go one after another, and a failure doesn't stop the rest. With 3 rows and 1 failure
  // `removed` is 2, and the warning speaks of 2 removed and 1 left.
  let removed = 0
  for (const { id } of rows) if ((await answerOf(API.toolRemove(id), '')).ok) removed++
  if (removed < rows.length)
    toast(`已清掉 ${removed} 个，${rows.length - removed} 个没删成功（可稍后重试）`, 'warn', 9000)
  else toast(`✅ 已清掉 ${removed} 个不可用的工具，可在工具目录 trash 子目录找回`, 'success', 9000)
  // True also after a partial failure, because the list may have changed as soon as the user
  // agreed.
  return true
}

/**
 * Runs a check of its own instead of relying on an earlier report, and reloads the list just when
 * the user has agreed to the removal.
 */
export async function cleanUp(button: HTMLButtonElement, reload: () => Promise<void>): Promise<void> {
  const rows = await runCheck(button)
  if (!rows) return
  if (rows.length === 0) return toast('当前没有 HTTP 接口类工具，不需要清理', 'success', 8000)
  const broken = rows.filter(({ ok }) => !ok)
  if (broken.length === 0) return toast('检查完成：所有接口都能打开，没有需要清理的 👍', 'success', 8000)
  if (await removeBroken(broken)) await reload()
}

/**
 * A row that answers shows status and duration. For the others, `filter(Boolean)` drops a missing
 * error or hint, so no separator is left hanging.
 */
const row = ({ ok, isDocPage, name, url, status, ms, error, hint }: ToolCheckRow) => html`
  <div class="card">
    <div class="path"><b>${ok ? '✅ 能打开' : isDocPage ? '📄 是网页/文档，不是接口' : '⛔ 打不开'}</b>｜${verbatim(name)}</div>
    <div class="card-text" translate="no">${url}</div>
    <div class="card-text">${ok ? `HTTP ${status}｜${ms} 毫秒` : [error, hint].filter(Boolean).join('｜')}</div>
  </div>`

export async function openCheckReport(button: HTMLButtonElement): Promise<void> {
  const rows = await runCheck(button)
  if (!rows) return
  if (rows.length === 0) {
    return toast('当前没有「HTTP 接口」类工具：内置业务函数在本机运行、不联网，不需要检查', 'info', 8000)
  }
  // The same list feeds the count on the button and the removal, so what is removed is what the
  // report showed.
  const broken = rows.filter(({ ok }) => !ok)
  const count = broken.length
  const body = html`
    <div class="hint">
      <div>下面每个接口都真访问了一次（只发 GET，不提交数据）。<b>打不开</b>或<b>是网页</b>的工具，Agent 调用时只会报错，建议清掉。</div>
      ${count > 0 ? html`<b class="hint bad">发现 ${count} 个用不了。</b>` : '全部正常 👍'}
    </div>
    <div class="list">${rows.map(row)}</div>`
  const foot = html`
    <button type="button" class="btn ${count > 0 ? 'danger' : ''}" data-do="clean" ${count === 0 && 'disabled'}>🧹 把打不开的移入回收（${count}）</button>
    <button type="button" class="btn" data-close>关闭</button>`
  const mask = openModal(modalShell('🔎 接口连通性体检', body, foot), { lg: true })
  const clean = $<HTMLButtonElement>('[data-do=clean]', mask)
  // After a refusal the report stays open. After a removal it closes, since its rows no longer
  // describe the tools that exist.
  clean.addEventListener('click', async () => {
    if (await whileBusy(clean, () => removeBroken(broken))) closeModal(mask)
  })
}
