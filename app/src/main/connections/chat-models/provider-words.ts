/**
 * What providers say of a failure, and gateways on the way to them. Each thing that they may mean stands here once, with
 * the words that it was seen in; whoever asks knows what follows from it. In doubt a text means none of this, and the
 * user reads it as it is.
 */
import { fieldsOf, recordIn } from '../../../shared/json'
import { asText } from '../../../system/util'

/** It has waited in vain for the model's answer. */
const GATEWAY_TIMED_OUT = /deadline exceeded|gateway time-?out|upstream (?:request )?time/i

const WORDS = {
  'window full': [
    /context[_ -]?(?:length|window|size|limit)|prompt is too long|too many tokens|reduce the length/i,
    /input length|model token limit|input token count[^\n]{0,30}exceeds|上下文|输入[\s\S]{0,4}长度/i,
    // Gateways speak of a "context" whose time is over, and schemas are checked "in context=(…)".
    /\bcontext\b(?!\s*(?:deadline|cancel|=))[^\n]{0,40}(?:too (?:long|large|big)|exceed|overflow|full)/i,
    /(?:too (?:long|large|big)|exceed)[^\n]{0,60}\bcontext\b(?!\s*(?:deadline|cancel|=))/i,
  ],
  'account spent': [/余额|欠费|额度|资源包|(?<!load )\bbalance\b|credits|quota/i],
  'day spent': [/PerDay|每日|每天|当日|今日/],
  /** Google and Alibaba call a limit per minute a quota too. */
  'minute spent': [/"retryDelay"|throttling/i],
  'no such model': [
    /model[_ ]?not[_ ]?(?:found|exist|supported|open)|InvalidEndpointOrModel|not_found_error[^\n]{0,30}\bmodel:/i,
    /(?:\bmodels?\b|模型)[^\n]{0,90}?(?:not found|not exist|not a valid|no available channel|不存在|未找到|已下线|已下架|无可用渠道)/i,
    /(?:no such|unknown|invalid|不存在该|没有该) ?(?:model|模型)(?! ?(?:input|output|param|response))/i,
    /(?:no available channel|无可用渠道|not found the|not activated the|access to)[^\n]{0,60}(?:model|模型)/i,
  ],
  'function refused': [/invalid schema|\bIn context=/i],
  'calls no functions': [
    /enable-auto-tool-choice|tool-call-parser|tool[_ ]choice|does not support tools|function calling/i,
    /\btools?\b\s+(?:is|are)\s+not\s+supported/i,
  ],
  'request understood': [/\bmodels?\b|模型|\btools?\b|api key|密钥|account|账[户号]|country|region|地区/i],
  'connection lost': [
    /ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|ENETUNREACH|fetch failed|(network|connection)[ _]error|socket hang up/i,
  ],
  busy: [/\b(429|503)\b|too many requests|rate.?limit|overloaded/i],
  'broken off': [/premature close|terminated|aborted|中断|请求超时/i],
  'gateway timed out': [GATEWAY_TIMED_OUT],
  'timed out': [GATEWAY_TIMED_OUT, /upstream|time-?out|timed ?out|超时/i],
}

/** The sentence of a provider that has answered with JSON; empty for other texts. */
export function innerMessage(body: string): string {
  const { error, msg, message } = recordIn(body)
  const words = [fieldsOf(error).message, fieldsOf(error).msg, msg, message, error]
  return asText(words.find(text => typeof text === 'string' && text))
}

export const says = (text: string, meaning: keyof typeof WORDS): boolean =>
  WORDS[meaning].some(words => words.test(text))

/** Asking again won't help today. In doubt it may: a pause costs less than a step that fails. */
export const isSpent = (refusal: string): boolean =>
  says(refusal, 'day spent') || (says(refusal, 'account spent') && !says(refusal, 'minute spent'))
