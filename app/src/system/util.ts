/** Small helpers that services of every kind share. */
import { randomUUID } from 'node:crypto'
import { closeSync, fstatSync, mkdirSync, openSync, readSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { fileTrouble } from './file-trouble'

const DEFAULT_READ_LIMIT = 4 * 1024 * 1024

export function ensureDir(folder: string): string {
  mkdirSync(folder, { recursive: true })
  return folder
}

/** The file's text, of large files only the beginning. */
export const readTextFileSafe = (path: string, maxBytes = DEFAULT_READ_LIMIT): string =>
  readBeginning(path, maxBytes).toString()

export function readBeginning(path: string, maxBytes: number): Buffer {
  const file = openSync(path, 'r')
  try {
    const wanted = Math.min(fstatSync(file).size, maxBytes)
    const bytes = Buffer.alloc(wanted)
    let read = 0
    while (read < wanted) {
      const count = readSync(file, bytes, read, wanted - read, read)
      if (count === 0) break
      read += count
    }
    return bytes.subarray(0, read)
  } finally {
    closeSync(file)
  }
}

/** Chinese characters weigh more than Latin letters. */
export function estimateTokens(text: string | null | undefined): number {
  if (!text) return 0
  let wide = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (
      (unit >= 0x4e00 && unit <= 0x9fff) ||
      (unit >= 0x3000 && unit <= 0x303f) ||
      (unit >= 0xff00 && unit <= 0xffef)
    ) {
      wide++
    }
  }
  return Math.ceil(wide / 1.5 + (text.length - wide) / 4)
}

export const uuid = (): string => randomUUID()

export const isUuid = (text: string): boolean => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text)

export const randomHex = (digits: number): string => uuid().replaceAll('-', '').slice(0, digits)

/** Waits for the work, but no longer than this. The waiting alone keeps no process alive. */
export const waitAtMost = (ms: number, work: Promise<unknown>): Promise<unknown> =>
  Promise.race([work, wait(ms, undefined, { ref: false })])

/** Lets an abort end the wait for work that goes on by itself. */
export async function untilAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const over = new AbortController()
  const aborted = new Promise<never>((_resolve, reject) => {
    const stop = () => reject(signal.reason)
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop, { signal: over.signal })
  })
  try {
    return await Promise.race([work, aborted])
  } finally {
    over.abort()
  }
}

/** Day and time by the user's clock, for a file's name: "20250131", the separator, "093000". */
export function localStamp(time: Date, separator: string): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', separator)
}

export const escapeRegExp = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** A text that isn't encoded properly stays as it is. */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Whoever reads a text that was cut sees that by the `note`. */
export function truncate(text: string | null | undefined, max = 200, note = '…'): string {
  if (!text) return ''
  return text.length > max ? cutWhole(text, max) + note : text
}

/** What came from a page, a file or an older version, as text. */
export const asText = (value: unknown): string => String(value ?? '')
export const trimmed = (value: unknown): string => asText(value).trim()

/** A path from a field that users paste into. Windows copies paths in quotes. */
export const pastedPath = (value: unknown): string => trimmed(value).replace(/^"([^"]*)"$/, (_all, path) => path.trim())

/** What people have typed or pasted as values of any kind: only a whole path loses its quotes. */
export const pastedValues = <Value>(values: Record<string, Value>): Record<string, Value | string> =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [
      name,
      typeof value === 'string' && /^\s*"(?:[a-z]:)?[\\/][^"\n]*"\s*$/i.test(value) ? pastedPath(value) : value,
    ]),
  )

/** The beginning of a text, but never half a character, which would show as a question mark. */
export const cutWhole = (text: string, max: number): string => text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '')

/** A sign or two to stand before a name. */
export const iconOf = (text: string): string => cutWhole(text.trim(), 4)

/**
 * What went wrong, as a person can use it: `fetch` says "fetch failed" and keeps the reason to itself, and of a file that
 * was opened and then can't be read the system doesn't say which one it is.
 */
export function errorText(error: unknown, file?: string): string {
  if (!(error instanceof Error)) return String(error)
  if (error.name === 'TimeoutError') return '请求超时，对方没有应答'
  const reason = error.cause as NodeJS.ErrnoException | undefined
  // Of "localhost:11434/v1" the host is taken for a scheme.
  const isNoAddress = reason?.code === 'ERR_INVALID_URL' || reason?.message === 'unknown scheme'
  if (isNoAddress) return '地址无效，请检查它是否以 http:// 或 https:// 开头'
  const refusal = proxyRefusal(error)
  if (refusal) return refusal
  const trouble = /\b(?:E[A-Z]{3,}|UNKNOWN)\b/.test(error.message) && fileTrouble(error, file)
  if (trouble) return trouble
  return (error.message === 'fetch failed' && (reason?.message || reason?.code)) || error.message || error.name
}

/** Of `fetch` it is two causes deep, below "Request was cancelled.". */
function proxyRefusal(error: Error): string | undefined {
  const causes = [error, error.cause, (error.cause as Error | undefined)?.cause]
  const said = causes.map(cause => (cause instanceof Error ? cause.message : '')).join('\n')
  const [, status] = /^(?:Proxy response \(|Failed to establish tunnel to .* HTTP\/[\d.]+ )(\d{3})/m.exec(said) ?? []
  if (status === '407') return '代理服务器要求登录，请在代理地址里填写用户名和密码，或联系网络管理员（HTTP 407）'
  return status && `代理服务器拒绝了连接，请联系网络管理员（HTTP ${status}）`
}

/** The list with an entry in the place of the one that it replaces, or at the end. */
export const put = <T>(list: readonly T[], entry: T, replaced: T | undefined): T[] =>
  replaced === undefined ? [...list, entry] : list.map(other => (other === replaced ? entry : other))

/** The nearest whole number in range, or the default for what is no number. */
export function clamp(value: unknown, low: number, high: number, initial: number): number {
  const number = Number(value)
  return Number.isFinite(number) ? Math.min(high, Math.max(low, Math.round(number))) : initial
}

/** What keeps a folder from being made shows as soon as somebody writes into it. */
export function tryEnsureDir(folder: string): string {
  try {
    return ensureDir(folder)
  } catch {
    return folder
  }
}
