/** The session in the right panel: its head, its log and its result. */
import type { SkillDevResult } from '../../../shared/skills/development'
import {
  $,
  beforeNextPaint,
  button,
  elementOf,
  fmtDate,
  followEnd,
  html,
  type Markup,
  scrollToEnd,
  shortened,
  showText,
  state,
  verbatim,
} from '../../common'
import { drawForTask, fact, said, told } from '../../tasks/panel/parts'
import { SKDEV_CARD } from './card'
import { type LogLine, type SkillDevState, skdevBadge, skdevTitle } from './record'

/**
 * Both parts are needed: a session may exist while the panel shows a task, and the drawing
 * functions rely on this to leave the panel alone then.
 */
export const skdevViewActive = (): boolean => state.processViewKind === 'skdev' && state.skdev !== null

/** The session, while the panel shows it. */
export const shownSession = (): SkillDevState | null => (skdevViewActive() ? state.skdev : null)

/**
 * Redraws everything. While the session runs, new lines go through `flushSkdevLines` instead,
 * which touches only the end of the log.
 */
export function renderSkdevPanel(): void {
  renderSkdevHead()
  renderSkdevProcessBody()
  renderSkdevResultBody()
}

/**
 * Does nothing while the panel shows something else, so `stopSkillDev` can call it without asking
 * first.
 */
export function renderSkdevHead(): void {
  const session = shownSession()
  if (session) drawForTask($('#process-head'), SKDEV_CARD, head(session))
}

/**
 * The last fact changes with the status: a stop button while running, disabled once a stop was
 * asked for, and afterwards the error message if there is one.
 */
function head(session: SkillDevState): Markup {
  const { status, modelLabel, requirement, startedAt, errorMsg, stopping } = session
  return html`
    <h3 class="clamp">🧪 技能开发：${skdevTitle(session)}</h3>
    <div class="facts">
      ${fact('状态', skdevBadge(session))}
      ${fact('模型', verbatim(shortened(modelLabel, 160) || '—'))}
      ${fact('要求', said(shortened(requirement, 160)))}
      ${fact('开始', fmtDate(startedAt))}
      ${
        status === 'running'
          ? html`<button type="button" class="btn small" data-do="stop"
              ${stopping && 'disabled'}>${stopping ? '正在停止…' : '⏹ 停止生成'}</button>`
          : errorMsg && fact('说明', told(errorMsg, 'bad'))
      }
    </div>`
}

/** Pieces that follow each other become one line. */
export function skdevAddLine(
  { lines }: SkillDevState,
  type: LogLine['type'],
  text: string,
  kind: LogLine['kind'] = null,
) {
  // Lines that are no delta have the kind null, so they break a run. Two 'text' pieces '你' and '好'
  // make one line '你好'; if a status line comes next, the following piece opens a new line.
  const last = lines.at(-1)
  if (type === 'delta' && last?.kind === kind) last.text += text
  else lines.push({ type, kind, text, time: Date.now() })
  // The record grows at once and the drawing follows later. That is enough, as one flush catches
  // up on however many lines have come.
  beforeNextPaint(flushSkdevLines)
}

export function renderSkdevProcessBody(): void {
  if (!skdevViewActive()) return
  const body = $('#process-body')
  // An empty log makes the flush below start at index 0 and draw every line. This is the way to
  // redraw after lines have changed places.
  body.replaceChildren(elementOf(html`<div class="skdev-log"></div>`))
  flushSkdevLines()
  scrollToEnd(body)
}

function flushSkdevLines(): void {
  const session = shownSession()
  const log = $('#process-body > .skdev-log')
  // By the time a delayed call runs, the panel may show a task or the record may be gone. Lines
  // that come while another tab is open stay in the session, and a later flush draws them.
  if (!session || !log || state.processSub !== 'process') return
  // With 3 elements drawn and 5 lines recorded, the loop runs over the indexes 2, 3 and 4: the
  // third is refreshed and two are appended. With none drawn it starts at 0.
  followEnd($('#process-body'), () => {
    // The last one that was drawn may have grown.
    for (let index = Math.max(0, log.childElementCount - 1); index < session.lines.length; index++) {
      const line = session.lines[index]!
      // The position of an element is the position of its line. This holds while each line has one
      // element and lines are added at the end alone.
      const element = (log.children[index] as HTMLElement | undefined) ?? log.appendChild(lineElement(line))
      if (line.type === 'delta') showText(element, __i18n.translateRemarks(line.text))
    }
  })
}

/**
 * A delta is created empty, and the flush sets its whole text, as it does whenever the line grows.
 * Other lines do not change once drawn, so they get their text here.
 */
const lineElement = (line: LogLine): HTMLElement =>
  elementOf(
    line.type === 'delta'
      ? html`<div data-line="${line.kind}" translate="no"></div>`
      : html`<div data-line="${line.type}" translate="no">${__i18n.translateSentence(line.text)}</div>`,
  )

export function renderSkdevResultBody(): void {
  const session = shownSession()
  if (session) drawForTask($('#result-body'), SKDEV_CARD, outcome(session))
}

/**
 * The first argument of these buttons has to match a key in `bindSkdevResultButtons`, which holds
 * the handlers.
 */
const AGAIN = button('again', '🔄 返回修改要求重新生成')
const OPEN = button('open', '📂 打开所在文件夹')
const CLEAR = button('clear', '清除记录')

function outcome({ status, result, installed, errorMsg }: SkillDevState): Markup {
  if (status === 'running') {
    return html`<div class="empty">技能开发进行中：完成后将在此显示生成文件清单与「安装到技能列表」操作；可先切换到「执行过程」查看 AI 实时输出。</div>`
  }
  // A finished session has a result whether or not it passed the check. One that was stopped or
  // failed has none and gets the text below.
  if (result) return result.ok ? success(result, installed) : invalid(result)
  return html`
    <h4>${status === 'stopped' ? '⏹ 技能开发已停止' : '❌ 技能开发失败'}</h4>
    ${told(errorMsg ?? '', 'notice warn')}
    <div class="row">${AGAIN}${CLEAR}</div>`
}

const INSTALL = button('install', '📥 安装到技能列表（可启用 / 测试）', 'main wraps')

/**
 * `installed` is set by the automatic installation. It replaces the heading and takes away the
 * message and the install button; without it the user installs by hand.
 */
const success = (result: SkillDevResult, installed: string | undefined): Markup => html`
  <h4>${installed ?? html`✅ 技能包生成成功！${result.hasScripts && `共 ${result.scriptCount} 个脚本，已建议安装前自检。`}`}</h4>
  ${!installed && html`<p class="hint">${result.message}</p>`}
  ${contents(result, '生成目录：')}
  <div class="row">
    ${!installed && INSTALL}${OPEN}${button('again', '🔄 再开发一个')}${CLEAR}
  </div>`

const invalid = (result: SkillDevResult): Markup => html`
  <h4>⚠️ 生成未通过校验</h4>
  <p class="notice warn">${result.message}</p>
  ${contents(result, '输出目录：')}
  <p class="hint">可点击【打开所在文件夹】人工补充 / 修正 SKILL.md 后，回到「技能项 → 上传自定义技能」选择该文件夹安装；或返回修改要求重新生成。</p>
  <div class="row">${OPEN}${AGAIN}${CLEAR}</div>`

/**
 * Files that do not belong to the skill are listed with a mark, while `countFiles` leaves them
 * out. Five rows with one such file are told as 4 in the chat.
 */
const contents = ({ notes, dir, files }: SkillDevResult, label: string): Markup => html`
  ${notes.map(note => html`<p class="hint warn">${note}</p>`)}
  <p class="hint">${label}${verbatim(dir)}</p>
  <div class="list scrolling notice" tabindex="0">
    ${files.length === 0 && '（目录为空）'}
    ${files.map(
      ({ path, size, isOther }) =>
        html`<div>${verbatim(path)}（${size} B）${isOther && html`<span class="faint">不属于该技能，不会安装</span>`}</div>`,
    )}
  </div>`
