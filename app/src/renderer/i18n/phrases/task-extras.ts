/** Questions about progress, the export of results, and local commands. */
import type { Phrases } from '../phrase'

/**
 * Lists Chinese phrases with their English ones, whole sentences as well as pieces. A sentence
 * with a value in it is cut where the value stands, and its pieces are separate entries that must
 * read as one again: the timeout's two pieces around 90 give "The answer took too long (90 s). Try
 * again…". Blanks, brackets and quotes at the edge of a piece are therefore part of the text, and
 * a change to one piece has to suit its partner, as with the two around a local command's name.
 * The Chinese side must equal the text that the program writes, down to its full-width signs.
 */
export const taskExtras: Phrases = [
  [
    '请先在右侧任务列表点击一个任务（或在任务卡片点「❓」），再提问。',
    'First choose a task in the list at the right, or press "❓" on its card.',
  ],
  [
    '不会打断任务：软件用一个独立通道读取该任务的实时进度（当前步骤/推理片段/工具调用/已用时）来回答你。',
    'The task is not disturbed: a separate call reads its step, reasoning, tool calls and time, and answers you.',
  ],
  ['现在进行到哪一步了？正在做什么？', 'Which step has it reached? What is it doing?'],
  [
    '为什么这么久没有新动静了？是在正常生成还是卡住了？请给出判断依据。',
    'Why has nothing happened for so long? Is it working or stuck, and how can you tell?',
  ],
  [
    '任务当前在等什么？（例如等待模型、等待脚本执行、等待我确认弹窗）',
    'What is the task waiting for? (The model, a script or my confirmation, for instance.)',
  ],
  [
    '按目前的进度，还剩哪些步骤没做？预计还要多久？请结合已用时间与工具调用情况说明。',
    'Which steps are left, and how long will they take, judging by the time and the tool calls so far?',
  ],
  ['适合问“现在到哪一步了”“为什么没动静”“在等什么”。', 'Ask where it stands, why it is silent, or what it waits for.'],
  ['（当前未选中任务）', '(no task chosen)'],
  ['（问的是：', '(about: '],
  [' · 运行中', ' · running'],
  [' · 已结束', ' · ended'],
  ['回答中…', 'Answering…'],
  ['正在回答…', 'Answering…'],
  ['回答失败', 'The answer failed'],
  ['回答完成', 'Answered'],
  ['🧠 回答过程中的思考（', '🧠 Reasoning ('],
  ['问进展已有回答（任务：', 'Your question has been answered (task: '],
  ['请先选择一个任务再问进展', 'Choose a task first'],
  ['请输入想问的内容', 'Type your question'],
  [
    '上一次提问还在回答中：可点「⏹ 停止回答」后再提问',
    'The last question is still being answered. Stop that answer, then ask again.',
  ],
  ['提问失败', 'The question could not be sent'],
  ['已停止本次回答（任务本身不受影响，仍在继续执行）', 'The answer is stopped. The task goes on.'],
  ['停止回答失败', 'The answer could not be stopped'],
  [
    '请先输入想问的问题（例如：现在进行到哪一步了？为什么看起来卡住了？）',
    'Type a question first, such as: Which step is it at? Why does it look stuck?',
  ],
  ['问题过长（请控制在 1000 字以内）', 'The question is too long (1,000 characters at most)'],
  ['任务不存在（可能已被删除）', 'The task does not exist; it may have been deleted'],
  [
    '没有可用的大模型：请先在【大模型设置】里保存并启用一个模型，再使用「问进展」',
    'There is no model to ask. Save and activate one in the model settings first.',
  ],
  [
    '模型没有返回任何内容，请重试；若持续如此，请检查该模型的密钥/额度是否正常。',
    "The model answered nothing. Try again; if it stays so, check the model's key and balance.",
  ],
  ['问答请求失败：', 'The question failed: '],
  ['（该问答为独立调用，任务仍在正常执行）', ' (the task itself goes on)'],
  [
    'HTTP 401 通常表示密钥未被识别，请检查该模型密钥是否完整、无空格；智谱普通按量地址与编码套餐地址的密钥不可混用',
    "HTTP 401 usually means that the key was not recognised. Check that it is whole and has no blanks; the keys of Zhipu's metered and coding plans are not interchangeable",
  ],
  ['无法创建问答会话：', 'No session could be opened for the question: '],
  ['问答会话创建失败（未返回 sessionId）', 'No session could be opened for the question (no sessionId)'],
  ['问答超时（', 'The answer took too long ('],
  [
    ' 秒）：后台模型未在限定时间内返回，请重试或改用独立直连模型。任务本身不受影响。',
    ' s). Try again, or use a standalone model. The task itself goes on.',
  ],
  [
    '后台模型试图调用本机工具（已自动中止这次问答）。问进展只做“只读解读”，请改用独立直连模型提问；任务本身不受影响。',
    "The backend's model tried to use a tool, so the answer was ended. Questions only read; ask with a standalone model. The task itself goes on.",
  ],
  ['后台问答失败：', 'The backend could not answer: '],
  ['导出文件', 'Export a file'],
  ['导出选中任务为 docx', 'Export the chosen task'],
  ['请先选择一项已完成的任务', 'Choose a finished task first'],
  ['暂无已完成的任务，请先完成任务后再导出', 'No task has finished yet'],
  [
    '把所选任务的最终成果正文导出为 .docx 文档，不含任务信息、输入与过程摘要；「文件已保存到:路径」之类的行会被去掉，正文按标题层级逐行排版，装饰符号转为空格。文档保存在该任务的项目文件夹（「创建新文件」所选的文件夹）中，与它的其他文件放在一起。',
    "The chosen task's final result becomes a .docx document, without task data, inputs or process. Notices of saved files and decorative signs go, and the lines are set by their heading levels. The document is saved in the task's project folder, with its other files.",
  ],
  ['手动', 'Manual'],
  [' 步｜Token ', ' steps | Tokens '],
  [
    '该任务没有可导出的最终成果正文（任务可能执行失败或没有文字成果）',
    'This task has no result to export: it has failed, or has written no text',
  ],
  ['最终成果正文为空，无法导出', 'Nothing of the result is left to export'],
  ['本地直呼（未调用模型）', 'Local command (no model)'],
  ['本地直呼 · 0 token', 'Local command · 0 tokens'],
  ['命中本地直呼规则「', 'The local command "'],
  [
    '」：本步由软件直接执行本机脚本，未调用任何模型（0 token）。',
    '" fits: its script runs at once, without any model (0 tokens).',
  ],
  ['本地直呼执行失败（未调用模型）：', 'The local command failed (no model was asked): '],
  ['脚本执行失败（退出码 ', 'The script failed (exit code '],
  ['错误输出（末尾）：', 'End of its error output:'],
  ['（无错误输出）', '(no error output)'],
  ['（注意：本步脚本以退出码 ', '(The script ended with exit code '],
  [
    ' 结束（脚本自身报错），但输出目录里检测到本步新产物 —— 说明脚本可能已经完成了大部分工作，请先核对下面这些文件，再决定是否重跑：',
    ', but it has left files and may have done most of its work. Look at them before you run it again:',
  ],
]
