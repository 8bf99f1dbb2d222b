/** The files that a run writes: where they may lie, and whether they are still what it has written. */
import { createHash } from 'node:crypto'
import { copyFile, readFile, rm, stat, utimes } from 'node:fs/promises'
import { basename, extname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { type FlowNode, type FlowValues, fileOf, type ResultFile } from '../../../shared/flows'
import { textOrJson, textsWithin, withTexts } from '../../../shared/json'
import { takeBegunFile } from '../../../system/begun-files'
import { asPartOfName, isBelow, pathKey, refuseSpecialNames } from '../../../system/paths'
import { errorText, localStamp } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { csvText } from '../../documents/csv-file'
import { isCsv, isDocx, isWorkbook } from '../../documents/file-kinds'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { withOwnSeparators } from '../../model-loop/built-in/arguments'
import { otherWayFor } from '../../model-loop/built-in/file-content'
import { fillTpl, pickPath } from '../templates'
import { isTyped, type Outcome, type RunState } from './state'

/** Of the step that the trace ends with. `received` is the file that a service has sent in place of a text. */
export async function storeResult(run: RunState, node: FlowNode, result: unknown, received?: string): Outcome {
  const file = fileOf(node)
  const step = run.trace.at(-1)!
  if (!file) return undefined
  try {
    step.wroteFile = await storeFile(run, file, result, received)
    return undefined
  } catch (problem) {
    const error = errorText(problem)
    Object.assign(step, { ok: false, error, fileError: error })
    return { nodeId: node.id, label: node.label, error }
  }
}

async function storeFile(run: RunState, file: ResultFile, result: unknown, received?: string): Promise<string> {
  const { path: wanted, asked } = placeOf(run, file.path)
  const picked = pickPath(result, file.contentPath)
  const given = picked === undefined ? result : picked
  const isFile = received !== undefined && !file.contentPath
  const place = isFile ? wanted : openable(wanted, given)
  if (place !== wanted) note(run, `「${basename(wanted)}」没法直接由文字写成，已存成「${basename(place)}」`)
  try {
    const content = isFile ? await readFile(received) : await contentFor(place, given)
    const text = typeof content === 'string' ? content : isFile ? digestOf(content) : textOrJson(given)
    // What is called the same for all items is meant to be one file.
    const path = file.path.includes('{{') ? ownPlace(run, place, text) : place
    if (path === asked) run.renamed.delete(pathKey(asked))
    else run.renamed.set(pathKey(asked), path)
    const isLost = isAnothers(run, path, text)
    const isReplaced = !run.written.has(pathKey(path)) && !(await goesOnWith(path, content))
    const earlier = isReplaced ? await copyWithDay(path) : ''
    await writeWholeFile(path, content).catch(async error => {
      if (earlier) await rm(earlier, { force: true })
      throw error
    })
    if (earlier) run.remarks.push(`「${basename(path)}」里原来的内容没有丢，已另存为「${earlier}」`)
    run.written.set(pathKey(path), { path, digest: digestOf(content), text, round: run.data.locals })
    if (path !== place) run.remarks.push(`「${basename(place)}」这次已经写过一份，另一份存为「${basename(path)}」`)
    if (isLost) note(run, `「${path}」写了不止一次，只留下了最后一次的内容`)
    return path
  } catch (error) {
    throw new Error(`没能写入「${place}」：${errorText(error)}`)
  }
}

/** Two customers of one name have a letter each. */
function ownPlace(run: RunState, wanted: string, text: string): string {
  const { dir, name, ext } = parse(wanted)
  let path = wanted
  for (let number = 2; isAnothers(run, path, text); number++) path = join(dir, `${name}_${number}${ext}`)
  return path
}

/** Whether it was written for another item of a list, and this text has it no longer. */
function isAnothers({ written, loop, data }: RunState, path: string, text: string): boolean {
  const own = written.get(pathKey(path))
  return loop?.mode === 'for' && own !== undefined && own.round !== data.locals && !hasAllOf(text, own.text)
}

/** A list that grows has its end elsewhere. */
const hasAllOf = (text: string, earlier: string): boolean => text.includes(earlier.replace(/(?<![\s\]}])[\s\]}]+$/, ''))

function note({ notes }: RunState, text: string): void {
  if (!notes.includes(text)) notes.push(text)
}

export const becomesWord = (path: string): boolean => /\.(?:docx?|wps|pdf)$/i.test(path)

/** What a text or a table can be in place of a file that neither is. */
function openable(path: string, content: unknown): string {
  const { dir, name } = parse(path)
  // Excel takes a page with a table under the name of its old form.
  if (/\.xls$/i.test(path) && /^\s*</.test(textOrJson(content))) return path
  if (isWorkbook(path)) return join(dir, `${name}.csv`)
  if (becomesWord(path) && !isDocx(path)) return join(dir, `${name}.docx`)
  if (otherWayFor(path)) throw new Error(`文字不能存成 ${extname(path)}`)
  return path
}

/** A flow that runs each day would be left with its last report. A list that grows loses nothing. */
async function goesOnWith(path: string, content: string | Uint8Array): Promise<boolean> {
  const earlier = await readFile(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error
    return ''
  })
  if (typeof content !== 'string') return earlier === '' || digestOf(earlier) === digestOf(content)
  return hasAllOf(content, earlier.toString())
}

/** Its name says when the file was written. Later steps may read the new one by the old name. */
async function copyWithDay(path: string): Promise<string> {
  const { dir, name, ext } = parse(path)
  const { atime, mtime } = await stat(path)
  const day = localStamp(mtime, '').replace(/^(\d{4})(\d\d)(\d\d).*/, '$1-$2-$3')
  const { path: copy, isOver } = await takeBegunFile(join(dir, `${name}_${day}${ext}`))
  await copyFile(path, copy)
  await utimes(copy, atime, mtime)
  await isOver()
  return copy
}

async function contentFor(path: string, content: unknown): Promise<string | Uint8Array> {
  if (isCsv(path)) return csvText(content)
  const text = typeof content === 'string' ? content : JSON.stringify(content, null, 2)
  return isDocx(path) ? renderDocxFromMd(text) : text
}

const NAMELESS = '未命名'

/** `asked` is the path with all signs of its values, by which later steps may call the file. */
function placeOf(run: RunState, template: string): { path: string; asked: string } {
  const pieces = template.split(/(\{\{[^{}]+\}\})/)
  const values = pieces.map(piece => textOrJson(fillTpl(piece, run.data)))
  const texts = values.map((value, at) =>
    isPartOfName(pieces, at) && !IS_PATH.test(value) ? asPartOfName(value) : value,
  )
  const given = withOwnSeparators(texts.join(''))
  // Of a customer without a company, say. Nobody finds a file that is called ".docx".
  const isNameless = /(?:^|[\\/])\s*\.\w+$/.test(given) && !/(?:^|[\\/])\.\w+$/.test(template)
  const filled = isNameless ? given.replace(/\s{0,9}(?=\.\w+$)/, NAMELESS) : given
  if (isNameless) note(run, `「${basename(template)}」的名称没有值，已存成「${basename(filled)}」`)
  if (!filled.trim()) throw new Error('文件路径是空的（可能是变量没取到值）')
  const path = resolve(run.folder, filled)
  // What the user has typed may lead anywhere; a title from a tool or a model only further down from there.
  const end = pieces.findIndex(piece => !isTyped(run, piece))
  const typed = withOwnSeparators(texts.slice(0, end < 0 ? undefined : end).join(''))
  const start = resolve(run.folder, /^.*[\\/]/s.exec(typed)?.[0] ?? '')
  if (typed !== filled && !isBelow(start, path)) {
    throw new Error(
      `工具或模型给的内容让文件离开了「${start}」，没有写入：${filled}。要写到别处，请让路径以自己填的文件夹开头`,
    )
  }
  refuseSpecialNames(isBelow(run.folder, path) ? relative(run.folder, path) : basename(path))
  return { path, asked: resolve(run.folder, withOwnSeparators(values.join(''))) }
}

const IS_PATH = /^(?:\.{0,2}[\\/]|[A-Za-z]:[\\/])/

/** Of a value beside other text. The report on sample DH/06 is no file 06 in a folder DH. */
const isPartOfName = (pieces: readonly string[], at: number): boolean =>
  at % 2 > 0 &&
  !(/(?:^|[\\/])$/.test(pieces.slice(0, at).join('')) && /^(?:$|[\\/])/.test(pieces.slice(at + 1).join('')))

/** Later steps still call a file by its wanted name, under which last month's may lie. */
export function withOwnNames({ renamed, folder }: RunState, params: FlowValues): FlowValues {
  if (renamed.size === 0) return params
  return withTexts(params, text => {
    const path = renamed.get(pathKey(resolve(folder, text)))
    return path ? (isAbsolute(text) ? path : relative(folder, path)) : text
  })
}

const digestOf = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

/**
 * The files of this run that a tool is handed: by their paths, in a command, or with their folder. Several people may
 * run the same flow in a folder that they share, so it fails where one of them isn't as it was written.
 */
export async function ownFilesIn(run: RunState, params: unknown): Promise<string[]> {
  if (run.written.size === 0) return []
  const texts = textsWithin(params)
  const places = texts.map(text => pathKey(resolve(run.folder, text)))
  const handed = [...run.written].filter(
    ([key, { path }]) =>
      places.some(place => key === place || key.startsWith(place + sep)) || texts.some(text => text.includes(path)),
  )
  for (const [, { path, digest }] of handed) {
    const content = await readFile(path).catch(() => '')
    if (digestOf(content) !== digest) {
      throw new Error(`「${path}」在这次运行写好以后被别人改过或删掉了，没有再用它。请确认后重新运行`)
    }
  }
  return handed.map(([, { path }]) => path)
}

/** What a step has made of its own files counts as the run's. */
export async function noteFiles(run: RunState, paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    const content = await readFile(path).catch(() => undefined)
    if (content) run.written.get(pathKey(path))!.digest = digestOf(content)
    else run.written.delete(pathKey(path))
  }
}
