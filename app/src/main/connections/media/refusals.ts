/** What a vendor's refusal means, and what the user can do about it. Its own words are always told too. */
import { MAY_BE_PAID, type VideoModelConfig } from '../../../shared/connections/media'
import { truncate } from '../../../system/util'
import { withoutKey } from '../chat-models/chat-request'
import { pick, saidIn, textAt } from './adapter'
import { traitsOf } from './model-traits'
import type { Wish } from './placeholders'
import { presetOfConfig } from './presets'
import type { VendorAnswer } from './vendor-request'

/** A submission that was refused, and so cost nothing, because its vendor knows no such model. */
export const NO_SUCH_MODEL = 'no-such-model'

/** It says nothing about what was asked: the same question may be answered a moment later. */
export const isBusy = ({ status }: VendorAnswer): boolean => [407, 408, 409, 425, 429].includes(status) || status >= 500

/** Some vendors refuse under HTTP 200, with a number of their own. */
const codeIn = ({ json }: VendorAnswer): number => Number(pick(json, 'code')) || 0

export const isRefusal = (answer: VendorAnswer): boolean =>
  answer.status >= 400 || Boolean(pick(answer.json, 'error')) || ![0, 200].includes(codeIn(answer))

/** Of the many words for a refused key those that nothing else is said in. In doubt the vendor's own are told alone. */
const ABOUT_KEY =
  /invalid[\s\S]{0,400}(key|token)(?![a-z])|unauthorized|api.?key|鉴权失败|签名|未授权|无效的?(令牌|密钥)|(令牌|密钥)(无效|错误|不正确)/i

/** Google answers 400 to a wrong key, and some relays 200. */
export const isRefusedKey = (answer: VendorAnswer): boolean =>
  [answer.status, codeIn(answer)].some(code => code === 401 || code === 403) ||
  (isRefusal(answer) && ABOUT_KEY.test(saidIn(answer.json) || answer.text))

/** Of a refusal that names no parameter. In doubt the request is to blame, and the model's name stays as it is. */
const ABOUT_MODEL = /not exist|no access|not valid|not support|没有权限|不存在|无权/i

/** A refused parameter is no missing model, unless it is the one that names the model. */
function isNoSuchModel({ status, json }: VendorAnswer, reason: string): boolean {
  const code = textAt(json, 'error.code')
  const parameter = textAt(json, 'error.param') || /(?:\bparameters?|参数)\W*([\w.]+)/i.exec(reason)?.[1]
  if (parameter || /^(Invalid|Missing)Parameter/.test(code)) return parameter === 'model'
  return status === 404 || ABOUT_MODEL.test(reason)
}

export function submitError(
  config: VideoModelConfig,
  answer: VendorAnswer,
  said: string,
  step: string,
  wish: Wish,
): Error {
  const { id, vendor, label } = presetOfConfig(config)
  const { status } = answer
  const reason = truncate(withoutKey(said, config.apiKey), 400)
  if (isRefusedKey(answer) || ABOUT_KEY.test(reason)) {
    return new Error(
      `${vendor} 鉴权失败（HTTP ${status}）：${reason}\n\n请到「${label}」控制台重新核对密钥；可灵可以只填 API Key，用 AK 时还要填 SK（SK 用于本地签名）。`,
    )
  }
  const missing = aboutReferences(config, wish)
  if (id === 'ark' && !missing && isNoSuchModel(answer, reason)) {
    const message =
      `模型「${config.model}」不存在或该账号无访问权限（HTTP ${status}）：${reason}\n\n` +
      '请到火山方舟控制台「开通管理」页复制该模型的【完整 model ID（通常带日期后缀，如 …-250828）】后重新保存；或点界面「🔎 拉取可用模型」从你账号可用模型里选。'
    return Object.assign(new Error(message), { code: NO_SUCH_MODEL })
  }
  const code = textAt(answer.json, 'code', 'error.code')
  const doubt = status === 502 || status === 504 ? `\n${MAY_BE_PAID}` : ''
  return new Error(
    `${step}失败（HTTP ${status}${code && ` / code ${code}`}）：${reason}${doubt}\n\n${missing || `当前厂商：${label}\n如果字段对不上，请展开「高级：接口细节」按官方文档调整建任务地址与字段路径。`}`,
  )
}

/** What a refusal most likely means. */
function aboutReferences(config: VideoModelConfig, { images }: Wish): string {
  const traits = traitsOf(presetOfConfig(config).id, config.model)
  if (traits.needsPicture && images.length === 0) return '该模型只做图生视频：请添加一张参考图后再生成。'
  if (traits.images === 0 && images.length > 0) return '该模型只做文生视频：请去掉参考图，或换用图生视频的模型。'
  return ''
}
