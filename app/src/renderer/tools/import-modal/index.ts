/** Makes tools of what the user has already: a plug-in's tools, an operation of a document, or a bare declaration. */

import { isWebAddress } from '../../../shared/addresses'
import type { McpToolListing } from '../../../shared/connections/external'
import { answerText } from '../../../shared/service-descriptions'
import { type OpenApiOperation, TOOL_NAME_MAX } from '../../../shared/tools'
import {
  $,
  $$,
  API,
  answerOf,
  closeModal,
  html,
  limitsOf,
  modalShell,
  onPress,
  openModal,
  setMarkup,
  state,
  toast,
  verbatim,
  watchTabs,
  whileReading,
} from '../../common'
import { fieldOf, lines, paramsText, problem } from '../parts'
import { body, operations, pluginTools } from './view'

/**
 * The resources are fetched anew at each opening. If that fails, the dialog still opens with what
 * the state held before, or with empty lists, and the tab for a pasted definition needs none of
 * them.
 */
export async function openToolImportModal(): Promise<void> {
  const answer = await answerOf(API.externalGet(), '')
  if (answer.ok) state.external = answer.value
  const resources = state.external ?? { plugins: [], apps: [], httpServices: [] }
  // Nobody keeps the instance: it lives on through the listeners that its constructor attaches to
  // the dialog.
  new ImportDialog(openModal(modalShell('📥 导入外部工具', body(resources)), { lg: true }))
}

class ImportDialog {
  /**
   * Set by `_read` before the list with its import button is drawn. That order is what allows
   * `_importTicked` to take it as present.
   */
  private _listing: McpToolListing | undefined
  /**
   * The options of the select carry indexes into this array, so array and markup must be replaced
   * together.
   */
  private _operations: OpenApiOperation[] = []
  /** Of the operations that have no address of their own, as the user has left it. */
  private _baseUrl = ''
  /**
   * The operation to which the address field belongs at the moment. When the choice changes, the
   * select already has the new value, and only this tells whose address is still in the field.
   */
  private _shown: OpenApiOperation | undefined

  constructor(private readonly _mask: HTMLElement) {
    watchTabs(_mask)
    onPress(_mask, {
      read: (_, button) => this._read(button),
      ticked: (_, button) => this._importTicked(button),
      parse: () => this._parse(),
      operation: (_, button) => this._importOperation(button),
      definition: (_, button) => this._importDefinition(button),
    })
    // Bound to the container, which stays, because each parse replaces the select inside it.
    $('.operations', _mask).addEventListener('change', () => this._showOperation())
  }

  /**
   * Trimming makes a box with nothing but blanks count as empty. The field must exist: 'operation'
   * and 'baseUrl' do so only after a successful parse.
   */
  private _entered(name: string): string {
    return fieldOf(this._mask, name).value.trim()
  }

  private async _read(button: HTMLButtonElement): Promise<void> {
    const area = $('.plugin-tools', this._mask)
    const pluginId = this._entered('plugin')
    setMarkup(area, html`<div class="hint busy">正在连接插件并读取工具清单…</div>`)
    // Both requests run side by side. Only the plug-in's listing is essential; if the list of own
    // tools fails, the dialog goes on and merely marks nothing as imported.
    const [listing, known] = await whileReading(button, '读取中…', () =>
      Promise.all([answerOf(API.toolMcpTools(pluginId), '读取失败'), answerOf(API.toolList(), '')]),
    )
    if (!listing.ok) return setMarkup(area, problem(listing.message))
    // Filters and maps in one pass. The comparison uses the name by which the plug-in knows the
    // tool, since the tool's own name here may be cut or changed.
    const imported = (known.ok ? known.value : []).flatMap(({ runtime, mcp }) =>
      runtime === 'mcp' && mcp?.pluginId === pluginId ? mcp.toolName : [],
    )
    this._listing = listing.value
    setMarkup(area, pluginTools(listing.value, imported))
  }

  private async _importTicked(button: HTMLButtonElement): Promise<void> {
    const { plugin, tools } = this._listing!
    const boxes = $$<HTMLInputElement>('.plugin-tools input', this._mask)
    // Boxes and tools are matched by position alone. Another input inside `.plugin-tools`, or a
    // different order in the markup, would import the wrong tools.
    const ticked = tools.filter((_, index) => boxes[index]?.checked)
    if (ticked.length === 0) return toast('请先勾选要导入的工具', 'warn')
    const failures: string[] = []
    await whileReading(button, '导入中…', async () => {
      // One after the other, and a failure is noted without stopping the rest.
      for (const { name, description, schema, isReadOnly } of ticked) {
        const request = API.toolImportMcp({
          pluginId: plugin.id,
          pluginName: plugin.name,
          toolName: name,
          name: name.slice(0, TOOL_NAME_MAX),
          description,
          schema,
          isReadOnly,
        })
        const answer = await answerOf(request, '失败')
        if (!answer.ok) failures.push(`${name}：${answer.message}`)
      }
    })
    // If 2 of 5 fail, the toast reports 3 imported and 2 not, with the first failure as the
    // reason, and the dialog closes. If all fail, it stays open with the ticks in place for
    // another attempt.
    const count = ticked.length - failures.length
    const failed = failures.length > 0 ? `，${failures.length} 个没导入（${failures[0]}）` : ''
    toast(`已导入 ${count} 个工具${failed}`, count > 0 ? 'success' : 'error', 8000)
    if (count > 0) closeModal(this._mask)
  }

  private async _parse(): Promise<void> {
    const text = this._entered('document')
    if (!text) return toast('请先粘贴 OpenAPI/Swagger 文档内容', 'warn')
    const area = $('.operations', this._mask)
    const serviceUrl = this._entered('service')
    setMarkup(area, html`<div class="hint busy">解析中…</div>`)
    const answer = await answerOf(API.toolParseOpenApi(text), '解析失败')
    if (answer.ok) {
      const { baseUrl, ops } = answer.value
      this._operations = ops
      // A full web address in the document wins, then the chosen service. With '/v1' in the
      // document and no service chosen, '/v1' stays in the field for the user to complete;
      // `_importOperation` refuses it until then.
      this._baseUrl = isWebAddress(baseUrl) ? baseUrl : serviceUrl || baseUrl
      this._shown = undefined
      setMarkup(area, operations({ baseUrl: this._baseUrl, ops }))
      // Must follow `setMarkup`, whose new fields it reads. Drawing the select fires no change
      // event, so the first operation would otherwise have no details.
      this._showOperation()
    } else setMarkup(area, problem(answer.message))
    area.scrollIntoView({ block: 'nearest' })
  }

  private _chosenOperation(): OpenApiOperation | undefined {
    // With no operations the select has no value, the parse gives NaN, and the result is
    // undefined.
    return this._operations[Number.parseInt(this._entered('operation'), 10)]
  }

  /**
   * The order matters: save the shared address, then switch, then fill the field. Say the user
   * types X for an operation without a server and picks one whose server is Y: X is kept in
   * `_baseUrl` and the field shows Y. Going on to another without a server leaves Y unsaved and
   * brings X back.
   */
  private _showOperation(): void {
    const address = fieldOf(this._mask, 'baseUrl')
    if (!this._shown?.server) this._baseUrl = address.value.trim()
    this._shown = this._chosenOperation()
    address.value = this._shown?.server || this._baseUrl
    const { description = '', params = [], answer } = this._shown ?? {}
    const limited = params.filter(limitsOf).map(param => verbatim(`${param.name}: ${limitsOf(param)}`))
    const answered = answer && html`对方返回：${verbatim(answerText({ answer, resultPath: '' }))}`
    setMarkup(
      $('.operation-detail', this._mask),
      lines(verbatim(description), paramsText(params), ...limited, answered),
    )
  }

  private async _importOperation(button: HTMLButtonElement): Promise<void> {
    const chosen = this._chosenOperation()
    if (!chosen) return toast('请选择接口', 'warn')
    const baseUrl = this._entered('baseUrl')
    if (!isWebAddress(baseUrl)) return toast('请填写以 http:// 或 https:// 开头的基地址', 'error')
    // Its own address stands in the field, where the user may have changed it.
    const { server: _server, ...operation } = chosen
    const name = operation.name.slice(0, TOOL_NAME_MAX)
    // An operation without a description gets its route instead, such as `GET /api/price`, so that
    // the model has something to go by.
    const desc = operation.description || `${operation.method} ${operation.path}`
    const answer = await whileReading(button, '导入中…', () =>
      answerOf(API.toolImportOpenApi({ ...operation, name, desc, baseUrl }), '导入失败'),
    )
    if (!answer.ok) return toast(answer.message, 'error', 8000)
    toast(html`✅ 已导入接口工具「${verbatim(answer.value.name)}」，可点「🧪 测试」验证`, 'success', 7000)
    closeModal(this._mask)
  }

  private async _importDefinition(button: HTMLButtonElement): Promise<void> {
    // The text goes on as typed. Nothing here checks that it is JSON; a refusal comes back as the
    // answer's message, and the dialog then stays open with the text.
    const text = this._entered('definition')
    if (!text) return toast('请先粘贴工具定义 JSON', 'warn')
    const answer = await whileReading(button, '导入中…', () => answerOf(API.toolImportJson(text), '导入失败'))
    if (!answer.ok) return toast(answer.message, 'error', 8000)
    const name = verbatim(answer.value.name)
    toast(html`✅ 已导入「${name}」（待补实现）：点「✏️ 编辑」补上业务函数或改成 HTTP 接口后启用`, 'success', 9000)
    closeModal(this._mask)
  }
}
