export const DEFAULT_BACKEND_PORT = 3210

/** The agent backend's state, as the window's badge shows it. */
export interface BackendStatus {
  status: 'stopped' | 'starting' | 'running' | 'error' | 'stopping'
  port: number
  error: string
  mode: string
  startedAt: number | null
}

/** Steps wait for a backend that is just starting, be it at the beginning or again. */
export const takesWork = (status: string): boolean => status === 'running' || status === 'starting'
