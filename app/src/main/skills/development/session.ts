/** A session's record, and what one of its attempts is given. */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { SkillDevData } from '../../../shared/skills/development'
import type { OwnFiles } from '../own-files'

export interface SkillDevSession {
  id: string
  /** As it was at the start, its key included. */
  cfg: ModelConfig
  dir: string
  /** Empty when the model is to choose. */
  wantName: string
  baseSkill: string
  requirement: string
  status: 'running' | 'cancelled' | 'done' | 'error'
  /** Ends the attempt under way. */
  controller?: AbortController
  startedAt: number
  /** Set when the folder holds earlier output to go on from. */
  continueDir?: string
  tokens: { input: number; output: number }
  /** What the installed skill speaks of and lacks as well, such as the script of an example. */
  lackedBefore: string[]
  /** Files of which only the beginning has come. */
  cutFiles: Set<string>
  /** In a folder that the user has chosen. Elsewhere everything is the skill's. */
  own?: OwnFiles
}

export type Push = <Type extends keyof SkillDevData>(type: Type, data: SkillDevData[Type]) => void

export interface Attempt {
  session: SkillDevSession
  signal: AbortSignal
  push: Push
  /** An earlier attempt was interrupted. */
  isResumed: boolean
  readSkill(name: string): string | null
}

export const STOPPED = '已停止生成'

export function announce({ session: { cfg, dir }, push }: Attempt, route: string): void {
  push('status', { text: `开始生成技能…（模型：${cfg.name || cfg.model}，${route}，输出目录：${dir}）` })
}
