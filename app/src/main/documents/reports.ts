/**
 * Models say what they have done ("已修改并保存。"), sometimes in place of the text that was wanted. Only plain cases are
 * known by these words. In doubt an answer is a text, and whoever has the document or the files compares them with it.
 */

/** What is done to a text or a file, as it is told afterwards. */
const DONE = new RegExp(
  '已经?(?:全部|成功|重新|[按根将把为由在对][^，；：\\n]{0,80}?)?' +
    '(?:修改|改[为成好]|更新|替换|删|补充|[添增]加|调整|插入|写|保存|生成|完成)|[写改做存](?:好了|完[了成毕])|请查收|' +
    "(?:^|\\b(?:I|I'?ve|have|been|were) )(?:now )?(?:done|saved|written|updated|changed|edited|revised|added|removed|finished)\\b",
  'i',
)
/** "已更新订单状态" speaks of none. */
const A_FILE = /文件|文档|草稿|正文|原文|保存|写入|\.\w{2,5}\b|\b(?:file|document|saved)\b/i
/** Of a report in characters. */
const LONGEST_REPORT = 400

/** A quoted sentence ends none. */
const sentencesOf = (text: string): string[] => text.split(/[。！!\n](?![”"」])/).map(sentence => sentence.trim())

/** The sentences that tell of a changed or written file. */
export const fileClaimsIn = (text: string): string[] =>
  sentencesOf(text).filter(sentence => DONE.test(sentence) && A_FILE.test(sentence))

/**
 * Whether an answer begins with what was done, or tells of a file. What the `document` says too is no report:
 * "乙方已完成安装的，甲方应在三十日内付款。"
 */
export function isReport(answer: string, { document = '' } = {}): boolean {
  // A "好的" comes before what is said.
  const first = sentencesOf(answer).find(sentence => sentence.length > 3) ?? ''
  return (
    answer.trim().length <= LONGEST_REPORT &&
    [first, ...fileClaimsIn(answer)].some(sentence => {
      const phrase = DONE.exec(sentence)?.[0]
      return phrase !== undefined && !document.includes(phrase)
    })
  )
}
