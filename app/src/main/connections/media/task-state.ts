/** How a task at a vendor stands. The caller holds its id, and asks until it has ended. */
import { ASK_AGAIN, TASK_GONE, type VideoModelConfig, type VideoQueryResult } from '../../../shared/connections/media'
import { asText, errorText, trimmed, truncate } from '../../../system/util'
import { withoutKey } from '../chat-models/chat-request'
import {
  buildHeaders,
  normalizeStatus,
  pick,
  resolveTpl,
  resolveUrl,
  resultsIn,
  saidIn,
  textAt,
  WHERE_TO_MEND,
} from './adapter'
import { GONE, presetOfConfig } from './presets'
import { isBusy, isRefusal, isRefusedKey } from './refusals'
import { type VendorAnswer, vendorRequest } from './vendor-request'

const failure = (message: string, code: string) => Object.assign(new Error(message), { code })

/** Asks once. The code of a failure says whether the next question may be answered. */
export async function query(config: VideoModelConfig, taskId: string): Promise<VideoQueryResult> {
  if (!taskId) throw new Error('缺少任务 ID')
  const answer = await answerFor(config, taskId)
  if (namesState(answer, config) || !isRefusal(answer)) return stateIn(answer, config, taskId)
  if (isRefusedKey(answer)) throw new Error(`查询任务鉴权失败（HTTP ${answer.status}）：请核对密钥`)
  const said = reasonIn(answer, config) || answer.text
  throw failure(
    `查询任务失败（HTTP ${answer.status}）：${truncate(said, 300)}\n\n` +
      `当前厂商：${presetOfConfig(config).label}。若提示任务不存在，请确认「查任务地址」与建任务的是同一类型（图生/文生）。`,
    TASK_GONE,
  )
}

const namesState = ({ json }: VendorAnswer, config: VideoModelConfig): boolean =>
  asText(pick(json, resolveTpl(config).statusPath)) !== ''

/** A task that was made from a picture may be known at the second address only. */
async function answerFor(config: VideoModelConfig, taskId: string): Promise<VendorAnswer> {
  const tpl = resolveTpl(config)
  const headers = buildHeaders(config, tpl)
  const addresses = new Set([tpl.queryUrl, tpl.queryUrlImage].map(trimmed).filter(Boolean))
  if (addresses.size === 0) throw new Error(`该模型没有配置查任务地址，${WHERE_TO_MEND}填写`)
  let answer: VendorAnswer | undefined
  let hiccup = ''
  for (const address of addresses) {
    const url = resolveUrl(config.baseURL, address, { id: taskId, model: config.model })
    const given = await vendorRequest(config, url, headers).catch(error => errorText(error))
    if (typeof given === 'string') hiccup = given
    else if (isBusy(given)) hiccup = `HTTP ${given.status} ${truncate(given.text, 300)}`
    else answer = given
    if (answer && namesState(answer, config)) return answer
  }
  if (hiccup || !answer) throw failure(`查询任务失败：${hiccup}`, ASK_AGAIN)
  return answer
}

function reasonIn({ json }: VendorAnswer, config: VideoModelConfig, hasSucceeded = false): string {
  const { errorPath } = resolveTpl(config)
  // Then a message is about the question: the task may have failed all the same, or brought nothing.
  const isGood = hasSucceeded || [0, 200].includes(Number(pick(json, 'code')))
  const said = isGood ? textAt(json, errorPath, 'error.message', 'error.code') : saidIn(json, errorPath)
  return withoutKey(said, config.apiKey)
}

function stateIn(answer: VendorAnswer, config: VideoModelConfig, taskId: string): VideoQueryResult {
  const { json } = answer
  const { statusPath, statusMap, videoUrlPath, imageUrlPath } = resolveTpl(config)
  // Who says yes or no leaves the no out.
  const unsaid = Object.hasOwn(statusMap ?? {}, 'false') ? false : undefined
  const { videoUrl, imageUrl, words } = resultsIn(json, videoUrlPath, imageUrlPath)
  const hasResult = Boolean(videoUrl || imageUrl)
  const told = normalizeStatus(pick(json, statusPath) ?? unsaid, statusMap, hasResult)
  const said = reasonIn(answer, config, told === 'succeeded')
  if (told === GONE) throw failure(`查询任务失败：${said || '服务商没有这个任务，或已不再保留'}`, TASK_GONE)
  const isEmpty = told === 'succeeded' && !hasResult
  const status = isEmpty ? 'failed' : told
  const reason = isEmpty ? words || '服务商已结束任务，但没有给出图片或视频' : `任务失败（HTTP ${answer.status}）`
  const error = said || (status === 'failed' ? reason : '')
  const provider = presetOfConfig(config).id
  return { taskId, status, videoUrl, imageUrl, error, provider, isEmpty: isEmpty && !said && !words }
}
