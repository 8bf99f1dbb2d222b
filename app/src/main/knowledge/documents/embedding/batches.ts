/** Some endpoints take ten texts in a request, some thousands, and none says so before it has refused. */
import { askEndpoint, type Endpoint, EndpointRefusal } from './endpoint'

const MOST_TEXTS = 64
const TOO_MUCH = [400, 413, 422]
/** "should not be larger than 10", "maximum allowed batch size 32" */
const NAMED_LIMIT = /(?:larger than|at most|exceed|max[^\d]{0,50}|不超过|不能超过|最多|最大[^\d]{0,10})\s*(\d+)/i
/** A text that is refused although it is as short as this is refused for what it says. */
const SHORT_CHARS = 60
/** With so many refused, and none taken, it isn't about the texts. */
const MOST_REFUSED = 3
const PATIENCE_MS = 600_000

/** By the endpoint's address and model. */
const limits = new Map<string, number>()

export class EmbeddingBatches {
  private readonly _name: string
  private _refusals = 0
  private _textsRefused = 0
  private _hasTaken = false

  constructor(
    private readonly _endpoint: Endpoint,
    private readonly _dim: number,
  ) {
    this._name = `${_endpoint.baseURL} ${_endpoint.model}`
  }

  /** How many texts a request should have. */
  get size(): number {
    return limits.get(this._name) ?? MOST_TEXTS
  }

  /** Zeros stand for a text that the endpoint refuses in whatever company. */
  async embed(texts: string[]): Promise<number[][]> {
    try {
      const vectors = await askEndpoint(this._endpoint, texts, PATIENCE_MS)
      this._hasTaken = true
      return vectors
    } catch (error) {
      if (!(error instanceof EndpointRefusal) || !TOO_MUCH.includes(error.status)) throw error
      this._refusals++
      return texts.length > 1 ? this._embedParts(texts, error) : this._embedShorter(texts[0]!, error)
    }
  }

  private async _embedParts(texts: string[], refusal: EndpointRefusal): Promise<number[][]> {
    const named = Number(NAMED_LIMIT.exec(refusal.body)?.[1])
    const size = named > 0 && named < texts.length ? named : Math.ceil(texts.length / 2)
    const refusals = this._refusals
    const vectors: number[][] = []
    for (let from = 0; from < texts.length; from += size) {
      vectors.push(...(await this.embed(texts.slice(from, from + size))))
    }
    // Otherwise it was about one of the texts.
    if (this._refusals === refusals) limits.set(this._name, size)
    return vectors
  }

  /** Small models take fewer characters than our pieces have. The beginning tells most of what a text is about. */
  private async _embedShorter(text: string, refusal: EndpointRefusal): Promise<number[][]> {
    if (text.length > SHORT_CHARS) return this.embed([text.slice(0, text.length / 2).toWellFormed()])
    if (!this._hasTaken && ++this._textsRefused === MOST_REFUSED) throw refusal
    return [Array<number>(this._dim).fill(0)]
  }
}
