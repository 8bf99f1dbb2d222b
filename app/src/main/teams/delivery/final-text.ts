/** The message with which the project manager hands over a round's result. */
import { basename } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { textsIn } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import type { ChangedFigures } from '../../documents/revision/kept-chapters'
import { noteText } from '../../tasks/step-notes'
import { listSection } from '../prompts/lines'
import type { TeamFile } from '../round'
import type { Beside } from './chapters'
import { fileOf } from './file-names'
import type { Judgement } from './judgement'
import type { Chapter } from './works'

export interface FinalDelivery {
  text: string
  /** Of it what judges the result. */
  verdict?: string
  /** The final file first, and also what it was made of. */
  files: TeamFile[]
  /** Those of them that were asked for, and may be sent on. */
  results: TeamFile[]
  /** The round counts as delivered. */
  ok: boolean
  /** Though not everything is done. */
  isPartial?: boolean
  finalFile: string | null
}

export type Verdict = Pick<FinalDelivery, 'text' | 'ok' | 'isPartial'>

type Outcome = NonNullable<Judgement['verdict']>

const LABELS: Record<Outcome, string> = {
  delivered: '✅ 交付完成',
  partial: '⚠️ 部分完成',
  failed: '❌ 未达标',
}

const LISTED_FIGURES = 5

const heading = (verdict: Outcome) => `【最终复核 · ${LABELS[verdict]}】\n`

interface Reviewed {
  judgement: Judgement
  path: string
  /** Members that have failed or were passed over. */
  unfinished: readonly string[]
  /** Not everything that was asked for is in the document. */
  isDoubtful?: boolean
  /** That the manager has changed while it merged. */
  figures?: readonly ChangedFigures[]
}

/** A review can't call complete what isn't. One that is missing or silent says nothing against a document that is there. */
export function reviewText({ judgement, path, unfinished, isDoubtful, figures = [] }: Reviewed): Verdict {
  const { fields, summary, verdict: said = 'delivered' } = judgement
  const verdict = said === 'delivered' && (unfinished.length > 0 || isDoubtful) ? 'partial' : said
  const whereabouts = `最终交付资料：${basename(path)}\n📂 完整路径：${path}`
  const whole = verdict === 'delivered' ? '✅ 总体任务完成。' : ''
  const openItems = textsIn(fields?.openItems)
  const text =
    heading(verdict) +
    summary +
    (verdict !== 'failed' ? `\n\n${whole}${whereabouts}` : '') +
    listSection('待跟进事项：', [...unfinished, ...openItems]) +
    listSection(
      '⚠️ 合并稿的这些数字与成员原稿不同，请核对：',
      figures.slice(0, LISTED_FIGURES).map(({ before, now }) => `${truncate(before, 80)} → ${truncate(now, 80)}`),
    ) +
    listSection('建议后续：', textsIn(fields?.nextSteps)) +
    listSection('💡 本次优化建议（执行时间 / 减少算力）：', textsIn(fields?.optimization))
  return { ok: verdict !== 'failed', isPartial: verdict === 'partial', text }
}

/** There is no new document, and nobody reviews what isn't there. */
export const failedVerdict = (why: string, openItems: readonly string[] = []): Verdict => ({
  ok: false,
  text: `${heading('failed')}${why}${listSection('待跟进事项：', openItems)}`,
})

export const withNotes = ({ text, ...verdict }: Verdict, notes: readonly StepNote[] = []): Verdict => ({
  ...verdict,
  text: [text, ...notes.map(noteText)].join('\n\n'),
})

/** What reviewers have said, and the files that aren't in the document. */
export function besideSection({ remarks, apart, others, material = [] }: Beside): string {
  const namesOf = (chapters: readonly Chapter[]) => chapters.flatMap(({ path }) => (path ? fileOf(path).name : []))
  const names = [...others.map(({ name }) => name), ...namesOf(apart)]
  const sources = namesOf(material)
  return (
    remarks.map(({ author, text }) => `\n\n🔎 ${author} 的审核意见：\n${truncate(text.trim(), 1500)}`).join('') +
    (names.length > 0 ? `\n\n以下文件未并入整体文档，请单独查看：${names.join('、')}` : '') +
    (sources.length > 0 ? `\n\n以下文件是写作依据，没有写进最终文档：${sources.join('、')}` : '')
  )
}

const LISTED_FILES = 40

/** Of hundreds of files, the folder tells more than a list. */
export function filesSection(files: readonly TeamFile[], unlisted: number, folder: string): string {
  if (files.length === 0) return ''
  const listed = files.slice(0, LISTED_FILES).map(({ path }) => `\n· ${path}`)
  const count = files.length + unlisted
  const rest = count > listed.length ? `\n共 ${count} 个文件，以上只列出 ${listed.length} 个，全部在：${folder}` : ''
  return `\n\n📎 本轮产出文件：${listed.join('')}${rest}`
}
