/** What the agent form shows. Its first fields are all that an agent needs; the rest waits folded, saying what is chosen. */
import { html, type Markup, titled } from '../../common'
import { bindingField } from './binding-list'
import { memoryFilesField } from './memory-files'

/**
 * The name ends up in `data-group`, by which the form code finds the group again and writes into
 * its empty `.chosen` span. A group that is renamed here has to be renamed there as well. The span
 * stands in the summary, so it can be read while the group is folded.
 */
const group = (name: string, title: string, body: Markup): Markup => html`
  <details class="fold" data-group="${name}">
    <summary><span class="fold-title">${title}</span><span class="chosen clip"></span></summary>
    <div class="stack">${body}</div>
  </details>`

/**
 * The label points to the input by its id, because the row holds a button too. That button has
 * `type="button"`; without it, a press would submit the form and save the agent.
 */
const accessFields = () => html`
  ${bindingField('pluginIds')}
  ${bindingField('toolIds')}
  <div class="field">
    <label for="agent-program">${titled('手动软件路径（可选，未在上方下拉绑定时生效）')}</label>
    <span class="with-button">
      <input id="agent-program" name="pluginPath" data-i18n-ph="agents.program.ph">
      <button type="button" class="btn pick-program">选择程序</button>
    </span>
  </div>`

/**
 * The file list stands beside the label and not inside it, as it brings its own label and buttons.
 */
const memoryFields = () => html`
  <label class="field">
    <span>${titled('记忆规则（可选，直接填写；Agent 执行时会记住这些规则）')}</span>
    <textarea name="memoryRules" rows="3" data-i18n-ph="agents.rules.ph"></textarea>
  </label>
  ${memoryFilesField()}`

/**
 * The `name` attributes are the keys by which the form code reads `form.elements`, and classes
 * such as `.editing`, `.text-only` and `.import-folder` are its hooks; the notices start hidden
 * until it shows them. With `novalidate` the browser holds back no submit, so an empty name gets
 * as far as the save call and its error. The last fold has no `data-group`, since nothing can be
 * chosen in it.
 */
export const agentForm = () => html`
  <form class="agent-form stack" novalidate autocomplete="off">
    <p class="notice editing" hidden></p>
    <label class="field"><span>Agent 名称</span><input name="name" data-i18n-ph="agents.name.ph"></label>
    <label class="field line icon-field">
      <span>${titled('图标（可选，emoji 或单字；用于列表与选择框个性化显示）')}</span>
      <input name="icon" maxlength="4" data-i18n-ph="agents.icon.ph">
    </label>
    <label class="field">
      <span>Agent 描述 / 职责</span>
      <textarea name="description" rows="2" data-i18n-ph="agents.description.ph"></textarea>
    </label>
    <div class="field">
      <label for="agent-model">${titled('模型选择（对话大模型 / 生图模型 / 生视频模型）')}</label>
      <div class="model binding"></div>
    </div>
    <div class="groups">
      ${group('skills', '技能', bindingField('skillIds'))}
      ${group('knowledge', '知识库', html`${bindingField('kbIds')}${bindingField('tvKbIds')}`)}
      ${group('access', '接口、软件与工具', accessFields())}
      ${group('memory', '记忆', memoryFields())}
    </div>
    <p class="notice text-only" role="status" hidden>这个 Agent 没有技能和工具，能写文字、Word 文档和简单的表格，也能修改随任务添加的文档，不会生成其它文件。需要其它文件时，请在上面勾选技能、软件或工具。</p>
    <div class="row form-end">
      <button type="button" class="btn reset">重置</button>
      <button type="button" class="btn quiet push promote" data-i18n-title="agents.promote.title">⭐ 自定义系统Agent</button>
      <button type="submit" class="btn main">保存 Agent</button>
    </div>
    <details class="fold">
      <summary><strong>跨设备迁移</strong></summary>
      <p>在「🤖 已建Agent」里点「导出」生成 .agent.json 迁移包；在另一台电脑上把它拷贝到「平台后台数据目录/agent-imports」文件夹（没有就新建），软件下次启动时会自动导入，随后即可在列表中看到该 Agent。</p>
      <p class="import-folder" hidden></p>
      <p>技能的迁移：把旧电脑「平台后台数据目录/skills」下的技能文件夹拷贝到新电脑的同一文件夹，软件会自动识别。</p>
    </details>
  </form>`
