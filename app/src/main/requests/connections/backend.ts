import { withSession } from '../../connections/backend/dsh-client'
import type { Services } from '../../services'

export const backendRequests = ({ backend, dsh }: Pick<Services, 'backend' | 'dsh'>) => ({
  backendStatus: () => backend.statusInfo(),
  backendStart: () => backend.start(),
  backendStop: () => backend.stop(),
  backendRestart: () => backend.restart(),

  dshRpc: (method: string, payload?: Record<string, unknown>): Promise<unknown> => dsh.rpc(method, payload),

  /** The skills that the backend itself knows. None when it can't be asked. */
  skillLive: async (): Promise<unknown[]> => {
    try {
      const { skills } = await withSession(dsh, sessionId => dsh.rpc('skill.list', { sessionId }))
      return skills ?? []
    } catch {
      return []
    }
  },
})
