/** A management group over the teams 一, 二 and 三, each of one member. 外 is a team outside its roster. */

import type { Services } from '../../src/main/services'
import { saveManager } from '../../src/main/teams/managers/records'
import { json } from './team-models'

/** `basis` is what the parts are about: something new, the last results, or what runs. */
export const splitOver = (names: string, mode = 'decompose', basis = 'new') =>
  json({ mode, plan: '分三路', dispatches: [...names].map(name => ({ teamId: name, task: `做<b>${name}`, basis })) })

export function management({ teams, agents, models }: Services, policy: object = {}) {
  const modelConfigId = models.list().configs[0]!.id
  const members = [{ agentId: agents.list().find(({ name }) => name === '甲')!.id, duty: '写', tasks: '写' }]
  const teamIds = [...'一二三外'].map(
    name => teams.save({ name, pm: { name: `经理${name}`, modelConfigId }, members, policy }).id,
  )
  const pmTeams = [...'一二三'].map((teamName, index) => ({ teamId: teamIds[index], teamName, pmName: '经理' }))
  const input = { name: '总部', manager: { name: '总监', modelConfigId }, pmTeams }
  return { teamIds, input, managerId: saveManager(teams.context, input).id }
}
