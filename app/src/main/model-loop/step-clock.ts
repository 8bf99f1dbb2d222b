/**
 * How long a step works, and how long each of its requests may take. The limit is one for going on after interruptions: a
 * step whose answers arrive isn't ended.
 */
import { AUTO_RESUME_TOTAL_MS, STANDALONE_SEGMENT_TIMEOUT_MS } from './limits'

const MIN_REQUEST_MS = 1000

export class StepClock {
  private _worked = 0
  private _lookedAt = Date.now()
  /** Ends a request that brings nothing. */
  private _silence: NodeJS.Timeout | undefined
  /** Ends it when the step's time is over. */
  private _end: NodeJS.Timeout | undefined
  private _heardAt = Date.now()
  private _isSpent = false

  get isOver(): boolean {
    return this._isSpent || this._elapsed() >= AUTO_RESUME_TOTAL_MS
  }

  /** The time limit of one request. A long answer may take all the time that the step has, as long as it is being written. */
  beginRequest(): AbortSignal {
    const limit = new AbortController()
    const end = () => limit.abort()
    this.endRequest()
    const left = Math.max(MIN_REQUEST_MS, AUTO_RESUME_TOTAL_MS - this._elapsed())
    this._heardAt = Date.now()
    this._silence = setTimeout(end, Math.min(STANDALONE_SEGMENT_TIMEOUT_MS, left))
    this._end = setTimeout(() => {
      // After a sleep of the machine, the time may only seem to be over.
      this._isSpent = Date.now() - this._heardAt < STANDALONE_SEGMENT_TIMEOUT_MS
      end()
    }, left)
    return limit.signal
  }

  /** Something of its answer has come. */
  hear(): void {
    this._heardAt = Date.now()
    this._silence?.refresh()
  }

  endRequest(): void {
    clearTimeout(this._silence)
    clearTimeout(this._end)
  }

  /** For time in which nobody works. */
  leaveOut(ms: number): void {
    this._worked -= ms
  }

  restart(): void {
    this._worked = 0
    this._lookedAt = Date.now()
    this._isSpent = false
  }

  /** Of a night that the machine has slept through, little counts. */
  private _elapsed(): number {
    const now = Date.now()
    this._worked += Math.min(now - this._lookedAt, STANDALONE_SEGMENT_TIMEOUT_MS)
    this._lookedAt = now
    return this._worked
  }
}
