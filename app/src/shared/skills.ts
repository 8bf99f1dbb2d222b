import type { LocalCommandRule } from './settings'

export interface SkillRecord {
  id: string
  name: string
  description: string
  source: 'system' | 'user'
  owner: string
  enabled: boolean
  remark: string
  createdAt: number
}

/** A registered skill as the lists show it. */
export interface SkillView extends SkillRecord {
  protected: boolean
  thirdParty: boolean
  localRules: LocalCommandRule[]
}
