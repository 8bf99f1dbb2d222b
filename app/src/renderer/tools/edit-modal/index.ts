/** A new tool, or a stored one. A model's draft only fills the form; nothing is stored until the user saves. */
import {
  addressOf,
  exportsRun,
  type HttpBinding,
  type HttpMethod,
  outsideName,
  type ToolDefinition,
  type ToolDraft,
  type ToolRuntime,
  type ToolView,
  type UrlProbeResult,
} from '../../../shared/tools'
import {
  $,
  $$,
  API,
  answerOf,
  closeModal,
  forgetEdits,
  html,
  type Markup,
  mayDiscard,
  modalShell,
  onPress,
  openModal,
  say,
  setMarkup,
  state,
  toast,
  verbatim,
  whileReading,
} from '../../common'
import { fieldOf, freshModels, lines, tellLost } from '../parts'
import { openToolTestModal } from '../test-bench'
import { newParam, ParamTable } from './param-table'
import { body, draftMessage, foot, isImported } from './view'

/**
 * What the form was opened with. It is kept unchanged beside the fields, so that saving can tell
 * what was typed from what was stored.
 */
interface Edited {
  /** Empty for a new tool. */
  id: string
  /**
   * Null for a new tool, which has nothing to carry over.
   */
  stored: ToolView | null
  code: string
  skeleton: string
}

/**
 * An empty id opens the form for a new tool. A stored tool that can't be read ends here with a
 * toast, while a failed reading of the skeleton merely leaves that part empty.
 */
export async function openToolEditModal(id: string): Promise<void> {
  const found = id ? await answerOf(API.toolGet(id), '工具读取失败') : undefined
  if (found && !found.ok) return toast(found.message, 'error')
  const stored = found?.value ?? null
  // Read side by side, and only what the runtime needs: code for node, the external services for
  // mcp. The third result is skipped because freshModels is awaited just to be finished before the
  // form is drawn.
  const [code, skeleton, , external] = await Promise.all([
    stored?.runtime === 'node' ? answerOf(API.toolCode(id), '') : undefined,
    answerOf(API.toolTemplate(), ''),
    freshModels(),
    stored?.runtime === 'mcp' ? answerOf(API.externalGet(), '') : undefined,
  ])
  // Has to be set before body() draws the form below.
  if (external?.ok) state.external = external.value
  const title = id ? html`✏️ 编辑工具：${verbatim(stored?.name ?? '')}` : '➕ 新建工具'
  const mask = openModal(modalShell(title, body(stored), foot(!id)), { lg: true })
  new ToolForm(mask, {
    id,
    stored,
    code: code?.ok ? code.value : '',
    skeleton: skeleton.ok ? say(skeleton.value) : '',
  })
}

/**
 * Ties the drawn form to its actions. The fields themselves hold the current values, except for
 * the parameters, which live in the ParamTable, and a draft's headers, which have no field.
 * _definition gathers all of it for both saving and testing.
 */
class ToolForm {
  private readonly _table: ParamTable
  /** The user has been told once that the address doesn't answer, and may save all the same. */
  private _probeAck = false
  /** That a draft has taken from the user's words. */
  private _headers: Record<string, string> = {}

  constructor(
    private readonly _mask: HTMLElement,
    private readonly _edited: Edited,
  ) {
    const { id, stored, code, skeleton } = _edited
    const hasOutsideNames = isImported(stored)
    // Cloned because the table writes typed values straight into its entries, and the stored tool
    // must stay as it was opened. A new tool has no params, so it starts with one example row.
    const params = structuredClone(stored?.params) ?? [newParam('keyword', say('关键词（示例，可改）'), true)]
    this._table = new ParamTable($('.tool-params', _mask), hasOutsideNames)
    // Imported parameters get their outside name filled in, so the row shows the name the other
    // side receives even where orig wasn't set.
    this._table.show(hasOutsideNames ? params.map(param => ({ ...param, orig: outsideName(param) })) : params)
    this._field('code').value = code || skeleton
    this._field('runtime').addEventListener('change', () => this._showRuntime())
    // Called once by hand, since no change event comes for the runtime the form opens with.
    this._showRuntime()
    onPress(_mask, {
      add: () => this._table.add(),
      skeleton: () => this._insertSkeleton(),
      syntax: () => checkSyntax(this._field('code').value),
      draft: (_, button) => this._draft(button),
      save: (_, button) => this._save(button),
      // Tests the form as it stands now, saved or not.
      test: () => openToolTestModal(id, { definition: this._definition(), mask: _mask }),
    })
  }

  private _field(name: string): HTMLInputElement {
    return fieldOf(this._mask, name)
  }

  private _entered(name: string): string {
    return this._field(name).value.trim()
  }

  private _about() {
    return {
      name: this._entered('name'),
      desc: this._entered('desc'),
      runtime: this._entered('runtime') as ToolRuntime,
    }
  }

  /**
   * Boxes of other runtimes are only hidden. What was typed there is still in place when the user
   * switches back.
   */
  private _showRuntime(): void {
    for (const box of $$('[data-runtime]', this._mask)) box.hidden = box.dataset.runtime !== this._entered('runtime')
  }

  private _tell(message: Markup | string, isBad = false): void {
    const area = $('.tool-message', this._mask)
    setMarkup(area, html`${message}`)
    area.classList.toggle('bad', isBad)
    area.hidden = false
    area.scrollIntoView({ block: 'nearest' })
  }

  private async _insertSkeleton(): Promise<void> {
    const { skeleton } = this._edited
    if (!skeleton) return toast('示例骨架读取失败', 'error')
    const code = this._field('code')
    // The skeleton overwrites the whole box, so the user can refuse here and keep the code.
    if (!(await mayDiscard(code))) return
    code.value = skeleton
    forgetEdits(code)
    toast('已插入示例骨架，按需改成你的业务逻辑')
  }

  private async _draft(button: HTMLButtonElement): Promise<void> {
    // Holds the runtime as it was at the press. _take gets this one, because the user may switch
    // the runtime while the model is still writing.
    const request = { ...this._about(), modelId: this._entered('model'), hint: this._entered('hint') }
    // Counted after trimming, so four spaces are no hint.
    if (request.hint.length < 4) {
      this._field('hint').focus()
      return toast('先用一句普通话说明这个工具要干什么（至少 4 个字）', 'warn', 6000)
    }
    if (!request.modelId) return toast('还没有可用的大模型：请先到「大模型设置」里新增/连接一个模型', 'warn', 8000)
    this._tell('⏳ 正在让 AI 写参数表和代码，通常 10~60 秒，请不要关窗口…')
    const answer = await whileReading(button, '生成中…', () => answerOf(API.toolAiDraft(request), '生成失败'))
    // The dialog may have been closed during the wait, and then there is no form left to fill.
    if (!this._mask.isConnected) return
    if (!answer.ok) {
      this._tell(`❌ ${answer.message}`, true)
      return toast(answer.message, 'error', 10_000)
    }
    this._take(answer.value, request.runtime)
  }

  /**
   * An empty name, description or code in the draft leaves the field as the user had it; the
   * parameters are replaced as a whole.
   */
  private _take(draft: ToolDraft, runtime: ToolRuntime): void {
    const { name, desc, params, code, problems, renamed, http = {} } = draft
    if (name) this._field('name').value = name
    if (desc) this._field('desc').value = desc
    if (code && runtime === 'node') this._field('code').value = code
    if (runtime === 'http') {
      // Headers have no field, so they wait in _headers for _definition. Each other key must match
      // the name of a form field, as its value is written there directly.
      const { headers, ...fields } = http
      if (headers) this._headers = headers
      for (const [field, value] of Object.entries(fields)) this._field(field).value = value
    }
    this._table.show(params)
    // Must come after the fields are filled, because _openFields reads the base address and path
    // from the form.
    const open = runtime === 'http' ? this._openFields(http) : []
    this._tell(draftMessage(draft, open), problems.length + open.length > 0)
    // Only the most pressing news is told: fields still open come before format problems, and
    // those before renamed parameters.
    if (open.length > 0) toast(`已填入表单，还要你填好：${say(open.join('、'))}`, 'warn', 8000)
    else if (problems.length > 0) toast('已填入表单，但有格式问题需要你改一下（见弹窗里的红字）', 'warn', 8000)
    else if (renamed.length > 0) toast('已填入表单（参数名已自动对齐），核对后点【保存工具】', 'success', 8000)
    else toast('✅ 已填入表单，核对后点【保存工具】', 'success', 8000)
  }

  /** Of the interface's address, what neither the request nor the form says. */
  private _openFields({ method, path }: NonNullable<ToolDraft['http']>): string[] {
    // A stored http tool already has its method and path, so only a new one is asked for them. A
    // path of "/" is the form's fallback and counts as not given: a new tool with a base address,
    // a drafted method and "/" is still missing its path.
    const isNew = !this._edited.stored?.http
    return [
      !this._entered('baseUrl') && '接口基地址',
      isNew && !method && '请求方法',
      isNew && !path && this._entered('path') === '/' && '路径',
    ].flatMap(each => each || [])
  }

  /** What the form doesn't show goes back as it is stored. */
  private _definition(): ToolDefinition {
    const { id, stored, code } = this._edited
    const { returns, timeoutMs, entry } = stored ?? {}
    const form = { ...this._about(), params: this._table.entries, returns, timeoutMs, entry }
    // An empty id spreads to nothing, so a new tool goes out without an id key. The opened tool
    // travels along with the edited one.
    const common = { ...(id && { id }), ...form, opened: stored }
    if (common.runtime === 'mcp') return { ...common, mcp: stored?.mcp }
    if (common.runtime === 'http') {
      // Later spreads win: a draft's header replaces a stored one of the same name, and the others
      // stay. In the same way the form's fields override the stored binding, while its body
      // template is kept.
      const headers = { ...stored?.http?.headers, ...this._headers }
      return { ...common, http: { ...stored?.http, headers, ...this._http() } }
    }
    // Stored code "a\r\nb" reads back from the box as "a\nb". Both are compared in that form, and
    // if they match the stored text is sent, so opening and saving doesn't rewrite line breaks.
    const typed = this._field('code').value
    // A box knows one kind of line break only, which is no change of the code.
    return { ...common, code: typed === code.replace(/\r\n?/g, '\n') ? code : typed }
  }

  /**
   * Leaves out by type the two parts the form doesn't show, so that spreading this over a stored
   * binding can't erase them. An empty path becomes "/".
   */
  private _http(): Omit<HttpBinding, 'headers' | 'bodyTemplate'> {
    return {
      baseUrl: this._entered('baseUrl'),
      method: this._entered('method') as HttpMethod,
      path: this._entered('path') || '/',
      resultPath: this._entered('resultPath'),
    }
  }

  private async _save(button: HTMLButtonElement): Promise<void> {
    // Taken before the address is probed, so the address saved is the one that was checked, even
    // if the user types on meanwhile.
    const definition = this._definition()
    // Only an http tool with a base address is probed. With an empty one the request goes straight
    // to toolSave, whose answer decides.
    if (definition.http?.baseUrl && !this._probeAck && !(await this._addressAnswers(button))) return
    const answer = await whileReading(button, '保存中…', () => answerOf(API.toolSave(definition), '保存失败'))
    // The dialog stays open with everything typed, so the user can correct it and save again.
    if (!answer.ok) return toast(answer.message, 'error', 9000)
    const name = verbatim(answer.value.name)
    toast(html`✅ 已保存工具「${name}」，可点「🧪 测试」验证，再在 Agent 里勾选绑定`, 'success', 7000)
    tellLost(answer.value.lostBy)
    closeModal(this._mask)
  }

  private async _addressAnswers(button: HTMLButtonElement): Promise<boolean> {
    const http = this._http()
    const address = addressOf(http)
    this._tell(html`⏳ 正在检查接口地址能不能打开：${verbatim(address)}`)
    const answer = await whileReading(button, '检查地址…', () =>
      answerOf(API.toolProbe(address, http.method, this._table.entries.length > 0, this._edited.id), ''),
    )
    // A probe that itself failed is treated like an address that doesn't answer.
    const probe = answer.ok ? answer.value : undefined
    // A documentation page opens well enough but isn't an interface, so it counts as a failure
    // too.
    if (probe?.ok && !probe.isDocPage) {
      this._tell(lines(`✅ 地址能打开（HTTP ${probe.status}，${probe.ms} 毫秒）`, probe.hint))
      return true
    }
    // Set before the message offers a second press: from now on saving from this form skips the
    // probe.
    this._probeAck = true
    const reason = reasonOf(probe)
    const message = lines(
      `⛔ 先别保存：${reason}。`,
      html`地址：${verbatim(address)}`,
      probe?.hint,
      html`请改成真正能调的接口地址；如果你确定现在只是对方服务器临时不通、仍要保存，<b>再点一次【保存工具】</b>即可强行保存。`,
    )
    this._tell(message, true)
    toast(`⛔ 地址打不开，已拦住：${reason}（再点一次「保存工具」可强行保存）`, 'error', 12_000)
    return false
  }
}

/**
 * The page check comes before the error, since a documentation page may have been reached without
 * one. With no error text and status 503 the result is "打不开（HTTP 503）"; without a status the
 * bracket is left out.
 */
function reasonOf(probe: UrlProbeResult | undefined): string {
  if (!probe) return '检查没成功（可能地址格式不对）'
  if (probe.isDocPage) return `这个地址返回的是网页/文档（${probe.contentType || 'HTML'}），不是给程序调用的接口`
  return (probe.error || '打不开') + (probe.status ? `（HTTP ${probe.status}）` : '')
}

/**
 * The cheap check for an exported run comes first, and spares loading the parser when it fails.
 */
async function checkSyntax(code: string): Promise<void> {
  if (!exportsRun(code)) return toast('代码里必须导出 run 函数：module.exports = { run }', 'error', 7000)
  // The page's policy lets it compile nothing itself.
  const { parse } = await import('acorn')
  try {
    // Parsing only reads the code and never runs it. A return at top level is let through, as a
    // CommonJS module may have one.
    parse(code, { ecmaVersion: 'latest', allowReturnOutsideFunction: true })
    toast('语法检查通过（保存时会再校验一次）', 'success')
  } catch (error) {
    toast(`语法错误：${(error as Error).message}`, 'error', 9000)
  }
}
