/** What a step gets to see of the main document: its beginning, and the user's marks. */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { decodeText } from '../../../system/encodings'
import { truncate } from '../../../system/util'
import { isDocx } from '../../documents/file-kinds'
import {
  type DocxAnnotations,
  type DocxMark,
  MAX_DOCUMENT_BYTES,
  styleOf,
  type WordMarks,
} from '../../documents/word-marks'
import { probePythonDeps } from '../../skills/python-modules'

const WORD_CHARS = 2600
const TEXT_CHARS = 3000
/**
 * Further marks are only counted, in a line at the end.
 */
const LISTED_MARKS = 60

/** `room` is how many characters a Word file may take where no script could read the rest of it. */
export const mainFilePreview = (wordMarks: WordMarks, path: string, room = 0): Promise<string> =>
  previewOf(wordMarks, path, room).catch(() => '（文件尚不存在或暂不可读）')

/**
 * Throws where the file is missing, as stat does; mainFilePreview turns that into a sentence.
 */
async function previewOf(wordMarks: WordMarks, path: string, room: number): Promise<string> {
  const state = await stat(path)
  const { size } = state
  if (!state.isFile()) return '（不是文件）'
  // Checked before anything is read, so a huge file is never loaded.
  if (size > MAX_DOCUMENT_BYTES)
    return `（文件过大（${Math.round(size / 2 ** 20)}MB），无法注入摘要，请先读取文件内容）`
  if (isDocx(path)) return formatDocxPreview(await wordMarks.of(path), size, room)
  const bytes = await readFile(path)
  if (bytes.includes(0)) {
    return `（二进制文件（${extname(path).toLowerCase()}），大小 ${size} 字节，无法注入文本摘要，请用文档解析技能/脚本读取，严禁转成 md 后覆盖写回主载体）`
  }
  // No character takes more than four bytes.
  const text = decodeText(bytes.subarray(0, 4 * (TEXT_CHARS + 2)), true)
  // The 12008 bytes decoded above hold at least 3002 characters if the file is longer, so the cut
  // is always noticed, and a character split at their end lies beyond it.
  return truncate(text, TEXT_CHARS, '\n…（内容过长，仅展示开头，请读取完整内容）')
}

async function formatDocxPreview(read: DocxAnnotations | undefined, size: number, room: number): Promise<string> {
  if (!read?.ok) {
    return `（Word 文档，大小 ${size} 字节；本机未能自动解析其文字内容，请使用文档解析技能/脚本读取，严禁把主载体转成 md 后覆盖写回）`
  }
  const text = read.paras.join('\n')
  // Python is probed last, only for a text that is too long and has room to gain. With room for
  // 5000, a text of 4000 is shown whole if scripts can't read Word, and otherwise cut at 2600.
  const needsRoom = text.length > WORD_CHARS && room > WORD_CHARS && !(await canScriptsReadWord())
  return [
    '（Word 文档文字内容已自动提取如下；文末列出在 Word 中手工设置的样式：加粗、蓝色等，修改该文档时必须逐条保留）',
    '【文档文字】',
    truncate(text, needsRoom ? room : WORD_CHARS, '\n…（内容过长，仅展示开头）'),
    '',
    ...(read.marks.length > 0 ? markLines(read.marks) : [NO_MARKS]),
  ].join('\n')
}

const canScriptsReadWord = async (): Promise<boolean> => (await probePythonDeps(['docx'])).missing.length === 0

const NO_MARKS =
  '（本次解析未在文档中检测到加粗/蓝色等手工标注。若用户说标注过，请提醒用户在 Word 中按 Ctrl+S 保存并关闭文件，再用界面上的「📎 选择标注后的文件作为主载体」把标注后的文件交给软件）'

/**
 * A comment is shown in place of the style. Cutting at 90 can split a surrogate pair, which
 * toWellFormed replaces.
 */
function markLines(marks: DocxMark[]): string[] {
  // Zero or negative up to 60 marks, and then the closing line is left out.
  const omitted = marks.length - LISTED_MARKS
  return [
    `【加粗、标色和带批注的文字（共 ${marks.length} 处；其中可能有用户的标注，加粗的词句多为正文）】`,
    ...marks
      .slice(0, LISTED_MARKS)
      .map(
        ({ p, t, s, comment }, index) =>
          `标注${index + 1}｜第${p}段｜文字：${t.slice(0, 90).toWellFormed()}｜${comment ? `批注：${comment}` : `样式：${styleOf(s)}`}`,
      ),
    ...(omitted > 0 ? [`…（其余 ${omitted} 处省略，处理时可再用解析工具获取）`] : []),
  ]
}
