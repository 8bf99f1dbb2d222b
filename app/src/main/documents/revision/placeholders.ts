/**
 * Lines that stand for a text that a model hasn't written again: "……其余不变", "（其余步骤与原技能相同）", "// rest of the
 * code unchanged". The whole line must say nothing else: "原合同其余条款不变" in a supplement is a clause. Whether there is
 * anything that it can stand for is for the comparison to say.
 */

const COUNT = '[\\d一二三四五六七八九十百]+'
/** Which part of a text is meant. */
const PLACE =
  `其余|其他|其它|以下|以上|后续|后面|前面|之前|剩余|余下|中间|此处|这里|前文|后文|上文|下文|原有|现有|已有|原来|原文|原稿|原样|` +
  `第${COUNT}[条章节段项行步]|步骤${COUNT}`
const KIND =
  '条款|章节|内容|部分|段落|正文|文字|数据|表格|步骤|代码|函数|方法|脚本|技能|流程|逻辑|实现|导入|定义|文件|文档|[条章节段项行]'
const SAME =
  '不变|未变|未改动?|(?:没有?|无)(?:变化|改动)|一致|相同|一样|省略|从略|略|照旧|同上|同前|不再重复|不重复|原样|同原文?|与原文?|保留'
const AROUND = '保持|维持|全部|所有|一律|[的各至到及和与同均都也仍等原前后上下]'
/** The longer of two words that begin alike comes first. */
const CHINESE = new RegExp(`${PLACE}|${SAME}|${KIND}|${AROUND}|${COUNT}`, 'g')
const ENGLISH = new Set(
  `a above all and are as before below brevity changes code content continues definitions document else everything
  existing file following for from function functions here identical imports in is it kept left lines logic md methods no
  of omitted original other others part previous remain remainder remaining remains rest same script section sections skill
  stay stays step steps text the this to unchanged unmodified untouched with`.split(/\s+/),
)
const SAYS_SAME = new RegExp(
  `${SAME}|\\b(?:same|as (?:is|before|above|in the original)|unchanged|unmodified|untouched|identical|omitted|no changes?)\\b`,
  'i',
)
/** "保持一致" alone is a demand. */
const SAYS_WHAT = new RegExp(
  `${PLACE}|${KIND}|^\\W*(?:同上|略|省略|保持不变|不变)\\W*$|\\b(?:same|as is|as before|as above|as in the original|unchanged|omitted|no changes?)\\b`,
  'i',
)
const ONLY_DOTS = /^[\s*>[(（【]*(?:\.{3,}|…+|。{3,})[\s*\])）】]*$/
const LONGEST = 80

const saysNothingElse = (line: string): boolean =>
  (line.replace(CHINESE, ' ').match(/[\p{L}\p{N}]+/gu) ?? []).every(word => ENGLISH.has(word.toLowerCase()))

export const maybePlaceholder = (line: string): boolean =>
  line.length <= LONGEST &&
  (ONLY_DOTS.test(line) || (SAYS_SAME.test(line) && SAYS_WHAT.test(line) && saysNothingElse(line)))

/** Nobody begins a clause with dots or puts it in brackets. */
export const isPlaceholder = (line: string): boolean =>
  /^[\s>*#-]*(?:…|\.{3}|[（(【[<])/.test(line) && maybePlaceholder(line)

const LEFT_OUT = /\b(?:rest|remaining|remainder|existing|previous|original)\b/i
const CODE = /\b(?:code|functions?|methods?|script)\b/i

/** In a script, a comment does it. There dots need no further word: "# ... existing code ...". */
export function isLeftOutCode(line: string): boolean {
  const [, comment] = /^\s*(?:\/\/|#|\/\*|--|<!--)(.*)$/.exec(line) ?? []
  if (comment === undefined || comment.length > LONGEST) return false
  const isMarked = /^[\s（(【[]*(?:…|\.{3})/.test(comment)
  return (
    ((isMarked || (LEFT_OUT.test(comment) && CODE.test(comment))) && saysNothingElse(comment)) ||
    maybePlaceholder(comment)
  )
}
