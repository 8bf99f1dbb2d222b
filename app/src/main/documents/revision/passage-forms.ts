/**
 * How somebody shows changes: as pairs of a passage as it stands and as it shall read, or of a passage and what comes
 * behind it. Whoever has no tools is asked for one form of them, and some models set other labels.
 */
import { withoutBlankEnd } from '../../../shared/row-end'
import { isClosing } from '../remarks'

export interface Passage {
  old: string
  now: string
  /** What is quoted stays, and the new text comes behind it. */
  isMore?: true
  /** With a blank line between them. */
  isApart?: true
}

const OLD = '【原文】'
const NOW = '【改为】'
const MORE = '【此后新增】'
const END = '【完】'
const GONE = '（删除）'
/** Some write it otherwise. "无" is a text. */
const IS_GONE = /^\**[（(](?:已?删除|deleted|removed)[）)]\**$/i

/** In the place of the changes, where a model is shown the marks around them. */
export const CHANGES_HERE = '（这里写改动）'
/** The same for a new file. */
export const TEXT_HERE = '（这里写正文）'

export const passageAsked = ({ old, now, isMore, isApart }: Passage): string =>
  `${OLD}${old}${isMore ? MORE : NOW}${isApart ? '\n\n' : ''}${now || GONE}`

/** For the model. Whoever has it set marks around all of them names the last one. */
export const passagesAsked = (end = END): string =>
  `每处改动写成一对，依次写出：${OLD}照抄文档里要改的整段或整句${NOW}改后的样子。删除时${NOW}后面写${GONE}。` +
  `新增整段、整条或表格的整行时，写${OLD}照抄它前面的那一段或那一行${MORE}只写新增的内容。` +
  `全部写完后另起一行写${end}。没有改动的内容不要写，软件会把这些改动写进原文档，其余原样保留。`

/** "**修改后：**" and "Revised text:", which may show a change in any other form. */
const NOW_LABEL =
  /^[ \t*#>-]*(?:\d{1,2}[.、][ \t]*)?\[?(?:改为|修改为|现改为|修改后|改动后|改后|revised(?: text)?|modified|changed to|after)(?:\][：:]?|[^\n：:。，]{0,8}[：:])/im

/** Whoever writes them as asked has been asked for a change. */
export const hasAskedPassages = (answer: string): boolean =>
  answer.includes(OLD) && [NOW, MORE].some(label => answer.includes(label))

/** Whether some of it stands under a label such as "修改后：". */
export const hasNowLabel = (answer: string): boolean => NOW_LABEL.test(answer)

/** Some set them in bold. */
const ASKED = new RegExp(`(\\*\\*)?(${OLD}|${NOW}|${MORE}|${END})[：:]?\\1[：:]?`, 'g')
const ASKED_NOW = new RegExp(`${NOW}|${MORE}`)

function withPlainLabels(answer: string): string {
  let end = 0
  return answer.replace(ASKED, (found: string, bold: string | undefined, label: string, at: number) => {
    // In "**30天**【改为】**45天**" it is the words that are bold.
    const isOfWords = bold && answer.slice(end, at).split(bold).length % 2 === 0
    end = at + found.length - (isOfWords ? bold.length : 0)
    return isOfWords ? bold + label + bold : label
  })
}

export function passagesIn(answer: string): Passage[] {
  if (!hasAskedPassages(answer)) return []
  const [, ...pairs] = withPlainLabels(answer).split(OLD)
  const passages = pairs.flatMap((pair, at): Passage[] => {
    const label = ASKED_NOW.exec(pair)
    if (!label) return []
    const said = pair.slice(label.index + label[0].length)
    // Only what begins a line of its own shows how far it is indented.
    const old = withoutBlanks(pair.slice(0, label.index), /^[ \t]*\S/.test(said))
    const { text, isClosed } = beforeEnd(said, old)
    const isLast = at === pairs.length - 1
    const written = isLast ? withoutTalk(text) : isClosed ? text : withoutTitle(text, old)
    // Some say in one pair how a passage shall read, and what comes behind it.
    return written.split(MORE).flatMap((each, place) => {
      const isMore = label[0] === MORE || place > 0
      const now = isMore && INDENTED.test(each) ? withoutBlankEnd(each) : withoutBlanks(each)
      const isApart = /^[^\S\n]*\n[^\S\n]*\n/.test(each)
      return passageOf(old, now).map(passage =>
        isMore ? { ...passage, isMore, ...(isApart && { isApart }) } : passage,
      )
    })
  })
  const found = passages.map((passage, at) =>
    passage.isMore ? { ...passage, old: asItStands(passage.old, passages.slice(0, at)) } : passage,
  )
  // Some take out a passage, and add behind it what comes in its place.
  const isGone = ({ old }: Passage) => found.some(each => each.old === old && !each.now)
  return found.flatMap((passage): Passage[] => {
    if (!isGone(passage)) return [passage]
    if (passage.isMore) return [{ old: passage.old, now: passage.now }]
    return found.some(each => each.isMore && each.old === passage.old) ? [] : [passage]
  })
}

/** Who adds something behind what another pair has changed or added may quote that. */
function asItStands(quoted: string, before: readonly Passage[]): string {
  const at = before.findLastIndex(
    ({ now }) => now !== '' && [now, now.trimStart()].some(said => `\n${said}`.endsWith(`\n${quoted}`)),
  )
  return at < 0 ? quoted : asItStands(before[at]!.old, before.slice(0, at))
}

/** One blank may stand behind any label. */
const INDENTED = /^(?: {2}|\u3000)[ \u3000]*\S/
const withoutBlanks = (said: string, isInline = false): string =>
  withoutBlankEnd(said.replace(isInline ? /^\s+/ : /^(?:[^\S\t]*\n| +)/, ''))

/** Closes all pairs or each of them. Whoever quotes it, too, or writes it twice, means text by it. */
function beforeEnd(said: string, old: string): { text: string; isClosed: boolean } {
  const parts = said.split(END)
  const quoted = old.split(END).length - 1
  const closing = parts.findIndex((_, at) => at >= quoted && (at === parts.length - 2 || parts[at + 1]?.trim()))
  const isClosed = closing >= 0 && closing < parts.length - 1
  return { text: isClosed ? parts.slice(0, closing + 1).join(END) : said, isClosed }
}

/** Above the next pair some say what it is: "在7.3后新增：". */
function withoutTitle(now: string, old: string): string {
  const said = now.trimEnd()
  const [text, title] = [said.slice(0, said.lastIndexOf('\n') + 1), said.slice(said.lastIndexOf('\n') + 1)]
  const isTitle = /\n[^\S\n]*\n$/.test(text) && /[：:]$/.test(title) && !old.includes(title)
  return isTitle ? text.trimEnd() : now
}

const passageOf = (old: string, now: string): Passage[] =>
  old ? [{ old: old.replaceAll('\v', ' '), now: IS_GONE.test(now.trim()) ? '' : withoutAccount(now, old) }] : []

/** "（由1%提高到3%）" tells of a change and is no part of it: what was changed stands in the old passage. */
const ACCOUNT =
  /[（(][^（）()]{0,12}?(?:(?:由|从|changed from) ?([\d.:%]+|[^（）()]{2})[^（）()]{0,40}?(?:为|到|至|成|to)[^（）()]{1,40}|原为 ?([\d.:%]+|[^（）()]{2})[^（）()]{0,60})[）)](?=[。.]?$)/gim
const withoutAccount = (now: string, old: string): string =>
  now.replace(ACCOUNT, (account, from?: string, before = from) =>
    old.includes(account) || !old.includes(before!) ? account : '',
  )

/** Behind the last pair, where nobody has closed it. Tabs alone are a free row. */
const DONE =
  /^(?:以上|上述).{0,20}(?:修改|改动|调整|更新)|^(?:the |all )?(?:above )?changes? (?:above )?(?:has|have) been/i
function withoutTalk(now: string): string {
  const lines = now.split('\n')
  while (
    lines.length > 1 &&
    (/^[^\S\t]*$/.test(lines.at(-1)!) || DONE.test(lines.at(-1)!.trim()) || isClosing(lines.at(-1)!.trim()))
  )
    lines.pop()
  return lines.join('\n')
}

/** Whoever doesn't close the last pair may offer more help behind it, in any words: `isTalk` asks its author. */
export async function withoutTalkBehind(answer: string, isTalk: (said: string) => Promise<boolean>): Promise<string> {
  const [, ...behind] =
    passagesIn(answer)
      .at(-1)
      ?.now.split(/\n\s*\n/) ?? []
  const last = behind.at(-1)
  return last && answer.trimEnd().endsWith(last) && (await isTalk(last))
    ? answer.slice(0, answer.lastIndexOf(last)).trimEnd()
    : answer
}
