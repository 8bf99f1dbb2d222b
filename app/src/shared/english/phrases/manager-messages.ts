/** What the platform writes into a management group's chat. */
import type { MessageForms } from '../phrase'
import { roundEndings } from './round-endings'

/**
 * Forms are grouped by the kind of message. A slot in the Chinese has a name for what it holds,
 * while the English counts slots from the left: in "派发「{name}」失败：{word}" the team is {1} and the
 * reason {2}. Fixed wording stands before an open form that would fit it too, as "修改意见：请重新拆解" does
 * before "修改意见：{rest}"; keep that order when adding some. Under deliver, the lists of roundEndings
 * are flattened by one level into plain pairs, so their keys are lost there. Replies such as
 * "confirm" or "New task:" are only quoted here; nothing in these forms reads them.
 */
export const managerMessages: MessageForms = {
  task: [
    ['修改意见：请重新拆解', 'Sent back: please split the goal again'],
    ['修改意见：{rest}', 'Sent back: {1}'],
    ['✏️ 已对「{name}」提出修改意见：重新规划', '✏️ Sent back to "{1}" for a new plan'],
    ['✏️ 已对「{name}」提出修改意见：{rest}', '✏️ Sent back to "{1}": {2}'],
  ],
  ack: [
    [
      '收到，我先分析你的任务目标，再拆解派发到各多Agent群项目经理执行。',
      "Got it. I'll analyse your goal, then hand its parts to the teams' project managers.",
    ],
    ['收到确认，立即按方案派发到各多Agent群项目经理。', "Confirmed. I'm handing the parts to the teams now."],
    ['收到修改意见，我重新拆解后派发。', "Got your feedback. I'll split the goal again and hand it out."],
    ['收到。我先看这条消息是不是针对这个目标。', "Got it. I'll first see whether this is about the goal."],
    ['收到任务，我马上组织本群执行：{rest}', 'Got it, my team starts right away: {1}'],
    [
      '本群正在执行上一项任务，完成后马上开始这一项。',
      'My team is still at work on its last task. This one comes right after it.',
    ],
    ['收到，我从中断处继续。', 'Got it. My team resumes where it stopped.'],
    ['✅ 已确认「{name}」的执行方案，该群开始执行。', '✅ Confirmed the plan of "{1}". The team goes ahead.'],
    ['✅ 已确认「{name}」的锁定契约，该群开始执行。', '✅ Confirmed the contract of "{1}". The team goes ahead.'],
    ['✅ 已确认「{name}」的前置成果，该群开始执行。', '✅ Confirmed the groundwork of "{1}". The team goes ahead.'],
    ['✅ 已确认「{name}」的记忆规则，该群开始执行。', '✅ Confirmed the memory rule of "{1}". The team goes ahead.'],
    [
      '🪄 已按你的授权，代为确认 {n} 个多Agent群的方案（{names}），全部开始执行。',
      '🪄 On your behalf I have confirmed the plans of {1} teams ({2}). Work begins.',
    ],
  ],
  plan: [
    ['【目标拆解】（无）', 'How the goal is split: (not given)'],
    ['【目标拆解】{rest}', 'How the goal is split: {1}'],
    ['{n}. 「{name}」项目经理：{text}', '{1}. Team "{2}": {3}'],
    [
      '⚠️ 「{name}」不在本管理群，这一部分没有人做：{text}',
      '⚠️ "{1}" is no team of this group, so nobody does this part: {2}',
    ],
    ['📌 「{name}」：并入它正在执行的任务。', '📌 "{1}": joins what the team works on now.'],
    ['📌 「{name}」：针对上次的成果「{name}」。', '📌 "{1}": about its last result, "{2}".'],
    [
      '📌 「{name}」：另写新文件，上次的成果「{name}」保持不变；要在它的基础上修改，请写明文件名再发送一次。',
      '📌 "{1}": gets a new file, and its last result, "{2}", stays as it is. To change that, name the file and send this again.',
    ],
    ['多Agent群「{name}」的项目经理已给出执行方案（待确认）：', 'Team "{1}" asks you to confirm its plan:'],
    ['多Agent群「{name}」的项目经理已给出前置成果（待确认）：', 'Team "{1}" asks you to confirm its groundwork:'],
    ['多Agent群「{name}」的项目经理已给出锁定契约（待确认）：', 'Team "{1}" asks you to confirm its contract:'],
    ['多Agent群「{name}」的项目经理已给出记忆规则（待确认）：', 'Team "{1}" asks you to confirm a memory rule:'],
    [
      '⏳ 请在管理群确认：回复「确认执行」即开始，要调整请直接回复意见。',
      '⏳ Reply "confirm" here to begin, or say what to change.',
    ],
  ],
  assign: [
    ['已派发到「{name}」项目经理：{text}', 'Handed to "{1}": {2}'],
    ['派发「{name}」失败：{word}', 'Could not be handed to "{1}": {2}'],
  ],
  inspect: [
    ['✅ 已确认{names}的方案，开始执行。', '✅ Confirmed the plans of {1}. Work begins.'],
    ['「{text}」答：{rest}', 'On "{1}": {2}'],
    ['已把你的意见转告{names}。', 'Your wish has been passed on to {1}.'],
    [
      '{names}都在等你确认。请写明意见给哪个群；全部同意就回复「确认执行」，派发新目标请以「新建任务：」开头。',
      '{1} all wait for you. Say which team you mean. Reply "confirm" to agree to all, or begin with "New task:" for a new goal.',
    ],
    ['好的。请把新目标写在「新建任务：」后面发送。', 'All right. Send the new goal with "New task:" in front of it.'],
    ['已停止 {n} 个多Agent群的执行。', 'Stopped {1} teams.'],
    ['收到，{names}接着做上次的任务。', 'All right, {1} go on with their last work.'],
    ['已放弃{names}上次中断的任务。', 'The interrupted work of {1} was given up.'],
    [
      '{names}上次的任务因中断未完成。回复「继续执行」从中断处继续，回复「停止」就放弃。',
      'The last work of {1} was interrupted. Reply "continue" to go on with it, or "stop" to give it up.',
    ],
    [
      '{names}上次中断的任务还没有完成。要接着做并带上这条要求，请以「继续，」开头再发一次；要派发新目标，请以「新建任务：」开头发送。',
      'The interrupted work of {1} is not finished. To go on with it and with this wish, send it again with "Continue," in front; begin with "New task:" for a new goal.',
    ],
    [
      '「{text}」没有并入正在等确认的目标「{text}」。请等它完成后再发送一次。',
      '"{1}" does not join the goal that waits to be confirmed, "{2}". Please send it again once that is done.',
    ],
    ['已停止，目标没有派发。', 'Stopped. The goal was not handed out.'],
    ['本管理群当前没有正在执行的目标。', 'This group has nothing to do right now.'],
    [
      '本管理群当前没有正在执行的目标。上一个目标「{text}」已完成。',
      'This group has nothing to do right now. The last goal, "{1}", is reached.',
    ],
    [
      '本管理群当前没有正在执行的目标。上一个目标「{text}」未全部完成。',
      'This group has nothing to do right now. The last goal, "{1}", was not fully reached.',
    ],
    [
      '本管理群当前没有正在执行的目标。上一个目标「{text}」因软件中断未完成。',
      'This group has nothing to do right now. The last goal, "{1}", was cut off when the application ended.',
    ],
    ['正在分析目标，还没有派发。', 'The goal is being analysed. Nothing has been handed out.'],
    [
      '拆解方案在等你确认：回复「确认执行」直接派发；要调整请直接回复意见。',
      'The split waits for you: reply "confirm" to hand it out, or say what to change.',
    ],
    ['【{name}】等你确认：回复「确认执行」即开始', '{1} waits for you: reply "confirm" to begin'],
    ['【{name}】', '{1}'],
  ],
  revise: [
    [
      '多Agent群「{name}」：用户已在群里要求停止本轮（「{rest}」），本群已停止，管理者无需重复执行。',
      `Team "{1}" has stopped at the user's request in its own chat ("{2}"). The manager has nothing to do.`,
    ],
    [
      '多Agent群「{name}」：用户已在群里提了修改建议「{rest}」，本群正在按此跟进（以用户建议为准），管理者无需重复执行或重新派发。',
      'Team "{1}" follows a change that the user asked for in its own chat ("{2}"). The manager need not hand anything out again.',
    ],
  ],
  deliver: [
    ['多Agent群「{name}」本轮已完成（done）', 'Team "{1}" has finished its round'],
    ['多Agent群「{name}」本轮已完成（done）｜最终交付：{name}', 'Team "{1}" has finished its round | Final file: {2}'],
    ['多Agent群「{name}」本轮已部分完成（done）', 'Team "{1}" has finished its round in part'],
    [
      '多Agent群「{name}」本轮已部分完成（done）｜最终交付：{name}',
      'Team "{1}" has finished its round in part | Final file: {2}',
    ],
    ['多Agent群「{name}」本轮已失败（failed）', 'The round of team "{1}" has failed'],
    [
      '多Agent群「{name}」本轮已失败（failed）｜最终交付：{name}',
      'The round of team "{1}" has failed | Final file: {2}',
    ],
    [
      '多Agent群「{name}」本轮已结束（{name}）｜最终交付：{name}',
      'The round of team "{1}" has ended ({2}) | Final file: {3}',
    ],
    ['多Agent群「{name}」本轮已结束（{name}）', 'The round of team "{1}" has ended ({2})'],
    // Why, as its own chat has it.
    ...Object.values(roundEndings).flat(),
  ],
  final: [
    [
      '本轮派发的 {n} 个多Agent群均已反馈，各部分都已写好，但还没有合成一份文件（详见上方各群交付）。',
      'Every team has reported back ({1} in all). All parts are written, but they are not one document yet. Their deliveries are above.',
    ],
    ['📄 「{name}」：{name}', '📄 "{1}": {2}'],
    [
      '以上 {n} 份文件是分开的。要合并成一份，请在这里回复「合并成一份」。',
      'These {1} files are separate. To have them joined, reply "join them into one" here.',
    ],
    [
      '本轮派发的 {n} 个多Agent群均已反馈，总体目标已执行到位（详见上方各群交付）。',
      'Every team has reported back ({1} in all), and the goal is reached. Their deliveries are above.',
    ],
    [
      '本轮派发的 {n} 个多Agent群均已反馈，其中{names}未完成（详见上方各群交付）。',
      "Every team has reported back ({1} in all), but {2} didn't finish. Their reports are above.",
    ],
    [
      '本轮派发的 {n} 个多Agent群均已反馈，{names}未完成（详见上方各群交付）。',
      "Every team that was asked has reported back ({1} in all), but the work of {2} isn't done. The reports are above.",
    ],
  ],
  error: [
    ['消息「{text}」没有处理：{why}', 'Your message "{1}" was not taken: {2}'],
    ['管理者处理失败：{why}', 'The manager could not handle the goal: {1}'],
    [
      '没有成功派发任何多Agent群，请检查名册与拆解结果。',
      "No team got a task. Check the group's teams and how the goal was split.",
    ],
    [
      '没有成功派发任何多Agent群，请检查名册与拆解结果。（管理者未能把任务对应到本群任何一个多Agent群，请检查群成员名册/管理者模型输出）',
      "No team got a task: the manager could not match the goal to any team of this group. Check the group's teams and the manager's answer.",
    ],
  ],
  system: [
    [
      '请确认以上拆解方案：回复「确认执行」直接派发；要调整请直接回复意见。',
      'Please confirm this split: reply "confirm" to hand it to the teams, or say what to change.',
    ],
    [
      '已派发 {n} 个多Agent群，各群完成后会在此反馈进展和交付文件。',
      'Handed to {1} teams. Each reports here when it is done, with its files.',
    ],
  ],
}
