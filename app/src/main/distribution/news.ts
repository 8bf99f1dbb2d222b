/** What the two readers of the makers' news share. News are hints: nobody waits long for them, or asks twice. */
import type { Log } from '../../system/common'

const TIMEOUT_MS = 5000

export interface NewsDependencies {
  getServerBase(): string
  log: Log
}

export interface CheckOptions {
  /** Asks although an answer is kept. */
  force?: boolean
}

/** The time limit covers the body too. Only an answer that has succeeded has a document. */
export async function fetchDocument(address: string): Promise<{ status: number; document?: unknown }> {
  const answer = await fetch(address, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (answer.ok) return { status: answer.status, document: await answer.json() }
  await answer.body?.cancel()
  return { status: answer.status }
}

/** The latest answer, which counts for a while, and only for the cloud address that it was made with. */
export class KeptAnswer<Answer extends { cached?: true }> {
  private _kept: { answer: Answer; base: string; at: number } | undefined

  constructor(private readonly _keepMs: number) {}

  async get(base: string, { force }: CheckOptions, ask: () => Promise<Answer>): Promise<Answer> {
    const kept = this._kept
    if (!force && kept?.base === base && Date.now() - kept.at < this._keepMs) return { ...kept.answer, cached: true }
    const answer = await ask()
    this._kept = { answer, base, at: Date.now() }
    return answer
  }
}
