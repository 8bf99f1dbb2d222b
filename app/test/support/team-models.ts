/** All models of a team on one scripted server, which tells by a request's text who is asked, and for what. */
import { type Habit, withHabits } from './model-habits'
import { callTools, type ModelRequest, type Reply, startModelServer } from './model-server'

/** A member's own task goes by its name, its understanding check by its name and "?". */
const PURPOSES: [purpose: string, mark: string][] = [
  ['lines', '哪几行是要交出的正文'],
  ['again', '【补问】'],
  ['content', '认为不用改吗'],
  ['changes', '你只写出一份文件要怎么改'],
  ['manager', '【下属多Agent群项目经理（名册）】'],
  ['preReview', '你是任务预审员'],
  ['classify', '【用户本轮要求】'],
  ['adjust', '【用户过程调整要求】'],
  ['pmFirst', '【要独立完成的事】'],
  ['contractReview', '【契约正文】'],
  ['merge', '【汇总规则】'],
  ['review', '【最终文档文件】'],
  ['plan', '关于 dependsOn'],
]

export interface Asked {
  who: string
  text: string
  /** 0 the first time that it is asked. Requests that only bring a tool's result don't count. */
  turn: number
  /** Its own, below the round's. */
  folder: string
  request: ModelRequest
}

export type Answer = Reply | ((asked: Asked) => Reply | Promise<Reply>)

export const json = (value: object): Reply => [JSON.stringify(value)]
export const STALLS: Reply = ['写到一半', { stall: true }]
export const REFUSES: Reply = { status: 401, error: 'invalid api key' }
export const saves = (path: string, content: string): Reply => callTools(['save_file', { path, content }])

/** A text between the marks that the request names. */
export function marked(request: string, text: string, file = ''): string {
  const [, sign = ''] = /【交付(\d{4})】/.exec(request) ?? []
  return `【交付${sign}${file && `：${file}`}】\n${text}\n【完${sign}】`
}
export const handsIn =
  (text: string) =>
  (asked: Asked): Reply => [marked(asked.text, text)]

/** Which lines of an answer are the text, as its author knows: all that stand in `text`, or none. */
export const linesOf =
  (text: string) =>
  ({ text: question }: Asked): Reply => {
    const shown = [...question.matchAll(/^(\d+)\| (.{1,50})/gm)]
    const own = shown.filter(([, , line]) => text.includes(line!))
    return [own.length > 0 ? `${own[0]![1]}-${own.at(-1)![1]}` : 'none']
  }

/** "丙<甲乙" is member 丙, who depends on 甲 and 乙. */
export const planOf = (members: string, plan: object = {}, each: Record<string, object> = {}): Reply =>
  json({
    plan: '分头写',
    assignments: members.split(' ').map(entry => {
      const [name = '', needs = ''] = entry.split('<')
      return { memberId: name, task: `写${name}章`, dependsOn: [...needs], deliverables: [`${name}.md`], ...each[name] }
    }),
    ...plan,
  })

const USUAL: Record<string, Answer> = {
  // Whoever forgets the marks has written nothing but the text.
  lines: asked => linesOf(asked.text)(asked),
  // Members write their short texts anew.
  again: ({ text }) => [text.includes('一份文件要怎么改') ? '全文' : '很难说'],
  content: ['否'],
  preReview: json({ ok: true }),
  plan: planOf('甲 乙 丙<甲乙'),
  // Too short, so that the members' own texts are taken, and reviewed.
  merge: json({ mergedDoc: '略', verdict: 'delivered', summary: '都写完了' }),
  review: json({ verdict: 'delivered', summary: '可以交' }),
}

/** Who has no answer here gets the usual one, or that of `other`; what comes after a tool's result, that of `afterTool`. Without that, a member writes its chapter into a file. */
export async function startTeamModels(answers: Record<string, Answer> = {}, habits: readonly Habit[] = []) {
  const asked: Asked[] = []
  const script = (request: ModelRequest) => {
    const { messages = [] } = request.body
    if (messages.at(-1)?.role === 'tool') return (answers.afterTool ?? ['已保存']) as Reply
    const text = String(messages.find(({ role }) => role === 'user')?.content)
    const [, worker, checked] = /【你的角色】(.+)|的主业务Agent「(.+?)」。项目经理给你/.exec(text) ?? []
    const who = PURPOSES.find(([, mark]) => text.includes(mark))?.[0] ?? worker ?? `${checked}?`
    const folder = /本轮输出目录（(.+?)）/.exec(text)?.[1] ?? ''
    const entry = { who, text, folder, request, turn: asked.filter(earlier => earlier.who === who).length }
    asked.push(entry)
    const answer = answers[who] ?? USUAL[who] ?? answers.other ?? saves(`${who}.md`, `${who}写的正文`)
    return typeof answer === 'function' ? answer(entry) : answer
  }
  const server = await startModelServer(withHabits(script, habits))
  return { ...server, answers, asked, askedOf: (who: string) => asked.filter(entry => entry.who === who) }
}

export const TEAM_CONNECTION = { name: '测试', provider: 'test', model: 'm', apiKey: 'sk-test', standalone: true }

/** Any skill gives an agent the means to write files. */
export const agentInput = (name: string, modelConfigId: string) => ({
  name,
  description: `写${name}章`,
  modelConfigId,
  skillIds: ['writing'],
})

export const teamInput = (modelConfigId: string, agentIds: string[], policy: object = {}) => ({
  name: '标书组',
  pm: { name: '经理', modelConfigId, skillIds: ['writing'] },
  members: agentIds.map(agentId => ({ agentId, duty: '写一章', tasks: '按分工写' })),
  policy,
})
