/**
 * Steps that earlier versions have stored have everything in one text: what the model wrote, and behind it what the
 * platform added. These are the words of that time, which nothing new may be added to.
 */
import type { StepNote, StepText } from '../../../shared/tasks'

const NOTE =
  /(?<!\n)\n*^（说明：(?=.*）$)(?:本步改动了用户给的文件|有文件比改动前短了(?:一半以上)?|.+ 的新版本没有写完|.+ 在本步执行期间被其他人改动并保存过|有 \d+ 处删除、移动或改名没有执行|有操作没有收到结果)，.+）$/gm
const RESUMED = /\n{0,2}（说明：本次执行中途因超时\/中断被软件自动续接 \d+ 次后完成，无需人工点击续接。）/g
const DOUBT = /⚠️ 结果核验：以下文件路径在本机并不存在|⚠️⚠️ 伪 Word 文件警告（重要）：/

export function takeApart(step: StepText): void {
  if (step.notes || !step.output) return
  const { answer, notes } = withoutOldNotes(step.output)
  Object.assign(step, notes.length > 0 ? { answer, notes } : { notes })
}

function withoutOldNotes(output: string): { answer: string; notes: StepNote[] } {
  const found = [...(output.match(RESUMED) ?? []), ...(output.match(NOTE) ?? [])]
  const rest = output.replace(RESUMED, '').replace(NOTE, '')
  const doubtsAt = rest.search(DOUBT)
  const doubt = doubtsAt < 0 ? '' : rest.slice(doubtsAt).trim()
  return {
    answer: (doubt ? rest.slice(0, doubtsAt) : rest).trimEnd(),
    notes: [
      ...(doubt ? [{ kind: 'old-doubt' as const, text: doubt }] : []),
      ...found.map(text => ({ kind: 'old-note' as const, text: text.trim() })),
    ],
  }
}
