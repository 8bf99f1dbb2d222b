/** The trace of tools and flows: a line of JSON for each thing that happened. Neither function ever fails. */
import { appendFileSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { isRecord, parseJson } from '../../shared/json'
import type { ToolAuditEntry } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { ensureDir } from '../../system/util'
import { isKeyName } from '../connections/external/masking'

const AUDIT_MAX_BYTES = 2 * 1024 * 1024

export type NewAuditEntry = Partial<ToolAuditEntry> & Pick<ToolAuditEntry, 'kind'>

/** For `JSON.stringify`, where values go into the log: an interface often takes its key as a parameter. */
export const maskSecrets = (name: string, value: unknown): unknown => (isKeyName(name) ? '***' : value)

export function appendAudit(file: string, entry: NewAuditEntry): void {
  try {
    const present = statSync(file, { throwIfNoEntry: false })
    if (!present) ensureDir(dirname(file))
    else if (present.size > AUDIT_MAX_BYTES) turnOver(file)
    appendFileSync(file, `${JSON.stringify({ at: Date.now(), ...entry })}\n`)
  } catch {
    // What was done stays done.
  }
}

function turnOver(file: string): void {
  try {
    renameSync(file, `${file}.1`)
  } catch {
    // Somebody is reading one of them: the log goes on in this file until a later entry.
  }
}

/** The newest first. */
export function readAudit(file: string, limit: number): ToolAuditEntry[] {
  const lines = textInFile(file).split(/\r?\n/).filter(Boolean)
  return lines.slice(-Math.max(1, limit)).map(parseJson).filter(isRecord).reverse() as ToolAuditEntry[]
}
