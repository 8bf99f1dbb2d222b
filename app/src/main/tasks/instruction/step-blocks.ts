/** What a step is told about its place among the others, about its files, and about the user's machine. */

import { beginMark, endMark, NAME_HERE } from '../../../shared/handed-in'
import { scriptWhitelist } from '../../../system/user-language'
import { HOW_TO_BREAK, HOW_TO_PLACE, HOW_TO_SHOW } from '../../documents/markup'
import { CHANGES_HERE, passagesAsked, TEXT_HERE } from '../../documents/revision'
import { pictureMark } from '../../documents/word-file/text'
import { workFolder } from '../../model-loop/work-folder'
import type { StepPlan } from '../plans'

/** A step of a workflow minds its own part only. */
export function stepBoundaryText(workflowName: string | null, plans: StepPlan[], position: number, agentName: string) {
  // `position` counts from 0 and the text from 1. The same number is also the index of the first
  // later step, which is why it serves as the start of the slice below.
  const number = position + 1
  // Plans without an agent name are called by their place, so the lists of earlier and later steps
  // have no blanks. These names come from the plans, whereas `agentName` is used only for the step
  // that is running.
  const names = plans.map((plan, index) => plan.agentName || `步骤 ${index + 1}`)
  // With four plans and `position` 1, `number` is 2: the later steps are the third and fourth, and
  // the only earlier one is the first. For the last step the list is empty, and the text says that
  // nothing follows.
  const later = names.slice(number)
  // The pieces are joined without a separator and read as one paragraph, so each must bring its
  // own punctuation. The first step gets an empty last piece, since there is no finished work to
  // point to.
  return [
    `【多Agent分步执行提示（重要）】当前为「${workflowName || '多Agent编排'}」编排的第 ${number} 步` +
      `（共 ${plans.length} 步，本步执行者：${agentName || '当前Agent'}）。` +
      '你只负责任务中属于本步的部分，完成后立即结束输出；',
    later.length > 0
      ? `后面的步骤（${later.join('、')}）由系统依次执行，严禁代做它们的工作，也不要一次性输出全部步骤的内容；`
      : '这是最后一步，后面没有其它步骤；',
    '完成本步即可，不要无止境地续写。',
    position > 0
      ? '若【执行记忆】或用户的任务描述了完整的多步流程，那只是背景说明，不是要求你重新执行一遍；' +
        `前面的步骤（${names.slice(0, position).join('、')}）均已完成，你现在处于第 ${number} 步：` +
        '请直接履行本步职责，不要复述流程，也不要询问用户“是否开始/是否继续”。'
      : '',
  ].join('')
}

/**
 * Built once, when the module is loaded, so the name of the whitelist setting is fixed from then
 * on; `fileOutputRuleText` builds its text anew on each call. The wording only tells the model
 * what to expect: changing the two minutes or the permitted folders here changes no limit. Rule ②
 * has to keep naming the knowledge, skill and picture folders as readable, because other blocks
 * send the step there; without that exception the instructions would contradict each other.
 */
export const STABILITY_TEXT = [
  '【本机稳定性红线（必须遵守，违规脚本会被软件直接拒绝执行）】',
  '① 严禁执行安装或升级 Python 依赖的命令（pip install / python -m pip / easy_install 等）：' +
    '运行环境由平台统一准备，安装会大量读写磁盘并触发杀毒扫描，可能使电脑卡顿或不稳定；',
  '② 严禁遍历、扫描或删除整个磁盘或系统目录（os.walk / os.listdir / shutil 只能用于项目目录、用户在任务中指明的目录，以及本次说明中指明的知识库、技能和图库目录，最后这三种只读取、不改动）；',
  '③ 严禁在脚本中启动 Word、WPS 等办公软件（会锁定文档并拖慢电脑），读写 docx 请使用 python-docx 等文件级方式；',
  '④ 单个脚本应在 2 分钟内完成，运行过久会被平台终止；',
  '⑤ 删除与移动按真实目标路径判定：只允许删除或移动本任务输出目录、技能自身目录和系统临时目录内的文件；' +
    '用户要求改名时，可以在项目目录或用户指明的目录里，把文件在原文件夹内改成没有被占用的名字；' +
    '脚本中对其它文件的删除会被自动转为“标记保留”（跳过该删除、脚本继续执行、文件保留，并在结果中列明跳过了哪些）。' +
    '因此不要删除或移动成果文件，成果一律保留在任务输出目录；确需删除其它位置的文件时，请如实告知用户，' +
    `请其在【${scriptWhitelist()}】中按脚本路径与 SHA256 指纹放行；严禁假装已删除或已加入白名单，严禁编造结果。`,
].join('\n')

/**
 * `outDir` goes into the text as it is and is said to exist already, so the caller must have
 * created it. Rule 3 points to a list of existing files further on in the instruction and relies
 * on fixed names from rule 2: a round that saved “技术标v2.docx” would leave the next one with two
 * candidates. `workFolder()` supplies the subfolder for scripts and interim data, both in the rule
 * and in its example, so the two stay alike. The main document may lie outside `outDir`; that
 * exception is stated in its own block, not here.
 */
export const fileOutputRuleText = (outDir: string): string =>
  [
    `1) 所有新建/生成的文件（Word、PPT、Excel、PDF 等）必须保存到本任务输出目录：${outDir} 。该目录已存在；` +
      '如需子目录，请先在其中创建。严禁保存到此目录以外的任何位置，目录外的路径会被软件拒绝。',
    '1-补) 调用 save_file 时，path 可以只写文件名（例如「技术标.md」），软件会自动放进上述输出目录。' +
      '不要为了“保险”而手写一长串目录：多一个空格、一个不可见字符，或把全角标点写成半角，都会变成另一个不存在的目录而被拒绝。',
    '2) 成果文件使用简短、固定的文件名，不带时间戳、日期，也不加“副本/修订/v1/v2/第N版”等后缀或序号' +
      '（例如「技术标.docx」「投标文件.docx」），以便后续各轮持续在同一文件上修改。',
    `2-补) 只为完成任务而写的脚本和中间数据，存到其中的子目录「${workFolder()}」（例如 path 写「${workFolder()}/gen.py」），` +
      '不要和成果放在一起；脚本生成成果时，写上述输出目录的完整路径。用户要的脚本也是成果，直接放在输出目录。',
    '3) 要修改此前各轮已生成的文件（见后文的已有文件清单）时，打开原文件，在原文件上添加或更新内容，' +
      '并按【同一路径、同一文件名】覆盖保存，不要改名或另存副本；任务要求而清单里还没有的文件，照常新建。',
    '4) 以工具返回的真实结果为准（save_file 返回“已保存”和字节数；脚本请自己打印所生成文件的路径与大小），' +
      '再如实报告文件的真实绝对路径；严禁在没有真正保存的情况下声称已保存。',
  ].join('\n')

/** An answer may be exported, or a file of it asked for later. */
const LETTER = `新写一封信时，不论存成 .docx 还是直接回答，${HOW_TO_PLACE}。`

/** For whoever has no tools. Its answer can change files, and make new ones. */
export const changesText = (names: readonly string[], sign: string): string =>
  names.length === 0
    ? [
        '【交付文件】用户要把内容存成文件时（例如“保存为 Word”“另存一份”），把文件的完整正文写在下面两个标记之间，前一个标记写明文件名，软件会生成这个文件：',
        beginMark(sign, NAME_HERE),
        TEXT_HERE,
        endMark(sign),
        '可以是 .docx（正文写成 Markdown）、.md、.txt 或 .csv。几个文件各用一对标记。',
        '用户没有要文件时，照常直接回答，不要写这两个标记。',
        LETTER,
      ].join('\n')
    : [
        `【修改已有文件】你可以修改${names.map(name => `《${name}》`).join('、')}。只有写在下面两个标记之间的内容才会进入文件，前一个标记写明文件名：`,
        beginMark(sign, names[0]),
        CHANGES_HERE,
        endMark(sign),
        `不要把全文重写一遍，只写出改动。${passagesAsked(endMark(sign))}`,
        `只改样子时，【改为】写 **原来的文字**（加粗）或 <p align="center">原来的文字</p>（居中，靠右和靠左用 right、left）；${HOW_TO_BREAK}。文字的颜色、字体和字号改不了，用户要改时照实告诉他。在 Word 文档里新加一节时，它的标题前面写 ##，样子与文档里的标题一致。${HOW_TO_SHOW}。文档里已有的图片在正文中显示为${pictureMark('…')}{width=8cm}，可以像文字一样照抄、移动、删除或放进表格的格里；要改大小时，【改为】里写新的宽度，或者写 {scale=50%}（现在的一半大）。表格的一格里有几行时，行与行之间写 <br>；Word 表格里要与上面一格合并的格写〔并入上格〕。新增的行会先写进表格原有的空行，还要增加空行时，把要增加的空行也写出来。要加批注时，写【原文】照抄那一段【此后新增】【批注】批注的内容，正文不变。要去掉文末列出的一条【批注】时，【原文】照抄那一行，【改为】写（删除）。文末列出的【修订】是修订模式下留下的改动，正文是接受以后的样子：要接受或拒绝其中一条时，【原文】照抄那一行，【改为】写（接受）或（拒绝）；要接受其余全部时，【原文】写【修订】全部，【改为】写（接受）。用户要你用修订模式改（留下修改痕迹）时，在第一处改动前另写一行【修订模式】。`,
        '修改几个文件时，每个文件各用一对标记。用户要按某个文件另写一份时，标记里写新文件的名字：软件会复制原文件，再写入你给出的改动，原文件不变。要把译文、总结等另存成文件时也这样写名字，标记之间写全文，要带上的图片（例如信头的标志）照抄它在文档里的那一行。',
        '提问、总结、翻译、建议、信件等其它要求，没有要存成文件的，照常直接回答，不要写这两个标记：标记以外的内容不会改动任何文件。',
        LETTER,
      ].join('\n')
