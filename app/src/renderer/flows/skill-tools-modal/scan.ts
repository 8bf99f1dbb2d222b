/** The addresses in a skill's text, and making a tool of one that answers like an interface. */
import type { ScannedUrl } from '../../../shared/flows/skill-tools'
import { TOOL_NAME_MAX } from '../../../shared/tools'
import { API, actsOn, answerOf, button, confirmBox, html, type Markup, toast, verbatim } from '../../common'

const KIND_TEXT = { api: '✅ 像接口', doc: '📄 文档/下载页（不是接口）', unknown: '❔ 说不准（建之前会先试连通）' }

const NOTHING_FOUND = html`
  <div class="hint warn">⚠️ 扫描完成：正文里没有一个 http/https 接口地址。</div>
  <div class="hint">说明这个技能不是「手写接口」型（没扫到东西 = 扫描对它没用，不是坏了）。它通常是这两种：① 本地脚本型——靠上面列出的自带脚本干活；② 纯说明型——靠技能正文教模型怎么做。无论哪种，都不需要用「🔍 扫描」；要让它强制执行，只能把工具列表里的工具挂成工具节点。</div>`

/**
 * The index is the card's id, and the actions use it to find the address again. A documentation
 * page gets no button for making a tool; an address of unknown kind does, because it is tried
 * before anything is built.
 */
const entry = ({ url, kind, covered, line, text }: ScannedUrl, index: number) => html`
  <div class="card" ${actsOn(index, url)}>
    <div class="card-title">
      <span class="path" translate="no">${index + 1}.&nbsp;${url}</span>
      <span class="tag ${kind !== 'api' && 'warn'}">${KIND_TEXT[kind]}</span>
      ${covered && html`<span class="tag">已由工具节点覆盖</span>`}
    </div>
    <div class="card-text">正文第 ${line} 行：${verbatim(text)}</div>
    <div class="row">
      ${button('copy', '📋 复制链接', 'small push', '复制这个链接（粘贴到浏览器或发给同事）')}
      ${kind !== 'doc' && button('make-tool', '➕ 变成工具', 'small', '先真访问一次，能打开才建工具')}
    </div>
  </div>`

/**
 * The cards must keep the order of `found`, since their ids are positions in it.
 */
export const scanArea = (found: readonly ScannedUrl[]): Markup =>
  found.length === 0
    ? NOTHING_FOUND
    : html`
      <div class="hint">
        <div>扫到 ${found.length} 个地址（只是列出来，不会改技能正文）。</div>
        <div>✅ 标「像接口」的才适合做成工具；📄 标「文档/下载页」的是安装说明或网页，做成工具也调不通，只能复制链接。</div>
      </div>
      ${found.map(entry)}`

/**
 * When the clipboard refuses, the address itself is shown for 12 seconds instead, so the user can
 * still read it.
 */
export const copyAddress = ({ url }: ScannedUrl): Promise<void> =>
  navigator.clipboard.writeText(url).then(
    () => toast('📋 链接已复制', 'success'),
    () => toast(verbatim(url), 'info', 12_000),
  )

/** An address as an HTTP tool takes it. The fragment is dropped. */
function splitUrl(text: string): { baseUrl: string; path: string; host: string; ok: boolean } {
  // `URL.parse` answers null for text that isn't a full address, where the constructor would
  // throw. The query stays with the path and the fragment goes: "/v1/q?x=1#top" becomes
  // "/v1/q?x=1".
  const url = URL.parse(text.trim())
  return url
    ? { baseUrl: url.origin, path: (url.pathname || '/') + url.search, host: url.host, ok: true }
    : { baseUrl: '', path: text.trim(), host: '', ok: false }
}

/**
 * Tries the address and answers whether to go on. A documentation page is refused outright, one
 * that opens is accepted, and for the rest the user decides.
 */
async function mayBecomeTool(url: string, dialog: HTMLElement): Promise<boolean> {
  toast('⏳ 正在试这个地址能不能打开…', 'info', 3000)
  const answer = await answerOf(API.toolProbe(url), '')
  const verdict = answer.ok ? answer.value : undefined
  // Comes before the check for success, because a web page may open perfectly well and still be no
  // interface.
  if (verdict?.isDocPage) {
    const reason = `这个地址返回的是网页/文档（${verdict.contentType || 'HTML'}），不是给程序调用的接口`
    toast(`⛔ 没建工具：${reason}。它只能当说明参考，不能当接口用`, 'error', 11_000)
    return false
  }
  if (verdict?.ok) return true
  // An error "timeout" with status 504 reads "timeout（HTTP 504）". Without a verdict the check
  // itself failed, and the text says so.
  const reason = verdict
    ? (verdict.error || '打不开') + (verdict.status ? `（HTTP ${verdict.status}）` : '')
    : '检查没成功'
  const question = `⛔ 这个地址现在打不开：${reason}

地址：${url}

仍要建成工具吗？（建好也要等接口恢复才能用，建议先去确认正确地址）`
  // No question is asked once the dialog has been closed during the check; that counts as a no.
  return dialog.isConnected && confirmBox(question)
}

export async function makeTool(
  skillName: string,
  { url, line }: ScannedUrl,
  dialog: HTMLElement,
  reloadTools: () => Promise<void>,
): Promise<void> {
  // Splitting comes first, so an incomplete address is turned down without a request.
  const { baseUrl, path, host, ok } = splitUrl(url)
  if (!ok) return toast('这个地址不完整，没法变成工具', 'warn')
  if (!(await mayBecomeTool(url, dialog))) return
  const desc = `从技能「${skillName}」正文第 ${line} 行扫到的接口（${path}）。需要按该接口的实际参数补上参数定义后再用。`
  // Name and description are cut to length here because the host, the path and the skill's name
  // can be long. The parameters stay empty, as the text of the skill doesn't give them in a form
  // that is read here.
  const request = API.toolSave({
    name: `接口-${host}`.slice(0, TOOL_NAME_MAX),
    desc: desc.slice(0, 300),
    runtime: 'http',
    http: { baseUrl, method: 'GET', path },
    params: [],
  })
  const answer = await answerOf(request, '建工具失败')
  if (!answer.ok) return toast(answer.message, 'error', 8000)
  // The tool list of the dialog is brought up to date before the success is told.
  await reloadTools()
  toast(`✅ 已建好工具「${answer.value.name}」（待你补参数、改为启用）：回到「🔧 工具列表」里编辑它`, 'success', 9000)
}
