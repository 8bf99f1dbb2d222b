/** Skills as the registry lists them, and what an install or an update reports. */

import type { LocalRuleCandidate } from '../settings'

export const isSkillName = (name: string): boolean => /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name)

export interface SkillRecord {
  id: string
  name: string
  description: string
  source: 'system' | 'user'
  owner: string
  enabled: boolean
  remark: string
  createdAt: number
  /** Its folder isn't there at present. No list shows it. */
  isGone?: boolean
}

/** A registered skill as the lists show it. */
export interface SkillView extends SkillRecord {
  protected: boolean
  thirdParty: boolean
  localRules: LocalRuleCandidate[]
}

/** A skill's name, and a folder that holds it. */
export interface SkillFolder {
  name: string
  dir: string
}

/** The code of an installation that would replace a skill of the same name, which wasn't asked for. */
export const NAME_CLASH = 'name-clash'

export interface SkillInstallResult {
  /** The skill's own name, or the source's where that couldn't be read. */
  name: string
  ok: boolean
  error: string
  code?: typeof NAME_CLASH | undefined
  /** What was not installed although it came along. */
  notice?: string
}

export interface SkillBatchResult {
  ok: true
  results: SkillInstallResult[]
  installed: number
  failed: number
  registry: SkillView[]
}

export interface SkillSyncResult {
  synced: number
  updated: number
  registry: SkillView[]
}

export interface SkillUploadWarning {
  name: string
  message: string
}

interface PythonModule {
  mod: string
  /** What to ask the package installer for. */
  pip: string
  found?: boolean
}

export interface PythonDepsProbe {
  checked: true
  pythonPath: string
  version: string
  deps?: PythonModule[]
  missing: PythonModule[]
  error: string | null
}

/** What was found in a skill's folder after it was installed. */
export interface SkillHealthReport {
  name: string
  ok: boolean
  stage: 'health'
  structure: { ok: boolean; label: string }[]
  /** Scripts and files that the skill's text mentions. */
  refs: { ref: string; found: boolean }[]
  python: (PythonDepsProbe & { state: 'ok' | 'missing' | 'error' }) | null
  selfModules?: string[]
  error?: string
}

export interface SkillProgram {
  /** Relative to the skill's folder. */
  rel: string
  abs: string
  bytes: number
  ext: string
  inScripts: boolean
}

export interface SkillProgramInventory {
  ok: boolean
  skillName: string
  found: boolean
  programs: SkillProgram[]
  error?: string
  msg?: string
  disabled?: boolean
  skillDir?: string
  hasScriptsDir?: boolean
  total?: number
  byExt?: { py: number; js: number; other: number }
  dataCount?: number
  refCount?: number
  hasLocalCommands?: boolean
  needsPython?: boolean
}
