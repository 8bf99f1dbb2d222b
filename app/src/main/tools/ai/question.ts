/** One question to a model, directly or through the agent backend, in the words of the tool dialogs. */

import type { ModelConfig } from '../../../shared/connections/chat-models'
import { parseJson } from '../../../shared/json'
import { errorText } from '../../../system/util'
import type { BackendClient } from '../../connections/backend/dsh-client'
import { runBackendTurn } from '../../connections/backend/turn'
import { requestChat } from '../../connections/chat-models/chat-request'

const TOOL_AI_TIMEOUT = 130_000
const SECONDS = TOOL_AI_TIMEOUT / 1000

export interface Question {
  config: ModelConfig
  system: string
  user: string
}

interface Completion {
  choices?: { message?: { content?: unknown } }[]
}

export async function askDirect({ config, system, user }: Question): Promise<string> {
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ]
  const request = { messages, temperature: 0.2, stream: false }
  let timeout = AbortSignal.timeout(TOOL_AI_TIMEOUT)
  const attempt = () => {
    timeout = AbortSignal.timeout(TOOL_AI_TIMEOUT)
    return timeout
  }
  const late = () => new Error(`模型响应超时（${SECONDS} 秒），请重试或换一个更快的模型`)
  const response = await requestChat(config, request, { attempt }).catch(error => {
    throw timeout.aborted ? late() : new Error(errorText(error))
  })
  const body = await response.text().catch(() => '')
  if (timeout.aborted) throw late()
  if (!response.ok) {
    const hint = response.status === 401 ? '（密钥未被识别：请检查该模型密钥是否完整、无空格）' : ''
    throw new Error(`模型接口返回 HTTP ${response.status}${hint}：${body.slice(0, 300)}`)
  }
  const completion = parseJson(body) as Completion | null | undefined
  if (completion === undefined) throw new Error('模型返回的不是标准 JSON，请重试一次')
  const text = textOf(completion?.choices?.[0]?.message?.content)
  if (!text.trim()) throw new Error('模型没有返回内容，请重试一次或换一个模型')
  return text
}

function textOf(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : ''
  return content.flatMap(part => (part?.type === 'text' ? [part.text] : [])).join('\n')
}

export async function askHarness({ config, system, user }: Question, dsh: BackendClient, cwd: string): Promise<string> {
  if (!config.provider) throw new Error('该后台模型缺少 provider 信息，请到大模型设置里重新选择一次')
  const noSession = '无法在后台创建生成会话：'
  const text = await runBackendTurn({
    dsh,
    model: config,
    prompt: `${system}\n\n${user}`,
    cwd,
    timeoutMs: TOOL_AI_TIMEOUT,
    takesUnfinished: true,
    texts: {
      noSession,
      noModel: noSession,
      noSessionId: `${noSession}未返回会话号`,
      failed: '后台生成失败：',
      timedOut: `后台模型响应超时（${SECONDS} 秒），请重试或换独立直连模型`,
    },
  })
  if (!text.trim()) throw new Error('后台模型没有返回内容，请重试一次或改用独立直连模型')
  return text
}
