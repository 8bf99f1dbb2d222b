/** What a member is told. Files of others are named by their paths; whoever has no tools gets their texts too. */
import { basename } from 'node:path'
import { endMark, signFor } from '../../../shared/handed-in'
import type { TeamMember, TeamRecord } from '../../../shared/teams'
import { truncate } from '../../../system/util'
import { HOW_TO_PLACE } from '../../documents/markup'
import { passagesAsked } from '../../documents/revision'
import { DONE_OUTSIDE } from '../../tasks/texts/prior-rounds'
import { goesIntoDocument, memberName, type RoundCheckpoint, sourcesOf, type TeamAssignment } from '../round'
import { earlierGoalsLines, handInRule, labelled, lines } from './lines'

const deliverablesLine = ({ deliverables }: TeamAssignment) =>
  labelled('【交付物（必须交付）】', deliverables.join('；'))

const boundsLines = ({ scope, forbidden }: TeamAssignment) => [
  labelled('【工作范围（只做这些，绝不扩大）】', scope),
  labelled('【禁止操作（绝不执行）】', forbidden.join('；')),
]

export const understandingRequest = (team: TeamRecord, assignment: TeamAssignment): string =>
  lines(
    `你是多Agent群团队「${team.name}」的主业务Agent「${memberName(team, assignment.memberId)}」。` +
      '项目经理给你派了一项结构化任务，请先用自己的话复述你的理解，暂时不要开始执行。',
    `【派给你的任务】${assignment.task}`,
    deliverablesLine(assignment),
    ...boundsLines(assignment),
    '返回 JSON：{"ack": "你的复述：我要做什么、交付什么、绝不做什么", "plan": "简短的执行步骤"}',
    '只复述，不执行。ack 里必须写明交付物和你绝不会做的事。任务里属于内容主题的关键词（例如「录屏介绍」）要理解为主题，而不是要你执行的动作。',
  )

export const misunderstandingWarning = ({ forbidden }: TeamAssignment): string =>
  `【务必注意】你的复述里出现了禁止项（${forbidden.join('、')}），这是理解偏差：它们绝不能执行，你只做工作范围之内的事。`

export const contractRevisionLine = (feedback: string): string =>
  `【修改要求】上一版契约未通过用户审核，请在上一版的基础上按以下意见修改完善，不要推倒重来：${feedback}`

export const missingWorkLine = (missing: string): string =>
  `【务必补交】你上一次的回答里没有找到成果：${missing}。请现在交出完整内容，不要只回复文件名。` +
  '上一次的回答本身就是正文的，按上面的要求加上前后两行标记，原样再交一次；交不出的，不要写标记，也不要存成文件，直接说明原因。'

/** Who has no tools only answers, and a report would stand in the middle of its work. */
const workingRules = (isTextOnly: boolean): string =>
  lines(
    '【防理解跑偏（重要）】任务里的名词和关键词是内容主题，不是要你执行的动作：例如做「录屏介绍」时，除非任务明确要求，' +
      '绝不启动录屏、摄像头、麦克风或录音；只做工作范围之内的事，不调用无关技能。',
    !isTextOnly &&
      lines(
        '【执行要求】按你的职责完成任务并交付成果，用文字汇报关键节点和阶段结论，群服务会把它们同步到群里给项目经理。',
        '【执行纪律】先确定依据文件（或范围与边界），再拆解子目标，然后一次写成，不要反复重写；向项目经理汇报关键节点与成果质量。',
      ),
    '【资料为本（重要）】锁定契约、用户提供的资料和上面列出的成果文件是唯一依据；你自己的知识库和插件只作补充。',
    !isTextOnly &&
      '【调用预算】分析与撰写最多分 2 次完成：第 1 次拆解子目标，第 2 次产出交付物；能合并的一律合并。' +
        '读取资料、保存和核对文件所需的工具调用不计在内，不得因此省略。',
  )

interface MemberWork {
  team: TeamRecord
  round: RoundCheckpoint
  member: TeamMember
  assignment: TeamAssignment
  /** The files of those that it builds on. */
  dependencyFiles: readonly string[]
  /** What the last round has delivered besides its document. */
  besideFiles: readonly string[]
  /** The document that it may change; empty where it writes a new one. */
  changing: string
  /** Whether knowledge bases are searched for it. */
  hasKnowledge: boolean
  /** What it has done for the same goal in other tasks, and must not do again. */
  doneOutside: string
}

/** Those that its request names by their paths, beside the user's own. */
type NamingWork = Pick<MemberWork, 'round' | 'assignment' | 'dependencyFiles' | 'besideFiles' | 'changing'>
export const namedFilesOf = ({ round, assignment, dependencyFiles, besideFiles, changing }: NamingWork): string[] => [
  ...new Set(
    [
      assignment.contract ? null : round._contractFile,
      round.prevHistory?.finalFile && (changing || round.prevHistory.finalFile),
      round._pmFirstFile,
      ...dependencyFiles,
      ...besideFiles,
      ...(assignment.revisionRound > 0 ? (assignment.prevArtifacts ?? []) : []),
    ].flatMap(path => path || []),
  ),
]

interface Means {
  /** It has no tools: it gets the texts of all files that are named, and its answer becomes a file. */
  isTextOnly?: boolean
  /** That file may be a letter or a notice in Word. */
  isForWord?: boolean
}

/** What binds most stands first. */
export function memberRequest(work: MemberWork, means: Means = {}): string {
  const { round, assignment } = work
  const changed = round._plan?.changes ? '用户要修改的文件' : '上一轮最终成果文件'
  const withRemark = (block: string | undefined, label: string, remark: string) =>
    block && lines(block, labelled(label, remark))
  return [
    withRemark(
      labelled(
        '【锁定契约文件（唯一执行依据，必须严格照此执行，禁止修改契约内容、禁止自行发挥）】',
        assignment.contract ? null : round._contractFile,
      ),
      '【契约审核调整意见】',
      round._contractFeedback,
    ),
    withRemark(
      labelled(
        goesIntoDocument(assignment)
          ? `【${changed}（本轮为修改轮，必须在其基础上修改完善，不要另起炉灶、不要从头重做）】`
          : `【${changed}（以其内容为依据，不要改动它）】`,
        // Who has no tools changes a copy, in which colleagues may have changed something.
        round.prevHistory?.finalFile && ((means.isTextOnly && work.changing) || round.prevHistory.finalFile),
      ),
      '【本轮修改意见】',
      round._modifyNote,
    ),
    labelled('【上一轮另外交付的审核意见和文件（任务提到时以它们为准）】', work.besideFiles.join('；')),
    // A manager without tools writes no file, and the user's remark holds all the same.
    lines(
      labelled('【项目经理前置成果文件（必须先阅读并基于它继续，不要另起炉灶）】', round._pmFirstFile),
      labelled('【前置成果调整意见】', round._pmFirstFeedback),
    ),
    earlierGoalsLines(round._earlierGoals),
    lines(
      `【用户总体要求】${round.userText}`,
      labelled(
        '【用户提供文件（必须基于这些文件生成，不得凭通用知识臆造内容）】',
        sourcesOf(round)
          .map(({ path }) => path)
          .join('；'),
      ),
    ),
    labelled(`${DONE_OUTSIDE}\n`, work.doneOutside),
    assignPrompt(work, means),
  ]
    .filter(Boolean)
    .join('\n\n')
}

function assignPrompt(work: MemberWork, { isTextOnly = false, isForWord = false }: Means): string {
  const { team, round, member, assignment, dependencyFiles, changing, hasKnowledge } = work
  return lines(
    `【多Agent群团队】${team.name}`,
    `【本群项目经理】${team.pm.name}`,
    `【你的角色】${memberName(team, member.id)}`,
    `【角色职责】${member.duty}`,
    `【你的主要任务】${member.tasks}`,
    '',
    `【本轮派发给你的任务】${assignment.task}`,
    labelled(
      '【前置成果文件（重要·必须直接读取，禁止重新生成）】以下文件是前面成员已完成的成品，你必须先读取：任务是整合、排版或续写的，原样插入你的交付物' +
        '（例如：目录放在正文之前、图表放入对应章节、封面放在最前）；任务是审核或引用的，以其内容为准。不得重新生成、忽略或替换：',
      dependencyFiles.join('；'),
    ),
    deliverablesLine(assignment),
    labelled('【成果形式】', isTextOnly && changing ? undefined : formOf(round, assignment)),
    isTextOnly
      ? changing
        ? changesRule(round, assignment, changing)
        : `请把成果的完整正文写在回复里：${handInRule(signFor(assignment.id), assignment.deliverables)}${isForWord ? `正文写成 Markdown，${HOW_TO_PLACE}。` : ''}`
      : writeFilesLine(assignment.folder ?? round.outDir, assignment),
    isTextOnly && namedFilesOf(work).length + sourcesOf(round).length > 0 && TEXTS_FOLLOW,
    ...boundsLines(assignment),
    labelled('【备注】', assignment.note),
    assignment._correctionPrefix,
    '',
    workingRules(isTextOnly),
    assignment.revisionRound > 0 && redoLines(assignment),
    hasKnowledge && '【知识库】已启用本地知识库检索：契约和用户资料没有写明的内容，请优先引用库内资料。',
  )
}

/** The platform puts the document together, and brings changes into the last one. */
function formOf({ prevHistory }: RoundCheckpoint, { makes, contract }: TeamAssignment): string | undefined {
  if (contract) return undefined
  if (makes === 'remarks') return '只交审核意见，不要改写或重新抄写文档。'
  if (makes === 'apart') return '交一份独立的新文件，不要改动其它文件。'
  if (prevHistory?.finalFile) {
    return '可以直接修改上面这份文件本身，也可以只交出改动或新增的部分：软件会把它并入原文件，没有改动的内容保持不变。'
  }
  return makes === 'whole'
    ? '交出包含全部章节、可以直接使用的整份文档，不得遗漏任何内容。'
    : '只交你负责的部分，软件会按计划顺序与其它成员的部分合并成一份文档。'
}

/** Whoever goes over the work of a colleague may also have to write a new text from it. */
function changesRule({ prevHistory }: RoundCheckpoint, { id, deliverables }: TeamAssignment, path: string): string {
  const sign = signFor(id)
  const name = basename(path)
  return lines(
    `请把成果写在回复里：${handInRule(sign, deliverables)}`,
    `${prevHistory?.finalFile ? '修改' : '在前面成员的稿子上修改'}《${name}》时，两行标记之间只写改动，不要把全文重写一遍。${passagesAsked(endMark(sign))}`,
    `${prevHistory?.finalFile ? '要改写其中大部分内容' : '要根据它另写一份，或者改写其中大部分内容'}时，两行标记之间才写完整的新全文，不得遗漏任何内容。`,
  )
}

const writeFilesLine = (folder: string, { id, contract, deliverables }: TeamAssignment): string =>
  (deliverables.length > 0
    ? `【产出文件（必须真正写盘，只输出文字不算交付）】请把上述交付物写成真实文件，保存到本轮输出目录（${folder}），` +
      '文件名和扩展名必须与上面给出的完全一致；写完后回复每个文件的完整路径和简短说明。'
    : '') +
  (contract
    ? '文件名里的「锁定」是契约文件的固定命名，不表示内容已经定稿：现在就按这个名字写盘（内容仍待审核），禁止另起「初稿/草稿」之类的文件名。'
    : '') +
  `写不了文件，或者只改动、新增一小段时，也可以把这部分正文写在回复里：${handInRule(signFor(id), deliverables)}`

const TEXTS_FOLLOW = '【资料正文】本要求里列出的文件，其正文附在本要求之后，直接使用即可。'

const redoLines = ({ _revisionNote, prevResultText, prevArtifacts = [] }: TeamAssignment): string =>
  lines(
    prevResultText || prevArtifacts.length > 0
      ? '【修改要求】本次是对上一版成果的返工：严格在上一版的基础上修改，保持其风格、结构和格式，不得推倒重来。'
      : '【补充要求】你还没有交出成果，用户就补充了要求：请把原任务和下面的意见一起完成，缺一不可。',
    labelled('【具体修改意见（必须逐条落实）】', _revisionNote),
    labelled(
      '【上一版文字成果（过长时只列开头，全文见上一版产出文件或此前各轮的执行结果）】\n',
      truncate(prevResultText, 3000),
    ),
    labelled('【上一版产出文件（在其基础上修改，不要另起炉灶）】', prevArtifacts.join('；')),
  )
