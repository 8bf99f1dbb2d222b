/**
 * What a task has come to. Its last answer may only tell of a document; then that one's text is the result. Which documents
 * a step has made or changed is asked of its records and of the disk, never of its words.
 */
import type { TaskDetail, TaskStep } from '../../../shared/tasks'
import { statOf } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import { documentIn } from '../../documents/answered-text'
import { readWholeText } from '../../documents/document-text'
import { isDocx } from '../../documents/file-kinds'
import { answerOf, placedBy } from '../step-notes'

const WRITING = /\.(?:docx|md|markdown|txt)$/i

export interface ResultText {
  text: string
  /** Of the document that holds it; nothing for an answer. */
  path?: string
}

/**
 * Empty where the task has come to nothing that could be read. `textOf` answers the text that the answers have come to with
 * a step, and an empty one where there is none. Without it their words decide.
 */
export async function resultTexts(
  task: TaskDetail,
  textOf = async (step: TaskStep): Promise<string> => documentIn(answerOf(step)),
): Promise<ResultText[]> {
  const steps = task.steps.filter(({ status, output }) => status === 'done' && output?.trim()).reverse()
  for (const step of steps) {
    const documents = await textsOf(await documentsOf(task, step))
    const words = documents.filter(({ path }) => isDocx(path!))
    if (words.length > 0) return words
    const answer = answerOf(step)
    // The platform has put an answer into its document, and what else it says tells of that.
    const isPlaced = documents.length > 0 && !step.savedFiles?.length && placedBy(step).length > 0
    if (isPlaced || documents.reduce((sum, { text }) => sum + text.length, 0) > answer.length) return documents
    // Who only answers a question, or tells what was done, has left the result as it was.
    const text = await textOf(step)
    if (text.trim()) return [{ text: fromTitle(text) }]
  }
  // An old task has lost its steps.
  const last = steps[0] ?? (task.steps.length === 0 && task.status === 'done' ? task.lastResult : undefined)
  return last?.output ? [{ text: fromTitle(last.writtenText || documentIn(answerOf(last))) }] : []
}

const LEAD = /^[^\n]{0,60}(?:以下|下面|如下|这是|\b(?:here|below)\b)[^\n]{0,60}[：:][^\S\n]*\n\s*(?=(# .*))/i

/** "以下是会议纪要：" leads up to the document's title, and is none of it. "各部门：" is. */
function fromTitle(text: string): string {
  const [before = '', title = ''] = LEAD.exec(text) ?? []
  const isOnly = text.split('\n').filter(line => line.startsWith('# ')).length === 1
  return title && isOnly ? text.slice(before.length) : text
}

/**
 * Beside those that it has saved itself, its scripts may have written some, also over what the user gave. What they leave
 * as plain text is rather what they have read somewhere.
 */
async function documentsOf(task: TaskDetail, step: TaskStep): Promise<string[]> {
  const made = (task.artifactsByRound?.[step.round] ?? []).filter(({ path }) => isDocx(path))
  const given = [...task.attachments, ...(task.mainFile ? [task.mainFile] : [])]
  // Who could only answer has changed none of them. Another task may have, or the user.
  const maybe = step.isTextOnly ? [] : [...made, ...given].map(({ path }) => path)
  const changed = await Promise.all(
    maybe.map(async path => ((await statOf(path))?.mtimeMs ?? 0) >= (step.startedAt ?? Number.POSITIVE_INFINITY)),
  )
  const paths = [...placedBy(step), ...(step.savedFiles ?? []), ...maybe.filter((_path, index) => changed[index])]
  return [...new Map(paths.filter(path => WRITING.test(path)).map(path => [pathKey(path), path])).values()]
}

/** Without drafts that have gone into another one. */
export async function textsOf(paths: readonly string[]): Promise<ResultText[]> {
  const read = await Promise.all(
    paths.map(path => readWholeText(isDocx(path) ? 'docx-body' : 'text', path).catch(() => '')),
  )
  const bare = read.map(text => text.replace(/\s+/g, ''))
  const isWithinOther = (text: string, index: number) =>
    bare.some((other, place) => place !== index && other.includes(text) && (other !== text || place < index))
  return paths
    .map((path, index) => ({ path, text: read[index]! }))
    .filter((_document, index) => bare[index] !== '' && !isWithinOther(bare[index]!, index))
}
