/** The markup of the tools dialog, and a tool's row in it. */
import type { ToolView } from '../../../shared/tools'
import { actsOn, button, html, type Markup, say, tabs, verbatim } from '../../common'
import { flowsPanel } from '../../flows/flow-list'
import { paramsText } from '../parts'

/**
 * The first argument of each button is the name under which `openToolsModal` handles the press.
 * `.tool-list` is where `reload` draws the rows, and they take the place of the loading notice.
 */
const toolsPanel = () => html`
  <div class="row">
    ${button('new', '➕ 新建工具', 'main plus')}
    ${button('import', '📥 导入外部工具', '', '把已登记 MCP 插件的工具、或 OpenAPI 文档里的接口，直接导入成平台工具')}
    ${button('check', '🔎 检查接口连通性', '', '逐个真访问一次接口地址，看哪个打不开（文档页、404、需要登录都会被标出来）')}
    ${button('clean', '🧹 清掉不可用的导入工具', '', '先自动体检，再一键把打不开的导入工具移入回收（删错可在工具目录 trash 里找回）')}
    ${button('reload', '🔄 刷新列表', '', '重新读取工具列表')}
    ${button('folder', '📂 打开工具目录')}
    ${button('audit', '📜 调用留痕')}
  </div>
  <div class="list tool-list"><div class="empty">正在加载…</div></div>`

/**
 * `openToolsModal` finds the panels by the ids `tools` and `flows`, so renaming one here means
 * renaming it there.
 */
export const body = (): Markup => html`
  <div class="hint">
    <div><b>工具</b>是「一个具体的业务动作」（一段业务函数 / 一个接口），<b>技能</b>是「一套做事的方法」。在这里开发的工具会自动登记到工具列表，创建 Agent 时可勾选绑定；任务执行中模型会<b>真实调用</b>它并拿到真实结果。</div>
    <div>工具实现文件存在本机（用户数据目录 tools 下），随时可删除、可禁用，不需要重装软件。</div>
  </div>
  ${tabs([
    { id: 'tools', label: '🔧 工具列表', panel: toolsPanel() },
    { id: 'flows', label: '🧩 工具编排', panel: flowsPanel() },
  ])}`

/**
 * Drawn by `reload` when the list is empty, under an empty key in place of a tool's id.
 */
export const NO_TOOLS = html`
  <div class="empty">还没有工具：点「➕ 新建工具」开发第一个（例如“读取项目目录清单”“调用公司物资接口查价”），或点「📥 导入外部工具」把已经在用的 MCP 插件工具/接口导入进来</div>`

/**
 * Whatever is neither `http` nor `mcp` counts as a built-in function, including a tool with no
 * runtime set.
 */
const labelOf = ({ runtime }: ToolView): string =>
  runtime === 'http' ? 'HTTP 接口' : runtime === 'mcp' ? 'MCP 工具' : '内置业务函数'

const warning = (text: string, hover = '') => html`<span class="tag warn" title="${say(hover)}">${text}</span>`

/**
 * The source is asked first because it tells how the tool was imported. With `import-mcp` the tag
 * names MCP whatever the kind is; a tool of kind `external` with another source gets the general
 * import tag.
 */
function sourceTag({ source, kind }: ToolView): Markup {
  if (source === 'import-mcp') return warning('外部导入·MCP')
  if (source === 'import-http') return warning('外部导入·HTTP')
  return kind === 'external' ? warning('外部导入') : html`<span class="tag">平台开发</span>`
}

/**
 * The switch needs its class and its place inside the element that carries the tool's id, because
 * `switchOf` looks it up by both. `Number(tool.calls) || 0` turns a missing or unreadable count
 * into 0: undefined becomes NaN, and NaN gives way to 0. The tags for a missing file and a missing
 * implementation are independent, so a row can show both.
 */
export const row = (tool: ToolView): Markup => html`
  <div class="card with-actions" ${actsOn(tool.id, tool.name)}>
    <div class="card-title">
      ${verbatim(tool.name)}
      ${sourceTag(tool)}
      <span class="tag">${labelOf(tool)}</span>
      <span class="badge ${tool.enabled && 'good'}">${tool.enabled ? '已启用' : '已禁用'}</span>
      ${!tool.exists && warning('实现文件缺失', '实现文件被删除了，这个工具暂时不能用')}
      ${tool.needsImpl && warning('待补实现', '只导入了声明，还没实现：点「✏️ 编辑」补上业务函数代码，或把实现方式改成 HTTP 接口，保存并启用后才能被 Agent 调用')}
    </div>
    <div class="card-text" translate="no">${__i18n.translateRemarks(tool.desc)}</div>
    <div class="card-text">模型调用名：${verbatim(tool.fnName)}｜${paramsText(tool.params)}｜已调用 ${Number(tool.calls) || 0} 次</div>
    <div class="row">
      <input type="checkbox" role="switch" class="switch" data-do="switch" aria-label="${say('启用/禁用')}"
        title="${say('启用/禁用（禁用后 Agent 无法调用）')}" ${tool.enabled && 'checked'}>
      ${button('test', '🧪 测试', 'small', '真实调用一次，看真实返回（新开发/改完代码后先用这个验证）')}
      ${button('edit', '✏️ 编辑', 'small')}
      ${button('remove', '删除', 'small danger')}
    </div>
  </div>`
