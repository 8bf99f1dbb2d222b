/** A result's text as the lines of a document: without decoration, and without what the model said around it. */

export interface ExportBlock {
  level: 'h1' | 'h2' | 'p'
  text: string
}

const ONLY_DECORATION = /^[\s─━═－—–=*·.。~～|｜●■◆▶➤★☆※▪▫•>》《【】『』"“”-]{2,}$/
/** Below a table's head, with the colons that align its columns. */
const TABLE_RULE = /^\|(?:\s*:?-+:?\s*\|)+$/
const EDGE = '[\\s●■◆▶➤★☆※▪▫•·—–═=*|>→-]'
/** "-5℃" and ">5 米" begin with a sign that means something. */
const LEADING = new RegExp(`^(?:(?![->]\\d)${EDGE})+`)
const TRAILING = new RegExp(`(?<!${EDGE})${EDGE}+$`)
const RUNS = [/[─━═●■◆▶➤★☆※▪▫•>→]{2,}/g, /[|｜](?:\s*[|｜])+/g, /[-—–]{2,}/g, /\s{2,}/g]

const ROOT = process.platform === 'win32' ? '[A-Za-z]:[\\\\/]' : '(?:[A-Za-z]:[\\\\/]|/)'
const SAVED_FILES = [
  new RegExp(`^${ROOT}\\S*$`),
  new RegExp(
    `^[（(]?[^（）()]{0,40}?(?:文件|成果|内容|文档)已?(?:保存|生成|导出|输出|写入|落盘|存放)(?:到|至|于|在|为|完成|成功)?[：:]?\\s*${ROOT}`,
  ),
]

/** Offers of more help, courtesies and wishes. In the middle of a text, the same words are content. */
const CLOSINGS = [
  /^[（(]?(?:如需|如有|若需|如果需要|若要).{0,40}(?:回复|告诉|告知|联系|修改|调整|补充|继续|生成|选择).{0,25}[）)]?$/,
  /^[（(]?(?:以上|上述|本章|本节|本次|整个|全部|本文件).{0,55}(?:内容|方案|成果)?(?:供参考|请审阅|请查收|请查看|请确认|敬请|谢谢|感谢|完毕|完成|结束|就先|到这里|已经|已按).{0,15}[）)]?$/,
  /^[（(]?[^（）()]{0,30}(?:祝|预祝).{0,40}[）)]?$/,
]

const NUMERAL = '一二三四五六七八九十百零'
const H1 = new RegExp(`^(?:【[^】]{1,60}】|[${NUMERAL}]{1,4}[、.．]\\s*\\S|第[${NUMERAL}\\d]{1,4}[章节篇部分])`)
const H2 = new RegExp(`^(?:[（(][${NUMERAL}]{1,4}[）)]|\\d{1,3}\\.\\d{1,3}(?:\\.\\d{1,3})?\\s*\\S)`)

export function parseBody(output: string): ExportBlock[] {
  const lines = output
    .split('\n')
    .map(cleanLine)
    .filter(line => line && !SAVED_FILES.some(notice => notice.test(line)))
  const last = lines.findLastIndex(line => !CLOSINGS.some(closing => closing.test(line)))
  return lines.slice(0, last + 1).map(text => ({ level: H1.test(text) ? 'h1' : H2.test(text) ? 'h2' : 'p', text }))
}

function cleanLine(raw: string): string {
  const line = raw
    .replaceAll('\t', ' ')
    // A script's output may hold any control character, and Word refuses a file with one.
    .replace(/[\u0000-\u001f\ufffe\uffff]/g, '')
    .trim()
  if (ONLY_DECORATION.test(line) || TABLE_RULE.test(line)) return ''
  return RUNS.reduce((text, run) => text.replace(run, ' '), line.replace(LEADING, '').replace(TRAILING, '')).trim()
}
