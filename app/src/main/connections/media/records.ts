/** A connection as it is stored, out of what a form has sent. */

import { isWebAddress } from '../../../shared/addresses'
import type {
  AdapterTemplate,
  GenerationParams,
  VendorPreset,
  VideoModelConfig,
  VideoModelInput,
} from '../../../shared/connections/media'
import { MASKED_KEY } from '../../../shared/connections/providers'
import { asText, errorText, trimmed, truncate, uuid } from '../../../system/util'
import { buildHeaders, detectKind, renderTokens, resolveTpl, resolveUrl } from './adapter'
import { placeholderValues } from './placeholders'
import { getPreset, presetOfConfig } from './presets'

/**
 * hostsOf resolves each of these to a host, and keysFor decides by those hosts whether stored keys
 * may be kept. An address member added to AdapterTemplate belongs here too, or a change of it
 * would go unnoticed there.
 */
const ADDRESS_KEYS = ['createUrl', 'createUrlImage', 'queryUrl', 'queryUrlImage', 'testUrl'] as const
/** How each field of a template is taken from what was typed. */
const TPL_FIELDS: Record<keyof AdapterTemplate, (value: unknown) => unknown> = {
  auth: asText,
  body: asText,
  bodyImage: asText,
  createUrl: asText,
  createUrlImage: asText,
  queryUrl: asText,
  queryUrlImage: asText,
  testUrl: asText,
  taskIdPath: asText,
  statusPath: asText,
  videoUrlPath: asText,
  imageUrlPath: asText,
  errorPath: asText,
  statusMap: value => tableOf(value, '状态映射'),
  extraHeaders: value => tableOf(value, '附加请求头'),
  downloadNeedsAuth: Boolean,
}
/**
 * Required makes the compiler demand each member of GenerationParams, so PARAM_KEYS can't miss one
 * that is added later. The empty values themselves are never read.
 */
const NO_PARAMS: Required<GenerationParams> = { duration: '', size: '', aspect: '', n: '', extra: '' }
const PARAM_KEYS = Object.keys(NO_PARAMS) as (keyof GenerationParams)[]

/**
 * The checks run in order and the first that fails throws, so a caller gets a whole record or an
 * error. The previous record gives just createdAt and, where keysFor allows it, the keys.
 */
export function toConfig(
  input: VideoModelInput,
  previous: VideoModelConfig | undefined,
): Required<Omit<VideoModelConfig, 'providerLabel' | 'takes'>> {
  const name = trimmed(input.name)
  if (!name) throw new Error('请填写模型连接名称')
  const provider = trimmed(input.provider) || 'ark'
  const preset = getPreset(provider)
  if (!preset) throw new Error(`未知的服务商：${provider}`)
  const model = modelIn(input, provider)
  const baseURL = addressIn(input, preset)
  const tpl = templateIn(input, preset)
  // Address and template must be settled first, because they tell where the keys would be sent.
  const keys = keysFor({ provider, baseURL, tpl }, input, previous)
  // The headers are dropped: the call matters through an error it may throw over the keys, which
  // then comes before the plainer one below.
  if (tpl.auth === 'kling-jwt') buildHeaders(keys, tpl)
  if (tpl.auth !== 'none' && !keys.apiKey) throw new Error(`请填写 ${preset.vendor} 的 API-Key`)

  const now = Date.now()
  return {
    id: input.id || uuid(),
    name,
    provider,
    vendor: preset.vendor,
    kind: input.kind === 'image' || input.kind === 'video' ? input.kind : detectKind(model),
    model,
    ...keys,
    baseURL,
    tpl,
    params: overlaid(preset.params, input.params),
    createdAt: previous?.createdAt || now,
    updatedAt: now,
  }
}

function modelIn(input: VideoModelInput, provider: string): string {
  const model = trimmed(input.model)
  if (model) return model
  const help = provider === 'ark' ? '如 doubao-seedance-1-0-pro-250528' : '在服务商文档里能查到，也可手填'
  throw new Error(`请填写模型 ID（${help}）`)
}

function addressIn(input: VideoModelInput, preset: VendorPreset): string {
  const address = trimmed(input.baseURL || preset.baseURL)
  if (!address) throw new Error('请填写接口地址（baseURL）')
  if (!isWebAddress(address)) throw new Error('接口地址要以 http:// 或 https:// 开头')
  return address
}

/**
 * The typed members go over the preset's. A spread copies the top level alone, so without
 * structuredClone the stored record could share its statusMap and extraHeaders with the preset.
 */
function templateIn(input: VideoModelInput, preset: VendorPreset): AdapterTemplate {
  const tpl = structuredClone({ ...preset.tpl, ...cleanTpl(input.tpl) })
  checkBodyTpl(tpl.body, '文生')
  checkBodyTpl(tpl.bodyImage, '图生')
  return tpl
}

type Place = Pick<VideoModelConfig, 'provider' | 'baseURL' | 'tpl'>

/** The typed keys, or the stored ones: they go only where they went before. */
function keysFor(place: Place, input: VideoModelInput, previous: VideoModelConfig | undefined) {
  // Every new host must be among the old ones, but not the reverse: going from hosts A and B to A
  // alone keeps the keys, while A and C loses them. An address that doesn't parse counts as
  // undefined, and needs an undefined among the old ones.
  const isSamePlace = previous && hostsOf(place).every(host => hostsOf(previous).includes(host))
  const secret = (member: 'apiKey' | 'secretKey') => {
    const typed = trimmed(input[member])
    // The mask that stands for a stored key counts as nothing typed. Without a stored key that may
    // be used the result is an empty text, not undefined.
    return typed && typed !== MASKED_KEY ? typed : (isSamePlace && previous[member]) || ''
  }
  const apiKey = secret('apiKey')
  // A secret belongs to the key that it was issued with.
  const isOthers = previous && apiKey !== previous.apiKey && !trimmed(input.secretKey)
  // With K1 and S1 stored, typing K2 and leaving the secret empty gives K2 and an empty secret,
  // not K2 with S1.
  return { apiKey, secretKey: isOthers ? '' : secret('secretKey') }
}

/** Of each parameter the last value that is one. */
export const overlaid = (...layers: (GenerationParams | undefined)[]): GenerationParams =>
  Object.fromEntries(
    layers.flatMap(layer => PARAM_KEYS.map(key => [key, layer?.[key]])).filter(([, value]) => (value ?? '') !== ''),
  )

/** A stored value that equals the preset's was filled in, not chosen: what the model needs goes before it. */
export function chosenParams(config: Pick<VideoModelConfig, 'provider' | 'params'>): GenerationParams {
  const { params } = presetOfConfig(config)
  const isChosen = ([key, value]: [string, unknown]) => asText(value) !== asText(params[key as keyof GenerationParams])
  return Object.fromEntries(Object.entries(config.params ?? {}).filter(isChosen))
}

/**
 * URL.parse gives null for a bad address where new URL would throw, so a half-filled template
 * yields undefined here. The host includes a port that isn't the scheme's default, so another port
 * is another place.
 */
function hostsOf(config: Place): (string | undefined)[] {
  const tpl = resolveTpl(config)
  return ADDRESS_KEYS.map(key => URL.parse(resolveUrl(config.baseURL, tpl[key]))?.host)
}

/** An empty text counts, and overrides the preset's. An empty table leaves the preset's in force. */
export function cleanTpl(given: VideoModelInput['tpl']): AdapterTemplate {
  // Walking TPL_FIELDS rather than the input drops members that no template has. Null and
  // undefined both mean not given, and leave no member behind.
  const members = Object.entries(TPL_FIELDS).flatMap(([key, cleaned]) => {
    const value = given?.[key] ?? null
    return value === null ? [] : [[key, cleaned(value)]]
  })
  // Callers spread the result over the preset's template, where a member that is present but
  // undefined would still wipe out the preset's. A statusMap of blanks cleans to undefined, so it
  // has to go.
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

/**
 * Text is parsed, and an object passes as it is. Blank text, or valid JSON that is a plain number,
 * gives undefined without an error.
 */
function tableOf(value: unknown, label: string): object | undefined {
  try {
    const table = typeof value === 'string' && value.trim() ? JSON.parse(value) : value
    return table && typeof table === 'object' ? table : undefined
  } catch {
    throw new Error(`${label}不是合法 JSON`)
  }
}

/**
 * A template is no JSON until its placeholders are filled, so it is rendered with sample values
 * first. Each value brings its own quotes, which is why a quoted placeholder fails to parse.
 */
function checkBodyTpl(body: string | undefined, label: string): void {
  if (!body?.trim()) return
  const sample = { model: 'demo-model', prompt: '示例提示词', images: ['data:image/png;base64,AAAA'], videos: [] }
  try {
    JSON.parse(renderTokens(body, placeholderValues(sample)))
  } catch (error) {
    throw new Error(
      `「${label}」请求体模板不是合法 JSON：${truncate(errorText(error), 120)}\n（提示：占位符不要加引号，写成 "prompt": {{prompt}}）`,
    )
  }
}
