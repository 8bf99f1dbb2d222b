/** Asks before something is deleted that others may refer to, and names them. */
import { html, verbatim } from '../../drawing/html'
import type { Users } from '../../shared/users'
import { API } from './api'
import { listed } from './format'
import { confirmBox } from './modal'

/**
 * Keyed by `Users`, so a new kind of user doesn't compile until it has a label here.
 */
const KINDS: Record<keyof Users, string> = {
  agents: 'Agent：',
  workflows: '多Agent编排：',
  teams: '多Agent团队：',
  managers: '管理群：',
  flows: '工具编排：',
}

export async function mayRemove(question: string, id: string): Promise<boolean> {
  const answer = await API.whoUses(id)
  // Kinds without names drop out: two agents and no teams give one line. When the request fails,
  // the question is asked without any list.
  const users = answer.ok ? Object.entries(answer.value).filter(([, names]) => names.length > 0) : []
  const lines = users.map(([kind, names]) => html`<div>${KINDS[kind as keyof Users]}${verbatim(listed(names))}</div>`)
  return confirmBox(
    html`${question}${lines.length > 0 && html`<div class="users">正在使用它的有：${lines}</div>`}`,
    '删除',
  )
}
