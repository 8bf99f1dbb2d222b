/** What the dialog of external resources shows: a form and a list for each of the three kinds. */
import type { ExternalResources, HttpService, LocalApp, McpPlugin } from '../../../shared/connections/external'
import { actsOn, field, html, type Markup, say, titled, verbatim } from '../../common'

/**
 * The three lists are left empty here and filled from lists afterwards, so they can be redrawn
 * while the forms keep their text. isClient matters to the plug-in section alone.
 */
export const body = (isClient: boolean): Markup => html`
  ${pluginSection(isClient)}${appSection()}${serviceSection()}`

/** What is registered of each kind, by the id of its section. */
export const lists = ({ plugins, apps, httpServices }: ExternalResources): Record<string, Markup> => ({
  'external-plugins': listed(plugins.map(pluginRow), '暂无插件'),
  'external-apps': listed(apps.map(appRow), '暂无登记软件'),
  'external-services': listed(httpServices.map(serviceRow), '暂无连接的服务'),
})

/**
 * The name is what the dialog's code reads the field by, so renaming one means renaming both. The
 * example is passed through say, so that it appears in the user's language. Spell checking is off,
 * as most of these fields hold commands, paths and addresses.
 */
const input = (name: string, example: string): Markup =>
  html`<input name="${name}" placeholder="${say(example)}" spellcheck="false">`

/**
 * Keeps an empty list from looking like a broken one by showing a sentence in its place.
 */
const listed = (rows: Markup[], whenEmpty: string): Markup =>
  html`${rows.length > 0 ? rows : html`<div class="empty">${whenEmpty}</div>`}`

/**
 * Shared by programs and services. The handler on the list tells the buttons apart by data-do, and
 * this one carries no id: that belongs to the card around it.
 */
const START = html`<button type="button" class="btn small" data-do="start">▶️ 启动</button>`

/**
 * The frame common to all three kinds. actsOn ties the card to its id and name, which the start
 * and remove buttons and the plug-in switch depend on. A long name is clamped, with the whole of
 * it in the title. A kind without a state passes an empty badge, and its own control stands before
 * the remove button.
 */
const card = (
  { id, name }: { id: string; name: string },
  badge: Markup | '',
  details: Markup,
  control: Markup,
): Markup => html`
  <div class="card with-actions" ${actsOn(id, name)}>
    <div class="card-title">
      <span class="clamp" translate="no" title="${name}">${name}</span>
      ${badge}
    </div>
    <div class="card-text path">${details}</div>
    <div class="row">
      ${control}
      <button type="button" class="btn small danger" data-do="remove">删除</button>
    </div>
  </div>`

/**
 * Gives nothing at all for an empty text, so that an optional detail takes its separator or label
 * away with it.
 */
const behind = (label: string, text: string) => text && html`${label}${verbatim(text)}`

/**
 * The values of the options and of data-transport must match, because showTransport compares them
 * to decide which fields are visible. The HTTP fields start out hidden, as stdio is the first
 * option and so the one selected at first. With isClient true the button that writes to the
 * backend is left out.
 */
const pluginSection = (isClient: boolean): Markup => html`
  <section class="section" id="external-plugins" role="group" aria-labelledby="external-plugins-title">
    <h3 id="external-plugins-title">${titled('🔌 插件连接接口（MCP）')}</h3>
    <form class="stack" novalidate autocomplete="off">
      ${field('① 插件名称（必填，自己起个名，如 map-mcp）', input('name', '如 map-mcp'))}
      ${field(
        '② 连接方式',
        html`<select name="transport">
          <option value="stdio">stdio（本地命令，软件自己启动 python 脚本）</option>
          <option value="streamable-http">HTTP 服务（本机/局域网已有的 MCP 地址）</option>
        </select>`,
      )}
      <div data-transport="stdio">
        ${field(
          '③ 启动命令 / 参数',
          html`<div class="pair">${input('command', '启动命令，如 python')}${input('args', '参数（空格分隔），如 server.py')}</div>`,
        )}
      </div>
      <div data-transport="streamable-http" hidden>
        ${field('③ 服务地址 URL（只填地址，不要带 POST / GET）', input('url', '如 http://127.0.0.1:4180/api/mcp'))}
      </div>
      <p class="hint">先点「🔍 测试连接」看能不能连通（会显示拿到几个工具），再点「保存插件」。插件名称不填会自动按地址生成；URL 里只要填 http 地址，填了地址会自动按 HTTP 服务处理。模型由自行安装的平台后台（dsh）调用时，还要点「写入后台并重启」；其他情况由软件直接连接 MCP，无需这一步。使用 Python 自定义 MCP 时目标电脑需 Python ≥ 3.10。</p>
      <div class="row form-end">
        ${!isClient && html`<button type="button" class="btn apply">写入后台并重启</button>`}
        <button type="button" class="btn test">🔍 测试连接</button>
        <button type="submit" class="btn main">保存插件</button>
      </div>
    </form>
    <div class="list"></div>
  </section>`

/**
 * Translated anew whenever a row is drawn, and the class good is added for an enabled plug-in
 * alone.
 */
const stateBadge = (enabled: boolean): Markup =>
  html`<span class="badge ${enabled && 'good'}">${__i18n.t(enabled ? 'external.enabled' : 'external.disabled')}</span>`

/**
 * The second line shows how the plug-in is reached. For stdio that is the command with its
 * arguments, so python and server.py become "python server.py"; otherwise it is the address. The
 * parts are joined by spaces for reading, and the stored arguments stay a list.
 */
function pluginRow(plugin: McpPlugin): Markup {
  const { name, transport, command, args, url, enabled } = plugin
  // The switch has no visible label, so it carries the plug-in's name for screen readers. Its
  // checked state is drawn from what is stored, which lets a redraw undo a flip that wasn't saved.
  return card(
    plugin,
    stateBadge(enabled),
    verbatim(transport === 'stdio' ? [command, ...args].join(' ') : url),
    html`<input type="checkbox" role="switch" class="switch" aria-label="${name}" ${enabled && 'checked'}>`,
  )
}

/**
 * The path can be typed or chosen: the button with the class pick fills the input beside it. It
 * has to keep type="button", or pressing it would submit the form. The doubled backslashes in the
 * example stand for single ones on the screen.
 */
const appSection = (): Markup => html`
  <section class="section" id="external-apps" role="group" aria-labelledby="external-apps-title">
    <h3 id="external-apps-title">🖥️ 本地软件调用</h3>
    <form class="stack" novalidate autocomplete="off">
      ${field('① 软件名称', input('name', '如：清单计价软件'))}
      ${field(
        '② 程序路径（可从列表里点「选择」挑 exe）',
        html`<span class="with-button">
          ${input('path', 'D:\\Tools\\app.exe')}<button type="button" class="btn pick">选择</button>
        </span>`,
      )}
      ${field('③ 功能说明（选填）', input('description', '这个软件能干什么，如：打开地图软件做现场勘察对比'))}
      <p class="hint">登记后可在「Agent 项」弹窗里给 Agent 绑定该软件，模型会用工具 start_local_app 真实启动它；列表里的「▶️ 启动」可直接打开。注意：图形界面软件启动后不会把内部操作过程回传本窗口，只有它自己的日志/接口才能看到细节。</p>
      <div class="row form-end"><button type="submit" class="btn main">保存软件登记</button></div>
    </form>
    <div class="list"></div>
  </section>`

/**
 * The four names are those read when the form is submitted. Unlike the other examples, the one for
 * endpoints is looked up by a key, each time the section is built.
 */
const serviceSection = (): Markup => html`
  <section class="section" id="external-services" role="group" aria-labelledby="external-services-title">
    <h3 id="external-services-title">${titled('🌐 HTTP 服务连接（本机部署的智能体平台 / API 服务）')}</h3>
    <form class="stack" novalidate autocomplete="off">
      ${field('① 服务名称', input('name', '如：图片检索服务'))}
      ${field('② 接口地址（只填 http 开头的基础地址）', input('baseUrl', '如 http://127.0.0.1:8765'))}
      ${field('③ 接口说明（选填）', input('endpoints', __i18n.t('external.endpoints.ph')))}
      ${field('④ 启动命令（选填，服务没起来时自动拉起）', input('startCommand', '如 python "D:\\service\\server.py"'))}
      <p class="hint">连接后可在「Agent 项」弹窗中为 Agent 绑定该服务。填写「启动命令」后：任务执行前若探测到服务未运行，本软件会自动执行启动命令拉起服务并等待就绪；也可点列表里的【▶️ 启动】手动启动。</p>
      <div class="row form-end"><button type="submit" class="btn main">保存连接</button></div>
    </form>
    <div class="list"></div>
  </section>`

/**
 * The path is shown in any case, and the description follows behind a bar if there is one.
 */
const appRow = (app: LocalApp): Markup =>
  card(app, '', html`${verbatim(app.path)}${behind('｜', app.description)}`, START)

function serviceRow(service: HttpService): Markup {
  const { baseUrl, endpoints, startCommand } = service
  // Either optional part may be missing without leaving its mark. With a start command of "python
  // a.py" and no endpoints, the address is followed directly by "｜启动：python a.py". What the user
  // entered goes through verbatim, while the label stays open to translation.
  return card(
    service,
    '',
    html`${verbatim(baseUrl)}${behind('｜', endpoints)}${behind('｜启动：', startCommand)}`,
    START,
  )
}
