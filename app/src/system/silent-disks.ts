/**
 * Drives and servers that have stopped answering. Whoever looks at one from the event loop holds up the whole application
 * until it is back, so those who can't do without ask here first.
 */
import { access } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

const PATIENCE_MS = 15_000

/** Looks that nobody has answered yet. Each holds a thread, so no path is looked at twice. */
const looks = new Map<string, Promise<boolean>>()

/** Nothing, rather than whether it exists, when there is no answer in time. */
export function existsInTime(path: string, patienceMs: number): Promise<boolean | undefined> {
  const look = looks.get(path) ?? lookAt(path)
  return Promise.race([look, wait(patienceMs, undefined, { ref: false })])
}

function lookAt(path: string): Promise<boolean> {
  const look = access(path).then(
    () => true,
    () => false,
  )
  looks.set(path, look)
  void look.then(() => looks.delete(path))
  return look
}

/** A sentence for the user about the first path whose disk doesn't answer, or nothing. */
export async function silenceOf(paths: readonly string[]): Promise<string | undefined> {
  const answers = await Promise.all(paths.map(path => existsInTime(path, PATIENCE_MS)))
  const silent = paths[answers.indexOf(undefined)]
  return silent && `文件所在的磁盘或服务器没有应答，请检查网络后重试：${silent}`
}

/** Whoever asks for the path complains when there is none. */
export async function requireAnswer(...paths: (string | undefined)[]): Promise<void> {
  const silence = await silenceOf(paths.filter(path => path !== undefined))
  if (silence) throw new Error(silence)
}
