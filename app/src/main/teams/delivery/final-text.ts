/** The message with which the project manager hands over a round's result. */
import { basename } from 'node:path'
import { inWords, type JsonObject, textsIn } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { listSection } from '../prompts/lines'
import type { TeamFile } from '../round'

export interface FinalDelivery {
  text: string
  /** The final file first. */
  files: TeamFile[]
  /** The round counts as delivered. */
  ok: boolean
  finalFile: string | null
}

export type Verdict = Pick<FinalDelivery, 'text' | 'ok'>

const LABELS = new Map<unknown, string>([
  ['delivered', '✅ 交付完成'],
  ['partial', '⚠️ 部分完成'],
  ['failed', '❌ 未达标'],
])

const heading = (verdict: unknown) => `【最终复核 · ${LABELS.get(verdict) ?? '复核结论'}】\n`
const whereabouts = (path: string) => `最终交付资料：${basename(path)}\n📂 完整路径：${path}`
const followUps = ({ openItems, nextSteps }: JsonObject) =>
  listSection('待跟进事项：', textsIn(openItems)) + listSection('建议后续：', textsIn(nextSteps))

export function mergeVerdict(review: JsonObject | null, reply: string, path: string): Verdict {
  if (!review) return { ok: false, text: `【最终复核】\n${truncate(reply, 1500)}` }
  const ok = review.verdict !== 'failed'
  const text =
    heading(review.verdict) +
    inWords(review.summary) +
    (ok ? `\n\n✅ 总体任务完成。${whereabouts(path)}` : '') +
    followUps(review) +
    listSection('💡 本次优化建议（执行时间 / 减少算力）：', textsIn(review.optimization))
  return { ok, text }
}

export const unwrittenVerdict = (reason: string): Verdict => ({
  ok: false,
  text: `${heading('failed')}最终交付文件未能写入：${reason}`,
})

/** Of a document that a member has put together. Without a review, it counts whether all members have finished. */
export function adoptionVerdict(review: JsonObject | null, path: string, unfinished: readonly string[]): Verdict {
  if (review) {
    const text = `${heading(review.verdict)}${inWords(review.summary)}\n\n✅ ${whereabouts(path)}${followUps(review)}`
    return { ok: review.verdict !== 'failed', text }
  }
  const ok = unfinished.length === 0
  const text = `${heading(ok ? 'delivered' : 'partial')}总体任务完成。${whereabouts(path)}${listSection('待跟进事项：', unfinished)}`
  return { ok, text }
}

export const filesSection = (files: readonly TeamFile[]): string =>
  files.length > 0 ? `\n\n📎 本轮产出文件：\n${files.map(({ path }) => `· ${path}`).join('\n')}` : ''
