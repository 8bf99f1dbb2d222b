/** The guard's files of one JSON object a line: the audit log, and what the watchdog records during one run. */
import { appendFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { GuardRecord, ScriptGuardAuditLine } from '../../../shared/guard'
import { parseObject } from '../../../shared/json'
import { textInFile } from '../../../system/lenient-files'
import { temporaryGuardDir } from './guard-folder'

const AUDIT_FILE = 'script-guard-audit.log'

export function auditLogPath(getUserDataDir?: () => string): string {
  let folder = ''
  try {
    folder = getUserDataDir?.() ?? ''
  } catch {
    // The log has a place even when the user's folder can't be told.
  }
  return join(folder || temporaryGuardDir(), AUDIT_FILE)
}

type WithoutTime<Line> = Line extends unknown ? Omit<Line, 'time'> : never

/** Never fails: what is being logged matters more than its line. */
export function appendAuditLog(file: string, line: WithoutTime<ScriptGuardAuditLine>): void {
  if (!file) return
  try {
    appendFileSync(file, `${JSON.stringify({ time: new Date().toISOString(), ...line })}\n`)
  } catch {
    // A full disk or a missing folder.
  }
}

/** The objects of a record file or of the audit log; broken lines are left out, a missing file has none. */
export function readGuardRecords<Line extends object = GuardRecord>(file: string): Line[] {
  if (!file) return []
  return textInFile(file)
    .split('\n')
    .flatMap(line => {
      const record = parseObject(line.trim())
      return record ? [record as Line] : []
    })
}

export function resetGuardLog(file: string): void {
  try {
    rmSync(file, { force: true })
  } catch {
    // It may still be held open; every run has a file of its own.
  }
}
