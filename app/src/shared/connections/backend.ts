export const DEFAULT_BACKEND_PORT = 3210

/** The agent backend's state, as the window's badge shows it. */
export interface BackendStatus {
  status: 'stopped' | 'starting' | 'running' | 'error' | 'stopping'
  port: number
  error: string
  mode: string
  startedAt: number | null
}

export interface BackendState {
  readonly status: string
  readonly isRestarting?: boolean
}

/** Steps wait for a backend that is just starting, be it at the beginning or again. */
export const takesWork = ({ status, isRestarting = false }: BackendState): boolean =>
  status === 'running' || status === 'starting' || isRestarting
