/** The settings record, and the two lists of scripts that it keeps. */

export interface LocalCommandRule {
  id: string
  name: string
  enabled: boolean
  pattern: string
  script: string
  argsTemplate: string[]
  cwd: string
  timeoutMs: number
  note: string
  sourceSkill: string
  sha256: string
  addedAt: string
}

export type LocalCommand = Pick<LocalCommandRule, 'pattern' | 'argsTemplate' | 'timeoutMs' | 'note'>

/** A rule that a skill recommends. It runs only once the user has made it one of the stored rules. */
export interface LocalRuleCandidate extends LocalCommand, Pick<LocalCommandRule, 'name' | 'script' | 'sourceSkill'> {
  origin: 'manifest' | 'preset'
}

export interface LocalCommandView extends LocalCommandRule {
  exists: boolean
  changed: boolean
}

export interface ScriptWhitelistEntry {
  path: string
  sha256: string
  note: string
  addedAt: string
  enabled: boolean
}

export interface ScriptWhitelistView extends ScriptWhitelistEntry {
  exists: boolean
  currentSha256: string
  fingerprintOk: boolean
}

export interface Settings {
  backendMode: string
  backendPort: number
  dshCommand: string
  dshHome: string
  kbEnabled: boolean
  autoStartBackend: boolean
  appTitle: string
  appBrand: string
  skillMarketUrl: string
  scriptWhitelist: ScriptWhitelistEntry[]
  localCommands: LocalCommandRule[]
  toolResultMaxChars: number
  maxToolRounds: number
  toolResultCompactAfter: number
  taskDetailKeepCount: number
  taskDetailKeepDays: number
  vectorMode: string
  vectorBaseURL: string
  vectorApiKey: string
  vectorModel: string
  vectorDim: number
  kbCacheDir: string
  kbRemoteSearchUrl: string
  kbMaxVectorChunks: number
  cloudServerUrl: string
  remoteToken: string
  /** Optional, kept for the triple knowledge bases. */
  tavrinDir?: string
}
