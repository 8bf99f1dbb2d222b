/**
 * What waits for one group robot, which several chats may share. It leaves in order, in pieces that the robot takes whole,
 * below the rate at which it refuses, and again after a refusal. After many posts it spares the rest: what comes then goes
 * together every few seconds, so that an answer never waits for the minute to end.
 */
import { cutWhole } from '../../system/util'

export interface RobotLimits {
  maxBytes: number
  /** In a minute. Others may write to the same robot, so this is less than it takes. */
  maxPosts: number
  minGapMs: number
}

const MINUTE = 61_000
const RETRY_AFTER_MS = [2000, 5000, 15_000, 40_000, 60_000, 60_000]

/** One that the robot will refuse again, however often it is sent. */
export class FinalRefusal extends Error {}

export class RobotQueue {
  private readonly _waiting: string[] = []
  /** When the posts of the last minute left. */
  private _posted: number[] = []
  private _work: Promise<void> | undefined

  constructor(
    private readonly _limits: RobotLimits,
    private readonly _post: (text: string) => Promise<unknown>,
    private readonly _onLost: (error: unknown) => void,
  ) {}

  add(text: string): void {
    this._waiting.push(...piecesOf(text, this._limits.maxBytes))
    this._work ??= this._send().finally(() => {
      this._work = undefined
    })
  }

  settled(): Promise<void> | undefined {
    return this._work
  }

  private async _send(): Promise<void> {
    while (this._waiting.length > 0) {
      await this._turn()
      const text = this._next()
      await this._deliver(text).catch(this._onLost)
    }
  }

  private async _deliver(text: string): Promise<void> {
    for (const pause of [...RETRY_AFTER_MS, 0]) {
      try {
        this._posted.push(Date.now())
        await this._post(text)
        return
      } catch (error) {
        if (pause === 0 || error instanceof FinalRefusal) throw error
        await sleep(pause)
        await this._turn()
      }
    }
  }

  /** Waits until the robot takes one more. */
  private async _turn(): Promise<void> {
    const { maxPosts, minGapMs } = this._limits
    const waitUntil = (time: number | undefined) => (time === undefined ? undefined : sleep(time - Date.now()))
    this._posted = this._posted.slice(-maxPosts)
    await waitUntil(this._posted.length < maxPosts ? undefined : this._posted[0]! + MINUTE)
    const gapMs = this._isSparing() && this._fitsOnePost() ? MINUTE / (maxPosts / 2) : minGapMs
    await waitUntil((this._posted.at(-1) ?? 0) + gapMs)
  }

  private _isSparing(): boolean {
    return this._recent() >= this._limits.maxPosts / 2
  }

  private _fitsOnePost(): boolean {
    return Buffer.byteLength(this._waiting.join('\n\n')) <= this._limits.maxBytes
  }

  /** Where posts are scarce, short ones go together. */
  private _next(): string {
    let text = this._waiting.shift() ?? ''
    const isFree = () => !this._isSparing() && this._waiting.length < this._limits.maxPosts - this._recent()
    while (this._waiting.length > 0 && !isFree()) {
      const joined = `${text}\n\n${this._waiting[0]}`
      if (Buffer.byteLength(joined) > this._limits.maxBytes) break
      text = joined
      this._waiting.shift()
    }
    return text
  }

  private _recent(): number {
    return this._posted.filter(time => time > Date.now() - MINUTE).length
  }
}

/** The waiting alone keeps no process alive. */
const sleep = (ms: number): Promise<void> | undefined =>
  ms > 0 ? new Promise(resolve => setTimeout(resolve, ms).unref()) : undefined

/** Between lines where that is possible, and never within a character. */
export function piecesOf(text: string, maxBytes: number): string[] {
  const pieces: string[] = []
  let rest = text
  while (Buffer.byteLength(rest) > maxBytes) {
    const { read } = new TextEncoder().encodeInto(rest, new Uint8Array(maxBytes))
    const lineEnd = rest.lastIndexOf('\n', read)
    const end = lineEnd > 0 ? lineEnd : cutWhole(rest, read).length
    pieces.push(rest.slice(0, end))
    rest = rest.slice(lineEnd > 0 ? end + 1 : end)
  }
  return [...pieces, rest].filter(piece => piece.trim())
}
