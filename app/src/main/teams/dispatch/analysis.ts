/** The manager's one model call: which team is to do what. */

import { isRecord } from '../../../shared/json'
import { isActive, MANAGER_CHAT, type TeamRecord } from '../../../shared/teams'
import type { ManagerGroupRecord, ManagerTeamConfirm } from '../../../shared/teams/managers'
import { type AskModel, type Choice, choiceIn, clearChoice, givenFor, YES_OR_NO } from '../../../system/choices'
import {
  inWords,
  itemAtPlace,
  type JsonObject,
  readObject,
  textsIn,
  UNFINISHED_REPLY,
} from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { secondQuestion } from '../calls/asking-back'
import { replyOf, startTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import type { Basis, ManagerDispatch, ManagerPendingPlan, RunningAnalysis, UndonePart } from '../manager-state'
import { quotedNames } from '../managers/chat'
import { presentTeams } from '../managers/records'
import { isStopFor, isWholeGoal } from '../orders'
import { inOurNames } from '../own-names'
import { numberedLines, STOP_IS_AN_ANSWER } from '../prompts/lines'
import { isFromAnother, projectOf, titleOf } from '../round'
import { isElsewhere } from '../rounds/adjustment'
import { previousRound } from '../rounds/follow-up'
import { resultInWords } from '../rounds/last-result'
import { historyOf } from '../rounds/opening'
import { bareName } from '../rounds/plan-reply'
import { findTeam } from '../team-store'
import { fileInWords, type KnownFile, knownFiles } from './known-files'

/**
 * Holds for each question separately: a second question to the manager gets its own ten minutes.
 */
const MANAGER_TASK_TIMEOUT_MS = 600_000
const TIMEOUT_HINT = '｜提示：多为后台/模型接口无响应或输入过大，请检查大模型连接、拆小任务或换更快的模型后重试'

interface ManagerAnalysis {
  /** Direct where the user has said who does what. */
  mode: 'direct' | 'decompose'
  plan: string
  /**
   * Left unknown because a model has written them. normalizeManagerDispatches turns them into
   * dispatches to real teams.
   */
  dispatches: unknown[]
  /** What somebody else has said to it was about something else. */
  isOtherMatter: boolean
  /** The user has only wanted to stop. */
  isStop: boolean
  /** The user has only agreed: to the split that waits, or to the plans of these teams. */
  agreed: 'split' | ManagerTeamConfirm[] | undefined
  /** To a mere question about the split that waits, or about what the teams do. */
  answer: string
  isOneFile: boolean
  /** What the user has said to the split that waits is also an order to begin. Nothing where the manager hasn't said. */
  begins: 'yes' | 'no' | undefined
}

/**
 * Feedback is about the split that waits. With empty feedback the goal itself is the newest thing
 * said, and a yes in it can refer only to the plans.
 */
interface Remark {
  feedback: string
  /** What it is about: the split that waits. */
  split?: readonly ManagerDispatch[] | undefined
  /** The teams whose plans wait for the user. */
  plans?: readonly ManagerTeamConfirm[]
  isFromAnother: boolean
  /** What the teams do, where the goal may be a mere question about that. */
  work?: string
}

type GivenGoal = Pick<ManagerPendingPlan, 'text' | 'projectDir' | 'sender'>

/** Nothing when the user has stopped it. */
export async function managerAnalyze(
  context: TeamContext,
  group: ManagerGroupRecord,
  goal: GivenGoal,
  remark: Remark,
): Promise<ManagerAnalysis | null> {
  // One object shared through the context for as long as the analysis runs. Whoever stops it finds
  // it there, with the task to end, and sets isStopped, which is read again after each wait.
  const analysis: RunningAnalysis = { groupId: group.id, taskId: null, isStopped: false }
  context.managerAnalyses.add(analysis)
  try {
    // The same list, in the same order, must go into the request and into the reading of the
    // reply: the manager names files by their numbers in it.
    const files = await knownFiles(context, group.id, goal)
    const request = await analysisRequest(context, group, goal, remark, files)
    const said = `${goal.text}\n${remark.feedback}`
    const ask = (message: string) => askManager(context, group, analysis, message, said)
    const reply = await ask(request)
    if (analysis.isStopped) return null
    // If a field is unclear, the reader can ask again. Each such question is a further model task,
    // built from the user's words and the first reply.
    const read = await readAnalysis(goal, reply, remark, files, question => ask(secondQuestion(said, reply, question)))
    // Checked once more, since a stop during a second question makes askManager answer with an
    // empty text, and what was read from that means nothing.
    return analysis.isStopped ? null : read
  } finally {
    context.managerAnalyses.delete(analysis)
  }
}

async function askManager(
  context: TeamContext,
  { id: groupId, manager }: ManagerGroupRecord,
  analysis: RunningAnalysis,
  message: string,
  userWords: string,
): Promise<string> {
  // Without this, a stop that came while the request was being put together would still start a
  // task.
  if (analysis.isStopped) return ''
  const { modelConfigId, skillIds, pluginId, pluginIds } = manager
  // The id of the chat stands in the place of a team's id, with a prefix that marks it as the
  // manager's.
  const { id, ended } = startTeamTask(context, {
    params: { mode: 'manual', modelConfigId, skillIds, pluginId, pluginIds, message },
    timeoutMs: MANAGER_TASK_TIMEOUT_MS,
    userWords,
    purpose: '目标拆解',
    by: { teamId: MANAGER_CHAT + groupId, role: 'pm' },
  })
  // Replaced with every question, so that a stop reaches the task that is running now.
  analysis.taskId = id
  const { status, error } = await ended
  // This comes before the look at the status, because a stopped task isn't done either and would
  // be reported to the user as a failure.
  if (analysis.isStopped) return ''
  if (status !== 'done') {
    throw new Error(`管理者分析未完成（${status}${error && `：${error}`}）${status === 'timeout' ? TIMEOUT_HINT : ''}`)
  }
  return replyOf(context.deps.run.getTask(id))
}

const MODE: Choice<'direct' | 'decompose'> = {
  field: 'mode|模式|方式',
  words: { direct: '直接派发|直接', decompose: '拆解|分解|拆分|拆解派发|split' },
}

/**
 * The keys are what the code works with. The alternatives are wordings that a model may use in
 * their place, so 最近成果 is read as last.
 */
const BASIS: Choice<Basis> = {
  field: 'basis|依据|针对',
  words: {
    new: '新任务|全新|新文件|新项目|新建|无关|无',
    last: '最近成果|最近的成果|上次成果|上次的成果|上一轮成果|latest|previous',
    running: '正在执行|正在执行的任务|执行中|进行中|current|in progress',
  },
}

const IS_FOR_GOAL = { field: 'isForGoal', words: YES_OR_NO }

async function readAnalysis(
  goal: GivenGoal,
  text: string,
  { feedback, isFromAnother: isOthers, work, plans = [] }: Remark,
  files: readonly KnownFile[],
  ask: AskModel,
): Promise<ManagerAnalysis> {
  const { object, cut } = readObject(text, 'last')
  const reply = inOurNames(object)
  // A reply that was cut off is refused as a whole. Half a list of dispatches would look complete
  // and silently leave teams out.
  if (cut) throw new Error(UNFINISHED_REPLY)
  // Only the giver of the goal can stop it. The feedback is the newer word where there is one,
  // otherwise the goal is.
  const isStop = !isOthers && isStopFor(reply, feedback || goal.text)
  const isForGoal = isOthers ? await clearChoice(reply, IS_FOR_GOAL, ask) : undefined
  // An unclear answer counts as another matter, so in doubt a remark by somebody else changes
  // nothing and no team is sent to work.
  const isOtherMatter = isForGoal?.word === 'no' || isForGoal?.isUnclear === true
  // Takes a list, a single object or nothing: {"teamId":"a"} becomes a list of one, and a missing
  // field an empty list.
  const dispatches = [reply?.dispatches ?? []].flat()
  // Some fill in every field. Whoever hands out something else hasn't heard a mere yes.
  const mayAgree = !isOthers && dispatches.length === 0 && !isWholeGoal(feedback || goal.text)
  const agreed = mayAgree ? agreedTo(reply, feedback, plans) : undefined
  // An answer counts only if there was something to ask about and nothing is handed out beside it.
  const answer = (feedback || work) && dispatches.length === 0 ? textsIn(reply?.answer).join('\n') : ''
  // An empty list of dispatches is accepted as a reply, as it is truthy. {"plan":"x"} alone is
  // not, since it neither hands out, stops, agrees nor answers.
  if (!reply?.dispatches && !isOtherMatter && !isStop && !agreed && !answer)
    throw new Error(`管理者拆解结果无法解析。原始输出：${truncate(text, 600)}`)
  // The mode matters from two dispatches on. With fewer it is decompose, and no second question is
  // spent on it. The basis is settled before the files are added, and entries that aren't objects
  // are dropped.
  return {
    mode: (dispatches.length > 1 && (await clearChoice(reply, MODE, ask)).word) || 'decompose',
    plan: inWords(reply?.plan),
    dispatches: isOtherMatter ? [] : withFiles(await withClearBasis(dispatches.filter(isRecord), ask), files),
    isOtherMatter,
    isStop,
    agreed,
    answer,
    isOneFile: choiceIn(reply?.oneFile, YES_OR_NO) === 'yes',
    begins: choiceIn(reply?.begin, YES_OR_NO),
  }
}

/** By their numbers in the request. What a part of the goal names is meant, too. */
const withFiles = (dispatches: readonly JsonObject[], known: readonly KnownFile[]): JsonObject[] =>
  dispatches.map(item => {
    // A number outside the list finds nothing and is dropped without an error.
    const numbered = textsIn(item.files).flatMap(said => itemAtPlace(known, said) ?? [])
    const named = known.filter(({ name }) => inWords(item.task).includes(name))
    // Numbered and named files are the same objects from the known list, so the Set removes a file
    // that was given both ways.
    return { ...item, files: [...new Set([...numbered, ...named])] }
  })

function agreedTo(
  reply: JsonObject | null,
  feedback: string,
  plans: readonly ManagerTeamConfirm[],
): ManagerAnalysis['agreed'] {
  const isYes = choiceIn(reply?.confirm, YES_OR_NO) === 'yes'
  // With feedback a yes is about the split, and the waiting plans aren't looked at.
  if (feedback) return isYes ? 'split' : undefined
  const named = textsIn(reply?.confirm)
  // A plain yes takes in all waiting plans. A list takes in those whose id or name it holds, so
  // ["t1"] agrees to t1 and leaves the other plans waiting.
  const agreed = plans.filter(({ teamId, teamName }) => isYes || named.includes(teamId) || named.includes(teamName))
  // An empty list would be truthy and pass for an agreement.
  return agreed.length > 0 ? agreed : undefined
}

/** In doubt a team begins anew, which leaves what it has made as it is. */
async function withClearBasis(dispatches: readonly JsonObject[], ask: AskModel): Promise<JsonObject[]> {
  // Remembers what each wording turned out to mean. Three parts with the same unclear basis cost
  // one question, not three, and come out alike.
  const known = new Map<string, Basis>()
  const clear: JsonObject[] = []
  for (const item of dispatches) {
    const said = inWords(givenFor(item, BASIS))
    // These run one after another on purpose: side by side, equal wordings would each be asked
    // about before the first answer is stored.
    if (!known.has(said)) known.set(said, (await clearChoice(item, BASIS, ask)).word ?? 'new')
    clear.push({ ...item, basis: known.get(said) })
  }
  return clear
}

async function analysisRequest(
  context: TeamContext,
  group: ManagerGroupRecord,
  goal: GivenGoal,
  { feedback, split = [], isFromAnother: isOthers, work, plans = [] }: Remark,
  files: readonly KnownFile[],
): Promise<string> {
  const { name, manager } = group
  // Teams that are in the group but not active aren't shown, so the manager has no id to send them
  // work by.
  const present = presentTeams(context, group).filter(({ teamId }) => findTeam(context, teamId)?.status === 'active')
  // Promise.all keeps the order, and the roster below relies on it to pair each team with its work
  // by index.
  const works = await Promise.all(present.map(({ teamId }) => workOf(context, teamId, goal)))
  const roster = present.map(
    ({ teamId, teamName, pmName }, index) =>
      `${index + 1}. 多Agent群「${teamName}」的项目经理「${pmName}」${works[index]}| teamId=${teamId}`,
  )
  // Without any work there is nothing to compare with, so both the basis field and the rule that
  // explains it are left out.
  const hasWork = works.some(Boolean)
  // Parts that don't apply are falsy and are filtered out before joining. The rule numbers are
  // fixed in the text, so without feedback the list can go from 5 straight to 7.
  return [
    `你是项目经理Agent管理群「${name}」的管理者 Agent。用户给你一个总体目标或任务，你负责分析、拆解并派发给下属各多Agent群的项目经理，并监督到结果汇总为止。`,
    manager.roleRules && `【你的角色与职能】\n${manager.roleRules}`,
    '【你的总体执行准则（必须遵循）】用最短的时间、最少的 token 达成目标：任务能对应到具体多Agent群的，直接派发，不做多余拆解；只有目标笼统且没有指定群时才拆解，并按总用时最短、token 最少来安排（能并行就并行，不重复调用模型）。',
    `【下属多Agent群项目经理（名册）】\n${roster.join('\n')}`,
    files.length > 0 && `【各群已交付的文件】\n${numberedLines(files.map(fileInWords))}`,
    `【用户任务/总目标】${goal.text}`,
    work && `【各群现在的情况】\n${work}`,
    work && '用户只是询问这些情况、没有提出要求时，只返回 {"answer": "给用户的回答"}，不派发任何群。',
    split.length > 0 &&
      `【上一版拆解方案】\n${numberedLines(split.map(({ teamName, task }) => `「${teamName}」：${task}`))}`,
    feedback && `【用户对上一版拆解方案的意见（必须据此调整后重新给出）】\n${feedback}`,
    feedback && '这条意见只是提问、没有要求改动方案时，只返回 {"answer": "给用户的回答"}，方案保持不变。',
    isOthers &&
      '这条意见来自群里的另一个人，不是下达总目标的人。先判断它是否针对总目标；打听别的事、另一位客户的咨询或联系方式、另一项任务都不算，这时只返回 {"isForGoal": false}。',
    !isOthers && STOP_IS_AN_ANSWER,
    !isOthers &&
      (feedback
        ? '这条意见只是同意方案、没有别的要求时，只返回 {"confirm": true}。'
        : plans.length > 0 &&
          `${quotedNames(plans.map(({ teamName }) => teamName))}的执行方案正在等用户确认。用户最新的这句话只是同意方案、没有别的要求时，` +
            '只返回 {"confirm": ["他同意了哪些群的方案，写它们的 teamId"]}，不再派发。'),
    `只输出一个 JSON 对象：{"mode":"direct 或 decompose","plan":"总体安排","dispatches":[{"teamId":"名册中 teamId= 后面的值","task":"交给该群项目经理的具体子目标"${hasWork ? ',"basis":"new|last|running"' : ''}${files.length > 0 ? ',"files":[]' : ''}}],"oneFile":false${feedback ? ',"begin":false' : ''}}`,
    '判定规则：',
    '1. 用户已说明哪个群做哪项任务（或任务与群一一对应）时，mode 为 direct，按用户所说派发，plan 简要写明对应关系。',
    '2. 用户只给了总体目标时，mode 为 decompose，plan 写明拆解理由，以及哪个子目标交给哪位项目经理。',
    '3. teamId 必须原样照抄名册中的值，不得编造，也不得写成群名称。',
    '4. 只派发给合适的群；每个 task 都要具体、可执行、自成一体，并逐字带上总目标里的路径和对文件的要求。',
    '5. 总目标要求把各群的成果合成一份文件时，oneFile 填 true，否则填 false。',
    feedback && '6. 用户的意见里已经要求现在就开始、不必再给他看新方案时，begin 填 true，否则填 false。',
    hasWork &&
      '7. basis 说明这项子目标针对什么，对照名册来判断：last = 针对该群的最近成果（修改、补充、追问它，以它为依据另做摘要或翻译，或改变今后的做法），' +
        '只派发给做出该成果的群；running = 更正或补充该群正在执行的任务（打听别的事、另一位客户的咨询不算）；new = 与它们无关的新项目、新文件，该群会另写新文件。' +
        '用户提到的条款、附件、表格、编号或名称，先到各群的最近成果里找，找得到就是 last。拿不准时填 new。',
    files.length > 0 &&
      '8. files 写这项子目标还要用到的文件在【各群已交付的文件】里的序号，软件会把它们作为附件交给该群，不要让用户再发一次；不需要则为 []。' +
        '用户要把几份成果合并成一份时，只派发给一个群，由它原样合并：以该群自己的最近成果为基础的，basis 填 last，files 写其余几份；否则 basis 填 new，files 写全部要合并的文件。',
  ]
    .filter(Boolean)
    .join('\n')
}

/** Without it the manager would have to guess whose work is meant. */
async function workOf(context: TeamContext, teamId: string, { text, projectDir, sender }: GivenGoal): Promise<string> {
  const round = context.rounds.get(teamId)
  // A round in another project isn't mentioned as running, since the goal can't be meant as a
  // correction to it.
  const isHere = round && isActive(round) && !isElsewhere({ projectDir }, projectOf(round))
  const last = previousRound(historyOf(context, teamId), text, projectDir)
  const giver = isHere && isFromAnother({ sender: round._sender }, { sender }) ? '（由另一个人下达）' : ''
  // Each piece brings its own separator, as in "| 正在执行：甲 | 最近成果：乙 ". A team with neither gives an
  // empty text, which hasWork counts as no work.
  return [isHere && `正在执行${giver}：${titleOf(round)}`, last && `最近成果：${await resultInWords(last)}`]
    .flatMap(work => (work ? `| ${work} ` : []))
    .join('')
}

/**
 * From the surest match to the loosest, each tried on all teams before the next: id, full name,
 * manager's name, then parts of names. The empty name is kept from the loose ones because every
 * text includes it, and the first team would get the task.
 */
const teamNamed = (teams: readonly TeamRecord[], named: string): TeamRecord | undefined =>
  teams.find(({ id }) => id === named) ??
  teams.find(({ name }) => name === named) ??
  teams.find(({ pm }) => pm.name === named) ??
  (named ? teams.find(({ name }) => name.includes(named)) : undefined) ??
  (named ? teams.find(({ pm }) => pm.name.includes(named)) : undefined)

/** Models write names in the place of ids. Only the roster's teams can be reached, each once and with all its parts. */
export function normalizeManagerDispatches(
  teams: readonly TeamRecord[],
  { pmTeams }: ManagerGroupRecord,
  items: unknown[],
): Pick<ManagerPendingPlan, 'dispatches' | 'undone'> {
  // A team outside the group can't be reached even by its exact id. Its task ends up in undone.
  const candidates = teams.filter(({ id }) => pmTeams.some(({ teamId }) => teamId === id))
  // Keyed by the team's record, so that an id in one item and a name in another meet in one entry.
  // A Map also keeps the order of first mention.
  const parts = new Map<TeamRecord, { tasks: Set<string>; basis: Basis; files: KnownFile[] }>()
  const undone: UndonePart[] = []
  for (const item of items.filter(isRecord)) {
    const task = inWords(item.task)
    const named = inWords(item.teamId) || inWords(item.teamName)
    // An item without a task is dropped entirely and isn't reported as undone, as there is nothing
    // to report.
    if (!task) continue
    // The name as written goes first, and the shortened form is tried only when that finds
    // nothing.
    const team = teamNamed(candidates, named) ?? teamNamed(candidates, bareName(named))
    if (team) {
      // Several items for one team grow into one entry. Equal tasks collapse in the Set, and the
      // first basis other than new stays: new and then last gives last, last and then running
      // stays last.
      const { tasks, basis, files } = parts.get(team) ?? { tasks: new Set(), basis: 'new', files: [] }
      parts.set(team, {
        tasks: tasks.add(task),
        basis: basis === 'new' ? (choiceIn(item.basis, BASIS.words) ?? 'new') : basis,
        files: [...new Set([...files, ...((item.files ?? []) as KnownFile[])])],
      })
    } else {
      // A team may have been deleted but still be in the group, or exist without belonging to it.
      // Either way the user is shown its name instead of the bare id.
      const gone = pmTeams.find(({ teamId }) => teamId === named) ?? teams.find(({ id }) => id === named)
      undone.push({ teamName: gone ? ('name' in gone ? gone.name : gone.teamName) : named || '（未指明）', task })
    }
  }
  // A team with one task gets it word for word. Two or more become a numbered list, so a team is
  // still sent a single order.
  const dispatches = [...parts].map(([{ id, name }, { tasks, basis, files }]) => ({
    teamId: id,
    teamName: name,
    basis,
    task: tasks.size > 1 ? numberedLines([...tasks]) : [...tasks].join(),
    // Its own last result it has already.
    files: files
      .filter(({ teamId, isLast }) => !(basis === 'last' && isLast && teamId === id))
      .map(({ path, name: file }) => ({ path, name: file })),
  }))
  return { dispatches, undone }
}
