/** What a run comes to. A tool may run to its end and have failed all the same. */
import { isRecord, parseJson } from '../../../shared/json'
import type { ToolTestResult } from '../../../shared/tools'

const MARKUP = /<w:[A-Za-z]|<\/w:|w:val=|&lt;w:/g

export interface Verdict {
  kind: 'failed' | 'reported' | 'markup' | 'success'
  /** What the tool says about its failure. */
  reason: string
  markupHits: number
  /** The first members of a result that is an object. */
  fields: [name: string, value: unknown][]
}

export function verdictOf({ ok, error, result, refusal: reason = '', preview = '' }: ToolTestResult): Verdict {
  // The preview is cut. Without a result it holds the record of the failure.
  const value = result ?? parseJson(preview)
  const markupHits = (JSON.stringify(value) ?? preview).match(MARKUP)?.length ?? 0
  const kind = !ok || error ? 'failed' : reason ? 'reported' : markupHits >= 3 ? 'markup' : 'success'
  return { kind, reason, markupHits, fields: isRecord(value) ? Object.entries(value).slice(0, 6) : [] }
}
