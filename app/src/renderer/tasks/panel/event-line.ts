/** One line for each process event worth showing: in the chat, in the views of a task, and in its copied text. */
import { textOrJson } from '../../../shared/json'
import type { StepEvent } from '../../../shared/tasks'
import { readToolResult } from '../../../shared/tasks/tool-results'
import { fmtTime, html, type Markup, verbatim } from '../../common'

type Look = 'info' | 'error' | 'call' | 'result' | 'meta' | 'plain'

/** Words of the page, which English mode translates, and words of others, which stay as they are. */
type Piece = string | { said: string }

interface EventLine {
  look: Look
  pieces: Piece[]
}

// biome-ignore lint/suspicious/noExplicitAny: its shape depends on the event's type
type Data = any

const said = (value: unknown, most = Number.POSITIVE_INFINITY): Piece => ({ said: textOrJson(value).slice(0, most) })

const line = (look: Look, ...pieces: Piece[]): EventLine => ({ look, pieces })
const meta = (label: string, value: unknown) => line('meta', label, said(value))

const LINES: Record<string, (data: Data) => EventLine | null> = {
  'turn/start': ({ turn }) => line('info', `▶ 回合开始（turn ${textOrJson(turn)}）`),
  'step/start': ({ step }) => line('info', `◆ 步骤开始（step ${textOrJson(step)}）`),
  'step/end': () => line('info', '◇ 步骤结束'),
  'turn/end': ({ reason }) => ending('■ 回合结束', reason),
  'tool/call': toolCall,
  'tool/progress': ({ name, elapsed }) =>
    line(
      'meta',
      '⏳ ',
      name ? said(name) : '工具',
      ` 执行中…已等待 ${textOrJson(elapsed || 0)}s（插件/软件在处理，请勿关闭窗口）`,
    ),
  'tool/result': toolResult,
  'assistant/chunk': ({ chunk }) => (Object.hasOwn(CHUNKS, chunk?.type) ? CHUNKS[chunk.type]!(chunk) : null),
  message: assistantMessage,
  'assistant/message': assistantMessage,
  'user/message': userMessage,
  'request/header': ({ header, config = header?.config }) =>
    meta('📡 请求：', `${textOrJson(config?.provider)} / ${textOrJson(config?.model)}`),
  'session/title': ({ title }) => meta('🏷️ 标题：', title),
  'permission/preset': ({ preset }) => meta('🔐 权限：', preset),
  'sandbox/mode': ({ mode }) => meta('🛡️ 沙箱：', mode),
  // The platform's, but it may name a file or a rule.
  'ev/meta': ({ text }) => meta('ℹ️ ', __i18n.translateSentence(textOrJson(text))),
}

const CHUNKS: Record<string, (chunk: Data) => EventLine> = {
  'text-delta': ({ text }) => line('plain', '✍ ', said(text, 160)),
  'reasoning-delta': ({ text }) => line('meta', '🧠 推理 ', said(text, 120)),
  usage: chunk => meta('📊 Token ', chunk.usage ?? chunk),
  finish: ({ reason }) => ending('🏁 完成', reason),
}

function ending(what: string, reason: Data): EventLine {
  const { kind, error } = typeof reason === 'string' ? { kind: reason } : (reason ?? {})
  const look = kind === 'error' ? 'error' : 'info'
  const label = `${what}（${textOrJson(kind || 'done')}）`
  return error ? line(look, `${label}：`, said(error.message || error)) : line(look, label)
}

function toolCall({ name, arguments: args, call }: Data): EventLine {
  const given = textOrJson(args ?? call?.arguments).slice(0, 220)
  return line('call', '🔧 调用工具：', said(`${textOrJson(name || call?.name)} ${given}`))
}

function toolResult(data: Data): EventLine {
  const { name, failed, output } = readToolResult(data)
  const named = said(name && `${name} `)
  return failed
    ? line('error', '📦 工具返回：', named, '（失败） ', said(__i18n.translateRemarks(output), 200))
    : line('result', '📦 工具返回：', named, ...successPieces(output, data))
}

/** The platform's own tools begin with a sentence of the page's, which may name a file. Half of it would be no sentence. */
function successPieces(answer: string, { message, path }: Data): Piece[] {
  if (!message) return [said(answer, 200)]
  const [sentence = '', ...rest] = answer.split(/(?=\n)/)
  const words = path ? sentence.split(path) : [sentence]
  return [...words.flatMap((text, place) => (place > 0 ? [said(path), text] : text)), said(rest.join(''), 200)]
}

function assistantMessage(data: Data): EventLine | null {
  const text = data.message?.role === 'assistant' && joinedText(data.message.content)
  return text ? line('info', '💬 助手：', said(text, 240)) : null
}

function userMessage(data: Data): EventLine | null {
  const text = joinedText(data.content ?? data.message?.content)
  return text ? line('info', '👤 用户：', said(text, 160)) : null
}

const joinedText = (parts: unknown): string =>
  (Array.isArray(parts) ? parts : []).map(part => (part?.type === 'text' ? textOrJson(part.text) : '')).join('')

/** What the event says; nothing for events that aren't shown. */
export function eventLine(event: StepEvent): EventLine | null {
  return Object.hasOwn(LINES, event.type) ? LINES[event.type]!(event.data ?? {}) : null
}

export function renderEventLine(event: StepEvent): Markup | null {
  const line = eventLine(event)
  if (!line) return null
  const pieces = line.pieces.map(piece => (typeof piece === 'string' ? piece : verbatim(piece.said)))
  return html`<div class="event ${line.look}"><time>${fmtTime(event.time)}</time><span>${pieces}</span></div>`
}

/** The line as plain text, for copying. */
export function eventText(event: StepEvent, translate = (text: string) => text): string | null {
  const line = eventLine(event)
  if (!line) return null
  const texts = line.pieces.map(piece => (typeof piece === 'string' ? translate(piece) : piece.said))
  return fmtTime(event.time) + texts.join('')
}
