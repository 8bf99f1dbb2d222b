/** What the platform writes into a team's chat when work ends: deliveries, stops and failures. */
import type { Forms, MessageForms } from '../phrase'

/** The system tells of it, and after a stop the project manager hands it over. */
const fallbackMerge: Forms = [
  ['【兜底合并 · 文字版合并（图片未含）】', 'Fallback merge · text only, without pictures'],
  ['【兜底合并 · 完整合并（保留图片/表格）】', 'Fallback merge · with pictures and tables'],
  [
    '最终汇总模型未能完成（{why}），软件已自动把本轮已有成果合并成一份整体文档，保证你有可交付的整体文件。',
    "The model didn't merge the results ({1}). What there is has been joined into one document, so that you have something to deliver.",
  ],
  ['📄 合并文件：{name}', '📄 Merged file: {1}'],
  ['📂 完整路径：{name}', '📂 Full path: {1}'],
  ['📎 合并来源（{n} 份）：', '📎 Merged from {1} files:'],
  ['  {n}. {name}（{n}KB）', '  {1}. {2} ({3} KB)'],
  [
    '⚠️ 本版为纯文字合并（图片未包含），图片请见上述分册文件。',
    '⚠️ This version holds only the text. The pictures are in the files listed above.',
  ],
  [
    '如需润色/补章/排版，直接发「继续润色并重新排版」即可按此稿继续。',
    'To have this draft polished, extended or laid out, just send a message saying so.',
  ],
  ['待跟进事项：', 'Open items:'],
  ['{n}. {name} 未完成（failed）', '{1}. {2} has failed'],
  [
    '{n}. {name} 未完成（failed）：要求补交后仍没有交出：{names}，只回复了：{text}',
    "{1}. {2} has failed: asked once more, it still hasn't delivered {3}, and only answered: {4}",
  ],
  ['{n}. {name} 未完成（failed）：{word}', '{1}. {2} has failed: {3}'],
  ['{n}. {name} 未完成（stopped）', '{1}. {2} was stopped'],
  ['{n}. {name} 未完成（skipped）', '{1}. {2} was skipped'],
]

/**
 * Each pair holds the Chinese text of a message and its English form, where {1}, {2} count the
 * placeholders of the Chinese text from the left, repeated names included. English may reorder or
 * drop them: when the 🛟 message has its reason cut off by "…", {1} is that half reason and is left
 * out, so 5 files gives "Joining what there is, 5 files". Where several forms fit one text, the
 * narrowest stands first: the three that begin with 执行失败 end with the bare {why}, which would also
 * fit the two above it. The fallbackMerge forms are spread into both final and system, so one edit
 * there changes both kinds.
 */
export const roundEndings: MessageForms = {
  final: [
    ['【最终复核】', 'Final review'],
    ['【最终复核 · ✅ 交付完成】', 'Final review · ✅ Delivered'],
    ['【最终复核 · ⚠️ 部分完成】', 'Final review · ⚠️ Partly done'],
    ['【最终复核 · ❌ 未达标】', 'Final review · ❌ Goal not met'],
    ['✅ 总体任务完成。最终交付资料：{name}', '✅ The task is complete. Final file: {1}'],
    ['总体任务完成。最终交付资料：{name}', 'The task is complete. Final file: {1}'],
    ['✅ 最终交付资料：{name}', '✅ Final file: {1}'],
    ['最终交付资料：{name}', 'Final file: {1}'],
    ['🔎 {name} 的审核意见：', '🔎 Remarks of {1}:'],
    ['以下文件未并入整体文档，请单独查看：{names}', 'These files are not part of the document: {1}'],
    [
      '以下文件是写作依据，没有写进最终文档：{names}',
      'The document was written from these files, and does not contain them: {1}',
    ],
    [
      '{n}. {name} 的整份文档没有写完，最终文档用的是各成员的原稿',
      "{1}. {2} hasn't finished the whole document, so the final file is made of the members' own texts",
    ],
    [
      '{n}. {name} 的成果没有写进最终文档，原稿在：{rest}',
      "{1}. What {2} has written isn't in the final file. It is in {3}",
    ],
    [
      '{n}. {name} 的{names}没有写进最终文档，原稿在：{rest}',
      "{1}. Of {2}'s work, the final file lacks {3}. It is in {4}",
    ],
    [
      '{n}. {name} 的这些改动没有找到位置：{names}',
      '{1}. For these changes of {2}, no place was found in the document: {3}',
    ],
    [
      '⚠️ 合并稿的这些数字与成员原稿不同，请核对：',
      "⚠️ These figures differ from the members' own texts. Please check them:",
    ],
    ['{n}. {name} 没有交出文件：{names}', "{1}. {2} hasn't delivered these files: {3}"],
    ['{n}. {name} 的成果没有改动交付文件', '{1}. What {2} has made changes nothing in the final file'],
    [
      '{n}. {name} 交出的《{name}》没有并入交付文件：其中已有其他改动，而这种文件不能自动合并，请对照两份文件',
      '{1}. The final file already has other changes, and such files can\'t be merged. Please compare it with "{3}" by {2}.',
    ],
    ['{n}. {name} 的回复：{text}', '{1}. {2} answered: {3}'],
    [
      '{n}. 最终文档里没有图片，图片请见各成员的文件',
      "{1}. The final file has no pictures. They are in the members' files.",
    ],
    ['建议后续：', 'Next steps:'],
    ['💡 本次优化建议（执行时间 / 减少算力）：', '💡 How to save time and tokens:'],
    ['📎 本轮产出文件：', '📎 Files of this round:'],
    ['共 {n} 个文件，以上只列出 {n} 个，全部在：{rest}', '{1} files in all, of which {2} are listed. All are in {3}'],
    ['没有成员交出成果。', 'No member has delivered anything.'],
    ['交付文件保持不变：{name}', 'The final file stays as it is: {1}'],
    // In chats that an earlier version has stored.
    [
      '{n}. {name} 的成果没有改动上一轮的交付文件',
      "{1}. What {2} has made changes nothing in the last round's final file",
    ],
    ['上一轮的交付文件保持不变：{name}', "The last round's final file stays as it is: {1}"],
    ['最终交付文件未能写入：{word}', 'The final file could not be written: {1}'],
    ['【兜底合并】没有可合并的 docx 成果（{why}）', 'Fallback merge: there are no Word files to merge ({1})'],
    ['【兜底合并失败】{why}', 'The fallback merge failed: {1}'],
    ...fallbackMerge,
  ],
  stop: [
    ['本轮已由用户手动停止', 'You stopped this round'],
    ['已停止，任务没有开始执行。', 'Stopped. No work had begun.'],
    ['用户要求终止：请停止本轮执行。', 'You stopped this round'],
    ['用户要求终止：{rest}', 'Stopped at your request: {1}'],
    ['已停止「{name}」的执行进程。', '"{1}" was stopped.'],
    ['已切换用户，本轮执行已停止', 'The round was stopped because the user has changed'],
    ['本群已解散，本轮执行已停止', 'The round was stopped because the team was dissolved'],
    ['本群已删除，本轮执行已停止', 'The round was stopped because the team was deleted'],
    ['软件已重新设置，本轮执行已停止', 'The round was stopped because the application was reset'],
  ],
  error: [
    ['消息「{text}」没有处理：{why}', 'Your message "{1}" was not taken: {2}'],
    [
      '执行失败：要求补交后仍没有交出：{names}，只回复了：{rest}',
      'Failed: asked once more, still not delivered: {1}. The answer was only: {2}',
    ],
    ['执行失败：要求补交后仍没有交出：{names}', 'Failed: asked once more, and still not delivered: {1}'],
    ['执行失败：{why}', 'Failed: {1}'],
    ['本轮编排失败：{why}', 'The round failed: {1}'],
    [
      '过程调整评估失败：{why}。要停止本轮请发送「停止」',
      'Your change could not be assessed: {1}. To end the round, send "stop".',
    ],
    ['过程调整处理异常：{why}', 'Your change could not be handled: {1}'],
    [
      '恢复执行失败：{why}（回复「新建」可重新开始）',
      'The round could not be resumed: {1} (reply "start over" to begin afresh)',
    ],
  ],
  system: [
    ['本轮已停止（未进入执行）。', 'The round was stopped before any work began.'],
    [
      '本轮已停止（部分主业务Agent可能未完成，最终复核未执行）。',
      'The round was stopped. Some members may not have finished, and there was no final review.',
    ],
    [
      '前置成果未通过确认，本轮已停止（未派发主业务Agent）。',
      'The groundwork was not confirmed, so the round was stopped before any member began.',
    ],
    [
      '前置契约未通过审核，本轮已停止（未派发其余业务Agent）。',
      'The contract was not approved, so the round was stopped before the other members began.',
    ],
    ['前置契约产出失败（{name}），本轮停止。', 'The contract could not be written ({1}). The round stops.'],
    ['契约已达纠偏上限（{n} 次），本轮停止。', 'The contract has reached the limit of {1} redos. The round stops.'],
    [
      '未找到契约文件「{name}」，本轮停止。具体原因：契约成员「{name}」已收工，但没有真正把契约写成文件——只输出了文字、未写盘（其产出文件：（无任何文件产出））。请重新发起任务（点【新建】或重新发送任务要求）重试。',
      'The contract file "{1}" was not found, so the round stops. "{2}" has finished, but only answered in words and saved no file. To try again, press "New" or send the task once more.',
    ],
    [
      '未找到契约文件「{name}」，本轮停止。具体原因：契约成员「{name}」已收工，但没有真正把契约写成文件——只输出了文字、未写盘（其产出文件：{names}）。请重新发起任务（点【新建】或重新发送任务要求）重试。',
      `The contract file "{1}" was not found, so the round stops. "{2}" has finished, but didn't save the contract (its files: {3}). To try again, press "New" or send the task once more.`,
    ],
    [
      '无法执行：主业务Agent（{name}）已从本群移除。',
      "The assignment can't run: its member ({1}) has been removed from the team.",
    ],
    [
      '@{name} 的任务超过 {n} 分钟仍未结束，已停止其执行程序。（如需更长执行时间，可在「多Agent团队」编辑里调大「单个成员超时」；视频渲染/批量转换/大篇幅施组类长任务建议设 ≥ 90 分钟。）',
      "@{1} had not finished after {2} minutes and was stopped. (To allow more time, edit the team and raise the members' time limit. For videos, batch conversions and long documents, take 90 minutes or more.)",
    ],
    ['@{name} 执行过程中发生异常：{why}', '@{1} ran into an error: {2}'],
    [
      '⚠️ 「{name}」现在不能工作，本轮不给它派任务。{why}',
      '⚠️ "{1}" can\'t work now and gets no work in this round. {2}',
    ],
    [
      '⚠️ 项目「{name}」的文件夹不在原处，可能被移动或改名了。本次任务的文件会放进重新建立的文件夹：{rest}',
      '⚠️ The folder of the project "{1}" is not where it was. Perhaps it was moved or renamed. The files of this task go into a new folder: {2}',
    ],

    [
      '📄 检测到「排版/整合」成员已产出正式最终文档，直接采用其成果为最终交付；项目经理只做复核、不重复合并。',
      '📄 A member has already put the final document together. It is delivered as it is, and the project manager only reviews it.',
    ],
    [
      '⚠️ 合并稿里缺少「{names}」，最终文件改用各成员的原文，并重新复核。',
      "⚠️ The merged text lacks {1}, so the final file is made of the members' own texts and reviewed anew.",
    ],
    // In chats that an earlier version has stored.
    [
      '⚠️ 汇总模型输出疑似被截断（明显短于各成员全文），已自动用各成员产出全文兜底装配最终文件以保证内容完整；如需进一步润色可再让我复核。',
      "⚠️ The merged text seems cut off: it is much shorter than the members' own. So that nothing is lost, the final file is made of their full texts. Ask me to review it again if it needs polishing.",
    ],
    [
      '🧹 已清理 {n} 个过程草稿文件（保留最终交付与永久记忆），减少堆积、加速后续执行。',
      '🧹 Removed {1} drafts. The final file and the permanent memory stay.',
    ],
    [
      '🛟 最终汇总未由模型完成（{why}），且本轮目录里没有可合并的 docx 成果，无法生成整体文档。',
      "🛟 The model didn't merge the results ({1}). The round's folder holds no Word files to join, so there is no final document.",
    ],
    // Half a reason can't be translated, and a later message gives all of it.
    [
      '🛟 最终汇总未由模型完成（{text}…）。已自动启用「有多少合并多少」兜底：把 {n} 份已有成果机械合并为一份整体 docx，正在合并…',
      "🛟 The model didn't merge the results. Joining what there is, {2} files, into one Word document…",
    ],
    [
      '🛟 最终汇总未由模型完成（{why}）。已自动启用「有多少合并多少」兜底：把 {n} 份已有成果机械合并为一份整体 docx，正在合并…',
      "🛟 The model didn't merge the results ({1}). Joining what there is, {2} files, into one Word document…",
    ],
    [
      '⚠️《{name}》正被其它程序（如 Word 或 WPS）打开，无法替换，新版本已另存为《{name}》。',
      '⚠️ "{1}" is open in another program, such as Word or WPS, and can\'t be replaced. The new version is saved as "{2}".',
    ],
    [
      '❌ 兜底合并失败：{why}。成果文件仍保留在上述目录，可手工合并。',
      "❌ The fallback merge failed: {1}. The members' files are still in the round's folder, to be merged by hand.",
    ],
    ...fallbackMerge,

    [
      '本轮结束｜主业务Agent：完成 {n} / 失败 {n} / 共 {n}｜纠偏重做 {n} 次｜项目经理模型调用 {n} 次（{n} token）｜主业务Agent 模型 {n} token｜本地直呼 0-token 步骤 {n} 个。',
      'Round over | Assignments: {1} done, {2} failed, {3} in all | {4} redos | Project manager: {5} calls ({6} tokens) | Members: {7} tokens | Local commands: {8} steps.',
    ],
    [
      '💡 本轮只有 1 个主业务Agent：这类任务建议直接用「单Agent」执行，省去项目经理编排的多余调用与 token。',
      `💡 Only one member worked in this round. For such tasks, "Single" mode saves the project manager's calls and tokens.`,
    ],
    [
      '💡 本轮项目经理管理开销（{n} token）高于主业务执行（{n} token）：若子任务之间不需要项目经理协调/汇总成一份，建议改用「单Agent多次执行」，时间与 token 都更低。',
      `💡 The project manager ({1} tokens) cost more than the members ({2} tokens). If the parts need no coordinating or merging, several tasks in "Single" mode are faster and cheaper.`,
    ],
    [
      '（注：token 统计为任务级累计估算，实际以各模型计费为准。）',
      "(Token counts are estimates. Each provider's bill is what counts.)",
    ],
  ],
}
