/** Reads an adapter template: addresses, headers and bodies out of it, and a vendor's answers by it. Nothing is sent here. */
import { createHmac } from 'node:crypto'
import { isWebAddress, withoutEndSlash } from '../../../shared/addresses'
import {
  type AdapterTemplate,
  kindInName,
  type MediaKind,
  type VideoModelConfig,
} from '../../../shared/connections/media'
import { textOrJson } from '../../../shared/json'
import { asText, trimmed } from '../../../system/util'
import { ownTemplate } from './former-presets'
import { isResult } from './inline-results'
import { presetOfConfig } from './presets'

/** How every refusal begins that a template is to blame for. */
export const WHERE_TO_MEND = '请到「高级：接口细节」'

const RUNWAY_VERSION = '2024-11-06'

type Keys = Pick<VideoModelConfig, 'apiKey' | 'secretKey'>

interface AuthMode {
  id: string
  label: string
  /** What is said when there is no key. */
  missing?: string
  headers(key: string, secretKey: string): Record<string, string>
}

export const JSON_BODY = { 'Content-Type': 'application/json' }

export const bearer = (token: string) => ({ Authorization: `Bearer ${token}` })

export const AUTH_MODES: readonly AuthMode[] = [
  {
    id: 'bearer',
    label: 'Authorization: Bearer <API-Key>（火山方舟 / 通义万相 / 智谱 / 多数中转）',
    missing: '请填写 API-Key',
    headers: bearer,
  },
  {
    id: 'vidu-token',
    label: 'Authorization: Token <API-Key>（Vidu 生数）',
    missing: '请填写 Vidu API-Key',
    headers: key => ({ Authorization: `Token ${key}` }),
  },
  {
    id: 'runway',
    label: 'Bearer + X-Runway-Version 头（Runway）',
    missing: '请填写 Runway API-Key',
    headers: key => ({ ...bearer(key), 'X-Runway-Version': RUNWAY_VERSION }),
  },
  {
    id: 'kling-jwt',
    label: 'AK/SK 签名 JWT（可灵 Kling）',
    missing: '请填写可灵 AccessKey（AK）或 API Key',
    // A key without a secret is one of the single keys, which need no signature.
    headers: (key, secretKey) => bearer(secretKey ? klingJwt(key, secretKey) : key),
  },
  {
    id: 'google-key',
    label: 'x-goog-api-key 头（Google Veo / Gemini）',
    missing: '请填写 Google（Gemini / Vertex）API-Key',
    headers: key => ({ 'x-goog-api-key': key }),
  },
  { id: 'none', label: '不加鉴权头（自建或内网服务）', headers: () => ({}) },
]

function klingJwt(accessKey: string, secretKey: string): string {
  const now = Math.floor(Date.now() / 1000)
  const signed = [
    { alg: 'HS256', typ: 'JWT' },
    { iss: accessKey, exp: now + 1800, nbf: now - 5 },
  ]
    .map(part => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')
  return `${signed}.${createHmac('sha256', secretKey).update(signed).digest('base64url')}`
}

/** Fails when a key is missing. A request without a body leaves its type out when it is sent. */
export function buildHeaders({ apiKey, secretKey }: Keys, { auth, extraHeaders }: AdapterTemplate) {
  const mode = AUTH_MODES.find(({ id }) => id === (auth || 'bearer'))
  if (mode?.missing && !trimmed(apiKey)) throw new Error(mode.missing)
  const extra = Object.entries(extraHeaders ?? {}).filter(([, value]) => asText(value) !== '')
  const usual = { ...JSON_BODY, ...mode?.headers(trimmed(apiKey), trimmed(secretKey)) }
  return Object.fromEntries([...Object.entries(usual), ...extra].map(([name, value]) => [name, asText(value)]))
}

export function resolveTpl(config: Pick<VideoModelConfig, 'provider' | 'tpl'>): AdapterTemplate {
  const { id, tpl } = presetOfConfig(config)
  return { ...tpl, ...ownTemplate(id, config.tpl) }
}

const GOOGLE = 'https://generativelanguage.googleapis.com'

/** Without its key a result is still asked for: the address alone may do. */
export function downloadHeaders(config: VideoModelConfig, address: string): Record<string, string> {
  const tpl = resolveTpl(config)
  if (tpl.auth === 'google-key' && ![GOOGLE, originOf(config.baseURL)].includes(originOf(address))) return {}
  try {
    return tpl.downloadNeedsAuth ? buildHeaders(config, tpl) : {}
  } catch {
    return {}
  }
}

/** Ark's own address is one of several on its host. */
export const originOf = (baseURL: string): string => URL.parse(baseURL)?.origin ?? baseURL.split('/api/v3')[0]!

export function pick(answer: unknown, path = ''): unknown {
  const step = (value: unknown, name: string) =>
    typeof value === 'object' && Object.hasOwn(value ?? {}, name) ? Reflect.get(value!, name) : undefined
  return path ? path.split('.').reduce(step, answer) : undefined
}

/** The first of these paths at which the answer holds anything, as text. */
export const textAt = (answer: unknown, ...paths: (string | undefined)[]): string =>
  textOrJson(paths.map(path => pick(answer, path)).find(Boolean))

/** The addresses of what was made, and the words that some vendors put in their place. */
export function resultsIn(answer: unknown, videoPath?: string, ...imagePaths: (string | undefined)[]) {
  const [video, image] = [textAt(answer, videoPath), textAt(answer, ...imagePaths)]
  const [videoUrl, imageUrl] = [isResult(video) ? video : '', isResult(image) ? image : '']
  return { videoUrl, imageUrl, words: videoUrl || imageUrl ? '' : video || image }
}

/** What a vendor says about its answer, wherever it puts that. */
export const saidIn = (answer: unknown, errorPath?: string): string =>
  textAt(answer, errorPath, 'error.message', 'error.code', 'message', 'msg', 'issues.0.message', 'error')

/** The values are ready pieces of JSON, and what they hold is never looked at again. */
export function renderTokens(template: string, values: Record<string, string>): string {
  const ready = new Map(Object.entries(values))
  return template.replace(/\{\{(\w+)\}\}/g, (placeholder, name) => ready.get(name) ?? placeholder)
}

export function resolveUrl(baseURL: string, address: string | undefined, { id = '', model = '' } = {}): string {
  const base = withoutEndSlash(trimmed(baseURL))
  const path = trimmed(address)
    .replaceAll('{id}', () => id.split('/').map(encodeURIComponent).join('/'))
    .replaceAll('{model}', () => model)
  if (!path) return base
  return isWebAddress(path) ? path : `${base}${path.startsWith('/') ? '' : '/'}${path}`
}

/** As vendors and relays word them. The first that fits counts: "提交成功" is no success yet. */
const STATES = Object.entries({
  failed: /^(?:fail|error|reject|timeout)|失败|出错|异常|错误|不通过|拒绝/,
  canceled: /^(?:cancel|expired|abort)|取消|过期|终止/,
  queued: /^(?:in_)?queue|^(?:pending|submitted|created|waiting|throttled|not_start)$|排队|等待|待处理|提交|已创建/,
  running: /^(?:run|process|in[_ ]progress|generat|render|start|active|false$)|中|正在/,
  succeeded: /^(?:succe|complete|done|finish|ready|true$)|(?<![未不])(?:成功|完成|完毕)/,
})

/** Nobody needs a word for a result that is there. Without one, an unclear word means that the vendor is still at work. */
export function normalizeStatus(raw: unknown, statusMap: AdapterTemplate['statusMap'], hasResult = false): string {
  const word = asText(raw).toLowerCase()
  if (word === '') return hasResult ? 'succeeded' : 'unknown'
  const [, mapped] = Object.entries(statusMap ?? {}).find(([name]) => name.toLowerCase() === word) ?? []
  return mapped || STATES.find(([, words]) => words.test(word))?.[0] || (hasResult ? 'succeeded' : 'running')
}

export const detectKind = (model: string): MediaKind => kindInName(model) ?? 'video'
