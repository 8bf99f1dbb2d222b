/** A session in which a model writes a skill: what starts it, and what it tells. */

export interface SkillDevParams {
  modelId?: string
  requirement?: string
  name?: string
  /** The installed skill that is to be improved. */
  baseSkill?: string
  outputDir?: string
  /** Holds what an earlier session has written. */
  continueDir?: string
}

export interface SkillDevTokens {
  input: number
  output: number
  total: number
}

export interface SkillDevFile {
  /** Relative to the output folder, with forward slashes. */
  path: string
  size: number
  /** It lay in the user's folder before, and is no part of the skill. */
  isOther?: boolean
}

export interface SkillDevResult {
  ok: boolean
  dir: string
  files: SkillDevFile[]
  name: string
  description: string
  hasScripts: boolean
  scriptCount: number
  pySyntaxHint: boolean
  tokens: SkillDevTokens
  message: string
  notes: string[]
}

/** What a session has written into a folder. */
export interface DevelopedSkill {
  dir: string
  name: string
  description: string
  finishedAt: number
  /** It is finished, and nobody has installed it yet. */
  isWaiting: boolean
  /** In a folder that the user has chosen: which files and folders are the skill's. Elsewhere all are. */
  own?: string[]
}

export interface SkillDevData {
  status: { text: string }
  delta: { kind: 'text' | 'reasoning'; text: string }
  tool: { name: string; args: Record<string, unknown> }
  done: SkillDevResult
  error: { message: string; cancelled: boolean; tokens: SkillDevTokens }
}

export type SkillDevNews = {
  [Type in keyof SkillDevData]: { type: Type; data: SkillDevData[Type]; time: number }
}[keyof SkillDevData]

export interface SkillDevEvent {
  sessionId: string
  event: SkillDevNews
}
