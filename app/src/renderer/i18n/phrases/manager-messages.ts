/** What the platform writes into a management group's chat. */
import type { MessageForms } from '../phrase'

/**
 * Pairs each Chinese chat message with its English form, grouped by the kind of message. The
 * Chinese side names its slots, the English side numbers them by their place from the left, even
 * where a name comes twice: in the ended round with a final file, the team is {1}, the word in
 * brackets {2} and the file {3}. A slot added or moved on the left therefore shifts the numbers on
 * the right. Where two forms fit one message, the exact one stands before the open one, as with
 * the feedback that only asks for a new split and the one ending in {rest}.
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
    ['收到任务，我马上组织本群执行：{rest}', 'Got it, my team starts right away: {1}'],
    ['✅ 已确认「{name}」的执行方案，该群开始执行。', '✅ Confirmed the plan of "{1}". The team goes ahead.'],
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
    ['多Agent群「{name}」的项目经理已给出执行方案（待确认）：', 'Team "{1}" asks you to confirm its plan:'],
    ['多Agent群「{name}」的项目经理已给出前置成果（待确认）：', 'Team "{1}" asks you to confirm its groundwork:'],
    ['多Agent群「{name}」的项目经理已给出锁定契约（待确认）：', 'Team "{1}" asks you to confirm its contract:'],
    ['多Agent群「{name}」的项目经理已给出记忆规则（待确认）：', 'Team "{1}" asks you to confirm a memory rule:'],
    [
      '⏳ 请在管理群确认（下方确认栏，或点「🪄 授权管理者 Agent 全部确认」）。',
      `⏳ Confirm it on the team's card, or press "🪄 Confirm all".`,
    ],
  ],
  assign: [
    ['已派发到「{name}」项目经理：{text}', 'Handed to "{1}": {2}'],
    ['派发「{name}」失败：{word}', 'Could not be handed to "{1}": {2}'],
  ],
  revise: [
    [
      '多Agent群「{name}」：用户已在群里要求停止本轮（「{rest}」），本群已停止，管理者无需重复执行。',
      `Team "{1}" has stopped at the user's request in its own chat ("{2}"). The manager has nothing to do.`,
    ],
    [
      '多Agent群「{name}」：用户已在群里提了修改建议「{rest}」，已按用户建议调整（以用户建议为准），管理者无需重复执行或重新派发。',
      'Team "{1}" follows a change that the user asked for in its own chat ("{2}"). The manager need not hand anything out again.',
    ],
  ],
  deliver: [
    ['多Agent群「{name}」本轮已完成（done）', 'Team "{1}" has finished its round'],
    ['多Agent群「{name}」本轮已完成（done）｜最终交付：{name}', 'Team "{1}" has finished its round | Final file: {2}'],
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
  ],
  final: [
    [
      '本轮派发的 {n} 个多Agent群均已反馈，总体目标已执行到位并汇总（详见上方各群交付）。',
      'Every team has reported back ({1} in all), and the goal is reached. Their deliveries are above.',
    ],
    [
      '本轮派发的 {n} 个多Agent群均已反馈，其中{names}未完成（详见上方各群交付）。',
      "Every team has reported back ({1} in all), but {2} didn't finish. Their reports are above.",
    ],
  ],
  error: [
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
      '请确认以上拆解方案（点右侧「✅ 确认执行」直接派发；或「✏️ 修改后重来」并补充意见）。',
      'Please confirm this split: "✅ Confirm" hands it to the teams, "✏️ Send back" returns it with your feedback.',
    ],
    [
      '已派发 {n} 个多Agent群，各群完成后会在此反馈进展，我会全程监督并汇总最终结果。',
      "Handed to {1} teams. Each reports here when it is done, and I'll sum up the results.",
    ],
  ],
}
