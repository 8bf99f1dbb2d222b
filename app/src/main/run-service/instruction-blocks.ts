/** Blocks that the step loop adds to a step's instruction: rules for its files, and its place among the other steps. */
import type { StepPlan } from './plans'

/** A step of a workflow minds its own part only. */
export function stepBoundaryText(workflowName: string | null, plans: StepPlan[], position: number, agentName: string) {
  // Positions count from 0, the steps in the text from 1.
  const number = position + 1
  // Names are given before the current step is taken out, so that unnamed steps keep their real
  // numbers. With the agents A, none and C at position 0, this leaves "步骤 2" and C; filtering
  // first would call the unnamed one step 1.
  const others = plans
    .map((plan, index) => plan.agentName || `步骤 ${index + 1}`)
    .filter((_name, index) => index !== position)
  // Each name has a fallback, and a workflow of a single step lists "无" as its other steps, so the
  // sentence stays complete.
  const boundary =
    `【多Agent分步执行提示（重要）】当前为「${workflowName || '多Agent编排'}」编排的第 ${number} 步` +
    `（共 ${plans.length} 步，本步执行者：${agentName || '当前Agent'}）。` +
    '你只负责任务中属于本步的部分，完成后立即结束输出；' +
    `其余步骤（${others.join('、') || '无'}）由系统在用户确认后依次自动执行，` +
    '严禁代做它们的工作，也不要一次性输出全部步骤的内容；完成本步即可，不要无止境地续写。'
  // The first step has no finished steps before it, so the part that says so would be false there.
  if (position === 0) return boundary
  return (
    boundary +
    '若上文的【执行记忆】或【用户任务】描述了完整的多步流程，那只是背景说明，不是要求你重新执行一遍；' +
    `前面的步骤均已完成，你现在处于第 ${number} 步：请直接履行本步职责，不要复述流程，也不要询问用户“是否开始/是否继续”。`
  )
}

export const NO_TOOLS_TEXT =
  '【工具能力提示】本步没有绑定技能，也没有绑定外部服务工具，因此无法在用户电脑上新建或修改 docx 等文件，' +
  '也无法调用图片、知识库检索等外部能力。若任务要求生成或导出 docx、插入图片或处理文件，请直接输出完整的正文内容；' +
  '严禁输出大段代码或伪脚本来假装生成文件，严禁声称“文件已保存”；保存与后续的文件处理由其它具备工具的步骤完成。' +
  '正文输出完毕即正常结束本步。'

/**
 * Each entry becomes one line of the instruction, which is why the longer rules are concatenated
 * inside their entry. This text only tells the model about the rules; it doesn't enforce them.
 */
export const STABILITY_TEXT = [
  '【本机稳定性红线（必须遵守，违规脚本会被软件直接拒绝执行）】',
  '① 严禁执行安装或升级 Python 依赖的命令（pip install / python -m pip / easy_install 等）：' +
    '运行环境由平台统一准备，安装会大量读写磁盘并触发杀毒扫描，可能使电脑卡顿或不稳定；',
  '② 严禁遍历、扫描或删除整个磁盘或系统目录（os.walk / os.listdir / shutil 只能用于项目目录之内）；',
  '③ 严禁在脚本中启动 Word、WPS 等办公软件（会锁定文档并拖慢电脑），读写 docx 请使用 python-docx 等文件级方式；',
  '④ 单个脚本应在 2 分钟内完成，运行过久会被平台终止；',
  '⑤ 删除与移动按真实目标路径判定：只允许删除或移动本任务输出目录、技能自身目录和系统临时目录内的文件；' +
    '脚本中对其它位置文件的删除会被自动转为“标记保留”（跳过该删除、脚本继续执行、文件保留，并在结果中列明跳过了哪些）。' +
    '因此不要删除或移动成果文件，成果一律保留在任务输出目录；确需删除其它位置的文件时，请如实告知用户，' +
    '请其在【系统设置 → 脚本安全白名单】中按脚本路径与 SHA256 指纹放行；严禁假装已删除或已加入白名单，严禁编造结果。',
].join('\n')

/**
 * Without artifacts the second block is left out: the empty string is what && yields, and
 * appending it changes nothing. Otherwise the files follow under an order to edit them in place.
 */
export const priorRoundsText = (summary: string, artifacts: string): string =>
  '【此前各轮执行背景（续接修改任务：用户正基于上一轮产出继续修改完善。' +
  '请先通读下面各轮要求与执行结果，理解已完成内容与现状，在此基础上完成本轮新要求；' +
  `除非新要求明确要求重做，否则不要从头重复已完成的工作）】\n${summary}` +
  (artifacts &&
    '\n\n【上一轮已生成成果文件（本轮续接必须【原地修改】下列文件：直接打开原文件添加/更新内容后，' +
      `覆盖保存到【同路径同文件名】；严禁另存新文件、严禁改名加序号）】\n${artifacts}`)
