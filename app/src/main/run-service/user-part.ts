/** What the user asks of a step: the request, what the step before has answered, and the texts of the attachments. */
import type { Attachment } from '../../shared/tasks'
import { estimateTokens } from '../util'
import { readAttachment } from './instruction/attachments'
import { truncateToBudget } from './model-loop/budget'

const CUT_NOTE = '\n（附件/输入内容过长已按上下文窗口截断；长文档建议放入本地知识库后使用知识库检索获取完整内容）'

const READABLE_NOTE =
  '（该文件的可读文本已由软件提取，见下文，请直接据此分析，不要只为读取内容而运行脚本。' +
  '仅当需要对文件本身做页面级/图片级处理或格式转换时，才通过 run_script 运行技能脚本，' +
  '并以【附件真实路径】给出的路径作为输入；严禁编造路径。）'
const UNREADABLE_NOTE =
  '（如需处理文件本身（拆分页面、提取文字或图片、转换格式），请通过 run_script 运行技能脚本或其它本机工具，' +
  '以上面的真实路径作为输入；路径以【附件真实路径】为准，严禁编造或改写。）'

/** Large files take a while; nobody waits for them once the round `isOver`. */
export async function attachmentTexts(attachments: readonly Attachment[], isOver: () => boolean): Promise<string[]> {
  const blocks: string[] = []
  for (const { name, path } of attachments) {
    if (isOver()) break
    const text = await readAttachment(path)
    // A text that names the file is a remark about it, not what stands in it.
    const note = text && !text.includes(path) ? READABLE_NOTE : UNREADABLE_NOTE
    blocks.push(`【附件：${name}】\n【附件真实路径】${path}\n\n${note}\n${text}`)
  }
  return blocks
}

export interface UserPart {
  request: string
  /** Empty in a round's first step. */
  previousOutput: string
  attachments: readonly string[]
}

export function composeUserPart({ request, previousOutput, attachments }: UserPart, budget: number): string {
  const previous = previousOutput && `【上一步的执行结果】\n${previousOutput}`
  const sizes = attachments.map(estimateTokens)
  const attached = sizes.reduce((sum, size) => sum + size, 0)
  const wanted = [estimateTokens(request), estimateTokens(previous), attached]
  const [forRequest = 0, forPrevious = 0, forAttachments = 0] = fairShares(wanted, budget)
  // One long attachment must not hide that there are others.
  const shares = fairShares(sizes, forAttachments)
  const parts = [
    truncateToBudget(request, forRequest),
    truncateToBudget(previous, forPrevious),
    ...attachments.map((text, index) => truncateToBudget(text, shares[index] ?? 0)),
  ]
  const isCut = wanted.reduce((sum, size) => sum + size, 0) > budget
  return parts.filter(text => text !== '').join('\n\n') + (isCut ? CUT_NOTE : '')
}

/** What the model doesn't get to see. The user must know, because its answer may not say so. */
export const omissionsIn = (userPart: string): string[] => [
  ...(userPart.match(/^（附件读取失败：.*）$/gm) ?? []),
  ...(userPart.endsWith(CUT_NOTE) ? [CUT_NOTE.trim()] : []),
]

/** What a small text leaves over goes to the larger ones. */
export function fairShares(sizes: readonly number[], budget: number): number[] {
  const shares = sizes.map(() => 0)
  const smallestFirst = sizes.map((size, index) => ({ size, index })).sort((a, b) => a.size - b.size)
  let left = budget
  for (const [place, { size, index }] of smallestFirst.entries()) {
    const share = Math.min(size, Math.floor(left / (sizes.length - place)))
    shares[index] = share
    left -= share
  }
  return shares
}
