/**
 * Turns of a model that an outside agent backend calls, in a session that is gone afterwards, whatever happens. Whoever
 * asks brings the words for what may go wrong.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { UNFINISHED_REPLY } from '../../../system/model-replies'
import { errorText, waitAtMost } from '../../../system/util'
import { kindSaid, ModelFailure } from '../chat-models/failure'
import type { BackendClient, BackendFrame } from './dsh-client'
import { type BackendEvent, historyOf, lastReply, SESSION_LOST } from './session-history'

export interface TurnTexts {
  /** The reason follows these two. */
  noSession: string
  failed: string
  /** The same, in place of the usual words about a model that can't be chosen. */
  noModel?: string
  /** Follows the reason why a model can't be chosen. */
  noModelAdvice?: string
  noSessionId: string
  timedOut: string
  /** Ends the turn as soon as the model calls a tool. Without it, the model may. */
  toolCalled?: string
}

interface Turn {
  dsh: BackendClient
  model: Pick<ModelConfig, 'provider' | 'model'>
  prompt: string
  /** Where the model may write. */
  cwd?: string
  timeoutMs: number
  signal?: AbortSignal
  texts: TurnTexts
  onEvent?(event: BackendEvent): void
}

/** The caller has stopped the turn, or the backend has. */
export class TurnCancelled extends Error {
  constructor() {
    super('已停止')
  }
}

/** The backend has ended, and the turn with it. */
export class TurnLost extends ModelFailure {
  constructor(message: string) {
    super(message, 'broken off')
  }
}

/** Answers the model's text, which may be empty. Without `cwd` the session gets an empty folder of its own. */
export async function runBackendTurn(turn: Turn): Promise<string> {
  if (turn.signal?.aborted) throw new TurnCancelled()
  if (turn.cwd) return oneTurn(turn)
  // Questions carry documents from anywhere, and a tool call is heard of only when it is under way.
  const cwd = await mkdtemp(join(tmpdir(), 'quor-vane-ask-'))
  try {
    return await oneTurn({ ...turn, cwd })
  } finally {
    // A tool call that was stopped may still be writing.
    await rm(cwd, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  }
}

/** How long an answer waits for the backend to confirm the end of its session. */
const CLEAN_UP_MS = 500

const oneTurn = (turn: Turn): Promise<string> =>
  inBackendSession(turn, async ask => {
    const { text, complete, isCut, recordedReply } = await ask(turn.prompt)
    if (isCut) throw new Error(`${turn.texts.failed}${UNFINISHED_REPLY}`)
    return complete && text.trim() ? text : (await recordedReply()) || text
  })

/** Waits for the end of one more turn. */
export type Ask = (prompt: string) => Promise<Streamed & { recordedReply(): Promise<string> }>

/** The reason follows. */
export const noModelText = ({ noModel }: TurnTexts, { provider, model }: Turn['model']): string =>
  noModel ?? `后台无法选择模型 ${model}（${provider}）：`

/** For a conversation of several turns. Without `cwd` the session has no folder. */
export async function inBackendSession<Result>(
  setup: Omit<Turn, 'prompt'>,
  work: (ask: Ask) => Promise<Result>,
): Promise<Result> {
  const { dsh, cwd, texts } = setup
  const { provider, model } = setup.model
  const { sessionId } = await dsh.rpc<{ sessionId?: string }>('session.create', cwd ? { cwd } : {}).catch(error => {
    throw new ModelFailure(texts.noSession + errorText(error), 'backend away')
  })
  if (!sessionId) throw new Error(texts.noSessionId)
  try {
    await dsh
      .rpc('session.selectModel', { sessionId, provider, model })
      .catch(failWith(noModelText(texts, setup.model), texts.noModelAdvice))
    let turns = 0
    return await work(async prompt => ({
      ...(await promptAndWait(sessionId, { ...setup, prompt }, turns++)),
      recordedReply: async () => lastReply(await historyOf(dsh, sessionId)),
    }))
  } finally {
    const tell = (method: string) => dsh.rpc(method, { sessionId }).catch(() => {})
    const ended = tell('session.cancel').then(() => tell('session.dispose'))
    await waitAtMost(CLEAN_UP_MS, ended)
  }
}

const failWith =
  (beginning: string, ending = '') =>
  (error: unknown) => {
    throw new Error(beginning + errorText(error) + ending)
  }

interface Streamed {
  text: string
  /** False when pieces may have been missed. */
  complete: boolean
  /** The backend ended the turn before the model had finished. */
  isCut: boolean
}

async function promptAndWait(sessionId: string, turn: Turn, earlierTurns: number): Promise<Streamed> {
  const { dsh, prompt, timeoutMs, signal, texts } = turn
  if (signal?.aborted) throw new TurnCancelled()
  const streamed = { text: '', complete: true }
  const { promise: end, resolve, reject } = Promise.withResolvers<TurnEnd>()
  let isOver = false
  const onEvent = (event: BackendEvent) => {
    if (isOver) return
    turn.onEvent?.(event)
    const chunk = event.type === 'assistant/chunk' ? event.data?.chunk : undefined
    if (chunk?.type === 'text-delta') streamed.text += chunk.text ?? ''
    const said = endIn(event, texts)
    isOver = said !== undefined
    if (said instanceof Error) reject(said)
    else if (said) resolve(said)
  }
  /** What was sent before the socket opened never arrives, the end of the turn included. */
  const readMissed = async () => {
    streamed.complete = false
    const { events = [], isLost } = await historyOf(dsh, sessionId)
    if (isLost) reject(new TurnLost(texts.failed + SESSION_LOST))
    let ended = 0
    for (const { event } of events) {
      if (event && event.type !== 'assistant/chunk' && ended >= earlierTurns) onEvent(event)
      if (event?.type === 'turn/end') ended++
    }
  }
  const stop = () => reject(new TurnCancelled())
  const timer = setTimeout(() => reject(new ModelFailure(texts.timedOut, 'timed out')), timeoutMs)
  signal?.addEventListener('abort', stop, { once: true })
  let unsubscribe = () => {}
  try {
    unsubscribe = followSession(dsh, sessionId, onEvent, readMissed)
    dsh
      .rpc('session.prompt', { sessionId, mode: 'queue', content: [{ type: 'text', text: prompt }] })
      .catch(error => reject(new Error(`后台发送请求失败：${errorText(error)}`)))
    const { isCut } = await end
    return { ...streamed, isCut }
  } finally {
    isOver = true
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
    unsubscribe()
  }
}

function followSession(
  dsh: BackendClient,
  sessionId: string,
  onEvent: (event: BackendEvent) => void,
  readMissed: () => Promise<void>,
): () => void {
  const onFrame = ({ method, payload }: BackendFrame) => {
    if (method === 'session/event' && payload?.sessionId === sessionId && payload.event) onEvent(payload.event)
  }
  try {
    return dsh.subscribeMux(onFrame, () => void readMissed())
  } catch (error) {
    throw new Error(`订阅后台事件失败：${errorText(error)}`)
  }
}

type TurnEnd = Pick<Streamed, 'isCut'>

const CUT_TURNS = ['terminated', 'limit', 'content_filter']

/** How an event ends the turn, or why it has failed. Nothing for others. */
function endIn({ type, data }: BackendEvent, texts: TurnTexts): TurnEnd | Error | undefined {
  if (texts.toolCalled && /^tool[/_]/.test(type)) return new Error(texts.toolCalled)
  if (type !== 'turn/end') return undefined
  const { kind, error } = data?.reason ?? {}
  if (kind === 'cancelled' || kind === 'interrupted') return new TurnCancelled()
  if (kind !== 'error') return { isCut: CUT_TURNS.includes(kind) }
  const said = error?.message || JSON.stringify(error ?? {})
  return new ModelFailure(texts.failed + said, kindSaid(said) ?? 'refused')
}
