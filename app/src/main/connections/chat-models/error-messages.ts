/**
 * What a refused model request most probably means, said so that the user can mend it.
 */
import { isBusy } from './busy'
import { refusalHint, timeOutHint, USUAL_ADDRESSES, zhipuErrorHint } from './hints'
import { innerMessage, isSpent, says } from './provider-words'

const ADDRESS_HINT = `接口地址可能填错（填成了网页地址）。${USUAL_ADDRESSES}`

const KEY_HINT =
  'HTTP 401 通常表示该请求携带的密钥未被识别，请在大模型设置中检查密钥是否完整、无空格；若用的是智谱 GLM，普通按量地址与编码套餐地址的密钥不可混用'

const GENERAL_400_HINT =
  'HTTP 400 可能因接口不支持 tools 或 stream 参数。若该模型不支持工具调用，可在指令中要求模型仅输出文本说明。'

const TOOL_CALL_HINT = [
  '这个模型的推理服务没有开启「自动工具调用」。你看到的报错原文里那句 “"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set” 就是 vLLM 的提示：启动服务时必须加两个参数 --enable-auto-tool-choice 与 --tool-call-parser <解析器名>（Qwen 系列一般用 hermes，其它模型按官方文档选），加完重启服务再重试。',
  '这不是模型能力问题、也不是软件算错：普通对话不携带工具请求所以正常，一旦绑定技能执行任务，软件必须给模型提供工具（保存文件 / 执行脚本），服务端没开这个开关就直接拒绝。',
  '改不了服务端的替代办法：①在【Agent 项】把该 Agent 的模型换成支持工具调用的模型（如云端官方 API 的通义千问 / DeepSeek / 智谱 GLM）；②本步骤不绑定技能，只让模型输出文字。',
].join('\n')

const SERVER_FAULT_NOTE =
  '（说明：这是【大模型服务端/接口】返回的错误，不是软件、也不是 Agent 技能的问题——模型还没开始干活，接口就先报错了。' +
  '常见原因：① 模型名称填错、该模型已下架或未对当前密钥开通；② 账户额度不足/触发限流；③ 服务端临时故障。' +
  '处理办法：请到大模型设置里核对【模型名】与【密钥】是否匹配，稍后重试；仍不行就换一个可用的模型名（例如 GLM 换 DeepSeek）。）'

const BUSY_HINT =
  '模型接口繁忙，暂时轮不到本次请求，通常是同时使用的人较多。请稍后重试，或换一个模型；经常如此时，请向服务商申请提高并发上限'
const SPENT_HINT = '账户的余额或额度已用完。请到服务商处充值或提高额度，或换一个模型'

const toolCall400Hint = (body: string): string => (says(body, 'calls no functions') ? TOOL_CALL_HINT : GENERAL_400_HINT)

/** The whole message for a fault of the provider's own server. */
function model5xxHint(status: number, body: string): string {
  const words = innerMessage(body)
  const message = words ? `大模型接口返回服务端错误（HTTP ${status}）：${words}` : answered(status, body)
  return `${message}\n${SERVER_FAULT_NOTE}`
}

interface Refusal {
  status: number
  body: string
  baseURL: string
  /** The request offered tools to the model. */
  withTools?: boolean
  /** The model's context window, when the provider has named it. */
  window?: number
}

/** A busy provider meets people who have done nothing wrong, so they read its sentence without what stands around it. */
export function refusalWords(status: number, body: string): string {
  const words = isBusy({ status }) ? innerMessage(body) || (/^\s*[{[<]/.test(body) ? '' : body) : body
  return words.slice(0, 300)
}

/** How providers refuse an account, beside those that are busy. Other refusals may quote what the user has written. */
const ABOUT_ACCOUNT = [401, 402, 403]

/** What helps against a limit of the provider's; empty for other refusals. */
export function limitHint(status: number, body: string): string {
  const busy = isBusy({ status })
  if ((busy || ABOUT_ACCOUNT.includes(status)) && isSpent(body)) return SPENT_HINT
  return busy ? BUSY_HINT : ''
}

function answered(status: number, body: string): string {
  const words = refusalWords(status, body)
  return `接口返回 HTTP ${status}${words && `：${words}`}`
}

/** An HTTP error in the provider's own words, with what they most probably mean. */
export function refusalMessage(status: number, body: string, hint = ''): string {
  const advice = hint || limitHint(status, body)
  return answered(status, body) + (advice && `\n（提示：${advice}）`)
}

/** The message for an answer that is an HTTP error. */
export function httpErrorMessage({ status, body, baseURL, withTools = false, window = 0 }: Refusal): string {
  const message = refusalMessage(status, body)
  const withHint = (hint: string) => refusalMessage(status, body, hint)
  if (window) {
    return withHint(
      `该模型上下文窗口仅 ${window} token，即使自动折叠历史工具结果仍然装不下本次任务。` +
        '请改用上下文窗口更大的模型，或把任务拆成更小的步骤分次执行；长文档建议放入本地知识库用检索方式引用。' +
        '若该模型实际窗口更大，请到「其他接口」编辑该模型、在「上下文窗口」里填写真实值。',
    )
  }
  const hint = status >= 500 ? zhipuErrorHint(baseURL, body) || timeOutHint(body) : refusalHint(baseURL, body)
  if (hint) return withHint(hint)
  if (status >= 500) return model5xxHint(status, body)
  // Whoever asked explains that.
  if (says(body, 'window full') || limitHint(status, body)) return message
  if ([403, 404, 405].includes(status)) {
    return says(innerMessage(body), 'request understood') ? message : withHint(ADDRESS_HINT)
  }
  if (status === 401) return withHint(KEY_HINT)
  if (status === 400 && withTools) return withHint(toolCall400Hint(body))
  return message
}

/** For an answer of status 200 that isn't a model's: a web page, or an error that the provider explains itself. */
const notAnAnswerMessage = (body: string): string =>
  `接口返回 HTTP 200：${body.slice(0, 300)}${innerMessage(body) ? '' : `\n（提示：${ADDRESS_HINT}）`}`

const ENDING_REASONS: Record<string, string> = {
  length: '本次输出达到单次长度上限、内容未写完',
  content_filter: '输出被内容安全过滤',
  sensitive: '输出被内容安全过滤',
  terminated: '生成过程被模型/后台终止',
  network_error: '生成过程被模型/后台终止',
  insufficient_system_resource: '生成过程被模型/后台终止',
}

/** Why the model didn't finish its answer; empty when it did. */
export const whyCut = (finishReason: string): string => ENDING_REASONS[finishReason] ?? ''

/** The message for an answer that the model didn't finish; empty for one that it did. */
export function cutAnswerMessage(finishReason: string): string {
  const why = whyCut(finishReason)
  if (!why) return ''
  return (
    `模型输出被终止（finish_reason=${finishReason}）：${why}。` +
    '已保留已生成部分，可点「🔄 续接修改」继续，或把任务拆成更小的步骤分次执行（例如先出大纲、再逐章生成内容）。'
  )
}

/** What came isn't an answer of a model, but for example a web page. */
export class NotAnAnswerError extends Error {
  constructor(readonly body: string) {
    super(notAnAnswerMessage(body))
  }
}
