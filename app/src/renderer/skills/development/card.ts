/** The session's card at the top of the task list. */
import { actsOn, callPage, confirmBox, fmtDate, html, type Markup, numbered, say, toast, verbatim } from '../../common'
import { type SkillDevState, skdevBadge, skdevTitle, skdevTokenText } from './record'

/**
 * Takes the place of a task's key. `panel.ts` gives the same one to `drawForTask` for the head and
 * the result of the session.
 */
export const SKDEV_CARD = '__skdev__'

/**
 * `round` counts from 1. The first round has no tag, and its button offers round 2 once the
 * session no longer runs; while it runs, the stop button stands there instead.
 */
export function skdevCard(session: SkillDevState, isShown: boolean): Markup {
  const { round, status, startedAt, modelLabel, stopping } = session
  return html`
    <div class="card link task ${isShown && 'on'}" ${actsOn(SKDEV_CARD, say('技能开发'))}>
      <div class="card-title">
        <button type="button" class="task-open bare clamp" aria-current="${String(isShown)}">🧪 技能开发：${skdevTitle(session)}</button>
        ${round > 1 && html`<span class="tag" title="${numbered('skdev.rounds.title', round)}">${numbered('task.rounds', round)}</span>`}
        <button type="button" class="btn-icon" data-do="delete" title="${say('清除技能开发记录')}">🗑</button>
      </div>
      <div class="facts">
        ${skdevBadge(session)}
        <span>${fmtDate(startedAt)}</span>
        ${modelLabel && html`<span class="clip">${verbatim(modelLabel)}</span>`}
        <span>Token ${skdevTokenText(session)}</span>
      </div>
      ${
        status === 'running'
          ? html`<button type="button" class="btn small" data-do="stop" title="${say('停止本次技能开发')}"
              ${stopping && 'disabled'}>${stopping ? '⏹ 停止中…' : '⏹ 停止'}</button>`
          : html`<button type="button" class="btn small quiet wraps" data-do="continue"
              title="${say(ABOUT_CONTINUING)}">${numbered('skdev.continue', round + 1)}</button>`
      }
    </div>`
}

const ABOUT_CONTINUING =
  '直接接着上一轮继续：复用上次模型/参考技能/要求，并基于上次已写出的文件继续完成（不从头重做，省 token）'

/**
 * No action, as for a press on the card itself, falls through to showing the process. The
 * functions are reached by name through `callPage`: importing `session.ts` here would close a
 * circle, since it imports `panel.ts`, which imports this module.
 */
export async function onSkdevCard(action: string | undefined): Promise<void> {
  if (action === 'stop') {
    // `stopSkillDev` answers true once the stop is accepted, not once the session has ended. A
    // refused stop has shown its own message by then, so nothing is added here.
    if (await callPage('stopSkillDev')) toast('已发出停止指令，正在中断生成…', 'success')
  } else if (action === 'delete') {
    if (await confirmBox('确定清除技能开发记录？已生成的文件与已安装技能不受影响。')) callPage('clearSkdevRecord')
  } else callPage(action === 'continue' ? 'continueSkillDev' : 'showSkdevProcess')
}
