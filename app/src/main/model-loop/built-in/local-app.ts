/** `start_local_app`: starts a program that is bound to a step, unless it runs already. */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorText, trimmed } from '../../../system/util'
import { findRunningAppPid, startProgram } from '../../connections/external/programs'
import { textList } from './arguments'
import type { ToolArguments } from './context'

/** A program that lacks a file or a licence ends within this time. */
const SETTLE_MS = 700

export interface BoundApp {
  name: string
  path: string
  description?: string
}

/**
 * `reused` marks a program that ran before the call; `pid` is then its process and not a new
 * child's.
 */
interface LocalAppStartResult {
  success: boolean
  path?: string
  pid?: number
  reused?: true
  message?: string
  error?: string
}

/**
 * Without a hint, or with at most one app, the first app is taken, and an empty list gives
 * undefined. Otherwise an exact name wins over a part of a name, and that over a part of the path:
 * of `Word Tools` and `Word`, the hint `word` picks the second. A hint that fits none of several
 * apps gives undefined.
 */
export function pickLocalApp(apps: readonly BoundApp[], hint: unknown): BoundApp | undefined {
  const wanted = trimmed(hint).toLowerCase()
  if (apps.length <= 1 || !wanted) return apps[0]
  return (
    apps.find(({ name }) => name.toLowerCase() === wanted) ??
    apps.find(({ name }) => name.toLowerCase().includes(wanted)) ??
    apps.find(({ path }) => path.toLowerCase().includes(wanted))
  )
}

/** The latest call for each program. Tasks that looked for it at the same moment would each start a copy. */
const latestCalls = new Map<string, Promise<LocalAppStartResult>>()

export async function execStartLocalApp({ name, path }: BoundApp, args: ToolArguments): Promise<LocalAppStartResult> {
  if (!path) return { success: false, error: '未登记本地软件路径' }
  if (!existsSync(path))
    return { success: false, error: `程序不存在：${path}（请到「其他接口 → 本地软件调用」重新登记）` }
  const start = () => startUnlessRunning(name || basename(path), path, textList(args.args))
  // A later call for the same path waits for the earlier one, settling time included, and then
  // looks for the running program anew. No `await` stands between `get` and `set`, so two calls
  // can't both miss the entry.
  const call = latestCalls.get(path)?.then(start) ?? start()
  latestCalls.set(path, call)
  return call
}

async function startUnlessRunning(label: string, path: string, args: string[]): Promise<LocalAppStartResult> {
  const running = await findRunningAppPid(path)
  if (running) {
    const message = `本地软件「${label}」已经在运行（进程 ${running}），本次没有重复启动，请直接看它的窗口。`
    return { success: true, path, pid: running, reused: true, message }
  }
  try {
    const child = await startProgram(path, args)
    await wait(SETTLE_MS)
    const { pid, exitCode, signalCode } = child
    // A process that a signal has ended has a null `exitCode` too, so both values must be null for
    // it to count as running.
    const state = exitCode === null && signalCode === null ? '进程正常' : '进程已退出，请到「其他接口」检查路径/授权'
    const message = `已启动本地软件「${label}」（进程 ${pid}，${state}）。注意：图形界面软件的内部操作过程不会出现在本窗口，本窗口只能记录“已启动”与后续返回结果。`
    return { success: true, path, pid, message }
  } catch (error) {
    return { success: false, path, error: errorText(error) }
  }
}
