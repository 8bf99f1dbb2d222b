/**
 * Questions about a task's progress. A model answers from a snapshot (`snapshot.ts`), in a call of its own
 * (`answer.ts`); the task never learns that somebody has asked.
 */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { type AskEvent, OTHER_VENDOR } from '../../../shared/tasks'
import { errorText, uuid } from '../../../system/util'
import { AskError } from '../../connections/question'
import type { RunDependencies } from '../dependencies'
import type { LiveTask } from '../records'
import { answerQuestion, type ProgressQuestion } from './answer'

const MAX_QUESTION = 1000

export interface ProgressRequest {
  taskId?: string
  question?: string
  /** The user lets a model answer that the task itself has never used. */
  otherVendor?: boolean
}

type Tell = (news: Omit<AskEvent, 'askId' | 'taskId'>) => void

export function refuseQuestion(question: string): void {
  if (!question) throw new Error('请先输入想问的问题（例如：现在进行到哪一步了？为什么看起来卡住了？）')
  if (question.length > MAX_QUESTION) throw new Error('问题过长（请控制在 1000 字以内）')
}

export class ProgressQuestions {
  private readonly _askRuns = new Map<string, { stop: AbortController; ended: Promise<void> }>()

  constructor(private readonly _deps: Pick<RunDependencies, 'dsh' | 'models' | 'emit'>) {}

  /** Answers the question's id at once; the answer comes in events. */
  ask(task: LiveTask, question: string, snapshot: string, otherVendor: boolean): string {
    const model = this._pickAskModel(task, otherVendor)
    const askId = `ask_${uuid()}`
    const tell: Tell = news => this._deps.emit('taskAnswer', { askId, taskId: task.id, ...news })
    const stop = new AbortController()
    tell({ started: true, model: `${model.provider ?? ''}/${model.model ?? ''}` })
    const ended = runAsk({ dsh: this._deps.dsh, model, snapshot, question, signal: stop.signal }, tell).then(end => {
      this._askRuns.delete(askId)
      tell({ done: true, ...end })
    })
    this._askRuns.set(askId, { stop, ended })
    return askId
  }

  /** Answers whether it was still running. */
  stop(askId: string): boolean {
    this._askRuns.get(askId)?.stop.abort()
    return this._askRuns.has(askId)
  }

  async dispose(): Promise<void> {
    const runs = [...this._askRuns.values()]
    for (const { stop } of runs) stop.abort()
    await Promise.all(runs.map(({ ended }) => ended))
  }

  /** A model of the task, whose vendor knows what it is about. No other hears of it unasked. */
  private _pickAskModel({ steps, modelIds = [] }: LiveTask, otherVendor: boolean): ModelConfig {
    const { models } = this._deps
    const own = [...modelIds, ...steps.map(({ modelConfigId }) => modelConfigId)]
    const model = own.flatMap(id => (id && models.get(id)) || []).at(-1)
    if (model) return model
    const other = models.getActive()
    if (!other) throw new Error('没有可用的大模型：请先在【大模型设置】里保存并启用一个模型，再使用「问进展」')
    if (otherVendor) return other
    const message = `该任务自己的大模型连接已不存在。要回答，需要把任务的进展内容发给另一个大模型「${vendorOf(other)}」`
    throw Object.assign(new Error(message), { code: OTHER_VENDOR })
  }
}

/** By its address too: users name connections as they like. */
function vendorOf({ name, provider, model, baseURL }: ModelConfig): string {
  const host = URL.canParse(baseURL) ? new URL(baseURL).host : ''
  return [name || provider, model, host].filter(Boolean).join(' · ')
}

/** Never fails; answers how it has ended. */
async function runAsk(asked: Omit<ProgressQuestion, 'onDelta'>, tell: Tell): Promise<Parameters<Tell>[0]> {
  const { signal } = asked
  let text = ''
  const onDelta: ProgressQuestion['onDelta'] = (type, piece) => {
    if (signal.aborted) return
    if (type === 'reasoning-delta') return tell({ reasoningDelta: piece })
    text += piece
    tell({ delta: piece })
  }
  try {
    const whole = await answerQuestion({ ...asked, onDelta })
    if (!text && whole) onDelta('text-delta', whole)
    return signal.aborted ? { text, aborted: true } : { text: whole }
  } catch (error) {
    return signal.aborted || (error instanceof AskError && error.cancelled)
      ? { text, aborted: true }
      : { text, error: errorText(error) }
  }
}
