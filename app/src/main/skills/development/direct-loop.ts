/** One attempt on a connection that the platform calls itself: the model saves and tries its files itself, round after round. */
import { setTimeout as wait } from 'node:timers/promises'
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { setAwakeTimeout } from '../../../system/awake-time'
import { readArguments } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { readAnswer } from '../../connections/chat-models/answer'
import { requestChat } from '../../connections/chat-models/chat-request'
import type { ChatAnswer, Usage } from '../../connections/chat-models/chat-stream'
import { cutAnswerMessage, refusalMessage } from '../../connections/chat-models/error-messages'
import { kindOfRefusal, ModelFailure } from '../../connections/chat-models/failure'
import { busyNews, inSeconds, untilReached } from '../../connections/chat-models/waiting'
import { withTools } from '../../model-loop/endpoint'
import type { ChatMessage } from '../../model-loop/messages'
import { describeNetworkFailure } from '../../model-loop/step-run'
import { writeBlocks } from './backend-loop'
import { askForRest, buildSystemPrompt } from './brief'
import { execRunScript, execSaveFile, hasContent, offeredFunctions } from './executors'
import { parseFileBlocks } from './file-blocks'
import { shortcomingsOf } from './output-folder'
import type { Attempt } from './session'

/**
 * Counts every answer, also those without calls, but not the repeated requests behind one answer.
 */
const MAX_TOOL_ROUNDS = 30
/**
 * In milliseconds, for the whole attempt and not for a single request. The message in `runDirect`
 * states the same 20 minutes, so change both together.
 */
const REQUEST_TIMEOUT = 20 * 60_000
const RESULT_CHARS = 6000

/**
 * Continuations count cut answers in a row and start again after any calls; reminders count for
 * the whole attempt.
 */
const [MOST_CONTINUATIONS, MOST_REMINDERS] = [3, 2]

const GO_ON_WORKING =
  '你的回答达到单次输出上限而中断，已写出的内容都已保留。请接着完成：用 save_file 写出尚缺的文件，较长的文件可分几次写（之后的带 append=true）。'

/**
 * The block format shown here has to stay one that `parseFileBlocks` reads, since it is the way
 * out for models without function calls.
 */
const MUST_SAVE =
  '文件必须用 save_file 写入，只在对话中说明不算。无法调用 save_file 时，把每个文件的完整内容写在回答里，格式为：\n###FILE: SKILL.md\n<完整内容>\n###END'

const CUT_CALL = {
  success: false,
  message:
    '本次调用的参数不完整（通常是输出达到长度上限被截断），未执行。请缩短内容后重新完整调用，例如把长文件拆成几个较短的文件。',
}

/**
 * Resolves when the loop ends, also at its round limit, and leaves judging the folder to the
 * caller. Failures are thrown in a form that can be shown.
 */
export async function runDirect(attempt: Attempt, userDataDir: string): Promise<void> {
  const messages: ChatMessage[] = [
    { role: 'system', content: await buildSystemPrompt(attempt) },
    { role: 'user', content: `【新技能需求】\n${attempt.session.requirement}` },
  ]
  // The controller is looked up when the timer fires, not now.
  const stopTimer = setAwakeTimeout(() => attempt.session.controller?.abort(), REQUEST_TIMEOUT)
  try {
    await new DirectLoop(attempt, messages, userDataDir).run()
  } catch (error) {
    // Checked first, because an abort can surface as almost any error from a request or a wait.
    if (attempt.signal.aborted) throw new ModelFailure('请求超时（20 分钟）或已中断', 'time limit')
    throw describeNetworkFailure(error as Error)
  } finally {
    // A timer left running would abort whatever the session is doing by then.
    stopTimer()
  }
}

/**
 * Serves a single run: the counters are never set back for another, and `_messages` grows in place
 * with every round.
 */
class DirectLoop {
  private _hasSpoken = false
  /**
   * The figures of the latest answer that reported any; the sums are kept in `session.tokens`.
   */
  private _usage: Usage | undefined
  /**
   * Allows one empty answer, but not two in a row.
   */
  private _wasSilent = false
  /** Answers in a row that the model didn't finish. */
  private _cuts = 0
  private _reminders = 0

  constructor(
    private readonly _attempt: Attempt,
    private readonly _messages: ChatMessage[],
    private readonly _userDataDir: string,
  ) {}

  async run(): Promise<void> {
    const { cfg, signal, push } = this._attempt
    let rounds = 0
    let isAnswered = false
    while (!isAnswered && rounds < MAX_TOOL_ROUNDS) {
      // A stop that came during the last calls has to prevent the next request.
      signal.throwIfAborted()
      push('status', { text: `第 ${++rounds} 轮：请求 ${cfg.model}…` })
      const answer = await this._ask()
      this._count(answer.usage)
      if (answer.calls.length === 0) isAnswered = await this._isEnd(answer)
      else {
        await this._carryOut(answer)
        this._cuts = 0
        this._wasSilent = false
      }
    }
    signal.throwIfAborted()
    if (!isAnswered) push('delta', { kind: 'text', text: this._limitReport() })
    else if (!this._hasSpoken) push('delta', { kind: 'text', text: NO_MODEL_TEXT })
    if (!this._usage) return
    const { prompt_tokens: input, completion_tokens: output } = this._usage
    push('status', { text: `本轮消耗 token：输入 ${input} / 输出 ${output}（共 ${rounds} 轮工具调用）` })
  }

  /** Whether an answer without calls ends the work. Otherwise the model is asked once more. */
  private async _isEnd({ text, finishReason }: ChatAnswer): Promise<boolean> {
    // Overwritten by each answer without calls, so the last one remains as the model's closing
    // words.
    this._attempt.session.said = text.trim()
    const cut = cutAnswerMessage(finishReason)
    if (cut) {
      // With a limit of 3, the first three cut answers are continued and the fourth fails the
      // attempt.
      if (++this._cuts > MOST_CONTINUATIONS) throw new Error(cut)
      this._reply(text, GO_ON_WORKING)
      return false
    }
    // Some models say nothing now and then, also in the middle of their work.
    const isSilent = text.trim() === '' && !this._wasSilent
    // Nothing is added to the conversation, so the same request is simply sent again. A second
    // empty answer gives false here and goes on to be judged.
    this._wasSilent = isSilent
    if (isSilent) return false
    // Some can call no functions.
    await writeBlocks(this._attempt, parseFileBlocks(text).blocks)
    // Comes after the blocks are written, so files given in the text aren't reported as missing.
    // Once both reminders are used, the answer ends the work whatever is lacking.
    const shortcomings = this._reminders < MOST_REMINDERS ? await shortcomingsOf(this._attempt.session) : []
    if (shortcomings.length === 0) return true
    this._reminders++
    this._reply(text, `${askForRest(shortcomings)}${MUST_SAVE}`)
    return false
  }

  /**
   * An empty assistant turn is replaced by a placeholder text, so no blank message is sent.
   */
  private _reply(said: string, request: string): void {
    this._messages.push(
      { role: 'assistant', content: said.trim() ? said : NO_MODEL_TEXT },
      { role: 'user', content: request },
    )
  }

  private async _ask(): Promise<ChatAnswer> {
    const { cfg, session, signal, push } = this._attempt
    const request = { messages: this._messages, ...withTools(offeredFunctions(session.dir)) }
    const tell = (why: string) => why && push('status', { text: `⏳ ${why}…` })
    const send = () =>
      requestChat(cfg, request, {
        attempt: () => signal,
        stop: signal,
        waiting: (pause, waited) => tell(busyNews(pause, waited)),
      })
    // `send` is called anew after each pause. The pause takes the signal too, so a stop doesn't
    // have to wait for it to pass.
    const response = await untilReached(cfg, send, pause => {
      tell(`连不上模型接口，${inSeconds(pause)}`)
      return wait(pause, undefined, { signal })
    })
    if (!response.ok) throw httpFailure(response.status, await response.text())
    const streams = response.headers.get('content-type')?.includes('event-stream')
    return readAnswer(response, cfg, (type, text) => {
      const isText = type === 'text-delta'
      this._hasSpoken ||= isText
      // Reasoning is told only while it streams; from a whole reply it would arrive together with
      // the text.
      if (isText || streams) push('delta', { kind: isText ? 'text' : 'reasoning', text })
    })
  }

  private _count(usage: Usage | null): void {
    if (!usage) return
    // A missing or unreadable count becomes 0, as NaN would spoil the session's sums for good.
    const input = Number(usage.prompt_tokens) || 0
    const output = Number(usage.completion_tokens) || 0
    this._usage = { prompt_tokens: input, completion_tokens: output }
    this._attempt.session.tokens.input += input
    this._attempt.session.tokens.output += output
  }

  private async _carryOut({ text, reasoning, calls }: ChatAnswer): Promise<void> {
    const { signal, push } = this._attempt
    // `object` is set for complete arguments, `cut` holds what could be read of broken ones, and
    // an empty object stands in when nothing could.
    const read = calls.map(call => {
      const { object, cut } = readArguments(call.function.arguments)
      return { call, args: object ?? cut ?? {}, isCut: !object }
    })
    // Providers refuse a conversation in which an earlier call holds broken JSON.
    for (const { call, args } of read) call.function.arguments = JSON.stringify(args)
    // Has to precede the tool results, which refer to its calls by id. The reasoning goes along
    // because some endpoints refuse a turn without it.
    this._messages.push({ role: 'assistant', content: text || null, reasoning_content: reasoning, tool_calls: calls })
    // One after the other, since a script may need the file that the call before it saved.
    for (const { call, args, isCut } of read) {
      const { id, function: called } = call
      signal.throwIfAborted()
      push('tool', { name: called.name || 'unknown', args })
      const result = JSON.stringify(await this._perform(called.name, args, isCut))
      // A result over 6000 characters is cut and so is no longer valid JSON; the model reads it as
      // text.
      const content = truncate(result, RESULT_CHARS, '\n…（工具结果过长，已截断）')
      this._messages.push({ role: 'tool', tool_call_id: id, content })
    }
  }

  /**
   * Refusals are returned as results and not thrown, so the model can read them and try again.
   */
  private async _perform(name: string, args: Record<string, unknown>, isCut: boolean): Promise<object> {
    const { session, signal } = this._attempt
    // What arrived of a text is worth saving; half a command isn't worth running.
    if (isCut && !(name === 'save_file' && hasContent(args))) return CUT_CALL
    if (name === 'save_file') return execSaveFile(args, session, isCut)
    if (name === 'run_script') return execRunScript(args, session, signal, this._userDataDir)
    return { success: false, message: '未知工具：本次会话只有 save_file 与 run_script' }
  }

  private _limitReport(): string {
    const results = this._messages.filter(({ role }) => role === 'tool').length
    // Takes the last assistant turn that has text, as turns with calls alone hold null. Its last
    // 400 characters are shown.
    const remark = this._messages.findLast(({ role, content }) => role === 'assistant' && content)?.content
    return (
      `（⚠️ 生成到第 ${MAX_TOOL_ROUNDS} 轮工具调用（共执行 ${results} 次文件/脚本操作）时达到轮次上限，技能可能未完整生成，请查看上方过程记录后重试。）` +
      (remark ? `\n\n（模型最后说明：${remark.slice(-400)}）` : '')
    )
  }
}

const HINTS: [statuses: number[], hint: string][] = [
  [[401], 'HTTP 401 通常表示 API 密钥无效，请到大模型设置中检查'],
  [[404, 405], '接口地址可能填错或该模型不支持本接口，请检查 baseURL'],
  [[502, 503, 504], '这是模型服务商上游/网关的临时故障，不是本软件问题；请稍后点「继续修改」重试，或换一个模型再试'],
]

function httpFailure(status: number, refusal: string): ModelFailure {
  // A status without an entry, such as 400, gets no hint.
  const hint = HINTS.find(([statuses]) => statuses.includes(status))?.[1]
  // The kind is judged from the raw body, also when that is empty and the message uses the
  // substitute text.
  return new ModelFailure(refusalMessage(status, refusal || '请求失败', hint), kindOfRefusal(status, refusal))
}
