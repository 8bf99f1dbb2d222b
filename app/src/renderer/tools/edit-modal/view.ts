/** The markup of the dialog in which a tool is made or changed. */
import { answerText } from '../../../shared/service-descriptions'
import { DESC_MAX, HTTP_METHODS, TOOL_NAME_MAX, type ToolDraft, type ToolView } from '../../../shared/tools'
import { html, listed, type Markup, say, state, titled, verbatim } from '../../common'
import { lines, modelOptions } from '../parts'

/** Then each parameter has a second name: the one by which the service or the plug-in knows it. */
export const isImported = (tool: ToolView | null): boolean =>
  tool?.source === 'import-http' || tool?.source === 'import-mcp'

/**
 * A new tool passes undefined as `chosen`, so no option is marked and the browser preselects the
 * first one. The order of the options therefore sets the defaults: 'node' for the runtime, and the
 * first of HTTP_METHODS for the method.
 */
const option = (value: string, label: string, chosen: string | undefined) =>
  html`<option value="${value}" ${value === chosen && 'selected'}>${label}</option>`

/**
 * Built on each call, not once for the module, because the list of models comes from
 * `state.models` as it is at that moment. Without any model the select holds a single option that
 * shows the hint about adding one. The message line at the end starts hidden and empty; it is a
 * place for text that comes later.
 */
const aiBox = () => html`
  <div class="notice stack">
    <b>🤖 不会写代码？用大白话说需求，让 AI 写参数表和代码</b>
    <div>用一句大白话说清：这个工具做什么、要填什么、想得到什么结果，然后点「🚀 生成」，AI 会把参数表和业务函数代码写进下面的表单。<b>生成完不会自动保存</b>，可以逐行查看、修改后再点「保存工具」。</div>
    <select name="model" class="input" aria-label="${say('大模型')}">${modelOptions(state.models, '（没有可用模型：先到大模型设置里加一个）')}</select>
    <textarea name="hint" class="input" rows="3" maxlength="2000" aria-label="${say('需求')}"
      placeholder="${say('例如：把一个 PDF 按每 20 页拆成几个小 PDF，参数给 PDF 路径和每份页数，结果告诉我生成了几个文件、放在哪')}"></textarea>
    <div class="row"><button type="button" class="btn" data-do="draft">🚀 生成</button></div>
    <div class="hint tool-message" role="status" hidden></div>
  </div>`

// The text of a box is set afterwards: markup would lose a line break at its beginning.
const codeRow = () => html`
  <div class="stack" data-runtime="node">
    <label class="field"><span>${titled('业务函数代码（必须导出 run 函数；params 是参数对象，ctx.workDir 是任务输出目录）')}</span>
      <textarea name="code" class="code" rows="14" spellcheck="false" wrap="off"></textarea>
    </label>
    <div class="row">
      <button type="button" class="btn small" data-do="skeleton">插入示例骨架</button>
      <button type="button" class="btn small" data-do="syntax" title="${say('只检查语法与入口，不真正执行业务逻辑')}">语法自检</button>
    </div>
  </div>`

/**
 * `body` puts this block and the code block into the form for every tool, each marked with its
 * `data-runtime`. The fields baseUrl, method, path and resultPath therefore exist even for a tool
 * that runs as code, where `http` is undefined and the path starts as '/'. The hint with the
 * service's answer appears only if an answer was recorded with the tool.
 */
const httpBox = (http: ToolView['http'] | undefined) => html`
  <div class="stack" data-runtime="http">
    <label class="field"><span>接口基地址</span>
      <input name="baseUrl" value="${http?.baseUrl}" placeholder="http://127.0.0.1:8000" spellcheck="false">
    </label>
    <div class="field"><span>${titled('方法与路径（路径里可用 {参数名} 占位）')}</span>
      <div class="tool-route">
        <select name="method" aria-label="${say('方法')}">${HTTP_METHODS.map(method => option(method, method, http?.method))}</select>
        <input name="path" value="${http?.path ?? '/'}" placeholder="/api/price?name={keyword}" spellcheck="false" aria-label="${say('路径')}">
      </div>
    </div>
    <label class="field"><span>${titled('返回结果取哪一层（可留空；填 data.items 表示只把该字段作为结果）')}</span>
      <input name="resultPath" value="${http?.resultPath}" placeholder="${say('留空=用整个返回；也可填 data.items')}" spellcheck="false">
      ${http?.answer && html`<span class="hint">对方返回：${verbatim(answerText({ answer: http.answer, resultPath: '' }))}</span>`}
    </label>
  </div>`

/**
 * Plain text without any input: the plug-in and the tool's name there can be read in this form but
 * not changed. `body` calls this only for a tool whose runtime is 'mcp'.
 */
function mcpBox({ mcp }: ToolView): Markup {
  // The plug-in is looked up in the shared state, which may not be loaded or may no longer list
  // it. The text then falls back to the stored id: with pluginId 'p7' and no such entry, the
  // notice shows p7 in place of a name.
  const plugin = state.external?.plugins.find(({ id }) => id === mcp?.pluginId)
  return html`<div class="notice" data-runtime="mcp">${lines(
    html`MCP 插件：${verbatim(plugin?.name ?? mcp?.pluginId ?? '')}`,
    html`插件里的工具名：${verbatim(mcp?.toolName ?? '')}`,
  )}</div>`
}

/**
 * `tool` is null for a new tool. The table of parameters and the code box come out empty even for
 * an existing one, so whoever opens the dialog has to fill them after the markup is in place. The
 * 'mcp' option is offered only to a tool that already has that runtime: without it the select
 * would fall back to 'node', and with it no other tool can be turned into one of a plug-in.
 */
export const body = (tool: ToolView | null): Markup => html`
  <div class="hint">要填三样：名称（给人看）、说明（给大模型看，它靠这段话决定何时调用）、参数表（调用时传什么）；再写上业务函数代码或接口地址。保存后立刻出现在工具列表里，可以在 Agent 里勾选。</div>
  <label class="field"><span>工具名称</span>
    <input name="name" maxlength="${TOOL_NAME_MAX}" value="${tool?.name}" placeholder="${say('例如：查询物资指导价')}">
  </label>
  <label class="field"><span>${titled('工具说明（大模型靠它决定何时调用）')}</span>
    <textarea name="desc" rows="3" maxlength="${DESC_MAX}"
      placeholder="${say('例如：按材料名称与地区查询本企业内部物资指导价，返回单价与供应商')}">${tool?.desc}</textarea>
  </label>
  <label class="field"><span>实现方式</span>
    <select name="runtime">
      ${option('node', '内置业务函数（本机运行，已内置运行环境，不用装任何东西）', tool?.runtime)}
      ${option('http', 'HTTP 接口（调用公司/本地已部署的接口）', tool?.runtime)}
      ${tool?.runtime === 'mcp' && option('mcp', 'MCP 工具', 'mcp')}
    </select>
  </label>
  ${aiBox()}
  <div class="field"><span>参数表</span>
    <div class="hint">参数名只能用英文字母/数字/下划线；带「必填」的，模型调用时必须给。</div>
    ${isImported(tool) && html`<div class="hint">第二栏是对方收到的名字：对方改了名，就在那里改；参数名怎么改都不影响对方。</div>`}
  </div>
  <div class="list tool-params"></div>
  <div class="row"><button type="button" class="btn small" data-do="add">➕ 添加参数</button></div>
  ${codeRow()}
  ${httpBox(tool?.http)}
  ${tool?.runtime === 'mcp' && mcpBox(tool)}`

/**
 * Testing is disabled for a new tool because the test bench first fetches the stored tool by its
 * id, and an unsaved one has none. The title on the disabled button tells the user so.
 */
export const foot = (isNew: boolean): Markup => html`
  <button type="button" class="btn" data-do="test" ${isNew && html`disabled title="${say('先保存再测试')}"`}>🧪 测试</button>
  <button type="button" class="btn main" data-do="save">保存工具</button>`

/** `open` is what is still to be filled in. */
export function draftMessage({ note, renamed, problems, http }: ToolDraft, open: readonly string[]): Markup {
  // Each renaming reads like `file → path`. The text also serves as a condition below: it has to
  // be empty when nothing was renamed, or the line about renamed parameters would appear without
  // cause and the closing advice would vanish.
  const pairs = listed(renamed.map(({ from, to }) => `${from} → ${to}`))
  // `lines` drops the parts that are false, undefined or empty, so each condition decides about
  // one line. Only names of request headers are shown, not their values. The advice to test at
  // once needs all three to be empty: problems, open fields and renamings. With one renaming and
  // nothing else, the user sees the success line and the pair, but not the advice. With two
  // problems and no open field, the success line still stands first, followed by the count and
  // both problems.
  return lines(
    open.length > 0
      ? html`参数表已填好，<b>还要你填好：${listed(open.map(say))}</b>。你的要求里没有写这些。`
      : html`✅ 已填好，请核对下面的<b>参数表</b>和<b>代码</b>，确认无误再点【保存工具】（现在还没保存）。`,
    note && html`AI 说明：${verbatim(note)}`,
    http?.headers && html`每次调用都会带上请求头：${verbatim(listed(Object.keys(http.headers)))}`,
    pairs && html`<b>已自动对齐参数名</b>（保证代码里读得到用户填的值）：${verbatim(pairs)}`,
    problems.length > 0 && html`<b>AI 生成的内容有 ${problems.length} 处需要你手动处理：</b>`,
    ...problems.map(problem => `・${problem}`),
    problems.length + open.length === 0 &&
      !pairs &&
      '建议立刻点【🧪 测试】用真实参数跑一次，看到「✅ 调用成功」再交付给 Agent 用。',
  )
}
