/**
 * What a model says about its changes, around a new version of a text or between its parts: "修改后的条款如下：", and at
 * the end "修改说明：" with a list. Only lines that the text doesn't have can be such.
 */
import { withoutEmphasis } from '../emphasis'
import { isClosing } from '../remarks'
import { type Line, spokenOf } from './lines'
import { maybePlaceholder } from './placeholders'

const LIST =
  /^(?:主要|本次|具体)?(?:修改|改动|修订|变更|调整)(?:说明|要点|之处|点|摘要|内容)[：:]?$|^(?:summary of )?changes(?: made)?:?$/i

const CHANGED = '(?:修改|修订|更新|调整|改写|润色|精简|改动|变更|替换|新增|增加|补充|删除|优化)'
/** A clause that changes another contract has a number of its own. */
const OF_A_CHANGE = new RegExp(
  `^(?![一二三四五六七八九十\\d]+\\s*[、.．]).{0,30}${CHANGED}(?:后|为|如下|的|部分|内容|条款|段落|说明|要点|之处|点).{0,20}[：:]$|` +
    `^已.{0,30}${CHANGED}.{0,20}[：:]$|` +
    '^(?:(?:summary of |list of )?changes|revised|updated|modified|new)\\b[^.]{0,40}:$',
  'i',
)

/** Counts between a version's parts, where the document lacks the line. */
const handsOverChange = (line: string): boolean => OF_A_CHANGE.test(line)

const said = ({ text }: Line): string => withoutEmphasis(text).trim()
const isTalk = (text: string): boolean =>
  text.split(/(?<=[。！!])/).every(sentence => isClosing(sentence.trim()) || maybePlaceholder(sentence))

export function withoutRemarks<Version extends Line>(
  version: readonly Version[],
  old: readonly Line[],
  wish: string,
): Version[] {
  const known = new Set(old.map(line => spokenOf(line).words))
  const isOwn = (line: Line) => known.has(spokenOf(line).words) || wish.includes(said(line).replace(/[：:]$/, ''))
  const list = version.findLastIndex(line => LIST.test(said(line)) && !isOwn(line))
  const isList = list > 0 && version.slice(list).every(line => !isOwn(line))
  const text = isList ? version.slice(0, list) : [...version]
  while (text.length > 1 && !maybePlaceholder(text.at(-1)!.text) && !isOwn(text.at(-1)!) && isTalk(said(text.at(-1)!)))
    text.pop()
  return text.filter(line => isOwn(line) || !handsOverChange(said(line)))
}
