/**
 * One conversation with a model. Prompts wait in a queue; each becomes a turn of the platform's own model
 * loop, with the same functions and the same guard.
 */

import { type BackendEvent, PROVIDER_BUSY, type TurnEndReason } from '../main/connections/backend/session-history'
import type { ModelName } from '../main/connections/chat-models/harness'
import { REQUEST_LABEL, requestIn } from '../main/guard/skill-gate'
import { runModel } from '../main/model-loop'
import type { LimitSettings } from '../main/model-loop/budget'
import type { ToolContext } from '../main/model-loop/built-in'
import { killActiveScripts } from '../main/model-loop/built-in/child-processes'
import { WatchedDocument } from '../main/model-loop/built-in/watched-document'
import { CancelledError, untilStopped } from '../main/model-loop/cancelled'
import { functionsWithoutFiles, stepFunctions } from '../main/model-loop/functions'
import type { ChatMessage } from '../main/model-loop/messages'
import type { StepFunction } from '../main/model-loop/work'
import type { ModelConfig } from '../shared/connections/chat-models'
import { DEFAULT_CONTEXT_WINDOW } from '../shared/connections/providers'
import type { FileFingerprint, StepEvent } from '../shared/tasks'
import { readToolResult } from '../shared/tasks/tool-results'
import { errorText, estimateTokens, truncate, waitAtMost } from '../system/util'

/** In characters. */
const LONGEST_TOOL_OUTPUT = 4000

/** The model must get a skill's text whole. */
const LONGEST_RESULT = 20_000

/** An application that hangs holds up no work for longer. */
const LONGEST_STORING_MS = 15_000

/** Earlier turns take at most this part of the model's window. */
const EARLIER_SHARE = 0.25

export type SendEvent = (sessionId: string, event: BackendEvent) => void

/** A document that others may save too, as the session's caller knows it. */
export interface FollowedDocument {
  path: string
  seen: FileFingerprint
}

interface SessionHost {
  tools: ToolContext
  /** Context windows that providers have named. */
  ctxCache: Map<string, number>
  /** Offered beside those for files and scripts. */
  functions(): Promise<StepFunction[]>
  settings(): LimitSettings
  connectionTo(model: ModelName | undefined): ModelConfig
  /** The text that opens every conversation. */
  instruction(cwd: string): string
  send: SendEvent
}

export class Session {
  model: ModelName | undefined
  readonly history: BackendEvent[] = []
  private readonly _earlier: ChatMessage[] = []
  private readonly _queue: string[] = []
  /** Ends the turn that runs. */
  private _turn: AbortController | undefined
  private _lastTool = ''
  /** The application keeps a record of this session. */
  private _isFollowed = false
  private _document: WatchedDocument | undefined
  /** Goes on with the call that waits until it is on record. */
  private _begin: (() => void) | undefined

  constructor(
    readonly id: string,
    /** Empty for a session that only talks: what it saved would be gone with it. */
    private readonly _cwd: string,
    private readonly _host: SessionHost,
  ) {}

  get isIdle(): boolean {
    return this._turn === undefined
  }

  prompt(text: string): void {
    this._queue.push(text)
    if (this.isIdle) void this._work()
  }

  follow(document: FollowedDocument | undefined): void {
    this._isFollowed = true
    this._document = document && new WatchedDocument(document.path, document.seen)
  }

  stored(): void {
    this._begin?.()
  }

  cancel(): void {
    this._queue.length = 0
    if (!this._turn) return
    this._turn.abort()
    killActiveScripts(this._host.tools, this.id)
  }

  /**
   * What the running turn reports about itself. The history keeps only what was said and how turns ended: with all that
   * models write into files, the sessions of one day would take hundreds of megabytes.
   */
  private _onStepEvent(event: StepEvent): void {
    const told = this._translate(event)
    if (told) this._host.send(this.id, told)
  }

  private async _work(): Promise<void> {
    for (let text = this._queue.shift(); text !== undefined; text = this._queue.shift()) {
      const reason = await this._run(text)
      this._turn = undefined
      this._tell({ type: 'turn/end', data: { reason } })
    }
  }

  /** Answers how the turn ended. */
  private async _run(text: string): Promise<TurnEndReason> {
    this._tell({ type: 'user/message', data: { message: { role: 'user', content: [{ type: 'text', text }] } } })
    this._turn = new AbortController()
    const { signal } = this._turn
    const host = this._host
    try {
      const modelConfig = host.connectionTo(this.model)
      // Which triple knowledge bases are the agent's isn't known here: its instruction alone binds it.
      const place = {
        workDir: this._cwd,
        taskId: this.id,
        boundTvKbIds: null,
        taskText: requestIn(text),
        document: this._document,
      }
      const others = await untilStopped(host.functions(), signal)
      const { text: output, roundLimitHit } = await runModel({
        modelConfig,
        instruction: host.instruction(this._cwd),
        earlier: this._withinBudget(modelConfig),
        fullUser: text,
        requestLabel: REQUEST_LABEL,
        functions: this._cwd
          ? stepFunctions(host.tools, place, { files: true, others })
          : functionsWithoutFiles(others),
        settings: { ...host.settings(), toolResultMaxChars: LONGEST_RESULT },
        ctxCache: host.ctxCache,
        signal,
        report: {
          event: event => this._onStepEvent(event),
          stored: () => this._onRecord(),
          waiting: ms => host.send(this.id, { type: PROVIDER_BUSY, data: { ms } }),
          spent: ({ input, output, estimated }) => {
            const usage = { inputTokens: input, outputTokens: output, ...(estimated && { estimated }) }
            this._tell({ type: 'assistant/chunk', data: { chunk: { type: 'usage', usage } } })
          },
        },
      })
      this._earlier.push({ role: 'user', content: text }, { role: 'assistant', content: output })
      this._tell({
        type: 'assistant/message',
        data: { message: { role: 'assistant', content: [{ type: 'text', text: output }] } },
      })
      return roundLimitHit ? { kind: 'limit', roundLimitHit } : { kind: 'completed' }
    } catch (error) {
      if (error instanceof CancelledError) return { kind: 'cancelled' }
      return { kind: 'error', error: { message: errorText(error) }, hasWaited: true }
    }
  }

  /** The call has just been told. The answer can't come before somebody waits for it. */
  private async _onRecord(): Promise<void> {
    if (!this._isFollowed) return
    await waitAtMost(
      LONGEST_STORING_MS,
      new Promise<void>(resolve => {
        this._begin = resolve
      }),
    )
  }

  /** The latest earlier turns that leave room for this one; each is a request with its answer. */
  private _withinBudget({ contextWindow }: ModelConfig): ChatMessage[] {
    let room = EARLIER_SHARE * (contextWindow || DEFAULT_CONTEXT_WINDOW)
    let start = this._earlier.length
    while (start > 0) {
      room -= this._earlier.slice(start - 2, start).reduce((sum, { content }) => sum + estimateTokens(content), 0)
      if (room < 0) break
      start -= 2
    }
    return this._earlier.slice(start)
  }

  private _translate({ type, data }: StepEvent): BackendEvent | undefined {
    if (type === 'assistant/chunk') {
      // Each request has told its own.
      return data.chunk.type === 'usage' ? undefined : { type, data }
    }
    if (type === 'tool/call') this._lastTool = data.name
    if (type === 'tool/result') return { type, data: toolResult(this._lastTool, data) }
    // The turn ends when its answer is in the history, not before.
    return type.startsWith('tool/') || type === 'turn/start' || type === 'step/start' ? { type, data } : undefined
  }

  private _tell(event: BackendEvent): void {
    this.history.push(event)
    this._host.send(this.id, event)
  }
}

function toolResult(name: string, result: object) {
  const { failed, output } = readToolResult(result)
  return { name, ok: !failed, output: truncate(output || JSON.stringify(result), LONGEST_TOOL_OUTPUT) }
}
