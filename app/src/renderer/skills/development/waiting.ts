/** What was developed and not yet installed: also after a restart, which the page's own session doesn't outlive. */
import type { DevelopedSkill } from '../../../shared/skills/development'
import { API, actsOn, fmtDate, html, pressed, say, setMarkup, toast, whileBusy } from '../../common'
import { installDevelopedSkill } from './install'

/**
 * Call this once per section: each call adds a click listener that outlives the redraws. `skills`
 * is reassigned inside that listener, and `draw` reads the same variable, so a redraw shows the
 * newest list.
 */
export function showWaitingSkills(section: HTMLElement, skills: DevelopedSkill[]): void {
  const draw = () => {
    section.hidden = skills.length === 0
    setMarkup(
      section,
      html`<h3>已开发、尚未安装的技能</h3><div class="list scrolling" tabindex="0">${skills.map(row)}</div>`,
    )
  }
  draw()
  section.addEventListener('click', async event => {
    const { action, id: dir } = pressed(event)
    if (!action || !dir) return
    // Opening the folder changes nothing in the list, so it returns before the list is read again.
    if (action === 'open') return API.openPath(dir)
    if (action === 'install') await whileBusy(event.target as HTMLButtonElement, () => installDevelopedSkill(dir))
    else await API.skillDevForget(dir)
    // The list is read anew whatever came of the action, so a skill whose installation failed
    // stays for as long as the main process still lists it.
    const left = await API.skillDevWaiting()
    if (!left.ok) return toast(left.error.message, 'error')
    skills = left.value
    draw()
  })
}

/**
 * The folder is the row's id, which `pressed` hands back as `dir`.
 */
const row = ({ dir, name, description, finishedAt }: DevelopedSkill) => html`
  <div class="card with-actions" ${actsOn(dir, name)}>
    <div class="card-title"><span translate="no">${name}</span><span class="tag">${fmtDate(finishedAt)}</span></div>
    <div class="card-text clamp" translate="no" title="${description}">${description}</div>
    <div class="row">
      <button type="button" class="btn small" data-do="install">📥 安装</button>
      <button type="button" class="btn small" data-do="open" title="${dir}">📂 打开所在文件夹</button>
      <button type="button" class="btn small" data-do="forget" title="${say('文件保留在原处')}">从列表移除</button>
    </div>
  </div>`
