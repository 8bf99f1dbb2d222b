/**
 * Going on by itself after an interruption: which failures allow it, and what the user and the model are told.
 */
import { type FailureKind, kindOf } from '../connections/chat-models/failure'
import { HOW_TO_STOP } from '../connections/chat-models/waiting'

const LOST = '因网络/连接中断'

/** What has ended a request, where the model may go on. */
const REASONS: { [kind in FailureKind]?: string } = {
  'time limit': '因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）',
  'answer too long': '因单次输出达到长度上限被截断',
  'answer ended': '因输出被模型/后台终止',
  silence: '因模型接口长时间无响应',
  'connection lost': LOST,
  'broken off': LOST,
}

/** Empty for a failure that going on wouldn't change. */
export function autoResumeReason(failure: unknown): string {
  const kind = kindOf(failure)
  return (kind && REASONS[kind]) ?? ''
}

export const isAutoResumableError = (failure: unknown): boolean => autoResumeReason(failure) !== ''

/** Before the model's first word. */
export const cutAttachmentsNotice = (names: readonly string[]): string =>
  `（附件太长，没有整篇直接交给模型，请核对结果是否覆盖了全文：${names.join('、')}）\n\n`

export const outOfReachNotice = (names: readonly string[]): string =>
  `（本步的模型由外部后台调用，绑定的这些内容在那里用不了，相关操作不会执行；需要时请改用独立直连模型：${names.join('、')}）\n\n`

export const missingResultsNotice = (names: readonly string[]): string =>
  `（此前的成果已不在任务文件夹里，可能被移动或删除了：${names.slice(0, 5).join('、')}${names.length > 5 ? '…' : ''}）\n\n`

/** Nothing else is used in their place. Only some names may be known. */
export const removedResourcesNotice = (count: number, names: string): string =>
  `（本步绑定的外部接口或工具有 ${count} 个已不存在，相关操作不会执行，也不会用别的代替，请重新选择${names && `：${names}`}）\n\n`

/** What the user sees in the step's process. */
export function autoResumeNotice(
  count: number,
  max: number,
  reason: string,
  { calls, chars }: { calls: number; chars: number },
): string {
  const left = max - count
  return (
    `\n\n【软件自动续接 ${count}/${max}】${reason}。\n` +
    `软件已自动继续执行本步，不需要您点「🔄 续接修改」：本步已完成工具操作 ${calls} 次` +
    `${chars > 0 ? `，已生成约 ${chars} 字` : ''}，正在从中断处接着做（` +
    `${left > 0 ? `如再次超时会继续自动续接，最多还可续接 ${left} 次` : '本次为最后一次自动续接'}）。\n` +
    HOW_TO_STOP
  )
}

/** What the model is asked, right behind the text that it has written so far. Waiting for a busy provider has no count. */
export function autoResumeDirective(count: number, max: number, reason: string, withoutFiles = false): string {
  return (
    `【软件自动续接${count > 0 ? ` · 第 ${count} 次（最多 ${max} 次）` : ''}】上一次请求${reason}，本步未能一次跑完。` +
    '软件已自动继续执行，请【紧接着中断处继续完成本步剩余工作】：不要从头重做，不要重复已经输出/已经完成的内容，也不要重新读取同样的文件或重新执行同样的脚本。\n' +
    '\n【你中断前已输出的内容就是你的上一条回复（可能不完整），请无缝接续】\n请直接继续：' +
    (withoutFiles
      ? '你的输出会原样接在中断处之后，不要加任何开场白或说明。'
      : '需要写文件就用 save_file 写完整内容，需要跑脚本就用 run_script 执行完成；' +
        '最后用一两句话说明本步实际完成的操作与产物的绝对路径（必须真实，不得虚构）。')
  )
}
