/**
 * Sentences of the platform's that name something, and what stands in the holes `{why}` and `{word}` of other forms. Any
 * other sentence is left to the phrases.
 */
import type { Forms } from '../phrase'

/**
 * The holes on the Chinese side have names, while {1}, {2} and so on in the English count them
 * from left to right, whatever their names. So 在 3 跳内未找到「A」到「B」的路径 becomes: Within 3 hops there is
 * no path from "A" to "B". A hole that is added or moved in the Chinese therefore shifts the
 * numbers after it, and the English must be renumbered with it. English may use the values in any
 * place: several forms move the count behind the noun, into brackets, so that the wording fits one
 * file as well as many.
 */
const aboutBases: Forms = [
  ['知识库「{name}」：{why}', 'Knowledge base "{1}": {2}'],
  ['文件「{name}」过大，知识库只索引了它的开头 4 MB', 'File "{1}" is large: only its first 4 MB are indexed'],
  ['{n} 个文件暂时无法读取，稍后会自动重试：{names}', "{1} files can't be read now and will be tried again: {2}"],
  ['{n} 个文件过大，只索引了开头 4 MB：{names}', 'Large files of which only the first 4 MB are indexed ({1}): {2}'],
  [
    '{n} 个文件内容过大或过于复杂，无法读取：{names}',
    'Files that are too large or too intricate to be read ({1}): {2}',
  ],
  [
    '{n} 个 Word 文件没有可检索的文字（可能已损坏、已加密或只有图片）：{names}',
    'Word files without text to search ({1}; damaged, locked by a password, or only pictures?): {2}',
  ],
  [
    '{n} 个文件的格式不能检索，可另存为 .docx 或 .csv：{names}',
    'Files of kinds that no search finds ({1}; save them as .docx or .csv): {2}',
  ],

  ['已存在同名知识库「{name}」', 'There is already a base named "{1}"'],
  ['未找到知识库「{name}」', 'There is no base "{1}"'],
  ['未找到实体「{name}」', 'There is no entity "{1}"'],
  ['未找到源实体「{name}」', 'There is no source entity "{1}"'],
  ['未找到目标实体「{name}」', 'There is no target entity "{1}"'],
  ['在 {n} 跳内未找到「{name}」到「{name}」的路径', 'Within {1} hops there is no path from "{2}" to "{3}"'],
]

/**
 * Where two forms overlap, the narrower one stands first: the folder of the user's choice before
 * the plain folder, and 无 before {names}. The wider form also fits the narrower text, so the order
 * should be kept. Taken by the wider one, 已写入：无。 would read as if 无 were the name of a written
 * file, instead of saying that nothing was written. In the first two forms both holes are called
 * {name}, and only their place tells the model, {1}, from the output folder, {2}.
 */
const skillDevelopment: Forms = [
  [
    '开始生成技能…（模型：{name}，独立直连，输出目录：{name}）',
    'Writing the skill… (model: {1}, standalone, output folder: {2})',
  ],
  [
    '开始生成技能…（模型：{name}，经平台后台执行，输出目录：{name}）',
    'Writing the skill… (model: {1}, through the backend, output folder: {2})',
  ],
  ['📁 输出目录：{name}（您指定的位置）', '📁 Output folder: {1} (your choice)'],
  ['📁 输出目录：{name}', '📁 Output folder: {1}'],
  ['📄 保存文件：{rest}', '📄 Saves {1}'],
  ['⚙️ 运行脚本：{rest}', '⚙️ Runs {1}'],
  ['✅ 生成完成：{names}', '✅ Written: {1}'],
  ['⚠️ 已达最大续传轮数（{n}），已写入：无。', '⚠️ All {1} rounds are used up, and nothing was written.'],
  ['⚠️ 已达最大续传轮数（{n}），已写入：{names}。', '⚠️ All {1} rounds are used up. Written: {2}.'],
]

/** Marks in a main document that the user has handed back. */
const marks: Forms = [
  [
    '✅ 已识别到用户手工标注 {n} 处（已注入后续步骤，会逐条按标注文字处理）：',
    '✅ Marks found: {1}. The next steps follow each of them.',
  ],
  ['{n}. 第{n}段｜{name}', '{1}. paragraph {2} | {3}'],
  ['…其余 {n} 处请查看主载体原文', '… and {1} more in the file'],
]

/**
 * Some entries are whole sentences, others only fill a hole in one, which is why they begin in
 * lower case and have no full stop. With 契约复核 in {word}, the timeout form reads "The project
 * manager's review of the contract timed out", so a new filler must be a noun phrase that fits
 * after the possessive. The three 未正常完成 forms go from narrow to wide: the literal timeout, then a
 * name with a reason, then a name alone. Keep that order, since a timeout would otherwise lose its
 * advice.
 */
export const sentences: Forms = [
  [
    '命中本地直呼规则「{name}」：本步由软件直接执行本机脚本，未调用任何模型（0 token）。',
    'The local command "{1}" fits: its script runs at once, without any model (0 tokens).',
  ],
  ['编排「{name}」在第 {n} 步失败（{name}）：{why}', 'In "{1}" step {2} failed ({3}): {4}'],
  ['编排「{name}」跑完：{why}', '"{1}" came to its end: {2}'],
  ...aboutBases,
  ...skillDevelopment,
  ...marks,

  ['本轮执行异常中止：{why}', 'the round broke off: {1}'],
  ['本轮被停止，未进入模型最终汇总', 'the round was stopped before that'],
  ['最终汇总模型调用失败：{why}', 'the call failed: {1}'],
  [
    '项目经理{word}未正常完成（timeout）｜提示：多为后台/模型接口无响应或该步输入过大，可拆小任务、换更快的模型，或检查后台是否正常',
    "The project manager's {1} timed out. Most often the model doesn't answer, or the input is too large: split the task, choose a faster model or check the backend",
  ],
  ['项目经理{word}未正常完成（{name}：{why}）', "The project manager's {1} didn't finish ({2}: {3})"],
  ['项目经理{word}未正常完成（{name}）', "The project manager's {1} didn't finish ({2})"],
  ['任务拆解', 'planning'],
  ['任务拆解重试', 'second try at planning'],
  ['需求分类', 'reading of your request'],
  ['前置独立产出', 'groundwork'],
  ['契约复核', 'review of the contract'],
  ['过程调整评估', 'assessment'],
  ['汇总复核', 'merge and review'],
  [
    '项目经理拆解结果无法解析为有效 JSON（已重试一次仍失败，多为项目经理模型输出格式异常或输出被截断，建议在「多Agent团队」里给项目经理换一个更稳的模型，或把任务描述拆小一点）。原始输出：{rest}',
    "The project manager's plan is no valid JSON, even at the second try. Most often its answer is malformed or cut off: give it a more reliable model, or make the task smaller. Its answer: {1}",
  ],
  [
    '项目经理拆解出的子任务没有一条能对应到本群主业务Agent。原始输出：{rest}',
    "None of the plan's assignments names a member of this team. The project manager's answer: {1}",
  ],
  ['管理者拆解结果无法解析。原始输出：{rest}', "The manager's answer can't be read: {1}"],
  ['该多Agent群不存在', "The team doesn't exist"],
  ['已切换用户', 'The user has changed'],
  ['目标已停止', 'The goal was stopped'],
  ['文档不完整：缺少 {name}', 'The document is damaged: it lacks {1}'],
  ['向量服务没有返回向量', 'The embedding service has returned no vectors'],
  ['未知原因', 'reason unknown'],
  ['未知', 'unknown'],

  [
    '因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）',
    'A request reached its limit of 20 minutes (what was written is kept)',
  ],
  ['因单次输出达到长度上限被截断', 'The answer was cut off at its length limit'],
  ['因输出被模型/后台终止', 'The model or the backend ended the answer'],
  ['因模型接口长时间无响应', 'The model was silent for too long'],
  ['因网络/连接中断', 'The connection broke'],
  ['因平台后台中断', 'The backend was interrupted'],
  ['因本步工具调用达到单轮上限（{n} 次）', 'The step reached its limit of {1} rounds of tool calls'],
  ['如再次超时会继续自动续接，最多还可续接 {n} 次', 'it can be resumed {1} times more'],
  ['本次为最后一次自动续接', 'this is the last automatic resume'],
]
