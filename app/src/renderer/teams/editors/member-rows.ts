/** The members in the wizard. A stored member keeps its id, by which rounds know it. */

import type { FormOf } from '../../../shared/form'
import type { MemberInput } from '../../../shared/teams'
import { stepAgents } from '../../agents/step-agents'
import { $, $$, elementOf, field, html, type Markup, noteEdit } from '../../common'
import { controlOf, select, textBox, textInput, typedIn } from './fields'

/**
 * Starts without rows; wireMembers adds them and decides whether the line about having none is
 * shown.
 */
export const memberRows = (): Markup => html`
  <div class="list member-rows"></div>
  <p class="empty no-members">尚未添加主业务Agent，点击下方按钮添加。</p>
  <div class="row"><button type="button" class="btn add-member">＋ 添加主业务Agent</button></div>`

/**
 * A member without an id gets an empty data-member, which the collecting function turns back into
 * undefined. The position is left blank for renumber to fill.
 */
const row = ({ id, agentId, duty, tasks }: MemberInput): Markup => html`
  <div class="card member-row" data-member="${id ?? ''}">
    <div class="row">
      <b>主业务Agent <span class="position"></span></b>
      <button type="button" class="btn small danger push">删除</button>
    </div>
    ${field('选择主业务Agent（在【Agent 项】已创建的 Agent 中选择）', select('agentId', stepAgents(agentId), agentId, '— 选择主业务Agent —', '⚠️ 尚无 Agent'))}
    ${field('角色职责', textInput('duty', duty, '例如：负责编制商务标'))}
    ${field('主要任务', textBox('tasks', 2, tasks, '例如：依据招标要求编制投标函、法定代表人身份证明、授权委托书、商务偏离表'))}
  </div>`

export function wireMembers(mask: HTMLElement, members: MemberInput[]): () => FormOf<MemberInput>[] {
  const list = $('.member-rows', mask)
  // Counts the rows as they stand on the page, so it must run after each change to the list. With
  // the second of three removed, the former third becomes 2.
  const renumber = () => {
    for (const [index, position] of $$('.position', list).entries()) position.textContent = String(index + 1)
    $('.no-members', mask).hidden = list.childElementCount > 0
  }
  const add = (member: MemberInput) => {
    const element = list.appendChild(elementOf(row(member)))
    $('.danger', element).addEventListener('click', () => {
      element.remove()
      // Taking an element out of the page fires no input event, so the edit has to be reported by
      // hand.
      noteEdit(list)
      renumber()
    })
    return element
  }
  members.forEach(add)
  // Needed for an empty list too, where it shows the line saying that there are no members yet.
  renumber()
  $('.add-member', mask).addEventListener('click', () => {
    controlOf(add({}), 'agentId').focus()
    renumber()
  })
  // Reads the rows in page order at the time of the call, so removed ones are gone and new ones
  // come last.
  return () =>
    $$('.member-row', list).map(element => ({
      id: element.dataset.member || undefined,
      agentId: typedIn(element, 'agentId'),
      duty: typedIn(element, 'duty'),
      tasks: typedIn(element, 'tasks'),
    }))
}

/**
 * Reports just the first problem, going row by row and, within a row, by agent, duty and tasks.
 * Undefined means that the members can be sent.
 */
export function problemOfMembers(members: MemberInput[]): string | undefined {
  if (members.length === 0) return '请至少添加一个主业务Agent'
  for (const { agentId, duty, tasks } of members) {
    if (!agentId) return '存在未选择 Agent 的主业务Agent 行，请补全或删除该行'
    if (!duty) return '主业务Agent 的角色职责不能为空'
    if (!tasks) return '主业务Agent 的主要任务不能为空'
  }
  return undefined
}
