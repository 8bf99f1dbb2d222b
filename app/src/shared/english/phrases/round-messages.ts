/** What the platform writes into a team's chat, from a goal's pre-review to the members' results. */
import type { MessageForms } from '../phrase'

/**
 * The keys sort the messages by kind, and within a kind the order of forms matters wherever one
 * text fits several. With 产出文件, the form that ends in a file count comes first, then the one
 * ending in 等, then the bare {names}, which would otherwise take "a.docx 等，共 12 个文件" whole as
 * names instead of giving {1} = a.docx and {2} = 12. In the same way fixed sentences precede the
 * {rest} form that shares their opening, as under revise. A \n belongs to the text on both sides.
 * Replies quoted in English, such as "start over" for 新建, keep one wording throughout, since
 * readers are told to type them.
 */
export const roundMessages: MessageForms = {
  // What the buttons above the input send.
  task: [
    ['请开始执行，先出任务执行报告给我确认。', 'Please begin, and show me your plan first.'],
    ['请汇报当前各主业务Agent的进展。', "Please report each member's progress."],
    ['请停止本轮执行。', 'Please stop this round.'],
  ],
  preReview: [
    [
      '🧪 正在预审你的任务（先本地硬规则 0 token 判断，再做小模型语义预检）…',
      '🧪 Checking your task: first by fixed rules (0 tokens), then with a model…',
    ],
    ['⚠️ 任务预审发现问题，先跟你确认后再执行：', '⚠️ The pre-review found a problem. Nothing runs until it is settled:'],
    [
      '任务要求过短，请补充具体要做什么、要交付什么。',
      'The task is too short. Say what is to be done and what is to be delivered.',
    ],
    [
      '任务里同时出现「并行」与「先后/串行」的要求，逻辑可能冲突。请明确：哪些步骤可以并行、哪些步骤有先后依赖。',
      'The task asks for work both in parallel and in sequence. Say which steps can run side by side and which must wait for others.',
    ],
    [
      '请修改任务要求后重新发送；若确认无误，请回复「按原要求执行」。',
      'Change the task and send it again. If it is right as it stands, reply "run as is".',
    ],
    [
      '✅ 任务预审通过，已交给项目经理开始拆解执行。',
      '✅ The task has passed the pre-review. The project manager takes over.',
    ],
    [
      '任务预审没有得出明确结论，已照原样交给项目经理开始拆解执行。',
      'The pre-review came to no clear result. The project manager takes the task over as it is.',
    ],
  ],
  ack: [
    [
      '收到。这是「新建任务」，我直接做任务分析拆解（不再判断上一轮）。',
      "Got it. This is a new task, so I'll plan it without regard to the last round.",
    ],
    [
      '收到。我先看这是不是对上一轮成果的修改或跟进；要做全新的任务，请以「新建任务：」开头发送。',
      `Got it. I'll first see whether this is about the last round. For a fresh task, begin with "New task:".`,
    ],
    ['收到。我先分析任务，再制定执行计划。', "Got it. I'll analyse the task, then draw up a plan."],
    [
      '收到「继续执行」。我已识别上次中断的任务，将按之前锁定的契约从中断处继续（已完成的部分不重做）。',
      "Got it. I'll resume the interrupted task as agreed. Finished work won't be redone.",
    ],
    ['收到，开始执行。过程节点我会实时上报到群里。', "Got it, starting now. I'll report my progress here."],
    ['我的理解（请项目经理核对）：{rest}', 'My understanding (for the project manager to check): {1}'],
    [
      '收到过程调整要求，我评估后跟进（不会中断整轮；要停止整轮请单独发送「停止」）。',
      `Got your change. I'll assess it and follow up while the round goes on. To end the round, send just "stop".`,
    ],
    ['收到，我先看一下。', "Got it. I'll have a look."],
    [
      '收到。我先看这条消息是不是针对正在执行的任务。',
      "Got it. I'll first see whether this is about the task at hand.",
    ],
    ['收到，这条要求会并入正在制定的计划。', 'Got it. This joins the plan that I am drawing up.'],
    [
      '收到。本轮正在检查并交付成果，完成后我马上按这条要求继续修改。',
      "Got it. This round is being delivered. I'll make your change right after that.",
    ],
    ['✅ 契约已锁定，其余业务Agent 开始按契约执行。', '✅ The contract is locked. The other members now work to it.'],
    [
      '✅ 契约已锁定，其余业务Agent 开始按契约执行。（已采纳你的答复：{rest}）',
      '✅ The contract is locked. The other members now work to it, with your answer: {1}',
    ],
  ],
  plan: [
    ['【任务执行报告】', 'Plan of work'],
    ['计划调用 {n} 个主业务Agent，执行先后顺序：', '{1} members will work, in this order:'],
    [
      '【需要你确认的不明确项（确认前不会执行相关 Agent）】',
      'Questions for you (no member starts until they are answered)',
    ],
    [
      '{n}. 「{name}」要等「{name}」的成果，但本群现在没有这个能工作的成员：是否不等它就开始？',
      '{1}. "{2}" is to wait for "{3}", who is no member of this team who can work now. Should it begin without that?',
    ],
    [
      '{n}. 「{name}」不是本群现在能工作的成员，这项任务没有人做：{text}。由谁来做，还是不做？',
      '{1}. "{2}" is no member of this team who can work now, so nobody does this: {3}. Who should, or is it dropped?',
    ],
    [
      '{n}. 要修改的附件不止一份（{names}），一轮只能改好一份：先改哪一份？',
      '{1}. There are several attachments to change ({2}), and a round changes one. Which one first?',
    ],
    [
      '计划没有说清这些成员交出的是什么，先按文档的一章处理：{names}。',
      'The plan does not say clearly what these members make, so each counts as a chapter of the document: {1}.',
    ],
    [
      '本轮修改附件《{name}》：改动写进它的副本，原文件保持不变。',
      'This round changes the attachment "{1}". The changes go into a copy, and your file stays as it is.',
    ],
    ['【执行依赖关系】', 'Dependencies'],
    ['{n}. {name} —— 🔗 串联（依赖：{names} 的成果）', '{1}. {2} — 🔗 in sequence (builds on {3})'],
    ['{n}. {name} —— 🔗 串联（其成果被后续成员依赖）', '{1}. {2} — 🔗 in sequence (others build on it)'],
    ['{n}. {name} —— ⚡ 并联（独立，可并行）', '{1}. {2} — ⚡ in parallel (independent)'],
    ['{n}. {name} —— {name}（预计 {name}）', '{1}. {2} — {3} (estimate: {4})'],
    ['{n}. {name} —— {name}', '{1}. {2} — {3}'],
    ['请确认是否按此计划执行。', 'Please confirm this plan.'],
    [
      '建议把这条记入本群项目经理的永久记忆（只记方法，不记文件路径）：\n{rest}',
      "I suggest adding this to the project manager's permanent memory (methods only, no file paths):\n{1}",
    ],
    [
      '📋 前置成果已完成，请审核确认后再进入编制阶段：',
      '📋 The groundwork is done. Please review and confirm it before the members begin:',
    ],
    ['📎 前置文件：{name}', '📎 Groundwork file: {1}'],
    [
      '📄 锁定契约已完成，请审核（通过后其余业务Agent 严格按此执行）：',
      '📄 The contract is ready for your review. Once you approve it, the other members follow it strictly:',
    ],
    [
      '📄 锁定契约已写好，以下是项目经理的复核意见，请审核（通过后其余业务Agent 严格按此执行）：',
      '📄 The contract is written. Please review it with what the project manager says of it. Once you approve it, the other members follow it strictly:',
    ],
    ['契约已完成', 'The contract is written.'],
    ['⚠️ 项目经理认为契约还没有达到要求。', '⚠️ The project manager finds that the contract does not meet the goal yet.'],
    ['📎 契约文件：{name}', '📎 Contract file: {1}'],
    ['【契约正文】', 'The contract:'],
    ['…（其余部分见契约文件）', '… (the rest is in the contract file)'],
    ['（无法显示，请打开契约文件）', '(It cannot be shown here. Please open the contract file.)'],
  ],
  assign: [
    ['✅ 计划已确认，开始执行。分工：{names}。', '✅ The plan is confirmed and work begins: {1}.'],
    [
      '✅ 这是一处小改动，不另做计划，马上开始。分工：{names}。',
      '✅ This is a small change, which needs no plan. Work begins: {1}.',
    ],
    [
      '@{name} 请先执行：独立产出锁定契约文件「{name}」（详细实施方案：大纲/内容/分工/验收标准），供其余业务Agent 严格照此执行。',
      '@{1} First, please write the contract "{2}" on your own: a detailed plan with outline, content, division of work and acceptance criteria, for the other members to follow strictly.',
    ],
    ['@{name} 请先执行：{text}', '@{1} First, please do this: {2}'],
    ['@{name} 请执行：{text}', '@{1} Your assignment: {2}'],
    ['交付要求：{names}', 'Deliverables: {1}'],
    ['备注：{rest}', 'Note: {1}'],
  ],
  progress: [
    [
      '🧠 正在分析任务、拆解子任务并制定执行计划（结合永久记忆里的经验优先指导）…',
      '🧠 Analysing the task and drawing up a plan, guided by the permanent memory…',
    ],
    ['已收到你的调整意见，我重新制定执行计划…', "Got your feedback. I'm drawing up a new plan…"],
    [
      '🔨 我先独立完成前置任务：{rest}（此步不派发主业务Agent，预计需几分钟，请稍候）',
      "🔨 I'll do the groundwork myself first: {1} (no member is involved; this may take a few minutes)",
    ],
    [
      '已收到前置成果的调整意见，将把它带入后续编制要求。',
      "Got your feedback on the groundwork. I'll pass it on to the members.",
    ],
    [
      '🔒 先由 @{name} 独立产出锁定契约「{name}」（详细实施方案），此步不派发其它业务Agent。',
      '🔒 First @{1} writes the contract "{2}", a detailed plan of work. The other members wait.',
    ],
    [
      '▶ {name} 开始第 {n} 步：本地直呼（未调用模型）（本地直呼 · 0 token）',
      '▶ {1} starts step {2}: local command (0 tokens)',
    ],
    ['▶ {name} 开始第 {n} 步：{name}（本地直呼 · 0 token）', '▶ {1} starts step {2}: {3} (local command · 0 tokens)'],
    ['▶ {name} 开始第 {n} 步：{name}', '▶ {1} starts step {2}: {3}'],
    ['⏸ {name} 的执行正在停止…', '⏸ {1} is stopping…'],
    ['✔ {name} 第 {n} 步完成：{output}', '✔ {1} finished step {2}: {3}'],
    ['✔ {name} 第 {n} 步完成', '✔ {1} finished step {2}'],
    // Half a reason can't be translated, and the next message gives all of it.
    ['✘ {name} 第 {n} 步失败：{rest}…', '✘ {1} failed at step {2}'],
    ['✘ {name} 第 {n} 步失败：{why}', '✘ {1} failed at step {2}: {3}'],
    ['✘ {name} 第 {n} 步失败', '✘ {1} failed at step {2}'],
    ['🔍 成员都已收工，正在检查并交付成果…', '🔍 All members have finished. Checking and delivering their results…'],
  ],
  deliver: [
    ['成果汇报：{output}', 'Result: {1}'],
    ['成果汇报（本地直呼 · 0 token）：{output}', 'Result (local command · 0 tokens): {1}'],
    ['📎 产出文件：{names} 等，共 {n} 个文件', '📎 Files: {1} and others, {2} in all'],
    // In older chats.
    ['📎 产出文件：{names} 等', '📎 Files: {1} and more'],
    ['📎 产出文件：{names}', '📎 Files: {1}'],
  ],
  inspect: [
    ['答：（项目经理没有写出回答，请再问一次）', 'Answer: (The project manager has written none: please ask again.)'],
    // In chats that an earlier version has stored.
    ['答：{rest}', 'Answer: {1}'],
    ['当前进展（实时，未调模型）：', 'Progress right now (no model was asked):'],
    ['· {name}：{name}｜任务：{text}', '· {1}: {2} | Task: {3}'],
    ['（尚无已派发的子任务）', '(Nothing has been assigned yet)'],
    ['已用 {n}分{n}秒。', 'Elapsed: {1} min {2} s.'],
    ['已用 {n}秒。', 'Elapsed: {1} s.'],
    [
      '⏳ 等你确认：回复「确认执行」即继续；要调整或回答问题，请直接回复。',
      '⏳ Waiting for you: reply "confirm" to go on. To answer a question or change something, just reply with that.',
    ],
    ['正在制定执行计划。', 'The plan is being drawn up.'],
    [
      '正在等你确认：回复「确认执行」即继续，要调整请直接回复意见。',
      'The team waits for you: reply "confirm" to go on, or say what to change.',
    ],
    ['成员都已收工，正在检查并交付成果。', 'All members have finished. Their results are being checked and delivered.'],
    ['任务正在预审，还没有开始执行。', 'The task is in its pre-review. No work has begun.'],
    [
      '任务预审发现问题，还没有开始执行。请修改要求后重新发送；若确认无误，请回复「按原要求执行」。',
      'The pre-review found a problem, so no work has begun. Change the task and send it again. If it is right as it stands, reply "run as is".',
    ],
    ['⚠️ 上次任务的预审被中断了。', '⚠️ The pre-review of your last task was interrupted.'],
    [
      '「{text}」还没有开始执行。回复「按原要求执行」就开始；要调整请直接回复意见。',
      'No work on "{1}" has begun. Reply "run as is" to begin, or say what to change.',
    ],
    ['上次任务「{text}」因中断未完成：', 'The last task, "{1}", was interrupted:'],
    [
      '回复「继续执行」从中断处继续，回复「新建」则重新开始。',
      'Reply "continue" to resume it where it stopped, or "start over" to begin it afresh.',
    ],
    ['本群当前没有正在执行的任务。请直接发送要做的事。', 'This team has nothing to do right now. Just send it a task.'],
    ['本群当前没有正在执行的任务。', 'This team has nothing to do right now.'],
    [
      '本群当前没有正在执行的任务。上一轮「{text}」已完成。',
      'This team has nothing to do right now. The last task, "{1}", is done.',
    ],
    [
      '本群当前没有正在执行的任务。上一轮「{text}」未成功。',
      'This team has nothing to do right now. The last task, "{1}", has failed.',
    ],
    [
      '本群当前没有正在执行的任务。上一轮「{text}」已停止。',
      'This team has nothing to do right now. The last task, "{1}", was stopped.',
    ],
    ['📄 交付文件：{name}', '📄 Delivered file: {1}'],
    ['好的，刚才的任务不再执行。', "All right, that task won't be run."],
    [
      '好的。请把新任务的要求写在「新建任务：」后面发送。',
      'All right. Send the new task with "New task:" in front of it.',
    ],
    ['收到，这条要求已并入正在预审的任务。', 'Got it. This joins the task in its pre-review.'],
    [
      '上次中断的任务「{text}」还没有完成，这条要求是接着做它吗？',
      'The interrupted task, "{1}", is not finished. Is this about going on with it?',
    ],
    [
      '上次中断的任务「{text}」在另一个项目（{name}）里，还没有完成，这条要求不会并入那里。',
      'The interrupted task, "{1}", belongs to another project ({2}) and is not finished. This will not join it.',
    ],
    [
      '回复「新建」就放弃它，在当前项目里执行这条要求；回复「继续执行」就先接着做它。',
      'Reply "start over" to give it up and take this as a task of the open project, or "continue" to go on with it first.',
    ],
    [
      '回复「继续执行」就接着做，并带上这条要求；回复「新建」就放弃它，把这条要求当作新任务。',
      'Reply "continue" to go on with it and include this, or "start over" to give it up and take this as a new task.',
    ],
    [
      '这是一项新任务，与上一轮的成果无关：另写新文件，上一轮的文件保持不变。',
      "This is a new task and gets a new file. The last round's file stays as it is.",
    ],
    [
      '这条要求针对上一轮的成果：在「{name}」的基础上继续。要做全新的任务，请发送「停止」，再以「新建任务：」开头发送。',
      'This is about the last result, so I go on from "{1}". For a fresh task, send "stop", and then the task with "New task:" in front.',
    ],
    [
      '没能判断这是不是一项新任务，先当作对上一轮成果的要求：在「{name}」的基础上继续。要做全新的任务，请发送「停止」，再以「新建任务：」开头发送。',
      'I could not tell whether this is a new task. I take it to be about the last result and go on from "{1}". For a fresh task, send "stop", and then the task with "New task:" in front.',
    ],
    [
      '上一轮已停止，这条要求按新任务处理；上一轮留下的「{name}」保持不变。',
      'The last round was stopped, so this is taken as a new task. "{1}", which that round has left, stays as it is.',
    ],
    [
      '「{text}」没有并入正在执行的任务「{text}」。请等它完成后再发送一次。',
      '"{1}" does not join the task at hand, "{2}". Please send it again once that is done.',
    ],
    [
      '「{text}」没有并入正在执行的任务「{text}」。它现在已经结束，请再发送一次。',
      '"{1}" did not join the task "{2}", which has ended by now. Please send it again.',
    ],
    [
      '「{text}」没有并入上次中断的任务「{text}」。回复「继续执行」就接着做它，请等它完成后再发送一次；要放弃它，请以「新建任务：」开头发送。',
      '"{1}" does not join the interrupted task "{2}". Reply "continue" to go on with that, and send this again once it is done. To give it up, begin with "New task:".',
    ],
    ['过程调整：已收到并纳入跟进。', 'Change: noted, and it will be followed up.'],
    [
      '过程调整：没能确定要怎样调整，已把你的原话转告：{names}。',
      'Change: it is not clear what to adjust, so your own words have gone to {1}.',
    ],
    ['过程调整：{rest}', 'Change: {1}'],
    ['由这些成员落实：{names}。', 'Carried out by: {1}.'],
  ],
  revise: [
    [
      '@{name} 没有找到你的成果：{names}。请现在交出完整内容。',
      "@{1} Your work isn't there: {2}. Please hand it in completely now.",
    ],
    [
      '@{name} 用户提出了新的要求，请在已有成果上落实：\n{rest}',
      '@{1} The user has asked for something else. Please work it into what you have:\n{2}',
    ],
    // In older chats.
    [
      '@{name} 过程巡检发现偏离\n请【在上一版成果基础上修改，不得推倒重来】按以下要求重新执行：\n{rest}',
      "@{1} Your work needs a correction.\nRevise your last version as follows; don't start over:\n{2}",
    ],
    [
      '@{name} 契约未通过审核，请按意见修改后重新生成：\n请按修改意见重新生成契约',
      '@{1} The contract was not approved. Please write it again.',
    ],
    [
      '@{name} 契约未通过审核，请按意见修改后重新生成：\n{rest}',
      '@{1} The contract was not approved. Please revise it as follows:\n{2}',
    ],
  ],
  system: [
    [
      '本轮启动｜并发 {n} 个主业务Agent｜本群模型调用：项目经理 1 次拆解 + 若干次巡检/复核/汇总；主业务 Agent 执行按其自身配置计费（命中「本地直呼」的步骤仍为 0 token）。',
      'Round started | Up to {1} members at a time | The project manager makes one model call to plan and a few to check, review and merge. Members use their own models; local commands cost 0 tokens.',
    ],
    [
      '⏱️ 检测到长任务（大篇幅/图文表/图件），已自动把单个成员超时放宽到 120 分钟。',
      "⏱️ This is a long task (many pages, figures or drawings), so each member's time limit is raised to 120 minutes.",
    ],
    [
      '⚠️ 上次任务因中断未完成。回复「继续执行」可按已锁定契约从中断处继续；回复「新建」则重新开始。',
      '⚠️ The last task was interrupted. Reply "continue" to resume it where it stopped, or "start over" to begin it afresh.',
    ],
    [
      '🔄 正按上次锁定的契约从中断处继续执行剩余步骤（已完成部分不重做）…',
      "🔄 Resuming the remaining steps as agreed. Finished work won't be redone…",
    ],
    [
      '🔄 上次任务中断于计划阶段，重新分析拆解…',
      '🔄 The last task was interrupted during planning. Planning it again…',
    ],
    ['已放弃上次中断的任务。', 'The interrupted task was given up.'],
    ['已放弃上次中断的任务，按本次新要求处理。', 'The interrupted task was given up in favour of your new request.'],
    ['已忽略这条记忆调整。', 'The rule was not added to the memory.'],
    ['✅ 已记入永久记忆：{rest}', '✅ Added to the permanent memory: {1}'],
    [
      '⚠️ 已提示「{name}」其复述疑似跑偏（把禁止项当成要执行的动作），并在其任务里强化了禁止项。',
      '⚠️ "{1}" seems to have taken something forbidden for part of the task. It was warned, and its task now stresses what is forbidden.',
    ],
    [
      '⚠️ 主业务Agent「{name}」同时在其它群执行任务（{teams}），可能影响效率；我会据此协调本群后续派发，并把冲突反馈给相关项目经理。',
      `⚠️ "{1}" is also at work in other teams ({2}), which may slow it down. I'll allow for that here and tell their project managers.`,
    ],
    [
      '⚠️ 检测到依赖关系异常（可能引用了未派发的成员），已自动忽略依赖、按并行执行剩余任务。',
      "⚠️ The plan's dependencies can't be met (one may name a member without an assignment). The remaining tasks run in parallel.",
    ],
    [
      '⏭️ @{name} 的前置成员未成功完成，已跳过其执行（避免在缺失成果上继续出错）。项目经理将在最终复核中如实说明该项。',
      '⏭️ @{1} was skipped, because a member that it builds on has not finished. The final review will say so.',
    ],
    [
      '@{name} 已达本轮纠偏上限（{n} 次），不再重启其进程；项目经理将在最终复核中如实说明该项。',
      "@{1} has reached this round's limit of {2} redos and won't be restarted. The final review will say so.",
    ],
    [
      '（群消息过多：最早的消息已自动裁剪，仅保留最近 {n} 条；任务过程与结果仍完整保存在右侧任务列表）',
      '(The oldest messages were removed; the chat keeps the newest {1}. The task list still holds every process and result.)',
    ],
  ],
}
