/**
 * What the platform's own step code needs around it when it works here: the user's settings to read, the skills, and
 * nobody else's services. Nothing here writes to the platform's records.
 */
import { join } from 'node:path'
import { createRunContext, type RunContext } from '../main/tasks/context'
import type { ToolRecord } from '../main/tasks/dependencies'
import type { Settings } from '../shared/settings'
import type { TaskEvent } from '../shared/tasks'
import { type Common, GUEST_SCOPE, type Log, type SecretProtector } from '../system/common'
import { SecureStore } from '../system/storage'
import { listSkills, READ_SKILL, readSkill } from './skills'

export interface Surroundings {
  userDataDir: string
  /** Holds the skills. */
  home: string
  protector: SecretProtector
  log: Log
}

/** Offered to the model beside the functions for files and scripts. */
export const SKILL_READER: ToolRecord = { id: 'read_skill', name: '读取技能', fnName: 'read_skill', enabled: true }

/** The model must get a skill's text whole. */
const LONGEST_RESULT = 20_000

export function createContext(surroundings: Surroundings, onTaskEvent: (event: TaskEvent) => void): RunContext {
  const { userDataDir, home, log } = surroundings
  const none = () => null
  return createRunContext({
    ...readOnly(surroundings),
    dsh: { rpc: async () => ({}) as never, subscribeMux: () => () => {} },
    backendManager: { status: 'running' },
    projects: { current: none },
    models: { get: none, getActive: none },
    agents: { get: none },
    skills: { list: () => [], readSkillContent: none, dshSkillsDir: () => join(home, 'skills') },
    tools: {
      get: none,
      resolveBound: () => [],
      describeForAgent: () => '',
      buildSchema: () => READ_SKILL,
      invoke: async (_tool, args) => readSkill(listSkills(home), args),
    },
    getSettings: () => ({ ...readSettings(surroundings), toolResultMaxChars: LONGEST_RESULT }),
    getUserDataDir: () => userDataDir,
    emit: (_event, payload) => onTaskEvent(payload as TaskEvent),
    log,
  })
}

const refuse = () => {
  throw new Error('平台的数据只由平台自己写入')
}

const readOnly = ({ protector }: Surroundings): Common => ({
  storeRead: (_protector, _name, fallback) => fallback,
  storeWrite: refuse,
  storeRemove: refuse,
  secretProtector: () => protector,
  getScope: () => GUEST_SCOPE,
})

/** Read afresh each time: a script that the user no longer lets through must stop at once. */
function readSettings({ userDataDir, protector }: Surroundings): Partial<Settings> {
  // The store makes a key where none opens. This one can't seal any, so it never writes.
  const reader = { unseal: (sealed: Buffer) => protector.unseal(sealed), seal: refuse }
  return new SecureStore(userDataDir).read<Partial<Settings>>(reader, 'settings', {})
}
