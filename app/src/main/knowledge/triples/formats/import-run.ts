/** What every importer counts. A line that is skipped never stops an import. */
import { bilingual } from '../../../../system/user-language'
import { errorText } from '../../../../system/util'
import type { TavrinKb, TripleInput } from '../store/base'
import { isEntityId } from '../store/records'

/** Where in the input: each format says it in its own way. */
type Place = { line?: number; raw?: string; row?: string }

export interface ImportResult {
  ok: true
  /** New triples and updated ones alike. */
  added: number
  entitiesAdded: number
  skippedCount: number
  /** The first twenty. */
  skipped: (Place & { reason: string })[]
  prefixes?: number
}

export const UNKNOWN_END = '起点或终点无法对应'

export class ImportRun {
  /** For a line that names two things and not how they are related. The language is looked up once, not for each. */
  readonly defaultPredicate = bilingual('关联', 'related to')
  private _added = 0
  private _skippedCount = 0
  private readonly _skipped: ImportResult['skipped'] = []
  private readonly _entitiesBefore: number

  constructor(private readonly _kb: TavrinKb) {
    this._entitiesBefore = _kb.entities.length
  }

  add(input: TripleInput, place: Place = {}): void {
    try {
      // The id of an entity that this base doesn't have is no name for a new one.
      if ([input.s, input.o].some(end => isEntityId(end) && !this._kb.findEntity(end))) throw new Error(UNKNOWN_END)
      this._kb.addTriple(input)
      this._added++
    } catch (error) {
      this.skip(errorText(error), place)
    }
  }

  skip(reason: string, place: Place = {}): void {
    if (this._skippedCount++ < 20) this._skipped.push({ ...place, reason })
  }

  result(): ImportResult {
    const entitiesAdded = this._kb.entities.length - this._entitiesBefore
    return { ok: true, added: this._added, entitiesAdded, skippedCount: this._skippedCount, skipped: this._skipped }
  }
}
