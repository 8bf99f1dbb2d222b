/** How requests and reports are set out. */
import { beginMark, endMark } from '../../../shared/handed-in'
import type { EarlierGoal } from '../round'

/** One below the other, without those that don't apply. An empty text stays, as an empty line. */
export const lines = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(part => typeof part === 'string').join('\n')

/** Nothing without a text. */
export const labelled = (label: string, text: string | null | undefined): string | undefined =>
  text ? label + text : undefined

export const numberedLines = (items: readonly string[]): string =>
  items.map((item, index) => `${index + 1}. ${item}`).join('\n')

/** A numbered list under its heading, after an empty line. Nothing without items. */
export const listSection = (heading: string, items: readonly string[]): string =>
  items.length > 0 ? `\n\n${heading}\n${numberedLines(items)}` : ''

/** Files only hold what came of them. */
export const earlierGoalsLines = (goals: readonly EarlierGoal[]): string | undefined =>
  labelled(
    '【这项任务此前各轮的用户要求（由先到后；其中的事实和数字仍然有效，后来改过的以后来的为准；已交付的不必重做）】\n',
    numberedLines(
      goals.map(({ text, file, isUnfinished }) => {
        const end = isUnfinished ? '没有全部完成' : '已完成'
        return `${text}（${end}${file && `，交付了《${file}》`}）`
      }),
    ),
  )

export const openQuestionsSection = (questions: readonly string[]): string =>
  listSection('【需要你确认的不明确项（确认前不会执行相关 Agent）】', questions)

/** Beside whatever else a manager is asked about what the user has said. */
export const STOP_IS_AN_ANSWER =
  '用户最新的这句话如果只是要求停止、暂停或不要执行，没有别的要求，就只返回 {"stop": true}。'

/** How a text is handed in by an answer. Of several files, each mark names its own. */
export function handInRule(sign: string, files: readonly string[] = []): string {
  const [, other = ''] = files
  return (
    `正文前面单独一行写${beginMark(sign)}，全部写完后另起一行写${endMark(sign)}。软件只把这两行之间的文字存为文件，` +
    '说明、问题和客套话写在外面；交不出正文时不要写这两行，直接说明原因。' +
    (other && `每个文件各用一对，并在前一行里写明文件名，例如${beginMark(sign, other)}。`)
  )
}
