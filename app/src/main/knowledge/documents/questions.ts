/** Questions to the chosen bases: to the service in the company's network where there is one, or else to their indexes. */
import { basename, relative } from 'node:path'
import { withoutEndSlash } from '../../../shared/addresses'
import { DEFAULT_TOPK, type KbAnswer, type KbHit } from '../../../shared/knowledge/documents'
import type { Log } from '../../../system/common'
import { cutWhole, errorText } from '../../../system/util'
import type { KbConfig } from './configs'
import type { EmbedClient } from './embedding'
import { sizeOf } from './indexing/text-table'
import type { KbInstance } from './instance'
import { readableMatches } from './permissions'
import { searchRemotely } from './remote-search'
import { type Match, type SearchedBase, searchBases } from './search'

/** In characters, of the request before a question, which goes out with it in an address. */
const LONGEST_LAST = 200

/** Passages that a model reads at once. */
const FEW = 20

interface Asked {
  count?: number | undefined
  before?: readonly string[]
  isForAnswer?: boolean
}

interface QuestionsDeps {
  remoteSearchUrl?: string
  embed: EmbedClient
  isVectorEnabled(): boolean
  instance(kb: KbConfig): KbInstance
  log: Log
}

export class KbQuestions {
  constructor(private readonly _deps: QuestionsDeps) {}

  /**
   * Without a count each base gives as many hits as it is set to. `before` is what was asked before, the last first. Who
   * wants them `isForAnswer` gets all of a few passages, the likeliest first: "修车" is "维修" there, and "8岁" finds "第8周".
   */
  async ask(chosen: KbConfig[], query: string, { count, before, isForAnswer = false }: Asked = {}): Promise<KbAnswer> {
    const [first] = chosen
    if (!first) return { hits: [], notes: [] }
    const wanted = typeof count === 'number' && count > 0 ? Math.floor(count) : undefined
    const remoteHits = await this._remoteSearch(inOneText(query, before), wanted ?? DEFAULT_TOPK)
    if (remoteHits) return { hits: remoteHits.map(hit => ({ ...hit, kbId: first.id, kbName: first.name })), notes: [] }

    const bases = (await Promise.all(chosen.map(kb => this._searched(kb, wanted)))).flat()
    const pick = await searchBases(bases, query, texts => this._encode(texts), before)
    const most = wanted ?? Math.max(...chosen.map(({ topK }) => topK))
    const passages = bases.reduce((sum, { index }) => sum + sizeOf(index.texts), 0)
    const isAll = isForAnswer && passages <= (wanted ?? FEW)
    const matches = await readableMatches(hidden => pick(isAll ? passages : most, hidden, isAll))
    return {
      hits: matches.map(({ base, hit }) => ({ ...hit(), kbId: base.kb.id, kbName: base.kb.name })),
      notes: [...this._problems(chosen), ...cutOffNotes(matches)],
      outOf: {
        files: bases.reduce((sum, { index }) => sum + sizeOf(index.files), 0),
        passages,
        passedOver: chosen.flatMap(kb => this._deps.instance(kb).passedOver),
      },
    }
  }

  private async _searched(kb: KbConfig, count = kb.topK) {
    const bases = await this._deps.instance(kb).searched()
    return bases.map(base => ({ ...base, count, kb }))
  }

  private _problems(chosen: KbConfig[]): string[] {
    return chosen.flatMap(kb => {
      const { problem } = this._deps.instance(kb)
      return problem ? [`知识库「${kb.name}」：${problem}`] : []
    })
  }

  private async _remoteSearch(query: string, count: number): Promise<KbHit[] | undefined> {
    const address = withoutEndSlash(this._deps.remoteSearchUrl?.trim() ?? '')
    try {
      return address ? await searchRemotely(address, query, count) : undefined
    } catch (error) {
      this._deps.log(`远程检索失败（回退本机检索）：${errorText(error)}`)
      return undefined
    }
  }

  private async _encode(texts: string[]): Promise<Float32Array[]> {
    const { embed, isVectorEnabled, log } = this._deps
    if (!isVectorEnabled()) return []
    try {
      return await Promise.all(texts.map(text => embed.embedQuery(text)))
    } catch (error) {
      log(`问题向量化失败（退回关键词）：${errorText(error)}`)
      // The local service ends after an idle hour; one of the next searches finds it again.
      if (embed.mode() === 'local') void embed.warm()
      return []
    }
  }
}

function cutOffNotes(matches: readonly Match<SearchedBase>[]): string[] {
  const cutOff = matches.filter(({ base, file }) => base.index.cutOff.includes(relative(base.root, file)))
  const names = new Set(cutOff.map(({ file }) => basename(file)))
  return [...names].map(name => `文件「${name}」过大，知识库只索引了它的开头 4 MB`)
}

/** For a service that takes one text. */
const inOneText = (query: string, [last = '']: readonly string[] = []): string =>
  last ? `${cutWhole(last, LONGEST_LAST)} ${query}` : query
