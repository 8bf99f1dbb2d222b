/**
 * What an installed skill lacks. Reports come at any time, so one opens above the skills dialog alone, and waits while
 * any other dialog or a question is open.
 */
import type { SkillHealthReport } from '../../../shared/skills'
import {
  $,
  closeModal,
  frontDialog,
  html,
  listed,
  type Markup,
  modalShell,
  openModal,
  toast,
  verbatim,
} from '../../common'
import { openSkillsModal } from '.'
import { shownList } from './list'

/**
 * Failed reports that haven't been shown yet, oldest first.
 */
const waiting: SkillHealthReport[] = []
/**
 * Watches for dialogs that come and go, as long as a report waits.
 */
const dialogs = new MutationObserver(showNext)

export function showSkillUploadReport(report: SkillHealthReport): void {
  if (report.ok) {
    toast(passed(report), 'success', 6000)
    return
  }
  // The report is queued even if it can be shown at once, because `showNext` takes its report from
  // the queue. Observing a place again while it is already watched doesn't double the calls.
  waiting.push(report)
  // Questions stand in the body.
  for (const place of [$('#modal-root'), document.body]) dialogs.observe(place, { childList: true })
  showNext()
}

function showNext(): void {
  const front = frontDialog()
  // Returns while a report is open, or while the dialog in front isn't the one with the skills
  // list. If the list isn't on the page, `contains(null)` is false, so any dialog in front holds
  // the report back. With no dialog at all it opens.
  if ($('.mask.above') || (front && !front.contains(shownList()))) return
  // The queue can't be empty here: the direct call follows a push, and the observer is
  // disconnected once the last report is taken.
  const report = waiting.shift()!
  if (waiting.length === 0) dialogs.disconnect()
  const foot = html`
    <button type="button" class="btn back">返回技能列表</button>
    <button type="button" class="btn main" data-close>知道了</button>`
  const mask = openModal(modalShell(html`技能「${nameOf(report)}」上传体检报告`, findings(report), foot), { lg: true })
  $('.back', mask).addEventListener('click', () => {
    closeModal(mask)
    // Redraws the skills dialog if it lies beneath, and opens it if the report stood alone.
    openSkillsModal()
  })
}

const nameOf = ({ name }: SkillHealthReport) => (name ? verbatim(name) : html`<span>该技能</span>`)

/**
 * The Python part appears only if the check took place, and the part about the skill's own modules
 * only if it has some.
 */
function passed(report: SkillHealthReport): Markup {
  const { python, selfModules = [] } = report
  return html`技能「${nameOf(report)}」上传成功，体检通过：结构完整、脚本齐全${
    python?.checked && `；Python 依赖就绪（共 ${python.deps?.length ?? 0} 项）`
  }${selfModules.length > 0 && html`；技能自带模块 ${verbatim(listed(selfModules))} 已识别（随包存在，无需 pip 安装）`}`
}

const finding = (ok: boolean, text: string | Markup) =>
  html`<div class="hint ${ok ? 'good' : 'bad'}">${ok ? '✅' : '❌'} ${text}</div>`

/**
 * Gives `false` when there are no rows, so that no bare heading is left.
 */
const section = (title: string, rows: Markup[]) =>
  rows.length > 0 && html`<section class="section"><h3>${title}</h3><div class="list">${rows}</div></section>`

const NOT_UPLOADED =
  ' — 未随包上传！请上传【整个技能文件夹】（含 SKILL.md 与 scripts 脚本），仅传 SKILL.md 无法运行脚本'

function findings({ error, structure = [], refs = [], python }: SkillHealthReport): Markup {
  const parts = structure.map(({ ok, label }) => finding(ok, label))
  const scripts = refs.map(({ ref, found }) => finding(found, html`${verbatim(ref)}${!found && NOT_UPLOADED}`))
  return html`
    ${error && finding(false, error)}
    ${section('① 结构完整性', parts)}
    ${section('② 脚本引用核对（SKILL.md 中引用 vs 实际随包文件）', scripts)}
    ${python && section('③ Python 运行环境依赖', aboutPython(python))}`
}

/**
 * After a failed probe the error and the advice stand alone, without a version or dependencies.
 */
function aboutPython({ error, version, pythonPath, deps = [] }: NonNullable<SkillHealthReport['python']>): Markup[] {
  if (error) {
    return [
      html`<div class="hint bad">⚠️ ${error}</div>`,
      html`<p class="hint">技能含 Python 脚本，但本机 Python 环境探测失败。请先安装 Python 并重启软件，脚本才能正常执行。</p>`,
    ]
  }
  return [
    finding(true, html`Python ${version}（${verbatim(pythonPath)}）`),
    ...deps.map(({ mod, pip, found = false }) => {
      // The name to install may differ from the one to import: for `mod` cv2 and `pip`
      // opencv-python, the advice is `pip install opencv-python`. Without `pip`, the import name
      // serves for both. A dependency that doesn't say `found` counts as missing.
      const advice = found ? '' : ` — 本机未安装！请在命令行执行：pip install ${pip || mod}`
      return finding(found, `${pip || mod}（import ${mod}）${advice}`)
    }),
  ]
}
