/**
 * What a failed call to a provider most probably means, said so that the user can mend it. In doubt there is no hint, and
 * the provider's own words stand alone.
 */
import { withoutEndSlash } from '../../../shared/addresses'
import { PROVIDER_ADDRESSES, ZHIPU_API_CODING, ZHIPU_API_PAAS } from '../../../shared/connections/providers'
import { fieldsOf, recordIn } from '../../../shared/json'
import { asText } from '../../../system/util'
import { innerMessage, says } from './provider-words'

const { deepseek, openai, qwen, kimi } = PROVIDER_ADDRESSES

const ZHIPU_DOMAINS = ['bigmodel.cn', 'z.ai']

/** Addresses of a provider's web pages, which are often pasted in place of its interface. */
const MISTAKEN_ADDRESSES = [
  {
    domains: ['bigmodel.cn'],
    mustContain: ['/api/paas/', '/api/coding/paas/'],
    message: `您填的是智谱官网网页地址（不是 API 接口）。智谱接口地址应为：${ZHIPU_API_PAAS}（普通按量）或 ${ZHIPU_API_CODING}（编码套餐），两种地址的密钥不可混用`,
  },
  {
    domains: ['openai.com'],
    mustContain: ['/v1'],
    message: `OpenAI 官方 API 接口地址应为：${openai}（请检查是否填成了网页地址）`,
  },
  {
    domains: ['deepseek.com'],
    mustContain: ['/v1'],
    message: `DeepSeek 官方 API 接口地址应为：${deepseek}（请检查是否填成了网页地址）`,
  },
  {
    domains: ['aliyun.com', 'aliyuncs.com'],
    mustContain: ['compatible-mode'],
    message: `通义千问官方 API 接口地址应为：${qwen}`,
  },
  {
    domains: ['moonshot.cn', 'moonshot.ai'],
    mustContain: ['/v1'],
    message: `Kimi 官方 API 接口地址应为：${kimi}`,
  },
]

const ZHIPU_FAILURES = [
  {
    codes: ['1000'],
    words: ['身份验证失败'],
    hint: '智谱错误码 1000＝身份验证失败，含义是「请求里带的密钥未被识别」，并不等于密钥失效。请核对：①密钥是否完整复制（智谱密钥形如 id.secret，共 49 位，中间有一个小数点）；②首尾无空格或换行；③该栏是否误粘成了别家平台的密钥',
  },
  {
    codes: ['1113'],
    words: ['余额不足', '无可用资源包'],
    hint: `智谱错误码 1113＝余额不足或无可用资源包：密钥本身有效，但该密钥的套餐/余额不适用于当前接口地址。编码套餐密钥请搭配 ${ZHIPU_API_CODING}，普通按量密钥请搭配 ${ZHIPU_API_PAAS}，两者不可混用`,
  },
  {
    codes: ['1211', '1210'],
    words: ['不存在该模型', '模型不存在'],
    hint: '模型名不在该密钥/套餐可用范围内。编码套餐可用模型：glm-4.7、glm-5.2、glm-5.1、glm-5-turbo、glm-4.5-air',
  },
  { codes: ['1301'], words: ['访问量过大', '限流'], hint: '触发限流，请稍后重试或降低并发' },
]

const NO_SERVER = '找不到该地址的服务器，请检查网络连接和接口地址'
const NETWORK_HINTS: Record<string, string> = {
  ENOTFOUND: NO_SERVER,
  EAI_AGAIN: NO_SERVER,
  ECONNREFUSED: '该地址没有程序应答，请确认模型服务已启动、端口无误',
  ERR_SSL_WRONG_VERSION_NUMBER: '该地址不使用加密连接，请把 https:// 改为 http://',
}

export const USUAL_ADDRESSES = `常见正确接口地址：智谱 GLM → ${ZHIPU_API_PAAS}（普通按量）/ ${ZHIPU_API_CODING}（编码套餐）；DeepSeek → ${deepseek}；OpenAI → ${openai}；通义千问 → ${qwen}；Kimi → ${kimi}`

/** What is wrong with the address of a known provider, or nothing. */
export function mistakenAddress(address: string): string {
  const host = hostOf(address)
  const mistake = MISTAKEN_ADDRESSES.find(({ domains }) => liesOn(host, domains))
  const path = withoutEndSlash(address.toLowerCase())
  return mistake && !mistake.mustContain.some(part => path.includes(part)) ? mistake.message : ''
}

/** What to do when a provider can't be reached, in a line of its own; empty for rarer reasons. */
export function networkHint(error: unknown): string {
  const { code = '' } = ((error as Error).cause ?? error) as NodeJS.ErrnoException
  return NETWORK_HINTS[code] ? `\n（提示：${NETWORK_HINTS[code]}）` : ''
}

/** Keys copied from a page or a chat may bring characters along that no request can carry. */
export const fitsHeader = (apiKey: string): boolean => /^[\x20-\x7e]*$/.test(apiKey)

/** A hint for an error answer of a Zhipu endpoint; empty when there is none, or when it is another provider's. */
export function zhipuErrorHint(address: string, answer: string): string {
  if (!liesOn(hostOf(address), ZHIPU_DOMAINS)) return ''
  const code = asText(fieldsOf(recordIn(answer).error).code)
  const failure = ZHIPU_FAILURES.find(
    ({ codes, words }) => codes.includes(code) || words.some(word => innerMessage(answer).includes(word)),
  )
  return failure?.hint ?? ''
}

/** A gateway has waited in vain for the model's answer. */
export const TIMED_OUT_HINT = '网关等待模型回答超时：模型繁忙，或本次内容较多。请稍后重试，或把任务拆成更小的步骤'

export const timeOutHint = (answer: string): string => (says(answer, 'gateway timed out') ? TIMED_OUT_HINT : '')

const HINTS = [
  [
    'no such model',
    '该接口没有这个模型，或当前密钥无权使用它。请在大模型设置中核对模型名（大小写、版本号须与服务商的一致）',
  ],
  [
    'function refused',
    '接口不接受某个工具的参数定义（报错原文里有它的名称）。请修改该工具的参数，或先不让 Agent 使用它',
  ],
] as const

/** What a refusal means by its own words; empty when they tell nothing that a user could mend. */
export const refusalHint = (address: string, answer: string): string =>
  zhipuErrorHint(address, answer) || (HINTS.find(([meaning]) => says(answer, meaning))?.[1] ?? timeOutHint(answer))

/** Addresses are typed by people, who leave out the scheme. */
export function hostOf(address: string): string {
  return URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `https://${address}`)?.host ?? ''
}

function liesOn(host: string, domains: readonly string[]): boolean {
  const name = host.replace(/:\d+$/, '')
  return domains.some(domain => name === domain || name.endsWith(`.${domain}`))
}
