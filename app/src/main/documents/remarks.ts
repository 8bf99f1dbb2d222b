/**
 * What a model says around a text: an opening that hands it over, offers of more help, courtesies and wishes. The same
 * words are content in a contract or a letter, so a remark must speak of the text itself, or to its reader. In doubt a
 * line is content.
 */

/** With the apostrophe that is on keyboards. */
const typed = (line: string): string => line.replaceAll('’', "'")

const REVISED = '修改|修订|更新|调整|改写|润色|精简'
/** What is handed over is a version, and no list of duties: "以下是各部门职责：" stays. */
const OPENING = new RegExp(
  '^(?:好的?|当然(?:可以)?|没问题|可以的?|明白了?|收到|了解)[，,。！!～~]|^(?:已经?)?(?:根据|按照?|应|遵照|为)[您你][^。]{0,60}[：:。]$|' +
    `^(?:以下|下面|如下|这|现将?)[^。；]{0,20}?(?:${REVISED}|[改理]好|完整|全文|正文|版本|[文初草]稿)[^。；]{0,30}[：:。]$|` +
    '^(?:以下|下面|这)是(?:我?为[您你]|[您你](?:要求|需要|想要))[^。；]{0,30}[：:]$',
)
const ENGLISH_OPENING =
  /^(?:(?:sure|certainly|of course|absolutely|okay|ok|done)\b[,.!]|(?:here(?:'s| is| are)|below is)\b.{0,60}\b(?:version|text|document|draft|revised|updated|full|complete)\b).{0,160}[:.!]$/i
/** "Here is the translation:" hands over whatever it names, but "Here's the thing:" begins a text of its own. */
const ENGLISH_HANDOVER = /^(?:here(?:'s| is)|below is) (?:the|your|an?) [^.:;]{1,60}:$/i
/** Lists and tables belong to the line above them, and so does a sentence. */
const ITEM_OR_SENTENCE = /^(?:(?:[-*+•]|\d{1,3}[.)])\s|\|)|[.!?;。！？；]["'”’)]?$/
const LONGEST_OPENING = 200

/** Counts only before the content, which are the lines `behind` it. */
export const isOpening = (line: string, behind: readonly string[]): boolean =>
  line.length <= LONGEST_OPENING &&
  (OPENING.test(line) ||
    ENGLISH_OPENING.test(typed(line)) ||
    (ENGLISH_HANDOVER.test(typed(line)) && isHandedOver(behind)))

/** Somebody speaks to the user behind it too, or it stands apart and begins as documents do: with a title or an address. */
function isHandedOver(lines: readonly string[]): boolean {
  const said = lines.map(line => line.trim()).filter(Boolean)
  return said.length > 1 && (isClosing(said.at(-1)!) || (!lines[0]!.trim() && !ITEM_OR_SENTENCE.test(said[0]!)))
}

const OFFER =
  /^[（(]?(?:如需|如有|若需|如果需要|若要).{0,40}(?:回复|告诉|告知|联系|修改|调整|补充|继续|生成|选择).{0,25}[）)]?$/
const TO_THE_USER = /我(?!公司|单位|方|部|局|院|校|司|处|中心)|您|回复(?:即可|继续|[“"「『])|随时(?:告知|回复)/

/** Nothing else may stand between the two: "全部工程于六月底前完成。" is content. */
const OF_THE_TEXT =
  '(?:[\\d一二两三四五六七八九十]+(?:章|节|个?部分)|本章|本节|本次|全部|完整|正文|内容|方案|成果|文档|文件|章节|初稿|草稿|版本|信息|就是|即为|已经|按要求|为|是|的|已|均|仅|撰写|编写|编制|生成|输出|整理|[，,])*'
const COURTESY = new RegExp(
  `^[（(]?(?:以上|上述|本章|本节|本次|整个|全部|本文件)${OF_THE_TEXT}` +
    '(?:供您?参考|请您?(?:审[阅核]|查[收看]|确认)|敬请.{0,6}|谢谢|感谢.{0,6}|完毕|完成|结束|就先.{0,8}|到这里)' +
    '(?:[，,。；;]\\s*(?:请|供|谢谢|感谢|敬请|欢迎|如).{0,15})?[。！!～~]*[）)]?$',
)

const WISH =
  /^[（(]?(?:[^（）():：]{0,30}[，,。；;！!]\s*)?(?:预祝|祝愿?(?![贺捷福酒融家寿])).{0,40}(?:顺利|愉快|成功|中标|夺标|大吉|健康|快乐|如意|圆满|胜利|好运)[。！!～~]*[）)]?$/
/** A speech's last words. */
const TO_AN_AUDIENCE = /大家|各位|同志|同学|来宾|大会|会议|活动|佳节|新年|新春/

/** "Please let me know if you have any questions" ends letters, too. */
const ENGLISH_OFFER =
  /^(?:(?:please )?(?:let me know|tell me|just ask|feel free to ask) if you(?:'d| would)? (?:want|need|like) (?:me to|(?:(?:any|some|more|further|other) )*(?:changes|edits|adjustments|revisions))\b|would you like me to\b|if you(?:'d| would)? like, I can\b).{0,160}$/i

const HOPE = /^希望(?:以上|上述|这|能?对[您你]).{0,12}有所?帮助[。！!～~]*$|^(?:I )?hope (?:this|that|it) helps[.!]*$/i

/** Not what a letter says of its customer's order, but what its reader sees above. */
const REPORT = /^[（(]?以上[^，。]{0,8}已按[您你]的?要求/

const isOffer = (line: string): boolean => OFFER.test(line) && TO_THE_USER.test(line)

/** "以上数据仅供参考" may end a report, but nobody who reads it can tell its writer to change it. */
const FOR_REFERENCE = /^(?:以上|上述)[^，,。；;：:]{0,12}供您?参考[，,。]\s*/

const isClosingWord = (line: string): boolean =>
  isOffer(line.replace(FOR_REFERENCE, '')) ||
  ENGLISH_OFFER.test(typed(line)) ||
  COURTESY.test(line) ||
  HOPE.test(line) ||
  REPORT.test(line) ||
  (WISH.test(line) && !TO_AN_AUDIENCE.test(line))

/** Somebody can't, or not yet, and says so first. An apology to a customer speaks of goods and dates there. */
const REFUSAL =
  /(?:^|[，,。！!]\s*)(?:我(?!公司|单位|方|们|[局院校司处])[^，。]{0,6})?(?:无法|不能|没法)|我再[^。]{0,4}[写改编]|\bI(?: am|'m)? (?:can(?:no|')t|unable)\b/i

/** Goes by the words alone, so it counts only where their author doesn't say what they are. */
export const seemsRefused = (answer: string): boolean => REFUSAL.test(typed(answer.trim().split('\n', 1)[0]!))

/** Counts only behind the content. */
export const isClosing = (line: string): boolean =>
  isClosingWord(line) ||
  line.split(/(?<=[。！!])(?=.)|(?<=\.)\s+(?=[A-Z])/).every(sentence => isClosingWord(sentence.trim()))
