/** What is asked before any member works: the pre-review, the kind of a follow-up, the plan, and what comes first. */
import { basename } from 'node:path'
import type { TeamHistoryEntry, TeamRecord } from '../../../shared/teams'
import { bilingual } from '../../../system/user-language'
import { truncate } from '../../../system/util'
import { memberName, type RoundCheckpoint } from '../round'
import { earlierGoalsLines, handInRule, labelled, lines, numberedLines, STOP_IS_AN_ANSWER } from './lines'
import { recentMemory } from './pm-frame'

/**
 * For a contract, which has to be checked as a whole and so gets more room than a quoted result.
 */
const REVIEWED_CHARS = 30_000
/**
 * For the earlier result in a follow-up, which only has to show what the message may be about.
 */
const QUOTED_CHARS = 6000

/** Whoever reads half a text takes the rest for missing. */
const beginningOf = (text: string, chars: number): string =>
  truncate(text, chars, `\n…（以上只是开头，全文共 ${text.length} 字；其余部分没有列出，不要当作缺失）`)

/**
 * Members are listed with their duties so that the request can be measured against what the team
 * does; an empty duty is shown as not filled in. The last line leans towards ok, because a wrong
 * objection would hold up a sound task.
 */
export const preReviewRequest = (team: TeamRecord, goal: string): string =>
  lines(
    '你是任务预审员，只检查用户的任务要求是否合理，不执行任务，也不展开任务内容。',
    `【用户任务要求】${goal}`,
    '【本群成员职责（用于判断参数/交付是否合理）】',
    ...team.members.map(({ id, duty }) => `· ${memberName(team, id)}｜职责：${duty || '未填写'}`),
    `【历史交付标准（永久记忆）】\n${recentMemory(team, 4) || '（无）'}`,
    '请判断该要求是否存在明显的逻辑错误（自相矛盾、因果倒置）、参数错误（数量、时长、格式明显不合理），或与历史交付标准不符。',
    '只返回一个 JSON 对象：{"ok": true 或 false, "problem": "ok 为 false 时，用一两句话告诉用户问题在哪里、应如何修改；ok 为 true 时留空"}',
    '只报告明显且确定的问题，不要吹毛求疵，不要替用户猜测；没有明显问题就返回 ok 为 true。',
  )

/**
 * The sample value of changes in both the follow-up and the plan, so that places are named in the
 * same way whichever of them assigns the work.
 */
const PLACES = '要改动上一轮交付文件的哪些地方：标题、条款号或开头几个字'

/**
 * Three answers have to stay distinct: named places allow edits there, ["全部"] opens the whole
 * file, and [] means that something is only added. An empty list therefore doesn't stand for
 * "anything".
 */
const CHANGES_RULE =
  '关于 changes（重要）：写明该成员改动上一轮交付文件的哪些地方，没有写到的地方软件会保持原样；要改动整份文件时填 ["全部"]，只新增内容时填 []。'

/**
 * No readers gets a sentence of its own, as leaving the line out would let the model assume that
 * members can search.
 */
const readersLine = (readers: readonly string[]): string =>
  `【知识库】${readers.length > 0 ? `只有这些成员能检索知识库：${readers.join('、')}。` : '本群成员都不能检索知识库。'}`

/** Or a plan promises "按知识库里的…" to members that can't read any. */
const knowledgeRule = (): string =>
  '用户要求依据知识库、而做这项任务的成员读不到时，不要写进任务，要在 openQuestions 里直接告诉用户读不到，并说明办法：' +
  `在「${bilingual('多Agent团队', 'Multi-Agent Team')}」里编辑本群，打开「${bilingual('子任务启用知识库检索', 'Members search the knowledge bases')}」，` +
  '并给该成员的 Agent 绑定知识库；或者把资料作为附件发来。'

/** Nobody need ask the user for what the team has written itself. */
const deliveredBeside = ({ beside = [] }: TeamHistoryEntry): string | undefined =>
  labelled(
    '【上一轮另外交付的审核意见和文件（执行的成员会收到全文，不必向用户索要）】',
    beside.map(path => basename(path)).join('、'),
  )

/** What there was before, as far as a model must know it to tell whether a message is about it. */
interface Delivered {
  /**
   * Given in full, unlike the text, so that a clause far down in a long document can still be
   * recognised as part of the earlier result.
   */
  headings: readonly string[]
  /**
   * Only its first 6000 characters are quoted, with a remark that the rest exists.
   */
  text: string
}

/**
 * Sorts a message into new, question, modify or memory, and may settle a small change in the same
 * answer: a filled assignment goes straight to one member, while null leaves the work to a plan.
 * Doubt between new and modify goes to modify. If the change needs a knowledge base that the
 * member can't read, assignment has to be null, so that the plan can raise it with the user.
 */
export const followUpRequest = (
  { userText, attachments, _earlierGoals }: RoundCheckpoint,
  previous: TeamHistoryEntry,
  { headings, text }: Delivered,
  readers: readonly string[],
): string =>
  lines(
    `【用户本轮要求】${userText}`,
    labelled('【用户本轮附件】', attachments.map(({ name }) => name).join('、')),
    `【上一轮${previous.status === 'stopped' ? '被中途停止' : '已完成'}的用户需求】${previous.userText ?? ''}`,
    earlierGoalsLines(_earlierGoals),
    `【上一轮最终交付文件】${previous.finalFile || '（无文件）'}`,
    deliveredBeside(previous),
    labelled('【上一轮成果的各级标题】', headings.join('；')),
    labelled('【上一轮成果正文（供回答过程问题）】\n', beginningOf(text, QUOTED_CHARS)) ?? '',
    '请先判断用户本轮的消息属于下面哪一类。消息里提到的条款、附件、表格、编号或名称，先到上一轮成果里找：找得到就不是 new。',
    '· new = 用户要的是另一件事，与上一轮的成果明显无关（例如：另一个项目或工地的文件、另一种文件），或者要修改的是本轮附件，而不是上一轮的成果；会另写新文件，上一轮的文件保持不变。',
    '· question = 用户只是询问上一轮任务的过程或结果（例如：为什么这样做、某件事做对了没有、结果对不对）；直接回答即可，不要再拆解或派发。',
    '· modify = 用户要修改或纠正上一轮成果，或要以它为依据另做一份（摘要、翻译、汇报稿）。改动很小（改几处文字或数字，增删一条或一段，原样接上一份现成的文件），' +
      '一名成员一次就能改好，也没有要用户决定的事时，在 assignment 里写明由谁改、怎么改，软件马上让他去改，不再另做计划；否则 assignment 必须为 null。',
    '· memory = 用户要改变你的记忆规则或工作方式（例如：以后视频文案先给我审核；以后找图用关键词搜索、不用视觉识别）；' +
      '把它整理成一条记忆规则请用户确认，不执行任何具体任务。',
    '拿不准是 new 还是 modify 时，填 modify。',
    CHANGES_RULE,
    `${readersLine(readers)}改动需要依据知识库、而成员读不到时，assignment 填 null。`,
    STOP_IS_AN_ANSWER,
    '返回 JSON 形如：',
    JSON.stringify({
      type: 'question|modify|memory|new',
      answer: 'question 时：依据上一轮成果和记忆，给用户的直接、简短的回答',
      memoryRule: 'memory 时：一条清晰、可复用的规则',
      report: '简要说明你的判断',
      instruction: 'modify 时：具体的修改指令',
      assignment: {
        memberId: '名册里的成员 id',
        task: '具体的修改指令，写明改哪里、改成什么',
        makes: 'chapter（改动或新增文档的一部分）|apart（另一份独立的文件）',
        changes: [PLACES],
        deliverables: ['交付物'],
      },
    }),
  )

/**
 * The outer object is written by hand so that optional fields can be put in with their own commas;
 * each assignment goes through JSON.stringify. With all three flags false, changes,
 * changedAttachment and begin are missing. Each flag has to agree with the rule that planRequest
 * adds for its field, or the model sees a field without its explanation.
 */
const planTemplate = (isChange: boolean, hasAttachment: boolean, mayBegin: boolean): string => `{
  "plan": "整体分析与拆解思路",
  "pmFirst": null,
  "memberFirst": null,${hasAttachment ? '\n  "changedAttachment": null,' : ''}
  "report": "给用户看的任务执行报告：调用哪些主业务Agent、先后顺序、各自与总计的预计耗时、关键交付物",
  "assignments": [${JSON.stringify({
    memberId: '名册里的成员 id',
    task: '明确的子任务指令',
    makes: 'chapter|remarks|whole|apart',
    ...(isChange && { changes: [PLACES] }),
    dependsOn: ['必须基于其成果文件才能继续的其它成员 id；没有则为 []'],
    deliverables: ['交付物'],
    scope: '工作范围：只做什么，绝不扩大（可为空）',
    forbidden: ['绝不能执行的操作，例如：不得真实录屏、不得调用无关技能、不得生成多余文件'],
    estimate: '预计耗时，例如：约 10 分钟',
    note: '备注（可为空）',
  })}],
  "openQuestions": ["拆解或计划里需要用户决定的不明确项，每条一个清楚的问题（例如：两版口播文案用哪一版、两张封面图用哪一张）；没有则为 []"]${mayBegin ? ',\n  "begin": false' : ''}
}`

/**
 * Goes with the begin field of the template, which is offered only after a plan has been turned
 * down and no order to begin has been given.
 */
const BEGIN_RULE =
  '关于 begin：用户最后那条调整里已经明说现在就开始执行、不必再给他看计划时，才填 true；没有明说就填 false。'

/**
 * Takes the place of the begin rule once the user has ordered the start. Open questions would hold
 * members back for an answer that won't come, so doubts go into the report instead.
 */
const ORDERED_RULE =
  '用户已经要求开始执行，不会再回答问题：openQuestions 填 []，拿不准的事项按最稳妥的理解决定，并写进 report。'

/**
 * The fields depend on one another. A memberFirst member must also be in assignments with an empty
 * dependsOn, and whoever works from its contract must list it there; otherwise they could start
 * before the contract exists. Chapters are put together in the order of assignments, so that order
 * counts even where members work in parallel.
 */
const PLAN_RULES = lines(
  '要求：assignments 不能为空，每个 memberId 必须取自名册；只派发用户要求范围内确实需要的成员（用户说不要某项产出，就不派发对应成员）；' +
    '每条 task 必须具体、可执行；scope 写明只做什么，forbidden 写明绝不做什么；任务里的名词和关键词是内容主题，不是要执行的动作' +
    '（例如「录屏介绍」是制作这个主题的内容，应把「不得真实录屏、不得启动摄像头或麦克风」写入 forbidden）；' +
    '凡是你拿不准、需要用户决定的事项都要列入 openQuestions，因为用户确认之前系统不会执行相关成员；确实没有不明确项才填 []。',
  '关于 dependsOn（重要）：①只有当某成员必须拿到另一成员的成果文件才能继续时，才把后者的 id 写入它的 dependsOn；' +
    '②存在明确先后链条时必须用 dependsOn 锁定（例如：各章节编写成员并行，排版成员依赖全部编写成员，审核成员依赖排版成员），' +
    '不得跳步，前一步未完成不得开始后一步；③相互独立、可以并行的成员填 []，绝不要只为了排顺序而填写依赖。',
  '关于 makes（重要）：写明该成员交出的是什么，软件据此组装最终文档。chapter = 文档的一部分，按 assignments 的顺序排列；' +
    'whole = 把其它成员的成果整合、排版或通读修改后的整份文档；remarks = 审核、检查意见，只给用户看，不进入文档；' +
    'apart = 另一份独立的文件（例如摘要、翻译、汇报稿），不改动主文档。',
  '关于 pmFirst（重要）：只有当你必须先独立产出一份前置文件（大纲、框架、分析报告）、经用户确认后才能派发成员时，才填写 pmFirst，' +
    '格式为 {"task": "你先做什么", "deliverable": "文件名"}；否则必须为 null。如果 report 里写了由你先独立完成某份文件，就必须填写 pmFirst，' +
    '系统才会按「你先做 → 用户确认 → 再派发成员」的顺序执行。',
  '关于 memberFirst（重要）：只有当某一位成员必须先产出锁定契约文件（详细实施方案或大纲，例如工程方案的「方案大纲-锁定.txt」、' +
    '视频的「文案-定稿-锁定.txt」），经你复核、用户审核通过后其余成员严格照此执行时，才填写 memberFirst，' +
    '格式为 {"memberId": "名册里的成员 id", "deliverable": "契约文件名"}；否则必须为 null。填写时：①该成员也必须出现在 assignments 里，' +
    '且 dependsOn 为空；②所有依据契约工作的成员，dependsOn 里都必须有该成员的 id，其 task 必须写明严格按锁定契约文件执行，不得修改、不得自行发挥。',
)

/**
 * Tells three cases apart: a file name for changing the attachment itself, an object with newName
 * for a new file in its layout, and null when the attachment is merely a source.
 */
const CHANGED_ATTACHMENT_RULE =
  '关于 changedAttachment（重要）：只有当用户要的就是修改某个附件本身、交回改好的这份附件时，才填写它的文件名，软件会把各成员的改动并入它的副本；' +
  '要照某个附件的样子另做一份时（例如照一月的表做二月的），写成 {"file": "附件的文件名", "newName": "新文件名"}，其版式会保留；' +
  '以附件为依据另写文件（方案、摘要、翻译、回复、审核意见等）时，必须为 null。'

interface Planning {
  /** The members that can search knowledge bases. */
  readers: readonly string[]
  /** The plan that the user has just wanted otherwise, by its assignments. */
  refused: readonly string[]
  /** The user has bid to begin. */
  isOrdered: boolean
}

/**
 * A non-empty _modifyNote switches on the context, the changes field and its rule together. With
 * two refused assignments and isOrdered false, the template has begin and BEGIN_RULE follows; with
 * isOrdered true, ORDERED_RULE stands instead and begin is gone. Without refused assignments,
 * numberedLines gives an empty text and the earlier plan is left out.
 */
export const planRequest = (round: RoundCheckpoint, { readers, refused, isOrdered }: Planning): string =>
  lines(
    `【用户任务】${round.userText}`,
    labelled('【用户附件】', round.attachments.map(({ name }) => name).join('、')),
    earlierGoalsLines(round._earlierGoals),
    round._modifyNote !== '' && modificationContext(round),
    labelled(
      '【上一版计划（用户看过后提出了最后那条调整：据此修改，没有提到的分工保持不变）】\n',
      numberedLines(refused),
    ),
    '请分析用户任务，拆解为子任务并派发给合适的主业务Agent，形成一份「任务执行报告」供用户确认。',
    '【经验指导】永久记忆里相同或类似任务的成功做法（包括经多轮修改后令用户满意的流程）可以用来指导方法；但每个子任务都必须以用户本次给出的' +
      '最新项目名称、文件和视频素材为准，先核对素材是否已更新，绝不照搬旧的文件路径或旧成品。',
    '返回 JSON 形如：',
    planTemplate(round._modifyNote !== '', mayChangeAttachment(round), refused.length > 0 && !isOrdered),
    PLAN_RULES,
    round._modifyNote !== '' && CHANGES_RULE,
    mayChangeAttachment(round) && CHANGED_ATTACHMENT_RULE,
    readersLine(readers) + knowledgeRule(),
    isOrdered ? ORDERED_RULE : refused.length > 0 && BEGIN_RULE,
    STOP_IS_AN_ANSWER,
  )

/** A round that goes on with a deliverable changes that. */
const mayChangeAttachment = ({ attachments, prevHistory }: RoundCheckpoint): boolean =>
  attachments.length > 0 && !prevHistory?.finalFile

/**
 * The empty first part sets the block off by a blank line. What an unfinished round still lacks is
 * asked for only if isUnfinished is set. The fallback to an empty text is needed there because
 * labelled gives undefined without an outcome, and joining that with + would print the word
 * "undefined".
 */
const modificationContext = ({ _modifyNote, prevHistory }: RoundCheckpoint): string =>
  lines(
    '',
    '【本轮性质】本轮是对上一轮成果的修改，不是从头开始（除非用户点了「新建」）。',
    `【修改意见（必须逐条落实，并明确多Agent执行的先后/并行逻辑）】${_modifyNote}`,
    prevHistory?.isUnfinished &&
      `【上一轮${prevHistory.status === 'stopped' ? '被中途停止' : '没有全部完成'}】其任务是：${prevHistory.userText}。已有的成果都在上一轮最终交付文件里，还缺的部分本轮必须补齐。` +
        (labelled('它结束时的情况：\n', prevHistory.outcome) ?? ''),
    labelled('【上一轮最终交付文件（在其基础上修改，不要推倒重来）】', prevHistory?.finalFile),
    prevHistory && deliveredBeside(prevHistory),
    '【流程要求】只派发确实要改动的成员，没有提到的内容保持不变。memberFirst 填 null：只有本轮要由几名成员按同一份新方案分头重写时，才先出新的锁定契约，' +
      '即使你的角色规则要求每次都先出契约。',
  )

/**
 * Unknown members are named if there are any; otherwise the reply counts as unreadable or without
 * assignments. The first request is repeated whole, while the failed reply is cut to 500
 * characters, enough to show the mistake without crowding out the task.
 */
export const planRetryRequest = (firstRequest: string, reply: string, unassigned: readonly string[]): string =>
  lines(
    firstRequest,
    '',
    unassigned.length > 0
      ? `【重要更正】你上一次的计划里，这些成员不在名册中，派给他们的任务无人执行：${unassigned.join('、')}。请把这些任务改派给名册里的成员，并重新给出完整的计划。`
      : '【重要更正】你上一次的输出不是合法 JSON（或缺少非空的 assignments 列表），无法解析，已作废。',
    `你上一次的输出（供你发现错误）：${truncate(reply, 500)}`,
    '请只输出一个完整、合法的 JSON 对象：不要解释，不要代码围栏，不要漏掉引号、逗号或括号；assignments 必须是非空列表，每个 memberId 必须取自名册。',
  )

interface FirstWork {
  goal: string
  /** Where its file is to be. */
  folder: string
  task: string
  /**
   * May be empty; the request then falls back to a general name in the user's language.
   */
  deliverable: string
}

/**
 * The sign decides how the work comes back. With one, the text is handed in between two marks in
 * the answer, and folder isn't mentioned; without one, the manager is told to write a file into
 * folder and give its path.
 */
export const pmFirstRequest = (
  team: TeamRecord,
  { goal, folder, task, deliverable }: FirstWork,
  { sign = '' } = {},
): string =>
  lines(
    `你是多Agent群团队「${team.name}」的项目经理。请独立完成下面的事，成果交用户审核；此步不派发任何主业务Agent，由你亲自完成。`,
    `【要独立完成的事】${task}`,
    `【用户总体目标】${goal}`,
    `【产出文件名】${deliverable || bilingual('前置成果', 'First-result')}`,
    sign
      ? `请把成果的完整正文写在回复里：${handInRule(sign)}`
      : `请把成果写成文件（如 docx 或 md），保存到本轮输出目录（${folder}），然后输出该文件的完整路径，并简要说明其要点，供用户审核。`,
  )

/**
 * The answer carries both a verdict for the user and openQuestions, so a contract can be ok and
 * still leave something to decide. A text over 30,000 characters is marked as a beginning, lest
 * the rest be reported as missing.
 */
export const contractReviewRequest = (
  team: TeamRecord,
  goal: string,
  contract: { author: string; path: string; text: string },
): string =>
  lines(
    `你是多Agent群团队「${team.name}」的项目经理。主业务Agent「${contract.author}」已产出锁定契约文件，请复核它是否覆盖了用户的要求与特效需求，再交用户审核。`,
    `【用户总体要求】${goal}`,
    `【契约文件】${contract.path}`,
    `【契约正文】\n${beginningOf(contract.text, REVIEWED_CHARS) || '（无法读取正文，按文件名判断）'}`,
    '返回 JSON：{"ok": true 或 false, "summary": "给用户的简短结论：契约覆盖了哪些要点、有无遗漏", "problem": "ok 为 false 时写明缺失项，否则留空", ' +
      '"openQuestions": ["契约里需要用户决定的事项，每条一个清楚的问题（例如：两版口播文案用哪一版）；没有则为 []"]}',
  )

interface SaidAbout {
  goal: string
  /**
   * Shown so that a short reply can be understood as an answer to one of them; an empty list drops
   * the line.
   */
  openQuestions: readonly string[]
  /** What waits for the user. */
  plan?: string
  /** Of somebody else than who has given the goal, it must be known first whether he speaks of that at all. */
  isFromAnother: boolean
}

/**
 * Without about, the message counts as the user's own and no task is quoted. From another person,
 * isForTask is asked for first and the stop rule is left out, so that the request doesn't invite a
 * bare stop from somebody who hasn't given the task. Finished members belong in targetMemberIds
 * too, since later ones build on their work; an empty list means everyone. With newMemberId set,
 * targetMemberIds names those who are replaced.
 */
export const adjustmentRequest = (message: string, statusLines: string, about?: SaidAbout): string =>
  lines(
    `【用户过程调整要求】${message}`,
    about?.isFromAnother
      ? '这条消息来自群里的另一个人，不是下达当前任务的人。请先判断它是否针对当前任务：更正或补充任务的要求、回答下面的问题，都算；' +
          '打听别的事、另一位客户的咨询或联系方式、另一项任务，都不算，isForTask 填 false。'
      : '这是用户最新的直接指令，优先级高于最初的指令；两者冲突时以用户的这条建议为准，不必再反问。',
    about && `【当前任务】${about.goal}`,
    about && labelled('【正在等用户回答的问题】', about.openQuestions.join('；')),
    about && labelled('【正在等用户确认的计划】', about.plan),
    `【当前执行状态】\n${statusLines}`,
    '请判断是否需要调整某些主业务Agent的方向或内容。只是询问进展或情况、没有提出要求时，action 填 question，并在 summary 里回答。' +
      '只有感谢、寒暄这样不涉及工作的话，才填 acknowledge。',
    !about?.isFromAnother && STOP_IS_AN_ANSWER,
    `返回 JSON：{${about?.isFromAnother ? '"isForTask": true 或 false, ' : ''}"action": "acknowledge|adjust|question", "summary": "给用户的简短回复，只说 targetMemberIds 里的成员要做的改动", "targetMemberIds": ["成果里有这次要改之处的全部成员 id：已经完成（done）的也必须写上，软件会让他们先改好，再轮到后面的成员；空列表表示全部成员"], ` +
      '"correction": "给这些成员的修改指令（action 为 adjust 时必填）", ' +
      '"newMemberId": "用户要换人时：接手的成员 id，此时 targetMemberIds 写被换下的成员；不换人则为空"}',
  )
