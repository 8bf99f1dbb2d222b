/**
 * Has a model find triples in documents, one job at a time and in the background. `sources.ts` reads and cuts the text,
 * `dialogue.ts` asks and reads the reply by the rules of `dictionary.ts`. `evidence.ts` finds what the text itself says,
 * and `denials.ts` keeps a relation from being stored that it denies. `run.ts` does that for each piece that isn't done
 * by `progress.ts`, and `review-queue.ts` keeps every new triple for a person to look at.
 */
import { rmSync } from 'node:fs'
import type { ModelConfig } from '../../../../shared/connections/chat-models'
import {
  type DocumentPreview,
  EXTRACTION_RUNS,
  type ExtractionJob,
  type ReviewAction,
  type ReviewStatus,
} from '../../../../shared/knowledge/triples'
import type { Log } from '../../../../system/common'
import { errorText, trimmed } from '../../../../system/util'
import type { BackendClient } from '../../../connections/backend/dsh-client'
import type { TavrinService } from '..'
import { bounded } from '../store/records'
import { dictInfo } from './dictionary'
import { progressFile } from './progress'
import { type ReviewPatch, ReviewQueues } from './review-queue'
import { runJob } from './run'
import { chunk, MAX_CHUNKS, readFile } from './sources'

interface ExtractionDependencies {
  tavrin: TavrinService
  models: { get(id: string): ModelConfig | null }
  dsh?: BackendClient
  log: Log
}

export interface ExtractionRequest {
  kbId?: string
  files?: string[]
  text?: string
  modelConfigId?: string
  /** The relations that may be used; all where none is named. */
  dictKeys?: string[]
  /** For each piece. */
  maxTriples?: number
}

const texts = (values: unknown): string[] => [values].flat().map(trimmed).filter(Boolean)

export class TavrinExtractService {
  private _current?: { job: ExtractionJob; controller: AbortController }
  private _sequence = 0
  private readonly _reviews: ReviewQueues

  constructor(private readonly _deps: ExtractionDependencies) {
    this._reviews = new ReviewQueues(_deps.tavrin, _deps.log)
  }

  dict() {
    return { relations: dictInfo() }
  }

  async preview(path: string): Promise<DocumentPreview> {
    const { text, ...source } = await readFile(path)
    return { ...source, chunks: Math.min(MAX_CHUNKS, chunk(text, source.name).length), head: text.slice(0, 3000) }
  }

  start(request: ExtractionRequest) {
    const { tavrin, models, dsh, log } = this._deps
    const kbRef = trimmed(request.kbId)
    const modelConfigId = trimmed(request.modelConfigId)
    const text = trimmed(request.text)
    const files = texts(request.files)
    if (this._isRunning()) {
      const message = '已有一个抽取任务在进行，请先点「停止」再开始新的抽取'
      throw Object.assign(new Error(message), { code: EXTRACTION_RUNS })
    }
    if (!kbRef) throw new Error('请先选择要导入的知识库')
    if (!modelConfigId) throw new Error('请先选择用于抽取的大模型')
    const model = models.get(modelConfigId)
    if (!model) throw new Error('选择的模型配置不存在，请重新选择')
    if (files.length === 0 && !text) throw new Error('请选择要抽取的文件，或把文字粘贴到文本框')
    const { kb } = tavrin.triples(kbRef, { limit: 1 })

    const startedAt = Date.now()
    const job = newJob({
      id: `jx_${startedAt}_${++this._sequence}`,
      kbId: kb.id,
      kbName: kb.name || kb.id,
      modelConfigId,
      modelLabel: model.name || model.model,
      startedAt,
      textMode: text !== '',
    })
    const controller = new AbortController()
    this._current = { job, controller }
    runJob({
      job,
      files,
      text,
      dictKeys: texts(request.dictKeys),
      maxTriples: bounded(request.maxTriples, 5, 80, 30),
      signal: controller.signal,
      tavrin,
      reviews: this._reviews,
      getModel: () => models.get(modelConfigId),
      checkBase: () => this.endWithBase(),
      dsh,
    }).catch(error => {
      Object.assign(job, { status: 'error', error: errorText(error), endedAt: Date.now() })
      job.log.push(`任务异常结束：${job.error}`)
      log(`任务异常：${job.error}`)
    })
    return { ok: true, jobId: job.id, kbName: job.kbName }
  }

  status(): { running: boolean; job: ExtractionJob | null } {
    const job = this._current?.job
    return { running: this._isRunning(), job: job ? structuredClone({ ...job, log: job.log.slice(-40) }) : null }
  }

  stop(): { ok: boolean; message?: string } {
    if (!this._current) return { ok: false, message: '当前没有抽取任务（可以直接开始新的抽取）' }
    const { job } = this._current
    if (!this._isRunning()) return { ok: false, message: `任务已经结束（${job.phase}），可以直接开始新的抽取` }
    this._end('已停止', '已停止：可以更换模型或调整设置后重新开始')
    return { ok: true }
  }

  /** Ends the job whose base has been deleted, here or by the command-line tool. */
  endWithBase(): void {
    const kbId = this._isRunning() && this._current?.job.kbId
    if (kbId && !this._deps.tavrin.has(kbId)) this._end('知识库已删除', '知识库已删除，抽取随之停止')
  }

  /** What was done of the last job is forgotten too, so the next one begins anew. */
  reset(): { ok: boolean; message?: string } {
    if (this._isRunning()) return { ok: false, message: '正在抽取中，请先点「停止」，再清除记录' }
    const kbId = this._current?.job.kbId
    if (kbId) rmSync(progressFile(this._deps.tavrin.rootDir(), kbId), { force: true })
    this._current = undefined
    return { ok: true }
  }

  listReview(kbId: string, { status }: { status?: ReviewStatus | 'all' } = {}) {
    return this._reviews.list(kbId, status || 'pending')
  }

  actReview(kbId: string, ids: string | string[], action?: ReviewAction, patch: ReviewPatch = {}) {
    return this._reviews.act(kbId, texts(ids), action || 'approve', patch)
  }

  /** The job counts as ended at once, so another can start while its run is still unwinding. */
  private _end(phase: string, line: string): void {
    const { job, controller } = this._current!
    Object.assign(job, { stopRequested: true, status: 'stopped', phase, endedAt: Date.now() })
    job.log.push(line)
    controller.abort()
  }

  private _isRunning(): boolean {
    return this._current?.job.status === 'running'
  }
}

type Known = 'id' | 'kbId' | 'kbName' | 'modelConfigId' | 'modelLabel' | 'startedAt' | 'textMode'

const newJob = (known: Pick<ExtractionJob, Known>): ExtractionJob => ({
  ...known,
  status: 'running',
  phase: '准备',
  stopRequested: false,
  endedAt: 0,
  files: [],
  totalChunks: 0,
  doneChunks: 0,
  added: 0,
  created: 0,
  duplicated: 0,
  rejected: 0,
  llmCalls: 0,
  errors: [],
  droppedSample: [],
  log: [],
})
