/** The badge in the top bar: whether the agent backend runs, and a way to start it. */

import type { BackendStatus } from '../../shared/connections/backend'
import type { IpcResult } from '../../shared/ipc-result'
import { $, API, say, state, toast } from '../common'
import { loadModels } from '../connections/chat-models-modal'

interface Look {
  text: string
  color: '' | 'good' | 'warn' | 'bad'
  /** Pressing the badge starts the backend. */
  canConnect?: boolean
}

/**
 * Whatever isn't client, running or starting falls through to the last line and can be connected,
 * including a status that isn't known yet. Running on port 8000 gives the text `后台运行中 :8000` in
 * green.
 */
function lookOf({ status, port }: Partial<BackendStatus> | { status: 'client'; port?: never }): Look {
  if (status === 'client') return { text: '独立直连', color: '' }
  if (status === 'running') return { text: `后台运行中 :${port}`, color: 'good' }
  if (status === 'starting') return { text: '后台启动中…', color: 'warn' }
  return { text: status === 'error' ? '后台异常' : '后台未连接', color: 'bad', canConnect: true }
}

/**
 * Text and colour come from `state.backend`, so callers set that first and pass just the tooltip.
 */
function paint(tooltip: string): void {
  const { text, color, canConnect } = lookOf(state.backend)
  const badge = $('#backend-badge')
  badge.textContent = text
  badge.className = `badge ${color} ${canConnect ? 'can-connect' : ''}`
  badge.title = say(tooltip)
}

export function paintClientBadge(): void {
  state.backend = { status: 'client' }
  paint('客户版软件：大模型均以独立直连方式使用（接口地址与密钥保存在本机，直接调用官方接口），不提供后台同步。')
}

/** Asks how the backend is, and on request starts one that doesn't run. */
export async function refreshBackend(startIt = false): Promise<void> {
  if (state.edition === 'client') return paintClientBadge()
  const answer: IpcResult<BackendStatus> = await API.backendStatus()
  // A refused answer leaves the badge and `state` as they were.
  if (!answer.ok) return
  state.backend = answer.value
  const advice = lookOf(answer.value).canConnect ? '后台未运行时点击可重新连接' : ''
  // The error stands before the advice, joined by ｜. Without an error the advice stands alone, and
  // a backend that is running or starting gets an empty tooltip.
  paint([advice && answer.value.error, advice].filter(Boolean).join('｜'))
  // A backend that is still starting doesn't count as running, so with `startIt` it is sent a
  // start as well.
  if (!startIt || answer.value.status === 'running') return
  await API.backendStart()
  // Without `startIt`, so this asks once more how the backend is and can't start it over and over.
  await refreshBackend()
}

/**
 * Takes a status that is handed in rather than asked for, so the badge is painted without a call
 * to the backend.
 */
export async function onBackendStatus(status: BackendStatus): Promise<void> {
  if (state.edition === 'client') return paintClientBadge()
  state.backend = status
  paint(lookOf(status).canConnect ? status.error : '')
  // It brings connections of its own.
  if (status.status === 'running') await loadModels()
}

export async function onBadgeClick(): Promise<void> {
  if (state.edition === 'client') {
    toast(
      '客户版：大模型均以「独立直连」方式使用（接口地址与密钥保存在本机，直接调用官方接口，不经后台）。',
      'info',
      5000,
    )
    return
  }
  if (state.backend.status === 'running') return
  toast('正在连接后台…', 'info')
  const answer = await API.backendStart()
  // A start can fail inside an answer that is itself ok, so the error is looked for in both
  // places. In that case the toast appears and the badge is still refreshed.
  const error = answer.ok ? answer.value.error : answer.error.message
  if (error) toast(error, 'error', 5000)
  if (answer.ok) await refreshBackend()
}
