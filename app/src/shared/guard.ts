/** What the script guard writes down: actions of watched scripts, and the lines of its audit log. */

/** A deletion or move that a watched script asked for. */
export interface GuardRecord {
  op: string
  target: string
  /** `skipped`: the file is still there. `allowed`: done, because the user trusts the script. */
  kind: 'skipped' | 'allowed'
  /** Of moves `move->` and the destination. */
  detail: string
  script: string
  pid: number
  time: number
}

/** What a watched script did with the document that its task works on. */
export interface DocumentAct extends Omit<GuardRecord, 'kind'> {
  /** `kept`: it wasn't written, because somebody else had saved it. Of what was read, `detail` has the version. */
  kind: 'read' | 'written' | 'kept'
}

interface ScriptRunAuditLine {
  time: string
  kind: 'run'
  script: string
  workDir: string
  mode: 'block' | 'warn'
  roots: string[]
  skipped: GuardRecord[]
  allowed: GuardRecord[]
  ownerId: string | null
}

export interface WhitelistAuditLine {
  time: string
  kind: 'whitelist'
  action: 'add' | 'remove' | 'enable' | 'disable' | 'reconfirm'
  path: string
  sha256: string
  note?: string
  oldSha256?: string
}

interface SkillGateAuditLine {
  time: string
  at: number
  kind: 'skill-gate'
  script: string
  workDir: string
  reason: string
}

export type ScriptGuardAuditLine = ScriptRunAuditLine | WhitelistAuditLine | SkillGateAuditLine
