/**
 * Turns texts into vectors of length 1: by a Python service that stays on this machine with its model loaded
 * (`local-service.ts`), or by a provider (`endpoint.ts`, `batches.ts`). The settings say which, anew at every call.
 */

import { homedir } from 'node:os'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { withoutEndSlash } from '../../../../shared/addresses'
import type { Settings } from '../../../../shared/settings'
import type { Log } from '../../../../system/common'
import { errorText, trimmed } from '../../../../system/util'
import { EmbeddingBatches } from './batches'
import { askEndpoint, type Endpoint } from './endpoint'
import { askService, launch, readState, resolvePython, resolveServiceScript } from './local-service'

export const DEFAULT_MODEL = 'BAAI/bge-small-zh-v1.5'
export const DEFAULT_DIM = 512
const DEFAULT_PORT = 8777
const POLL_MS = 700
/** Then the keywords answer alone. */
const QUERY_PATIENCE_MS = 3000

interface EmbedOptions {
  resourcesPath?: string
  appRoot: string
  getVectorConfig(): Partial<Pick<Settings, 'vectorMode' | 'vectorBaseURL' | 'vectorApiKey' | 'vectorModel'>>
  log: Log
  home?: string
  port?: number
}

interface ServiceInfo {
  model: string
  dim: number
  backend: string
}

interface DocsOptions {
  batchSize?: number
  onProgress?(done: number, total: number): void
  /** Is given the vectors as they come, and so has those that were finished before a failure. */
  onVectors?(vectors: Float32Array[]): void
  /** Asked before each request. */
  isWanted?(): boolean
  timeout?: number
}

export class EmbedClient {
  /** As last seen. */
  dim = 0
  backend = ''
  lastError: string | null = null
  /** From a launch until the service answers, has ended, or somebody has given up waiting. */
  warming = false
  private _starting = Promise.resolve()
  private _endpointModel: string | undefined
  /**
   * Belongs to one process. `hasAnswered` is set by `_noteAnswer`, `hasEnded` by `_watch` just
   * before `end` resolves. It stays undefined when `_start` fails before there is a process.
   */
  private _launch: { hasAnswered: boolean; hasEnded: boolean; end: Promise<void> } | undefined

  constructor(private readonly _options: EmbedOptions) {}

  mode(): 'local' | 'openai' {
    return this._options.getVectorConfig().vectorMode === 'openai' ? 'openai' : 'local'
  }

  /** The model that has last answered in the present mode. */
  get model(): string {
    // Only `_tryEndpoint` notes the endpoint's model, so after a change of settings this differs
    // from `wantedModel()` until a `warm` has succeeded.
    return (this.mode() === 'openai' && this._endpointModel) || DEFAULT_MODEL
  }

  /** The model that the next text would go to. */
  wantedModel(): string {
    return (this.mode() === 'openai' && this._endpoint().model) || DEFAULT_MODEL
  }

  /** Nothing when it isn't ready in time; the reason is in `lastError` then. */
  async warm({ waitMs = 0 } = {}): Promise<ServiceInfo | undefined> {
    if (this.mode() === 'openai') return this._tryEndpoint(waitMs)
    const running = await this.health()
    if (running) return running
    const started = this.start()
    // The launch goes on by itself; `warming` stays true until `_noteAnswer`, `_watch` or a failed
    // `_start` clears it.
    if (waitMs <= 0) return undefined
    await started
    const launched = this._launch
    // `_start` doesn't throw when it fails but leaves no launch behind, so there is nothing to
    // wait for.
    if (!launched) return undefined
    for (const deadline = Date.now() + waitMs; Date.now() < deadline; ) {
      // Looks again every 700 ms, or as soon as the process has ended, so that a failed start
      // doesn't use up the whole `waitMs`.
      await Promise.race([wait(POLL_MS), launched.end])
      if (launched.hasEnded) return undefined
      const service = await this.health(2500)
      if (service) return service
    }
    // The process may still be loading its model. Clearing this lets a later `start` launch again
    // rather than hand out the old promise.
    this.warming = false
    return undefined
  }

  async embedQuery(text: string, timeout = 60_000): Promise<Float32Array> {
    const whole = text.toWellFormed()
    // The endpoint gives a list of vectors, the service a single one, which is wrapped to match. A
    // missing vector becomes an empty list and fails below.
    const [numbers = []] =
      this.mode() === 'openai'
        ? await askEndpoint(this._endpoint(), [whole], QUERY_PATIENCE_MS)
        : [(await this._ask<{ vec: number[] }>('/embed_query', { text: whole }, timeout)).vec]
    if (numbers.length === 0) throw new Error('向量服务没有返回向量')
    this.dim = numbers.length
    return normalize(numbers)
  }

  async embedDocs(texts: string[], options: DocsOptions = {}): Promise<Float32Array[]> {
    const { batchSize = 32, onProgress, onVectors, isWanted = () => true, timeout = 600_000 } = options
    const batches = this.mode() === 'openai' ? new EmbeddingBatches(this._endpoint(), this.dim) : undefined
    const vectors: Float32Array[] = []
    // The number of finished vectors is also the place of the next text. When `isWanted` says no,
    // the result is shorter than `texts` and covers only its beginning.
    while (vectors.length < texts.length && isWanted()) {
      // The service gets eight of its batches per request: with the usual 32, 300 texts go as 256
      // and 44. The size for an endpoint is read anew each round.
      const size = batches?.size ?? Math.max(1, batchSize * 8)
      // A chunk may end in half a character, which tokenisers refuse.
      const slice = texts.slice(vectors.length, vectors.length + size).map(text => text.toWellFormed())
      const rows = await (batches ? batches.embed(slice) : this._embedLocally(slice, batchSize, timeout))
      this.dim = rows[0]!.length
      const added = rows.map(normalize)
      vectors.push(...added)
      onVectors?.(added)
      onProgress?.(vectors.length, texts.length)
    }
    return vectors
  }

  /** A service with another model counts as none. */
  async health(timeout = 1500): Promise<ServiceInfo | undefined> {
    const answer = await askService<ServiceInfo>(readState(this._home), { urlPath: '/health', timeout }).catch(
      () => null,
    )
    if (answer?.ok !== true) return undefined
    this.dim = answer.dim || this.dim
    this.backend = answer.backend || this.backend
    if (answer.model !== DEFAULT_MODEL) return undefined
    // Being healthy counts as an answer: it ends `warming`, and `_watch` then won't take the later
    // end of this process for a failed start.
    this._noteAnswer()
    return answer
  }

  /** One launch at a time. */
  start(): Promise<void> {
    // The flag is set before anything is awaited, so callers that arrive together share one
    // launch. Clearing `_launch` keeps the end of an older process from touching the new
    // `warming`.
    if (this.warming) return this._starting
    this.warming = true
    this._launch = undefined
    this._starting = this._start()
    return this._starting
  }

  private async _start(): Promise<void> {
    const script = resolveServiceScript({ ...this._options, home: this._home })
    try {
      if (!script) throw new Error('未找到向量服务脚本 embed_service.py（请重新安装软件）')
      const python = await resolvePython()
      this._watch(launch(python, script, DEFAULT_MODEL, this._options.port ?? DEFAULT_PORT, this._home))
      this._options.log(`已启动常驻向量服务（${basename(python)} ${basename(script)}，模型 ${DEFAULT_MODEL}）`)
    } catch (error) {
      this.warming = false
      this._fail(script ? `启动向量服务失败：${errorText(error)}` : errorText(error))
    }
  }

  /** Answers whether a service has heard it. */
  shutdown(): Promise<boolean> {
    // Goes through `_post` rather than `_ask`, so that a goodbye doesn't count as an answer from
    // the launched service and leaves `warming` alone.
    return this._post('/shutdown', {}, 4000).then(
      () => true,
      () => false,
    )
  }

  private async _embedLocally(texts: string[], batchSize: number, timeout: number): Promise<Float32Array[]> {
    const body = { texts, batch_size: batchSize, encoding: 'b64' }
    const answer = await this._ask<{ b64: string; dim?: number }>('/embed_docs', body, timeout)
    // The copy starts at offset 0 of its own buffer. A `Buffer` may lie anywhere in a shared pool,
    // and `Float32Array` refuses an offset that isn't a multiple of 4.
    const bytes = Uint8Array.from(Buffer.from(answer.b64, 'base64'))
    const numbers = new Float32Array(bytes.buffer, 0, bytes.length >> 2)
    const dim = answer.dim || this.dim || DEFAULT_DIM
    // Two texts of 512 numbers need 1024, which is 4096 bytes. Any other count would shift the
    // rows, so nothing of it is used.
    if (numbers.length !== texts.length * dim) throw new Error('向量服务返回的条数与文本不符')
    // The rows are views of one buffer; `embedDocs` gets separate copies through `normalize`.
    return texts.map((_, row) => numbers.subarray(row * dim, (row + 1) * dim))
  }

  private _endpoint(): Endpoint {
    const { vectorBaseURL, vectorModel, vectorApiKey } = this._options.getVectorConfig()
    const baseURL = withoutEndSlash(trimmed(vectorBaseURL))
    return { baseURL, model: trimmed(vectorModel), apiKey: trimmed(vectorApiKey) }
  }

  private async _tryEndpoint(patienceMs: number): Promise<ServiceInfo | undefined> {
    // Read once, so that the model noted below is the one that was asked, even if the settings
    // change meanwhile.
    const endpoint = this._endpoint()
    try {
      if (!endpoint.baseURL || !endpoint.model) throw new Error('外部向量接口未配置完整（请填写接口地址与模型名）')
      const [answer = []] = await askEndpoint(endpoint, ['ping'], patienceMs)
      this.dim = answer.length
      this._endpointModel = endpoint.model
      this.backend = 'openai'
      this.lastError = null
      return { model: endpoint.model, dim: this.dim, backend: this.backend }
    } catch (error) {
      this.lastError = errorText(error)
      return undefined
    } finally {
      // Also clears what a local launch has left set when the mode was changed during it.
      this.warming = false
    }
  }

  private get _home(): string {
    return this._options.home ?? homedir()
  }

  private _noteAnswer(): void {
    this.warming = false
    if (this._launch) this._launch.hasAnswered = true
  }

  private _watch(lastWords: Promise<string | undefined>): void {
    const { promise: end, resolve: tellEnd } = Promise.withResolvers<void>()
    const launched = { hasAnswered: false, hasEnded: false, end }
    this._launch = launched
    void lastWords.then(async reason => {
      // It also ends when it finds that another one serves already.
      if (launched.hasAnswered || (await this.health(2500))) return
      if (this._launch === launched) this.warming = false
      launched.hasEnded = true
      if (reason) this._fail(`启动向量服务失败：${reason}`)
      tellEnd()
    })
  }

  private _fail(reason: string): void {
    this.lastError = reason
    this._options.log(reason)
  }

  private _post<Answer>(urlPath: string, body: object, timeout: number) {
    // The state is read for each request, since a service launched meanwhile may have another port
    // and secret.
    return askService<Answer>(readState(this._home), { urlPath, body, timeout })
  }

  private async _ask<Answer>(urlPath: string, body: object, timeout: number): Promise<Answer> {
    const answer = await this._post<Answer>(urlPath, body, timeout)
    if (answer?.ok !== true) throw new Error(answer?.error || '向量服务返回失败')
    this._noteAnswer()
    return answer
  }
}

function normalize(numbers: ArrayLike<number>): Float32Array {
  const vector = new Float32Array(numbers)
  // [3, 4] has length 5 and becomes [0.6, 0.8]. A vector of zeros is divided by 1 and stays as it
  // is, instead of turning into NaN.
  const length = Math.sqrt(vector.reduce((sum, number) => sum + number * number, 0)) || 1
  return vector.map(number => number / length)
}
