/** The vectors of one base, and the pass that may be making them. */
import type { KbStatus, KbVectorState } from '../../../shared/knowledge/documents'
import type { Log } from '../../../system/common'
import { errorText } from '../../../system/util'
import { DEFAULT_DIM, type EmbedClient } from './embedding'
import type { KbIndex } from './indexing/index-data'
import { isComplete, type KbVectors, knownCount } from './indexing/vectors'
import { chunkCountOf } from './search'
import { makeVectors } from './vector-pass'

const SERVICE_WAIT_MS = 180_000
/**
 * Shown only if the client has no error of its own to report.
 */
const NO_SERVICE = '向量服务未就绪（需本机 Python 3.9+ 与 numpy/torch/sentence-transformers）'

interface VectorsDeps {
  root: string
  cacheDir: string
  embed: EmbedClient
  maxVectorChunks: number
  isVectorEnabled(): boolean
  index(): KbIndex | undefined
  log: Log
}

/**
 * Holds one set of vectors and runs at most one pass at a time. Vectors that no longer fit the
 * index or the wanted model stay here for reuse, but status and searches see them only through
 * _current, which hides them.
 */
export class BaseVectors {
  /** Those of an earlier index go over to the next one's texts. */
  private _vectors: KbVectors | undefined
  private _state: KbVectorState = 'idle'
  private _error: string | null = null
  /**
   * Set before the pass has any vectors, so that status can already name the model and dimension
   * being built.
   */
  private _encoding: Pick<KbVectors, 'model' | 'dim'> | undefined
  /**
   * Present only while a pass runs. It keeps ensure from starting a second one and gives close
   * something to wait for.
   */
  private _pass: Promise<void> | undefined
  private _isClosed = false

  constructor(private readonly _deps: VectorsDeps) {}

  /**
   * Unfiltered, unlike usable: these may belong to an earlier index or to another model.
   */
  get held(): KbVectors | undefined {
    return this._vectors
  }

  status(): KbStatus['vector'] {
    const { embed, isVectorEnabled, index } = this._deps
    // Being off is worked out here and not stored, so the last state shows again once vectors are
    // enabled.
    const state = isVectorEnabled() ? this._state : 'off'
    const current = this._current()
    return {
      state,
      ready: state === 'ready',
      dim: this._encoding?.dim ?? 0,
      model: this._encoding?.model ?? embed.model,
      backend: embed.backend,
      error: this._error,
      progress: { done: current ? knownCount(current) : 0, total: chunkCountOf(index()) },
    }
  }

  /** What the cache and the vectors of the index before it have for a new index. */
  install(vectors: KbVectors | undefined): void {
    this._vectors = vectors ?? this._vectors
    // A pass that is under way sees by itself what has changed.
    if (!this._pass) this._state = 'idle'
  }

  /** For a search. As long as most texts have none, keywords tell more. */
  usable(): KbVectors | undefined {
    const vectors = this._current()
    // Half is enough: of 10 texts, 5 with vectors will do and 4 will not.
    return vectors && knownCount(vectors) >= vectors.known.length / 2 ? vectors : undefined
  }

  /** Starts a pass in the background, unless one is under way. */
  ensure({ force = false } = {}): void {
    // The order of the cases matters. A complete set is taken as ready before the limit is looked
    // at, so lowering the limit doesn't discard it; with force, the limit applies to it too.
    const { isVectorEnabled, maxVectorChunks, index } = this._deps
    if (this._pass || this._isClosed || !isVectorEnabled()) return
    const [wanted, vectors] = [index(), this._current()]
    const chunks = chunkCountOf(wanted)
    if (!wanted || chunks === 0) this._state = 'idle'
    else if (vectors && isComplete(vectors) && !force) this._setReady(vectors)
    else if (chunks > maxVectorChunks) {
      this._setFailed(
        `切块数 ${chunks} 超过向量检索上限 ${maxVectorChunks}（建议缩小知识库目录范围，或调大「向量切块上限」）`,
      )
    } else this._pass = this._run(wanted)
  }

  async close(): Promise<void> {
    // Set before waiting, so that the running pass finds itself unwanted and the ensure at its end
    // starts no other.
    this._isClosed = true
    await this._pass
  }

  /** Those of the present texts by the present model: another model's say nothing about a question. */
  private _current(): KbVectors | undefined {
    const vectors = this._vectors
    const fits = vectors?.layout.stamp === this._deps.index()?.layout.stamp
    return fits && vectors?.model === this._deps.embed.wantedModel() ? vectors : undefined
  }

  private async _run(index: KbIndex): Promise<void> {
    const { embed } = this._deps
    const wantedModel = embed.wantedModel()
    // Asked again after each wait, since the index, the model or the closing may have overtaken
    // the pass.
    const isWanted = () =>
      !this._isClosed && this._deps.index()?.layout.stamp === index.layout.stamp && embed.wantedModel() === wantedModel
    this._state = 'warming'
    this._error = null
    // A failure becomes an outcome here, so the promise in _pass doesn't reject for it and close
    // can simply await it. The wait also lets ensure store that promise before the next line
    // clears it.
    const [outcome] = await Promise.allSettled([this._make(index, isWanted)])
    // Has to come before the ensure below, which does nothing while a pass is set.
    this._pass = undefined
    const vectors = this._current()
    if (outcome.status === 'rejected' && isWanted()) {
      this._setFailed(errorText(outcome.reason))
      this._deps.log(`向量不可用（自动退回关键词）：${this._error}`)
    } else if (vectors && isWanted()) {
      this._setReady(vectors)
      this._deps.log(`向量已就绪：${chunkCountOf(index)} 块 × ${vectors.dim} 维`)
    } else {
      // When the index or model has changed meanwhile, even an error of this pass no longer
      // counts, and ensure judges the present index afresh.
      this._state = 'idle'
      this.ensure()
    }
  }

  private async _make(index: KbIndex, isWanted: () => boolean): Promise<void> {
    const { embed, root, cacheDir } = this._deps
    const service = await embed.warm({ waitMs: SERVICE_WAIT_MS })
    if (!service) throw new Error(embed.lastError ?? NO_SERVICE)
    const { model } = service
    // A dimension of 0 counts as unknown and falls through to the next source.
    const dim = service.dim || embed.dim || DEFAULT_DIM
    this._state = 'building'
    this._encoding = { model, dim }
    const onVectors = (vectors: KbVectors) => {
      // Vectors that come too late must not replace those installed for a newer index.
      if (!isWanted()) return
      this._vectors = vectors
      const known = knownCount(vectors)
      this._deps.log(`向量：复用 ${known} 块，需编码 ${vectors.known.length - known} 块（${model}，${dim} 维）`)
    }
    await makeVectors({ index, root, cacheDir, model, dim, earlier: this._vectors, embed, isWanted, onVectors })
  }

  private _setReady(vectors: KbVectors): void {
    this._encoding = { model: vectors.model, dim: vectors.dim }
    this._state = 'ready'
    this._error = null
  }

  private _setFailed(reason: string): void {
    this._state = 'failed'
    this._error = reason
  }
}
