/**
 * Lines that stand for a text that a model hasn't written again: "……其余不变", "(unchanged)". The whole line must say
 * nothing else: "原合同其余条款不变" in a supplement is a clause. Whether there is anything that it can stand for is for
 * the comparison to say.
 */

const MARKS = '[\\s.…·•。，,、：:;；—–\\-*#>=<!/\\[\\]【】()（）"“”]*'
const REST =
  '(?:(?:以下|以上|其余|其他|其它|后续|后面|前面|剩余|余下|中间|此处|[前后上下原]文|第[\\d一二三四五六七八九十百]+[条章节段项行])(?:的|各|至|到|、)?)+' +
  '(?:[条章节段项行]|条款|章节|内容|部分|段落|正文|文字|数据|表格|各[条章节段项行])?'
const SAME =
  '(?:均|都|全部|一律|也)?(?:保持|维持|与原(?:文|稿|文件|文档)|和原(?:文|稿|文件|文档)|同)?(?:原样|不变|未变|未改动?|无变化|一致|相同|原文|略|省略|从略|照旧)(?:不变)?'
const CHINESE = new RegExp(
  `^${MARKS}(?:${REST}(?:${MARKS}(?:此处)?${SAME})+|(?:同原文|同上|略|省略|内容不变|保持不变|不变|原文不变))${MARKS}$`,
)
const ENGLISH = new RegExp(
  `^${MARKS}(?:(?:the )?(?:rest|remainder|remaining|other|following|previous|existing|everything else|all other)[\\w ]{0,40}?)?` +
    `(?:(?:is|are|remains?|stays?|continues?|kept|left)? ?(?:the same|as is|as before|as above|unchanged|omitted|no changes?))(?: (?:as|from) (?:in )?(?:the )?(?:original|before|above))?${MARKS}$`,
  'i',
)
const ONLY_DOTS = /^[\s*>[(（【]*(?:\.{3,}|…+|。{3,})[\s*\])）】]*$/
const LONGEST = 80

export const maybePlaceholder = (line: string): boolean =>
  line.length <= LONGEST && (CHINESE.test(line) || ENGLISH.test(line) || ONLY_DOTS.test(line))

/** Nobody begins a clause with dots or puts it in brackets. */
export const isPlaceholder = (line: string): boolean =>
  /^[\s>*#-]*(?:…|\.{3}|[（(【[<])/.test(line) && maybePlaceholder(line)
