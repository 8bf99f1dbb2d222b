/** What a form can ask its vendor before anything is saved. Neither costs a generation. */
import {
  type MediaKind,
  mediaLabel,
  type VideoModelConfig,
  type VideoModelInput,
} from '../../../shared/connections/media'
import { errorText, trimmed, truncate } from '../../../system/util'
import { bearer, buildHeaders, detectKind, originOf, pick, resolveUrl, textAt } from './adapter'
import { presetOfConfig } from './presets'
import { cleanTpl } from './records'
import { isBusy, isRefusedKey } from './refusals'
import { type VendorAnswer, vendorRequest } from './vendor-request'

export async function testConnection(input: VideoModelInput) {
  const preset = presetOfConfig(input)
  const keys = { apiKey: trimmed(input.apiKey), secretKey: trimmed(input.secretKey) }
  const tpl = { ...preset.tpl, ...cleanTpl(input.tpl) }
  if (!keys.apiKey && !['none', 'kling-jwt'].includes(tpl.auth ?? '')) throw new Error('请填写 API-Key')
  const headers = buildHeaders(keys, tpl)
  const model = trimmed(input.model)
  // At an address of its own a relay may answer anybody; after a task it must look at the key.
  const probe = preset.id === 'ark' ? `cgt-test-conn-${Date.now()}` : tpl.testUrl || preset.testUrl || tpl.queryUrl
  const address = resolveUrl(input.baseURL || preset.baseURL, probe, { id: 'conn-test', model })
  const answer = await vendorRequest(keys, address, headers).catch(error => {
    throw new Error(`无法连接接口：${errorText(error)}\n\n请检查网络、接口地址是否正确（当前：${address}）`)
  })
  const { status } = answer
  if (isRefusedKey(answer)) {
    throw new Error(
      `鉴权失败（HTTP ${status}）：密钥无效或未授权。请核对 ${preset.vendor} 的密钥（当前探测地址：${address}）`,
    )
  }
  if (isBusy(answer) || (tpl.auth !== 'none' && isPage(answer))) {
    throw new Error(
      `接口有回应，但没能确认密钥是否有效（HTTP ${status}）：${truncate(answer.text, 200)}\n\n请稍后再试，并检查接口地址是否正确（当前：${address}）`,
    )
  }
  const kind = detectKind(model)
  const msg = `连接成功（${preset.vendor}｜${mediaLabel(kind)}模型，接口可达、密钥有效，HTTP ${status}）`
  return { ok: true, kind, provider: preset.id, msg }
}

/** Somebody's web page, which has looked at no key. */
const isPage = ({ json, status, text }: VendorAnswer): boolean =>
  !json && (status < 400 || /^\s*<(!doctype|html)/i.test(text))

export async function listRemoteModels(input: VideoModelInput) {
  const { id, vendor, baseURL } = presetOfConfig(input)
  if (id !== 'ark')
    throw new Error(`${vendor} 没有统一的模型列表接口，请按其官方文档手填「模型 ID」（填错一般会提示模型不存在）。`)
  const apiKey = trimmed(input.apiKey)
  if (!apiKey) throw new Error('请先填写 API-Key')
  const address = `${originOf(trimmed(input.baseURL) || baseURL)}/api/v3/models`
  const answer = await vendorRequest({ apiKey }, address, bearer(apiKey))
  if (isRefusedKey(answer)) throw new Error('鉴权失败：API-Key 无效或未授权')
  if (answer.status !== 200) throw new Error(`获取模型列表失败（HTTP ${answer.status}）：${truncate(answer.text, 200)}`)

  const models = new Map<string, { id: string; kind: MediaKind; name: string }>()
  for (const entry of [pick(answer.json, 'data'), pick(answer.json, 'models')].find(Array.isArray) ?? []) {
    const id = textAt(entry, 'id', 'model', 'name').trim()
    const name = textAt(entry, 'name', 'model_name') || id
    if (/seedream|seedance/i.test(id) && !models.has(id)) models.set(id, { id, kind: detectKind(id), name })
  }
  if (models.size > 0) return { models: [...models.values()] }
  throw new Error('未在可用模型里找到 Seedream/Seedance（可能该 API-Key 尚未开通相关模型，或接口返回格式不同）')
}

/** Models that Ark lists under a shorter name than the usual one. */
const SHORTER: Record<string, string> = {
  'seedream-5-0-lite': 'seedream-5-0',
  'seedance-2-0-pro': 'seedance-2-0',
  'seedance-2-5-pro': 'seedance-2-5',
}

/** Without its date, and without what each region puts before it. */
const nameIn = (id: string) => id.replace(/^.*?(?=seed)/i, '').replace(/-\d{6}$/, '')
const dateIn = (id: string) => Number(/\d{6}$/.exec(id) ?? 0)

/** Ark knows a model only by its whole id, which ends in a date that the usual name lacks. The newest one counts. */
export async function wholeModelId({
  model,
  provider,
  apiKey,
  baseURL,
}: VideoModelConfig): Promise<string | undefined> {
  const { models } = await listRemoteModels({ provider, apiKey, baseURL }).catch(() => ({ models: [] }))
  const others = models.map(({ id }) => id).filter(id => id !== model)
  const newest = (name: string | undefined) =>
    others.filter(id => nameIn(id) === name).sort((one, other) => dateIn(other) - dateIn(one))[0]
  return newest(nameIn(model)) ?? newest(SHORTER[nameIn(model)])
}
