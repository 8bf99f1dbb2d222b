/**
 * Models like to say that they have saved a file. This finds what an answer claims, and tells when a file that it names
 * doesn't exist or isn't the Word document that it is called.
 */
import { win32 } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { existsInTime, isSilent } from '../../../system/silent-disks'
import { isRealDocx } from '../../documents/file-kinds'
import { walkFiles } from './folder-walk'

const COMPONENT = '[^\\s"\'`<>|?*，。、；：！？\\\\]+'
const WINDOWS_PATH = new RegExp(`[A-Za-z]:\\\\${COMPONENT}(?:\\\\${COMPONENT})*`, 'g')
/** Only behind a blank, a quote or a bracket: slashes also stand in web addresses, fractions and "和/或". */
const POSIX_PATH =
  /(?<=^|[\s"'`（(【「《“：:，。、；])\/[^\s"'`<>|?*，。、；：！？/]+(?:\/[^\s"'`<>|?*，。、；：！？/]+)+/g
/** Looks only where a run of marks begins: models that lose their way write the same one thousands of times. */
const CLOSING_MARKS = /(?<![。，、；：,.!?！？）)\]】》"'`])[。，、；：,.!?！？）)\]】》"'`]+$/
const FILE_ENDING = /\.[A-Za-z0-9]{2,5}$/
const NAME_ENDS = /\.[A-Za-z0-9]{2,5}(?![\p{L}\p{N}_-])/gu
/** Of the places in a line where a file's name may end. */
const MAX_TRIED = 8

/** Nothing is said of files whose server takes longer. */
const PATIENCE_MS = 5000

const MAX_SHOWN = 5
const MOST_ASKED = 20
const HINT_DEPTH = 4

interface StepContext {
  standalone?: boolean
  skillIds?: string[]
  workDir?: string
  /** Says which of these files the answer claims to have written; nothing where that isn't clear. */
  written?(paths: readonly string[]): Promise<readonly string[] | undefined>
}

export async function verifyClaimedFiles(
  answer: string,
  { standalone = false, skillIds = [], workDir = '', written = async () => undefined }: StepContext = {},
): Promise<StepNote[]> {
  const missing: string[] = []
  const fakes: string[] = []
  for (const path of await claimedPaths(answer, workDir)) {
    const exists = await isThere(path)
    if (exists === false && FILE_ENDING.test(path)) missing.push(path)
    if (exists && (await isRealDocx(path)) === false) fakes.push(path)
  }
  const doubtful = [...missing, ...fakes].slice(0, MOST_ASKED)
  if (doubtful.length === 0) return []
  // A text may tell its reader where to look for something.
  const meant = (await written(doubtful)) ?? (fileClaimsIn(answer).length > 0 ? doubtful : [])
  const isMeant = (path: string) => meant.includes(path)
  const notes: StepNote[] = []
  if (missing.some(isMeant)) {
    const hint = standalone ? 'standalone' : skillIds.length > 0 ? 'skill' : undefined
    const paths = missing.filter(isMeant)
    notes.push({ kind: 'missing-files', paths, foundAt: await filesNamedLike(paths, workDir), hint })
  }
  if (fakes.some(isMeant)) notes.push({ kind: 'no-word-files', paths: fakes.filter(isMeant) })
  return notes
}

/** Nothing where there is no answer. One after the other: a disk that has kept one waiting isn't asked again. */
const isThere = async (path: string): Promise<boolean | undefined> =>
  isSilent(path) ? undefined : existsInTime(path, PATIENCE_MS)

export async function claimedPaths(text: string, workDir = '', platform = process.platform): Promise<string[]> {
  const paths = new Set<string>()
  for (const { 0: path, index } of text.matchAll(platform === 'win32' ? WINDOWS_PATH : POSIX_PATH)) {
    paths.add((await spacedPath(text, index, workDir)) ?? path.replace(CLOSING_MARKS, ''))
  }
  return [...paths]
}

/**
 * Folders are named after requests, with blanks, commas and brackets. What goes on behind one of these is a path if there
 * is such a file, or if it begins with the step's own folder.
 */
async function spacedPath(text: string, start: number, workDir: string): Promise<string | undefined> {
  const line = text.slice(start, start + 1000).split('\n', 1)[0]!
  const paths = Array.from(line.matchAll(NAME_ENDS), ({ 0: { length }, index }) => line.slice(0, index + length))
  const isInFolder = (path: string) => workDir !== '' && path.length > workDir.length && path.startsWith(workDir)
  for (const path of paths.slice(0, MAX_TRIED)) if (await isThere(path)) return path
  return paths.find(isInFolder)
}

// Windows' own rule takes both kinds of slashes.
const comparableName = (path: string): string => win32.basename(path).toLowerCase()

async function filesNamedLike(missing: string[], folder: string): Promise<string[]> {
  if (!folder) return []
  const names = new Set(missing.map(comparableName))
  const files = await walkFiles(folder, { maxDepth: HINT_DEPTH, skip: ['.git', 'node_modules'], followLinks: false })
  return files
    .map(({ path }) => path)
    .filter(path => names.has(comparableName(path)))
    .slice(0, MAX_SHOWN)
}

/** What is done to a text or a file, as it is told afterwards. */
const DONE = new RegExp(
  '已经?(?:全部|成功|重新|[按根将把为由在对][^，；：\\n]{0,80}?)?' +
    '(?:修改|改[为成好]|更新|替换|删|补充|[添增]加|调整|插入|写|保存|生成|完成)|[写改做存](?:好了|完[了成毕])|请查收|' +
    "(?:^|\\b(?:I|I'?ve|have|been|were) )(?:now )?(?:done|saved|written|updated|changed|edited|revised|added|removed|finished)\\b",
  'i',
)
/** "已更新订单状态" speaks of none. */
const A_FILE = /文件|文档|草稿|正文|原文|保存|写入|\.\w{2,5}\b|\b(?:file|document|saved)\b/i
/** The sentences that tell of a changed or written file. A quoted sentence ends none. */
export const fileClaimsIn = (answer: string): string[] =>
  answer.split(/[。！!\n](?![”"」])/).filter(sentence => DONE.test(sentence.trim()) && A_FILE.test(sentence))

/** "已按要求修改合同并保存。" has no text for a document, whatever its model says of it. A clause begins with somebody. */
export const isMereClaim = (answer: string): boolean =>
  /^(?:好的?[，,。！!]\s*)?我?已.*$|^(?:done|I have|I['’]ve)\b.*$/i.test(answer.trim()) &&
  fileClaimsIn(answer).length > 0
