/**
 * Lines that stand for a text that a model hasn't written again: "……其余不变", "（其余步骤与原技能相同）", "// rest of the
 * code unchanged". The whole line must say nothing else: "原合同其余条款不变" in a supplement is a clause. Whether there is
 * anything that it can stand for is for the comparison to say.
 */

const OLD = '[原旧现已]有|[原旧]版|上一?版|原来|原技能'
/** Which part of a text is meant. */
const PLACE =
  `${OLD}|原文件?|原稿|原样|其余|其他|其它|以下|以上|后续|后面|前面|之前|剩余|剩下|余下|中间|此处|这里|` +
  '前文|后文|上文|下文'
/** What nearly always means the text itself, and not what it speaks of. */
const PARTS = '步骤?|章节|[小一各]节|注意事项|部分|内容|流程|技能'
const KIND = `${PARTS}|条款|段落|正文|文字|数据|表格|代码|函数|方法|脚本|逻辑|实现|导入|定义|文件|文档|[条章节段项行]`
const UNTOUCHED = '[未没无][作做有]?(?:改动?|变化|修改)'
const SAME =
  `不变|未变|没动|不用[动改]|${UNTOUCHED}|一致|相同|一样|省略|从略|略|照[旧搬抄]|同上|同前|不再?重复|不再赘述|原样|保留|沿用|` +
  '[与同](?=[原旧上])|(?:参[照见考]|见)(?=[原旧])'
const AROUND = '保持|维持|全部|所有|一律|[的各至到及和与同均都也仍等请原旧前后上下几这第]|[\\d一二三四五六七八九十百]+'
/** The longer of two words that begin alike comes first. */
const CHINESE = new RegExp(`${PLACE}|${SAME}|${KIND}|${AROUND}`, 'g')
const ENGLISH = new Set(
  `a above all and are as before below brevity changes clause clauses code content continues definitions document else everything
  existing file following for from function functions here identical imports in is it kept left lines logic md methods no
  of omitted original other others paragraph paragraphs part previous provisions remain remainder remaining remains rest same script section sections see
  skill stay stays step steps terms text the this to unchanged unmodified untouched version with`.split(/\s+/),
)
/** Also in a line that names what stays: "load 沿用原版". */
export const SAYS_SAME = new RegExp(
  `${SAME}|\\b(?:same|as (?:is|before|above|in the (?:original|previous|existing))|see (?:the )?original|` +
    'unchanged|unmodified|untouched|identical|omitted|no changes?)\\b',
  'i',
)
/** "保持一致" alone is a demand. */
const SAYS_WHAT = new RegExp(`${PLACE}|${KIND}|${UNTOUCHED}|同上|略|不变|[a-z]`, 'i')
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

/** "（合同其余条款不变）" says what else there is. It may be a note, unless the text lacks something. */
export const maybeInBrackets = (line: string): boolean =>
  line.length <= LONGEST &&
  /^[\s>*#-]*[（(【[]/.test(line) &&
  /其余|其[他它]|\b(?:rest|others?)\b/i.test(line) &&
  /不变|\bunchanged\b|\bthe same\b/i.test(line)

const OF_PARTS = new RegExp(`${PARTS}|\\b(?:steps?|sections?|contents?|text|skill|workflow|rest of the file)\\b`, 'i')
const OF_OLD = new RegExp(`${OLD}|\\b(?:existing|previous|original|current|remaining|remainder|rest|keep|kept)\\b`, 'i')

/** In more words, which only a text that lacks something lets one take for it: "（画图等步骤不变）". */
export const speaksOfOldParts = (line: string): boolean =>
  line.length <= LONGEST && OF_PARTS.test(line) && (SAYS_SAME.test(line) || OF_OLD.test(line))

const CODE = /\b(?:code|functions?|methods?|script)\b/i
const PART_OF_CODE = /部分|代码|函数|方法|\b(?:code|functions?|methods?|parts?)\b/i

/** "写清单的部分与原来相同" and "the part that writes the list is unchanged from the original" end with that. */
const namesItsPart = (comment: string): boolean =>
  SAYS_SAME.test(comment) &&
  OF_OLD.test(comment) &&
  PART_OF_CODE.test(comment) &&
  saysNothingElse(comment.split(SAYS_SAME).at(-1)!)

/** In a script, a comment does it. There dots need no further word: "# ... existing code ...". */
export function isLeftOutCode(line: string): boolean {
  const [, comment] = /^\s*(?:\/\/|#|\/\*|--|<!--)(.*)$/.exec(line) ?? []
  if (comment === undefined || comment.length > LONGEST) return false
  const isMarked = /^[\s（(【[]*(?:…|\.{3})/.test(comment)
  return (
    ((isMarked || (OF_OLD.test(comment) && CODE.test(comment))) && saysNothingElse(comment)) ||
    (isMarked && SAYS_SAME.test(comment)) ||
    namesItsPart(comment) ||
    maybePlaceholder(comment)
  )
}
