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
  /** That attempt is made of turns in an outside backend, which end with it. */
  isInBackend?: boolean
  startedAt: number
  /** Set when the folder holds earlier output to go on from. */
  continueDir?: string
  tokens: { input: number; output: number }
  /** The model's last answer without calls, which may ask for something. */
  said?: string
  /** What the installed skill speaks of and lacks as well, such as the script of an example. */
  lackedBefore: string[]
  /** Of the installed skill that is to be improved. */
  baseText: string
  /** What the installed skill has of faults that keep a script from running. */
  faultyBefore: string[]
  /** Files of which only the beginning has come, each with what stood in its place. */
  cutFiles: Map<string, string>
  /** Files that came with "其余不变" in the place of their text, so that nothing of them was saved. */
  shortenedFiles: Set<string>
  /** What the model itself has written of a file in which more stands, or nothing of it. It may add to that. */
  ownTexts: Map<string, { text: string; old: string }>
  /** In a folder that the user has chosen. Elsewhere everything is the skill's. */
  own?: OwnFiles
}

export type Push = <Type extends keyof SkillDevData>(type: Type, data: SkillDevData[Type]) => void

export interface Attempt {
  session: SkillDevSession
  /** The session's connection, as it is called now. */
  cfg: ModelConfig
  signal: AbortSignal
  push: Push
  readSkill(name: string): string | null
}

export const STOPPED = '已停止生成'

export function announce({ session: { cfg, dir }, push }: Attempt): void {
  const route = cfg.standalone ? '独立直连' : '经平台后台执行'
  push('status', { text: `开始生成技能…（模型：${cfg.name || cfg.model}，${route}，输出目录：${dir}）` })
}
