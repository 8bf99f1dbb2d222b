/** The plan that a model has written, made sound: real members only, and a report that shows who waits for whom. */

import { isRecord } from '../../../shared/json'
import type { TeamRecord } from '../../../shared/teams'
import { randomHex, trimmed, truncate } from '../../../system/util'
import { type JsonObject, textOf, textsOf } from '../calls/json-reply'
import { cleanContractFileName } from '../delivery/file-names'
import { numberedLines, openQuestionsSection } from '../prompts/lines'
import { memberName, type PlannedAssignment, type TeamPlan } from '../round'

type PlanReply = JsonObject & { assignments: unknown[] }

export const isPlanReply = (reply: JsonObject | null): reply is PlanReply =>
  Array.isArray(reply?.assignments) && reply.assignments.length > 0

export const openQuestionsOf = (reply: JsonObject): string[] => textsOf(reply.openQuestions).slice(0, 20)

/** Models name members by id, by name or by their agent's name. Empty for one that the team doesn't have. */
export function resolveMember({ members }: TeamRecord, reference: unknown): string {
  const key = trimmed(reference)
  const named = members.findLast(({ name, agentName }) => key !== '' && (name === key || agentName === key))
  return (members.find(({ id }) => id === key) ?? named)?.id ?? ''
}

/** Its assignments may come out empty. */
export function readPlan(team: TeamRecord, reply: PlanReply): TeamPlan {
  const assignments = reply.assignments
    .flatMap((entry, position) => (isRecord(entry) ? readAssignment(team, entry, position) : []))
    .filter(({ memberId, task }) => memberId && task)
  const { pmFirst, memberFirst } = reply
  const contractMember = isRecord(memberFirst) && resolveMember(team, memberFirst.memberId)
  const openQuestions = openQuestionsOf(reply)
  return {
    plan: textOf(reply.plan) || '（未给出整体说明）',
    report:
      (textOf(reply.report) || builtReport(team, textOf(reply.plan), assignments)) +
      openQuestionsSection(openQuestions) +
      `\n\n【执行依赖关系】\n${dependencyLines(team, assignments)}\n\n请确认是否按此计划执行。`,
    assignments,
    pmFirst: isRecord(pmFirst)
      ? { task: textOf(pmFirst.task), deliverable: cleanContractFileName(pmFirst.deliverable, '前置成果.txt') }
      : null,
    memberFirst: contractMember
      ? { memberId: contractMember, deliverable: cleanContractFileName(memberFirst.deliverable) }
      : null,
    openQuestions,
  }
}

const readAssignment = (team: TeamRecord, entry: JsonObject, position: number): PlannedAssignment => ({
  id: `a_${randomHex(8)}_${position}`,
  memberId: resolveMember(team, entry.memberId),
  task: textOf(entry.task),
  dependsOn: textsOf(entry.dependsOn).flatMap(reference => resolveMember(team, reference) || []),
  deliverables: textsOf(entry.deliverables),
  scope: textOf(entry.scope),
  forbidden: textsOf(entry.forbidden),
  estimate: textOf(entry.estimate),
  note: textOf(entry.note),
})

function builtReport(team: TeamRecord, idea: string, assignments: PlannedAssignment[]): string {
  const order = assignments.map(
    ({ memberId, task, estimate }) =>
      `${memberName(team, memberId)} —— ${truncate(task, 80)}${estimate && `（预计 ${estimate}）`}`,
  )
  return `【任务执行报告】\n${idea}\n\n计划调用 ${order.length} 个主业务Agent，执行先后顺序：\n${numberedLines(order)}`
}

function dependencyLines(team: TeamRecord, assignments: PlannedAssignment[]): string {
  const needed = new Set(assignments.flatMap(({ dependsOn }) => dependsOn))
  const tagOf = ({ memberId, dependsOn }: PlannedAssignment) => {
    if (dependsOn.length > 0) return `🔗 串联（依赖：${dependsOn.map(id => memberName(team, id)).join('、')} 的成果）`
    return needed.has(memberId) ? '🔗 串联（其成果被后续成员依赖）' : '⚡ 并联（独立，可并行）'
  }
  return numberedLines(assignments.map(entry => `${memberName(team, entry.memberId)} —— ${tagOf(entry)}`))
}
