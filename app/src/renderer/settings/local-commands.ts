/** Local commands: rules by which a task whose text matches runs a script at once, without any model. */
import type { FormOf } from '../../shared/form'
import type { LocalCommandRule, LocalCommandView } from '../../shared/settings'
import { $, API, actsOn, apiPickFile, fillIn, forgetEdits, html, mayDiscard, titled, toast, verbatim } from '../common'
import { type ListView, SCRIPT_FILTERS, shortPath, showChange, showList, wireActions } from './script-lists'

const SECONDS = 900

export const localCommandsSection = () => html`
  <section class="section" id="local-commands" tabindex="-1" role="group" aria-labelledby="local-commands-title">
    <h3 id="local-commands-title">${titled('本地直呼命令（0 token：命中即直接执行本机脚本，不调用模型）')}</h3>
    <p class="hint">最简单的用法在「技能项」面板：带 ⚡ 的技能点「⚡ 本地直呼」即可启用它推荐的规则（例如录屏技能：之后输入“录屏 15 秒”会立即执行，0 token）。规则适合意图和全部参数都能由规则确定、且本机脚本可独立完成的任务：任务文字命中规则的正则即直接运行脚本，不请求模型，并标记“本地直呼 · 0 token”；没有命中的任务照常由模型执行。</p>
    <p class="hint">脚本须为本机已存在的绝对路径，类型限上述几种；参数只来自参数模板和正则捕获的值，不会直接拼入任务原文，并以参数列表方式启动；脚本安全判定、白名单指纹和运行时看护照常生效。技能推荐的规则只有在您启用后才会生效。</p>
    <label class="field"><span>${titled('规则名称（界面显示用）')}</span><input name="name" data-i18n-ph="settings.rule.name.ph"></label>
    <label class="field">
      <span>${titled('触发正则（匹配任务文字；括号捕获的值可用参数模板取用）')}</span>
      <input name="pattern" class="code" data-i18n-ph="settings.rule.pattern.ph">
      <span class="hint">例如“录屏 15 秒 / 帮我录屏20秒”：用 <code>${String.raw`录屏\s*(\d{1,3})\s*秒`}</code> 捕获秒数，参数模板里写 <code>{1}</code> 取用；命名捕获组写作 <code>${String.raw`(?<sec>\d+)`}</code>，用 <code>{sec}</code> 取用。</span>
    </label>
    <div class="field">
      <label for="rule-script">${titled('本机脚本绝对路径（.py / .ps1 / .bat / .cmd / .js / .mjs）')}</label>
      <span class="with-button">
        <input id="rule-script" name="script" data-i18n-ph="settings.script.ph">
        <button type="button" class="btn" data-do="pick">选择脚本</button>
        <button type="button" class="btn main" data-do="save">保存规则</button>
      </span>
    </div>
    <label class="field">
      <span>${titled('参数模板（每行一个参数；支持 {1}{2} 位置捕获组、{name} 命名捕获组、{outDir} / {projectDir} / {date} / {time}）')}</span>
      <textarea name="args" class="code" rows="3" placeholder="start&#10;--duration&#10;{1}&#10;--out&#10;{outDir}"></textarea>
    </label>
    <div class="pair">
      <label class="field">
        <span>${titled('超时（秒）')}</span><input type="number" name="seconds" min="10" max="3600" value="${SECONDS}">
      </label>
      <label class="field"><span>备注</span><input name="note" data-i18n-ph="settings.rule.note.ph"></label>
    </div>
    <div class="list"><p class="empty">正在读取本地直呼规则…</p></div>
  </section>`

function stateOf({ exists, changed, enabled }: LocalCommandView): [text: string, color: string] {
  if (!exists) return ['脚本不存在（规则不生效）', 'bad']
  if (changed) return ['技能脚本已更新（指纹变化）：请确认无误再继续使用', 'warn']
  return enabled ? ['已启用（命中即直接执行，0 token）', 'good'] : ['已停用', '']
}

const secondsOf = ({ timeoutMs }: LocalCommandView) => Math.round(timeoutMs / 1000)

function card(rule: LocalCommandView) {
  const [text, color] = stateOf(rule)
  const { id, name, sourceSkill, pattern, script, argsTemplate, timeoutMs, note, enabled } = rule
  return html`
    <div class="card with-actions" ${actsOn(id, __i18n.translateStandIn(name))}>
      <div class="path">
        <strong translate="no">${__i18n.translateStandIn(name)}</strong><span class="hint ${color}"> ｜ ${text}</span>
        ${sourceSkill && html`<span class="hint"> ｜ 来自技能：<span translate="no">${sourceSkill}</span></span>`}
      </div>
      <div class="card-text">触发正则：<code translate="no">${pattern}</code></div>
      <div class="card-text">脚本：<span translate="no" title="${script}">${shortPath(script)}</span></div>
      <div class="card-text">
        参数：<code translate="no">${JSON.stringify(argsTemplate)}</code>
        ${timeoutMs > 0 && ` ｜ 超时 ${secondsOf(rule)} 秒`}
        ${note && html` ｜ 备注：${verbatim(__i18n.translateStandIn(note))}`}
      </div>
      <div class="row">
        <button type="button" class="btn small" data-do="edit">填入表单修改</button>
        <button type="button" class="btn small" data-do="toggle">${enabled ? '停用' : '启用'}</button>
        <button type="button" class="btn small danger" data-do="remove">删除</button>
      </div>
    </div>`
}

const EMPTY_FORM = { name: '', pattern: '', script: '', args: '', seconds: SECONDS, note: '' }

export function wireLocalCommands(mask: HTMLElement): void {
  const section = $('#local-commands', mask)
  const field = (name: string) => $<HTMLInputElement>(`[name=${name}]`, section)
  const typedText = (name: keyof typeof EMPTY_FORM) => field(name).value.trim()
  const view: ListView<LocalCommandView> = {
    element: $('.list', section),
    unreadable: '读取本地直呼规则失败：',
    whenEmpty: '暂无本地直呼规则：所有任务都走模型执行（默认状态）。',
    card,
    keyOf: ({ id }) => id,
    entries: [],
  }

  /** The rule under edit; empty while the form makes a new one. */
  let edited = ''
  const fillForm = (id: string, values: typeof EMPTY_FORM) => {
    edited = id
    for (const [name, value] of Object.entries(values)) field(name).value = String(value)
    forgetEdits(section)
  }

  wireActions(section, view, {
    async pick() {
      fillIn(field('script'), await apiPickFile('选择要直接执行的本机脚本', SCRIPT_FILTERS))
    },
    async save() {
      // An edited rule is the user's own, whatever skill it came from.
      const rule: FormOf<Partial<LocalCommandRule>, 'cwd' | 'sourceSkill' | 'sha256' | 'addedAt'> = {
        id: edited || undefined,
        name: typedText('name') || '本地命令',
        enabled: true,
        pattern: typedText('pattern'),
        script: typedText('script'),
        argsTemplate: typedText('args')
          .split('\n')
          .map(line => line.trim())
          .filter(Boolean),
        timeoutMs: (Number(typedText('seconds')) || SECONDS) * 1000,
        note: typedText('note'),
      }
      if (!rule.pattern) return toast('请填写触发正则', 'warn')
      if (!rule.script) return toast('请选择或填写脚本绝对路径', 'warn')
      const answer = await API.localCommandsSave(rule)
      const success = edited ? '规则已更新' : '规则已保存（命中即 0 token 直接执行）'
      if (showChange(view, answer, success)) fillForm('', EMPTY_FORM)
    },
    async edit(rule) {
      if (!(await mayDiscard(section))) return
      const { id, name, pattern, script, argsTemplate, note } = rule
      fillForm(id, { name, pattern, script, args: argsTemplate.join('\n'), seconds: secondsOf(rule) || SECONDS, note })
      field('name').focus()
      toast('已填入表单，改完点「保存规则」即可覆盖')
    },
    async toggle({ id, enabled }) {
      const answer = await API.localCommandsToggle(id, !enabled)
      showChange(view, answer, enabled ? '已停用该规则' : '已启用该规则')
    },
    async remove({ id }) {
      showChange(view, await API.localCommandsRemove(id), '已删除该规则')
      if (id === edited) fillForm('', EMPTY_FORM)
    },
  })

  void API.localCommands().then(answer => showList(view, answer))
}
