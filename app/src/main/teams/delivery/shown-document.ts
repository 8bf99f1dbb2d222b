/** What the project manager reads of a document to judge it. */
import { basename } from 'node:path'
import { truncate } from '../../../system/util'
import { labelled, lines } from '../prompts/lines'
import type { Beside } from './chapters'
import { headedText, readArtifactText } from './texts'

/** A change of a few words must not cost a whole book. */
const [LONG, LONG_TO_CHANGE, LONG_BESIDE] = [30_000, 12_000, 6000]
/** Of a chapter, so that it shows what it is about. */
const LEAST_OF_CHAPTER = 200

/** All of it; of a long one the changed places, or how each chapter begins. */
export async function shownDocument(path: string, earlier = ''): Promise<string> {
  const text = await textOf(path)
  if (text.length <= (earlier ? LONG_TO_CHANGE : LONG)) return text
  return truncate(earlier ? changedPlaces(await textOf(earlier), text) : beginnings(text), LONG)
}

/** With headers and footers: a contract's number may be what was to change. */
const textOf = async (path: string): Promise<string> =>
  headedText({ path, text: await readArtifactText(path, { withEdges: true }) })

const isHeading = (line: string): boolean => /^#+ /.test(line)

function beginnings(text: string): string {
  const chapters = text.split(/\n(?=#+ )/)
  const share = Math.max(LEAST_OF_CHAPTER, Math.floor(LONG / chapters.length))
  return chapters
    .map(chapter => truncate(chapter, share, `\n…（本章共 ${chapter.length} 字，这里只列开头）`))
    .join('\n')
}

function changedPlaces(before: string, now: string): string {
  const news = linesOnlyIn(now, before)
  const gone = linesOnlyIn(before, now)
  return lines(
    '（文档较长，这里只列出改动的地方，其余内容都在）',
    labelled('【现在的文字】\n', news.join('\n')),
    labelled('【不再有的文字】\n', gone.join('\n')),
  )
}

/** Each below the heading that it stands under. */
function linesOnlyIn(text: string, other: string): string[] {
  const known = new Set(other.split('\n').map(line => line.trim()))
  let heading = ''
  return text.split('\n').flatMap(line => {
    if (isHeading(line)) heading = line
    if (known.has(line.trim())) return []
    const own = heading && heading !== line ? [heading, line] : [line]
    heading = ''
    return own
  })
}

/** The files that stand beside it. */
export function shownBeside({ apart, others, remarks, material = [] }: Beside): string {
  const share = Math.floor(LONG_BESIDE / Math.max(1, apart.length + remarks.length))
  const nameOf = ({ path = '', author }: { path?: string; author: string }) => basename(path) || `${author} 的成果`
  return [
    ...apart.map(file => `【单独交付的文件《${nameOf(file)}》】\n${truncate(file.text.trim(), share)}`),
    ...others.map(({ name }) => `【单独交付的文件《${name}》】`),
    ...remarks.map(({ author, text }) => `【${author} 的审核意见（会原样转给用户）】\n${truncate(text.trim(), share)}`),
    ...material.map(file => `【写作依据《${nameOf(file)}》（不属于最终文档，不算缺失）】`),
  ].join('\n')
}
