/** The plan that a model has written, made sound: real members only, and a report that shows who waits for whom. */

import { extname } from 'node:path'
import { fieldsOf, isRecord } from '../../../shared/json'
import type { Attachment } from '../../../shared/tasks'
import type { TeamRecord } from '../../../shared/teams'
import { type AskModel, type Choice, choiceIn, clearChoice, givenFor } from '../../../system/choices'
import { inWords, itemAtPlace, type JsonObject, textsIn, withoutThoughts } from '../../../system/model-replies'
import { bilingual } from '../../../system/user-language'
import { randomHex, truncate } from '../../../system/util'
import { isChangeable, isWorkbook } from '../../documents/file-kinds'
import { cleanContractFileName, isNamedLike, stemOf } from '../delivery/file-names'
import { inOurNames } from '../own-names'
import { numberedLines, openQuestionsSection } from '../prompts/lines'
import { type Makes, memberName, type PlannedAssignment, type TeamPlan } from '../round'

/** A plan with one assignment may have it without a list, and one with translated names may call the list "任务". */
const entriesIn = (reply: JsonObject): JsonObject[] => [reply.assignments ?? reply.task].flat().filter(isRecord)

/** Somebody is to do something. */
export const isPlan = (reply: JsonObject | null): reply is JsonObject =>
  reply !== null && entriesIn(reply).some(entry => taskOf(entry) !== '')

export const openQuestionsOf = (reply: JsonObject): string[] => textsIn(reply.openQuestions).slice(0, 20)

/** Without what models put around a name: "@甲", "「乙」（造价）". */
export const bareName = (said: string): string =>
  said.replace(/[（(].*$/s, '').replace(/^[@\s「『【“"]+|(?<![\s」』】”"])[\s」』】”"]+$/g, '')

/** Models name members by id, by name or by their agent's name, with more around it. Empty for one that the team doesn't have. */
export function resolveMember({ members }: TeamRecord, reference: unknown): string {
  const said = inWords(reference)
  const bare = bareName(said)
  for (const key of [said, bare]) {
    const named = members.findLast(({ name, agentName }) => key !== '' && (name === key || agentName === key))
    const member = members.find(({ id }) => id === key) ?? named
    if (member) return member.id
  }
  const alike = members.filter(({ name }) => bare !== '' && name !== '' && (bare.includes(name) || name.includes(bare)))
  return alike.length === 1 ? alike[0]!.id : ''
}

/** Many models write "无" where they have nothing to say. */
const said = (value: unknown): string => textsIn(value).join('\n')

const taskOf = (entry: JsonObject): string =>
  said(entry.task) || said(entry.description) || fileNamesIn(entry.deliverables).join('；')

/** Who is to work and isn't in the team. */
export const unassignedIn = (team: TeamRecord, reply: JsonObject): string[] =>
  entriesIn(reply)
    .filter(entry => taskOf(entry) && !resolveMember(team, entry.memberId))
    .map(entry => `「${inWords(entry.memberId) || '（未指明）'}」`)

/** Its assignments may come out empty. */
export function readPlan(
  team: TeamRecord,
  reply: JsonObject,
  answered: readonly string[] = [],
  attachments: readonly Attachment[] = [],
): TeamPlan {
  const [changes, ...others] = changedAttachments(reply, attachments)
  const { assignments, unclear } = readAssignments(team, reply)
  if (changes && others.length > 0) {
    const names = [changes, ...others].map(({ name }) => name).join('、')
    unclear.push(`要修改的附件不止一份（${names}），一轮只能改好一份：先改哪一份？`)
  }
  const openQuestions = [...unclear, ...openQuestionsOf(reply)].filter(question => !answered.includes(question))
  return {
    plan: said(reply.plan) || '（未给出整体说明）',
    report:
      (said(reply.report) || builtReport(team, said(reply.plan), assignments)) +
      takenForChapters(team, reply) +
      (changes ? `\n\n本轮修改附件《${changes.name}》：改动写进它的副本，原文件保持不变。` : '') +
      openQuestionsSection(openQuestions) +
      `\n\n【执行依赖关系】\n${dependencyLines(team, assignments)}\n\n请确认是否按此计划执行。`,
    assignments,
    pmFirst: readPmFirst(reply),
    memberFirst: readMemberFirst(team, reply),
    openQuestions,
    ...(changes && { changes: { ...changes, name: newNameOf(reply.changedAttachment, changes.name) } }),
  }
}

/** Of a change that one member can make at once. Nothing where the reply has none, or names nobody. */
export function smallPlan(team: TeamRecord, reply: JsonObject | null): TeamPlan | undefined {
  const own = { assignments: inOurNames(reply)?.assignment }
  if (!isPlan(own) || unassignedIn(team, own).length > 0) return undefined
  const plan = readPlan(team, own)
  return plan.assignments.length === 1 && plan.openQuestions.length === 0 ? { ...plan, isSmall: true } : undefined
}

/** What nobody in the team can do, or waits for somebody unknown, is asked of the user. */
function readAssignments(team: TeamRecord, reply: JsonObject) {
  const entries = entriesIn(reply)
  const unclear: string[] = []
  const assignments = entries.flatMap((entry, position) => {
    const needed = neededMembers(team, entries, entry.dependsOn)
    const assignment = readAssignment(team, entry, position, needed.memberIds)
    const { task, memberId } = assignment
    if (!task) return []
    if (!memberId) {
      const said = inWords(entry.memberId) || '（未指明）'
      unclear.push(
        `「${said}」不是本群现在能工作的成员，这项任务没有人做：${truncate(task, 200)}。由谁来做，还是不做？`,
      )
      return []
    }
    const name = memberName(team, memberId)
    unclear.push(
      ...needed.unknown.map(
        said => `「${name}」要等「${said}」的成果，但本群现在没有这个能工作的成员：是否不等它就开始？`,
      ),
    )
    return assignment
  })
  for (const whole of assignments) {
    if (whole.makes === 'whole' && whole.dependsOn.length === 0) whole.dependsOn = authorsFor(whole, assignments)
  }
  return { assignments, unclear }
}

/** A plan that leaves the field out may say it by what is to be delivered. */
function changedAttachments(reply: JsonObject, attachments: readonly Attachment[]): Attachment[] {
  const { changedAttachment = entriesIn(reply).flatMap(({ deliverables }) => deliverables) } = reply
  const names = fileNamesIn(changedAttachment).map(name => name.replace(/[《》「」“”"]/g, ''))
  return attachments.filter(({ name, path }) => isNamedLike(names, name) && (isChangeable(path) || isWorkbook(path)))
}

/** Another document may be made in the form of one. */
function newNameOf(attachment: unknown, name: string): string {
  const { newName } = fieldsOf([attachment].flat()[0])
  return newName ? stemOf(cleanContractFileName(newName, name)) + extname(name) : name
}

function readPmFirst({ pmFirst }: JsonObject): TeamPlan['pmFirst'] {
  if (!isRecord(pmFirst)) return null
  const fallback = bilingual('前置成果.txt', 'First-result.txt')
  return {
    task: said(pmFirst.task),
    deliverable: cleanContractFileName(fileNamesIn(pmFirst.deliverable)[0], fallback),
  }
}

function readMemberFirst(team: TeamRecord, { memberFirst }: JsonObject): TeamPlan['memberFirst'] {
  const memberId = isRecord(memberFirst) && resolveMember(team, memberFirst.memberId)
  return memberId ? { memberId, deliverable: cleanContractFileName(fileNamesIn(memberFirst.deliverable)[0]) } : null
}

/** Who puts the whole together needs what the others write, also where the plan forgets to say so. */
const authorsFor = ({ memberId }: PlannedAssignment, assignments: readonly PlannedAssignment[]): string[] => {
  const others = assignments.filter(other => other.memberId !== memberId && (other.makes ?? 'chapter') === 'chapter')
  return others.some(({ dependsOn }) => dependsOn.includes(memberId))
    ? []
    : [...new Set(others.map(other => other.memberId))]
}

/** A file may come with its description beside its name. */
const fileNamesIn = (files: unknown): string[] =>
  textsIn(
    [files].flat().map(file => {
      const { name, fileName, file: named, path } = fieldsOf(file)
      return name ?? fileName ?? named ?? path ?? file
    }),
  )

const MAKES: Choice<Makes> = {
  field: 'makes|成果类型|产出类型',
  words: {
    chapter: '章节|一章|文档的一部分|部分|正文|chapters|part|section',
    remarks: '意见|审核意见|复核意见|评审意见|审阅意见|批注|remark|comment|comments',
    whole: '整体|整份文档|整份|全文|全书|全本|完整文档|汇总|whole document|complete document',
    apart: '单独|单独文件|单独成文|单独的文件|独立文件|独立文档|另一份文件|separate|separate file|own file',
  },
}

const saidOfMakes = (entry: JsonObject): string => textsIn(givenFor(entry, MAKES)).join()

/** Asks for the first wording that isn't clear, for all who have it: a plan may cost no more than one second question. */
export async function withClearMakes(reply: JsonObject, ask: AskModel, { isChange = false } = {}): Promise<JsonObject> {
  const entries = entriesIn(reply)
  const unclear = entries.find(entry => saidOfMakes(entry) && !choiceIn(saidOfMakes(entry), MAKES.words))
  if (!unclear) return isChange ? withApart(reply, ask) : reply
  const { word: makes } = await clearChoice(unclear, MAKES, ask)
  const isMeant = (entry: JsonObject) => makes && saidOfMakes(entry) === saidOfMakes(unclear)
  return { ...reply, assignments: entries.map(entry => (isMeant(entry) ? { ...entry, makes } : entry)) }
}

/** A plan that leaves out what a summary or a translation is must not bring it into the document that it is made of. */
async function withApart(reply: JsonObject, ask: AskModel): Promise<JsonObject> {
  const entries = entriesIn(reply)
  const open = entries.filter(entry => !saidOfMakes(entry) && !saysChanges(entry))
  if (open.length === 0) return reply
  const question =
    '下面哪几项是以上一轮的交付文件为依据另做一份文件（例如摘要、翻译、汇报稿），而不是改动它？' +
    `只回答这几项的序号；都是改动它，就只回答 none。\n${numberedLines(open.map(taskOf))}`
  const answer = withoutThoughts(await ask(question).catch(() => '')).trim()
  const numbers = answer.split('\n').at(-1)!.match(/\d+/g) ?? []
  const apart = numbers.flatMap(number => open[Number(number) - 1] ?? [])
  return { ...reply, assignments: entries.map(entry => (apart.includes(entry) ? { ...entry, makes: 'apart' } : entry)) }
}

/** Only a list says that there are none: many models fill each field with something. */
const saysChanges = ({ changes }: JsonObject): boolean => Array.isArray(changes) || textsIn(changes).length > 0

/** Who is taken to write a chapter, as nobody could say otherwise. */
const takenForChapters = (team: TeamRecord, reply: JsonObject): string => {
  const names = entriesIn(reply)
    .filter(entry => saidOfMakes(entry) && !choiceIn(saidOfMakes(entry), MAKES.words))
    .map(entry => memberName(team, resolveMember(team, entry.memberId)))
  return names.length > 0 ? `\n\n计划没有说清这些成员交出的是什么，先按文档的一章处理：${names.join('、')}。` : ''
}

function readAssignment(team: TeamRecord, entry: JsonObject, position: number, dependsOn: string[]): PlannedAssignment {
  const makes = choiceIn(givenFor(entry, MAKES), MAKES.words)
  return {
    id: `a_${randomHex(8)}_${position}`,
    memberId: resolveMember(team, entry.memberId),
    task: taskOf(entry),
    ...(makes && { makes }),
    ...(saysChanges(entry) && { changes: textsIn(entry.changes) }),
    dependsOn,
    deliverables: fileNamesIn(entry.deliverables),
    scope: said(entry.scope),
    forbidden: textsIn(entry.forbidden),
    estimate: said(entry.estimate),
    note: said(entry.note),
  }
}

/** Of the members whose results are needed, models also give the place in their own plan: 1, "1,2", "步骤1". */
function neededMembers(team: TeamRecord, entries: readonly JsonObject[], references: unknown) {
  const find = (reference: string): string => {
    const entry = entries.find(({ id }) => id && inWords(id) === reference) ?? itemAtPlace(entries, reference)
    return resolveMember(team, reference) || resolveMember(team, entry?.memberId)
  }
  const said = [references].flat().flatMap(reference => {
    const { memberId, id, name } = fieldsOf(reference)
    const text = inWords(memberId ?? id ?? name ?? reference)
    return find(text) ? text : textsIn(text.split(/[,，、;；\n]|(?<=\d)[和与及]/))
  })
  return { memberIds: said.flatMap(text => find(text) || []), unknown: said.filter(text => !find(text)) }
}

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
