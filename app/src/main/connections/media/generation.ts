/** One generation at a vendor: it is submitted, and asked after until it has ended. The caller holds its id. */
import type {
  VideoModelConfig,
  VideoQueryResult,
  VideoSubmitInput,
  VideoSubmitResult,
} from '../../../shared/connections/media'
import { asText, errorText, trimmed, truncate } from '../../../system/util'
import { withoutKey } from '../chat-models/chat-request'
import {
  bearer,
  buildHeaders,
  JSON_BODY,
  normalizeStatus,
  pick,
  renderTokens,
  resolveTpl,
  resolveUrl,
  textAt,
} from './adapter'
import { presetOfConfig } from './presets'
import { overlaid } from './records'
import { placeholderValues, References, type Wish } from './request-body'
import { type VendorAnswer, vendorRequest } from './vendor-request'

const WHERE_TO_MEND = '请到「高级：接口细节」'

export const isRefusedKey = ({ status }: VendorAnswer): boolean => status === 401 || status === 403

export const originOf = (baseURL: string): string => URL.parse(baseURL)?.origin ?? baseURL.split('/api/v3')[0]!

const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.map(trimmed).filter(Boolean) : [])

export async function submit(config: VideoModelConfig, input: VideoSubmitInput): Promise<VideoSubmitResult> {
  const prompt = trimmed(input.prompt)
  if (!prompt) throw new Error('请输入描述（提示词）')
  const preset = presetOfConfig(config)
  const isArkPicture = config.kind === 'image' && preset.id === 'ark'
  const references = new References()
  const images = textsIn(textsIn(input.images).length > 0 ? input.images : [input.imageUrl])
  const wish: Wish = {
    ...overlaid(preset.params, config.params, input),
    model: config.model,
    prompt,
    images: await references.add(images, 'image'),
    videos: isArkPicture ? [] : await references.add(textsIn(input.videos), 'video'),
  }
  return (isArkPicture ? submitArkPicture : submitByTemplate)(config, wish, references)
}

/** These models answer at once, without a task. */
async function submitArkPicture(
  config: VideoModelConfig,
  wish: Wish,
  references: References,
): Promise<VideoSubmitResult> {
  const { model, prompt, images } = wish
  const body = references.bodyOf({
    model,
    prompt,
    size: trimmed(wish.size) || '2K',
    response_format: 'url',
    watermark: false,
    image: images.length > 1 ? images : images[0],
  })
  const address = `${originOf(config.baseURL)}/api/v3/images/generations`
  const answer = await vendorRequest(config, address, { ...JSON_BODY, ...bearer(config.apiKey) }, body)
  const imageUrl = textAt(answer.json, 'data.0.url', 'data.url', 'url')
  if (answer.status === 200 && imageUrl) return { sync: true, status: 'succeeded', model, provider: 'ark', imageUrl }
  const reason = (pick(answer.json, 'error') ? textAt(answer.json, 'error.message', 'message') : '') || answer.text
  throw submitError(config, answer, reason, '生图')
}

async function submitByTemplate(
  config: VideoModelConfig,
  wish: Wish,
  references: References,
): Promise<VideoSubmitResult> {
  const { model, baseURL } = config
  const tpl = resolveTpl(config)
  const imageMode = wish.images.length > 0 && trimmed(tpl.bodyImage) !== ''
  const template = trimmed(imageMode ? tpl.bodyImage : tpl.body)
  if (!template) throw new Error(`该模型没有配置请求体模板，${WHERE_TO_MEND}填写`)
  const address = resolveUrl(baseURL, (imageMode && tpl.createUrlImage) || tpl.createUrl, { model })
  if (!address) throw new Error(`该模型没有配置建任务地址，${WHERE_TO_MEND}填写`)
  const headers = buildHeaders(config, tpl)
  const body = references.bodyOf(documentOf(renderTokens(template, placeholderValues(wish))))
  const answer = await vendorRequest(config, address, headers, body).catch(error => {
    throw new Error(`提交请求发不出去：${errorText(error)}\n请检查网络与接口地址（当前：${address}）`)
  })

  const { json } = answer
  const taskId = textAt(json, tpl.taskIdPath)
  const videoUrl = textAt(json, tpl.videoUrlPath)
  const imageUrl = textAt(json, tpl.imageUrlPath)
  if (answer.status >= 400 || textAt(json, 'error.message', 'error.code') || !(taskId || videoUrl || imageUrl)) {
    const reason = textAt(json, tpl.errorPath, 'error.message', 'error.code', 'message', 'msg') || answer.text
    throw submitError(config, answer, reason || '响应里既没有任务 ID 也没有结果地址', '提交')
  }
  const provider = presetOfConfig(config).id
  return taskId
    ? { sync: false, status: 'queued', taskId, model, provider, imageMode }
    : { sync: true, status: 'succeeded', model, provider, videoUrl, imageUrl }
}

function documentOf(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(
      `请求体模板不是合法 JSON，${WHERE_TO_MEND}检查（占位符不要加引号）\n当前生成结果：${truncate(text, 300)}`,
    )
  }
}

const ABOUT_KEY = /invalid[\s\S]*(key|token)|unauthorized|api.?key|鉴权失败|签名/i
const ABOUT_MODEL = /not exist|no access|not valid|not support|没有权限|不存在|无权/i

function submitError(config: VideoModelConfig, answer: VendorAnswer, said: string, step: string): Error {
  const { id, vendor, label } = presetOfConfig(config)
  const { status } = answer
  const reason = truncate(withoutKey(said, config.apiKey), 400)
  if (isRefusedKey(answer) || ABOUT_KEY.test(reason)) {
    return new Error(
      `${vendor} 鉴权失败（HTTP ${status}）：${reason}\n\n请到「${label}」控制台重新核对密钥；可灵需要同时填 AK 与 SK（SK 用于本地签名）。`,
    )
  }
  if (id === 'ark' && (status === 404 || ABOUT_MODEL.test(reason))) {
    return new Error(
      `模型「${config.model}」不存在或该账号无访问权限（HTTP ${status}）：${reason}\n\n` +
        '请到火山方舟控制台「开通管理」页复制该模型的【完整 model ID（通常带日期后缀，如 …-250828）】后重新保存；或点界面「🔎 拉取可用模型」从你账号可用模型里选。',
    )
  }
  const code = textAt(answer.json, 'code', 'error.code')
  return new Error(
    `${step}失败（HTTP ${status}${code && ` / code ${code}`}）：${reason}\n\n当前厂商：${label}\n` +
      '如果字段对不上，请展开「高级：接口细节」按官方文档调整建任务地址与字段路径。',
  )
}

export async function query(config: VideoModelConfig, taskId: string): Promise<VideoQueryResult> {
  if (!taskId) throw new Error('缺少任务 ID')
  const tpl = resolveTpl(config)
  const headers = buildHeaders(config, tpl)
  let answer: VendorAnswer | undefined
  let raw: unknown
  // A task that was made from a picture may be known at the second address only.
  for (const address of new Set([tpl.queryUrl, tpl.queryUrlImage].map(trimmed).filter(Boolean))) {
    const url = resolveUrl(config.baseURL, address, { id: taskId, model: config.model })
    answer = await vendorRequest(config, url, headers).catch(error => {
      throw new Error(`查询任务失败：${errorText(error)}`)
    })
    raw = pick(answer.json, tpl.statusPath)
    if (asText(raw)) break
  }
  if (!answer) throw new Error(`该模型没有配置查任务地址，${WHERE_TO_MEND}填写`)
  if (isRefusedKey(answer)) throw new Error(`查询任务鉴权失败（HTTP ${answer.status}）：请核对密钥`)

  const { json } = answer
  const { id: provider, label } = presetOfConfig(config)
  const said = withoutKey(textAt(json, tpl.errorPath, 'error.message', 'error.code', 'message'), config.apiKey)
  if (!asText(raw) && answer.status >= 400) {
    throw new Error(
      `查询任务失败（HTTP ${answer.status}）：${truncate(said || answer.text, 300)}\n\n` +
        `当前厂商：${label}。若提示任务不存在，请确认「查任务地址」与建任务的是同一类型（图生/文生）。`,
    )
  }
  const [videoUrl, imageUrl] = [textAt(json, tpl.videoUrlPath), textAt(json, tpl.imageUrlPath)]
  const told = normalizeStatus(raw, tpl.statusMap)
  // Some call a task done that has failed.
  const status = told === 'succeeded' && !videoUrl && !imageUrl && textAt(json, tpl.errorPath) ? 'failed' : told
  const error = said || (status === 'failed' ? `任务失败（HTTP ${answer.status}）` : '')
  return { taskId, status, videoUrl, imageUrl, error, provider }
}
