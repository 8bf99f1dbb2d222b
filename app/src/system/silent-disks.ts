/**
 * Drives and servers that have stopped answering. Whoever looks at one from the event loop holds up the whole application
 * until it is back, so those who can't do without ask here first.
 */
import { access } from 'node:fs/promises'
import { parse, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isBelow } from './paths'

const PATIENCE_MS = 15_000

/** Looks that nobody has answered yet. Each holds a thread, so no path is looked at twice. */
const looks = new Map<string, Promise<boolean>>()
/** Those that somebody has given up waiting for. */
const silent = new Set<string>()

/** Nothing, rather than whether it exists, when there is no answer in time. */
export async function existsInTime(path: string, patienceMs: number): Promise<boolean | undefined> {
  const answer = await Promise.race([looks.get(path) ?? lookAt(path), wait(patienceMs, undefined, { ref: false })])
  if (answer === undefined && looks.has(path)) silent.add(path)
  return answer
}

/** Whether somebody has asked there, and still waits. For those who can't: they leave such a place alone. */
export const isSilent = (path: string): boolean =>
  [...silent].some(known => isBelow(known, path) || (process.platform === 'win32' && driveOf(known) === driveOf(path)))

/** Settles as soon as the path is no longer silent. */
export async function untilAnswered(path: string): Promise<void> {
  while (isSilent(path)) await Promise.race([...silent].map(known => looks.get(known)))
}

/** For those who can't wait and can't do without. */
export function refuseSilent(path: string): void {
  if (isSilent(path)) throw new Error(noAnswer(path))
}

const noAnswer = (path: string) => `文件所在的磁盘或服务器没有应答，请检查网络后重试：${path}`

const driveOf = (path: string) => parse(resolve(path)).root.toLowerCase()

function lookAt(path: string): Promise<boolean> {
  const look = access(path).then(
    () => true,
    () => false,
  )
  looks.set(path, look)
  void look.then(() => {
    looks.delete(path)
    silent.delete(path)
  })
  return look
}

/** A sentence for the user about the first path whose disk doesn't answer, or nothing. */
export async function silenceOf(paths: readonly string[]): Promise<string | undefined> {
  const answers = await Promise.all(paths.map(path => existsInTime(path, PATIENCE_MS)))
  const unanswered = paths[answers.indexOf(undefined)]
  return unanswered && noAnswer(unanswered)
}

/** Whoever asks for the path complains when there is none. */
export async function requireAnswer(...paths: (string | undefined)[]): Promise<void> {
  const silence = await silenceOf(paths.filter(path => path !== undefined))
  if (silence) throw new Error(silence)
}
