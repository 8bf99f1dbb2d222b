/** Asks before something is deleted that others may use, and names them. */
import { html, verbatim } from '../../drawing/html'
import type { Use } from '../../shared/uses'
import { answerOf } from './answers'
import { API } from './api'
import { listed } from './format'
import { confirmBox } from './modal'

const KINDS: Record<Use['by'], string> = {
  agent: 'Agent：',
  workflow: '多Agent编排：',
  team: '多Agent团队：',
  manager: '管理群：',
  flow: '工具编排：',
  skill: '技能：',
  tool: '工具：',
}

/** The consequence is what it means for those who use it. */
export async function confirmRemoval(
  question: string,
  id: string,
  { consequence = '', agree = '删除' } = {},
): Promise<boolean> {
  const uses = await answerOf(API.usesOf(id), '')
  const users = Object.entries(KINDS).flatMap(([kind, label]) => {
    const names = uses.ok ? uses.value.flatMap(({ by, name }) => (by === kind ? name : [])) : []
    return names.length > 0 ? html`<div>${label}${verbatim(listed(names))}</div>` : []
  })
  const told = html`<div class="users">正在使用它的有：${users}${consequence && html`<div>${consequence}</div>`}</div>`
  return confirmBox(html`${question}${users.length > 0 && told}`, agree)
}
