/**
 * A saved file is what its name says: Markdown becomes a real Word file, a CSV one that Excel opens, and what no text can
 * be is refused with the way to get it.
 */
import { existsSync } from 'node:fs'
import { appendFile, open, readFile } from 'node:fs/promises'
import { dirname, extname } from 'node:path'
import { batchFileBytes, isBatchFile } from '../../../system/batch-file'
import { decodeText } from '../../../system/encodings'
import { statOf } from '../../../system/lenient-files'
import { readBeginning } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { documentIn, withoutFence } from '../../documents/answered-text'
import { csvText } from '../../documents/csv-file'
import { changesPath } from '../../documents/draft-path'
import { isChangeable, isCsv, isDocx, isOpenElsewhere, isPlainText } from '../../documents/file-kinds'
import { BLOCK_START, withoutPictures } from '../../documents/markdown-blocks'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { missingPictures } from '../../documents/picture-files'
import { isUntouched } from '../../documents/word-writer/untouched'
import { Refusal } from './refusal'

interface Writing {
  content: string
  append: boolean
  /** The Markdown that this step has made the file of. */
  earlier: string | undefined
}

/** Answers the Markdown of a Word file, or a text that lies aside: more can be added to these. */
export async function writeAsNamed(path: string, writing: Writing): Promise<string | undefined> {
  const otherWay = otherWayFor(path)
  if (otherWay) throw new Refusal(otherWay)
  const { append, earlier } = writing
  const content = append ? writing.content : ownContent(path, writing.content)
  if (isDocx(path)) {
    if (await isChangedAside(path, earlier !== undefined)) return changeAside(path, { content, append, earlier })
    const before = await wordText(path, append, earlier)
    const markdown = append ? before + breakBetween(before, content) + content : content
    await writeWholeFile(path, await renderDocxFromMd(markdown, { isOnlyText: true, folder: dirname(path) }))
    return markdown
  }
  if (isChangeable(path) && (await isOpenElsewhere(path))) return changeAside(path, { content, append, earlier })
  const isEncoded = isCsv(path) || isBatchFile(path)
  if (append && !isEncoded) await appendFile(path, (await breakBefore(path, content)) + content)
  else await writeWholeFile(path, await encoded(path, append ? decodeText(await readFile(path)) + content : content))
  return undefined
}

/** Without what models put around a file's text. */
export const ownContent = (path: string, content: string): string =>
  isDocx(path) || isPlainText(path) ? documentIn(content) : isCsv(path) ? content : withoutFence(content, false)

/** What a text changes in a file that it can't replace is worked in when the step ends. */
async function changeAside(path: string, { content, append, earlier = '' }: Writing): Promise<string> {
  const markdown = append ? earlier + breakBetween(earlier, content) + content : content
  // A Word file's pictures stay where they are.
  await writeWholeFile(changesPath(path), isDocx(path) ? withoutPictures(markdown) : markdown)
  return markdown
}

/** Models write long texts in pieces and forget the line break between two. One that was cut goes on where it was. */
function breakBetween(before: string, piece: string): string {
  if (!/\S$/.test(before) || /^\s/.test(piece)) return ''
  const isEnded = /[。！？；：!?;:|]$|(?:^|\n)#{1,6}\s[^\n]*$/.test(before)
  return isEnded || BLOCK_START.test(piece) ? '\n' : ''
}

/** Holds the last line where that is a heading. */
const TAIL_BYTES = 400

async function breakBefore(path: string, piece: string): Promise<string> {
  const size = isPlainText(path) ? ((await statOf(path))?.size ?? 0) : 0
  if (size === 0) return ''
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(
      Buffer.alloc(TAIL_BYTES),
      0,
      TAIL_BYTES,
      Math.max(0, size - TAIL_BYTES),
    )
    return breakBetween(buffer.subarray(0, bytesRead).toString(), piece)
  } finally {
    await file.close()
  }
}

export async function noteOn(path: string, content: string): Promise<string> {
  if (isDocx(path)) {
    if (await isChangedAside(path, true)) return withoutPictures(content) === content ? ASIDE : ASIDE + NO_PICTURES
    const missing = missingPictures(content, dirname(path))
    return `（已按 Markdown 排成真正的 Word 文档）${missing.length > 0 ? notFound(missing) : ''}`
  }
  if (existsSync(changesPath(path))) return HELD
  return isCsv(path)
    ? '（含中文的 .csv 带字节顺序标记，Excel 可直接打开；用 Python 读取时请写 encoding="utf-8-sig"）'
    : ''
}

const notFound = (pictures: readonly string[]): string =>
  `（没有找到这些图片，它们的位置上只有文字：${pictures.join('、')}。请写出图片文件的完整路径，重新保存）`

/** Windows' own PowerShell takes a script without a mark for one in the system's old encoding. */
async function encoded(path: string, content: string): Promise<string | Uint8Array> {
  if (isCsv(path)) return csvText(content)
  if (isBatchFile(path)) return batchFileBytes(content)
  return /\.ps1$/i.test(path) && !content.startsWith('\ufeff') ? `\ufeff${content}` : content
}

/** Nothing is written over what somebody has open, either. */
const isChangedAside = async (path: string, isOwn: boolean): Promise<boolean> =>
  (await holdsMore(path, isOwn)) || (await isOpenElsewhere(path))

/** Whether a Word file holds what no text does: formats, pictures, comments, or what somebody has changed in it. */
async function holdsMore(path: string, isOwn: boolean): Promise<boolean> {
  if (!existsSync(path) || isPretended(path)) return false
  return !(await isUntouched(path, isOwn && !existsSync(changesPath(path))))
}

/** Older versions have saved texts as they were under such names. */
function isPretended(path: string): boolean {
  const beginning = readBeginning(path, 4096)
  return !beginning.includes(0) && !beginning.toString('latin1').startsWith('PK')
}

/** What is in a Word file that is no more than text. */
async function wordText(path: string, append: boolean, earlier: string | undefined): Promise<string> {
  if (!existsSync(path)) return ''
  if (isPretended(path)) return decodeText(await readFile(path))
  if (append && earlier === undefined) throw new Refusal(NOT_KNOWN)
  return earlier ?? ''
}

const ASIDE =
  '（这个 Word 文件里有格式、图片或批注，或者有人改过、正打开着，所以没有整个替换：本步结束时，软件会把你写的改动并入其中，其余内容原样保留。只写改动的部分即可，不必重写全文）'

const HELD =
  '（这个文件正被其他程序（如 Excel）打开，所以没有替换它：本步结束时，软件会把你写的改动存到它旁边，并告诉用户。不必另存）'

const BY_SCRIPT = '请写一个 python-docx 脚本（.py），用 run_script 执行：打开该文件，改好后保存回原路径'

const NO_PICTURES = `（文件里已有的图片都还在；你写的图片没有放进去。要增加或更换图片，${BY_SCRIPT}）`

const NOT_KNOWN = `该 Word 文件是更早写好的，不能用 append 接着写，文件未改动。${BY_SCRIPT}；或不带 append，重新写入全文。`

const GENERATE = '请把生成它的 Python 脚本存成 .py，并用 run_script 执行'
const OTHER_WAYS: [endings: string, way: string][] = [
  ['xlsx xls xlsm et', `表格请存成 .csv（Excel 可直接打开）；需要多个工作表、公式或格式时，${GENERATE}（用 openpyxl）`],
  ['doc wps dot dotx', '请改存为 .docx，软件会按 Markdown 排成真正的 Word 文档'],
  ['pdf', `请改存为 .docx，软件会按 Markdown 排成真正的 Word 文档；一定要 PDF 时，${GENERATE}`],
  ['pptx ppt dps', `${GENERATE}（用 python-pptx）`],
  ['png jpg jpeg gif bmp webp tif tiff heic ico mp3 wav mp4 avi mov zip rar 7z gz exe dll dwg', GENERATE],
]

/** How a model gets a file that no text can be; nothing for all others. */
export function otherWayFor(path: string): string | undefined {
  const ending = extname(path).slice(1).toLowerCase()
  const way = ending && OTHER_WAYS.find(([endings]) => endings.split(' ').includes(ending))?.[1]
  return way ? `.${ending} 不是文本文件，save_file 写的文本存成这个名字会打不开，因此没有写入。${way}。` : undefined
}
