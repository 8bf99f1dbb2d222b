/** The markup of the import dialog: a tab for each source of tools. */
import type { ExternalResources, McpToolListing } from '../../../shared/connections/external'
import { fieldsOf } from '../../../shared/json'
import type { OpenApiListing } from '../../../shared/tools'
import { bracketed, html, type Markup, numbered, say, tabs, titled, verbatim } from '../../common'
import { lines, paramsText } from '../parts'

const DOCUMENT_EXAMPLE = '{ "openapi": "3.0.0", "servers": [{ "url": "http://127.0.0.1:8000" }], "paths": { … } }'

/**
 * A function, so that `say` runs when the dialog is built and not when the module loads.
 */
const definitionExample = () => `{
  "name": "query_price",
  "description": "${say('按材料名称查询物资指导价')}",
  "parameters": {
    "type": "object", "properties": { "keyword": { "type": "string" } },
    "required": ["keyword"]
  }
}`

/**
 * `action` has to be one of the keys that ImportDialog hands to `onPress`, or the button does
 * nothing.
 */
const importButton = (action: string, label: string) =>
  html`<div class="row form-end"><button type="button" class="btn main" data-do="${action}">${label}</button></div>`

/**
 * A plug-in without an `enabled` value counts as enabled; only an explicit false hides it. When
 * none is left, the select and the read button are both missing, so `_read` can't run without its
 * field.
 */
function pluginPanel({ plugins }: ExternalResources): Markup {
  const offered = plugins.filter(({ enabled }) => enabled !== false)
  if (offered.length === 0) {
    return html`<div class="empty">还没有可用的 MCP 插件。先到「其他接口」登记并测试连接通过，再回来导入。</div>`
  }
  return html`
    <label class="field"><span>选择 MCP 插件</span>
      <div class="with-button">
        <select name="plugin" translate="no">${offered.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}</select>
        <button type="button" class="btn" data-do="read">读取工具清单</button>
      </div>
      <span class="hint">读取会真实连接该插件（沿用「其他接口」里登记的命令/地址）。</span>
    </label>
    <div class="stack plugin-tools"></div>`
}

/**
 * The value of each option is the service's address itself, which `_parse` takes over without a
 * lookup. Choosing a service doesn't replace the pasted text: it only supplies an address when the
 * document gives no full one. The empty container at the end receives the parsed operations, or
 * the message when parsing fails.
 */
const documentPanel = ({ httpServices }: ExternalResources) => html`
  <label class="field"><span>${titled('OpenAPI / Swagger 文档（粘贴 swagger.json / openapi.json 的全部内容）')}</span>
    <textarea name="document" class="code" rows="6" spellcheck="false" placeholder="${DOCUMENT_EXAMPLE}"></textarea>
  </label>
  <label class="field"><span>或从已登记的 HTTP 服务读取地址</span>
    <div class="with-button">
      <select name="service">
        <option value="">— 不选 —</option>
        ${httpServices.map(({ name, baseUrl }) => html`<option value="${baseUrl}" translate="no">${name}${bracketed(baseUrl)}</option>`)}
      </select>
      <button type="button" class="btn" data-do="parse">解析接口</button>
    </div>
  </label>
  <div class="stack operations"></div>`

const definitionPanel = () => html`
  <label class="field"><span>${titled('工具定义 JSON（OpenAI function 格式：name / description / parameters）')}</span>
    <textarea name="definition" class="code" rows="8" spellcheck="false" placeholder="${definitionExample()}"></textarea>
  </label>
  <div class="hint">导入后工具状态是「未启用 + 待补实现」：点「✏️ 编辑」补上业务函数代码，或把实现方式改成 HTTP 接口，保存并启用后 Agent 才能调用。</div>
  ${importButton('definition', '导入该定义')}`

/**
 * All panels are in the dialog from the start, whichever tab is shown. ImportDialog looks fields
 * up by name across the whole dialog, so a name may not occur in two panels.
 */
export const body = (resources: ExternalResources): Markup => html`
  <div class="hint">${lines(
    html`把<b>已经在用的外部能力</b>导入成平台工具：导入后同样出现在工具列表里，创建 Agent 时勾选即用。`,
    '· MCP 插件：连插件自带的工具一起导入（工具清单与参数由插件自己声明）；',
    '· HTTP 接口：粘贴 OpenAPI/Swagger 文档，选一个接口导入（自动带出参数）；',
    '· 粘贴工具定义：只导入「名称+说明+参数」，还要补实现代码或改成本机接口才能用。',
  )}</div>
  ${tabs([
    { id: 'plugin', label: '🔌 MCP 插件工具', panel: pluginPanel(resources) },
    { id: 'document', label: '🌐 HTTP 接口', panel: documentPanel(resources) },
    { id: 'definition', label: '📋 粘贴工具定义', panel: definitionPanel() },
  ])}`

/**
 * The schema comes from the plug-in and may be absent or oddly shaped, hence the check that
 * `required` is an array. With the properties keyword and region and `required` naming only
 * keyword, the row lists keyword* and region.
 */
function pluginTool({ name, description, schema }: McpToolListing['tools'][number], isImported: boolean): Markup {
  const { properties, required } = schema ?? {}
  const params = Object.keys(fieldsOf(properties)).map(key => ({
    name: key,
    required: Array.isArray(required) && required.includes(key),
  }))
  // A tool imported earlier starts unticked but can be ticked again. The box has no name or value,
  // since its position identifies the tool. The description is cut to 90 characters for display
  // only; the import sends it whole.
  return html`
    <label class="check">
      <input type="checkbox" ${!isImported && 'checked'}>
      <div class="grow path">
        <b translate="no">${name}</b> ${isImported && html`<span class="tag">已导入</span>`}
        <div class="hint">${lines(verbatim(description.slice(0, 90)), paramsText(params))}</div>
      </div>
    </label>`
}

/**
 * The rows must keep the order of `tools`, by which ImportDialog matches the boxes. `imported`
 * holds the plug-in's names for its tools. An empty listing gets no import button, so nothing can
 * be submitted.
 */
export const pluginTools = ({ tools }: McpToolListing, imported: readonly string[]): Markup =>
  tools.length === 0
    ? html`<div class="empty">该插件没有返回任何工具。</div>`
    : html`
      <div class="hint">${numbered('tools.offered', tools.length)}</div>
      <div class="list">${tools.map(tool => pluginTool(tool, imported.includes(tool.name)))}</div>
      ${importButton('ticked', '导入选中')}`

/**
 * Each option's value is the index in `ops`, which stays unique even if two operations share a
 * name. The browser preselects the first one. The detail line starts empty and is filled by
 * `_showOperation`, which also rewrites the address field when the chosen operation has a server
 * of its own.
 */
export const operations = ({ baseUrl, ops }: OpenApiListing): Markup => html`
  <label class="field"><span>接口基地址</span>
    <input name="baseUrl" value="${baseUrl}" placeholder="http://127.0.0.1:8000" spellcheck="false">
  </label>
  <label class="field"><span>选择要导入的接口（共 ${ops.length} 个）</span>
    <select name="operation" translate="no">${ops.map(
      ({ method, path, name }, index) => html`<option value="${index}">${method} ${path}${'\u3000'}${name}</option>`,
    )}</select>
  </label>
  <div class="hint operation-detail"></div>
  ${importButton('operation', '导入该接口')}`
