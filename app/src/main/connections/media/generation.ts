/** Submits a generation. Most vendors answer with a task, which `task-state.ts` asks after. */
import {
  type AdapterTemplate,
  MAY_BE_PAID,
  type VideoModelConfig,
  type VideoSubmitInput,
  type VideoSubmitResult,
} from '../../../shared/connections/media'
import { errorText, trimmed, truncate } from '../../../system/util'
import {
  bearer,
  buildHeaders,
  JSON_BODY,
  normalizeStatus,
  originOf,
  pick,
  renderTokens,
  resolveTpl,
  resolveUrl,
  resultsIn,
  saidIn,
  textAt,
  WHERE_TO_MEND,
} from './adapter'
import { isResult } from './inline-results'
import { isArkPicture, referenceLimits, traitsOf } from './model-traits'
import { placeholderValues, type Wish } from './placeholders'
import { presetOfConfig } from './presets'
import { chosenParams, overlaid } from './records'
import { References } from './references'
import { submitError } from './refusals'
import { type VendorAnswer, vendorRequest } from './vendor-request'
import { inWordsOf, pictureSize } from './vendor-words'

/**
 * Anything but an array counts as no texts, and blank entries are dropped, so lengths taken from
 * the result count real entries only.
 */
const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.map(trimmed).filter(Boolean) : [])

export async function submit(config: VideoModelConfig, input: VideoSubmitInput): Promise<VideoSubmitResult> {
  const prompt = trimmed(input.prompt)
  if (!prompt) throw new Error('请输入描述（提示词）')
  // Disposed of when `submit` ends, whether by return or by throw. The `return await` below is
  // needed for that: without it the references would be gone while the request still uses them.
  await using references = new References()
  const wish = await wishOf(config, { ...input, prompt }, references)
  return await (isArkPicture(config) ? submitArkPicture : submitByTemplate)(config, wish, references)
}

/**
 * Gathers all that a request can say, before any template is looked at: the cleaned references
 * first, then the parameters of preset, model and user.
 */
async function wishOf(config: VideoModelConfig, input: VideoSubmitInput, references: References): Promise<Wish> {
  const { id, params } = presetOfConfig(config)
  const { model } = config
  const traits = traitsOf(id, model)
  const limits = referenceLimits(config)
  // The list wins over the single `imageUrl`, but a list of blanks counts as empty and lets
  // `imageUrl` in.
  const given = textsIn(textsIn(input.images).length > 0 ? input.images : [input.imageUrl])
  // A model that takes none refuses the request, which costs nothing. Without its picture it would be paid for.
  const pictures = given.slice(0, limits.images || given.length)
  // A vendor that needs the picture itself can't follow an address, so its pictures are fetched
  // first.
  const images = needsBytes(config) ? await references.addFetched(pictures) : await references.add(pictures, 'image')
  // Unlike pictures, videos are cut to the limit even when it is 0, which drops them all.
  const videos = await references.add(textsIn(input.videos).slice(0, limits.videos), 'video')
  const chosen = overlaid(chosenParams(config), input)
  // `frames` holds for one picture, or for two where the model takes no videos. Three pictures,
  // two on a model with `traits.videos`, or any video beside them make it false.
  const wish = {
    ...overlaid(params, traits.params, chosen),
    model,
    prompt: trimmed(input.prompt),
    images,
    videos,
    frames: videos.length === 0 && (images.length === 1 || (images.length === 2 && !traits.videos)),
  }
  // Unless the user has chosen one, the model chooses the shape of a picture.
  return isArkPicture(config) ? { ...wish, aspect: chosen.aspect } : inWordsOf(id, wish)
}

/** Whether its vendor takes a picture only as such, and not by its address. */
function needsBytes(config: VideoModelConfig): boolean {
  // True only if `{{imageBase64}}` is the template's sole way to carry a picture. One that also
  // has `{{imageUrl}}` gives false, as does a missing picture template.
  const { bodyImage = '' } = resolveTpl(config)
  return bodyImage.includes('{{imageBase64}}') && !/\{\{(imageUrl|imageB64|images|content)\}\}/.test(bodyImage)
}

/**
 * An error marked `wasSent` becomes a new one whose text warns of a possible charge; others pass
 * through unchanged, with their own members.
 */
const order = (...request: Parameters<typeof vendorRequest>) =>
  vendorRequest(...request).catch(error => {
    throw error.wasSent ? new Error(`${errorText(error)}\n${MAY_BE_PAID}`) : error
  })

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
    size: pictureSize(wish) || '2K',
    response_format: 'url',
    watermark: false,
    image: images.length > 1 ? images : images[0],
  })
  const address = `${originOf(config.baseURL)}/api/v3/images/generations`
  const answer = await order(config, address, { ...JSON_BODY, ...bearer(config.apiKey) }, body)
  // The base64 field is among the paths because `isResult` accepts inline data as well as an
  // address.
  const imageUrl = textAt(answer.json, 'data.0.url', 'data.url', 'url', 'data.0.b64_json')
  // A sentence in place of the address fails `isResult` and is then quoted as the reason in the
  // error below.
  if (answer.status === 200 && isResult(imageUrl)) {
    return { sync: true, status: 'succeeded', model, provider: 'ark', modelConfigId: config.id, imageUrl }
  }
  throw submitError(
    config,
    answer,
    saidIn(answer.json, 'data.0.error.message') || imageUrl || answer.text,
    '生图',
    wish,
  )
}

async function submitByTemplate(
  config: VideoModelConfig,
  wish: Wish,
  references: References,
): Promise<VideoSubmitResult> {
  const { address, headers, document, imageMode } = requestFor(config, wish)
  const answer = await order(config, address, headers, references.bodyOf(document)).catch(error => {
    // The warning that `order` may have added lives in the error's text, so it survives this
    // second wrapping.
    throw new Error(`提交请求发不出去：${errorText(error)}\n请检查网络与接口地址（当前：${address}）`)
  })
  return resultIn(answer, config, wish, imageMode)
}

function requestFor(config: VideoModelConfig, wish: Wish) {
  const { model, baseURL } = config
  const tpl = resolveTpl(config)
  // A picture alone isn't enough: without a picture template the request is built from `body`, and
  // from `createUrl` too.
  const imageMode = wish.images.length > 0 && trimmed(tpl.bodyImage) !== ''
  const template = trimmed(imageMode ? tpl.bodyImage : tpl.body)
  if (!template) throw new Error(`该模型没有配置请求体模板，${WHERE_TO_MEND}填写`)
  const address = resolveUrl(baseURL, (imageMode && tpl.createUrlImage) || tpl.createUrl, { model })
  if (!address) throw new Error(`该模型没有配置建任务地址，${WHERE_TO_MEND}填写`)
  // The template becomes JSON only once its placeholders are filled: `{"model": {{model}}}` can't
  // be parsed before.
  const document = documentOf(renderTokens(template, placeholderValues(wish)))
  const { members } = traitsOf(presetOfConfig(config).id, model)
  // `members` is spread last, so what a model's traits demand replaces top-level fields of the
  // template as a whole, without merging nested ones.
  return { address, headers: buildHeaders(config, tpl), document: { ...document, ...members }, imageMode }
}

/** The task that the vendor has begun, or the result where it has answered with that. */
function resultIn(answer: VendorAnswer, config: VideoModelConfig, wish: Wish, imageMode: boolean): VideoSubmitResult {
  const { json, status, text } = answer
  const tpl = resolveTpl(config)
  const { taskId, videoUrl, imageUrl, words } = foundIn(json, tpl)
  const hasResult = Boolean(videoUrl || imageUrl)
  // Whether a result was found goes into the reading of the status, so an answer with a picture
  // and no status can count as finished.
  const state = normalizeStatus(pick(json, tpl.statusPath), tpl.statusMap, hasResult)
  const isRefused = status >= 400 || textAt(json, 'error.message', 'error.code') !== ''
  // Words where a result should be are a refusal only if the task claims success. `{id: 'v-1',
  // status: 'queued', video_url: '排队中'}` is still a running task; with `success` the same answer
  // is thrown as an error.
  if (isRefused || !(taskId || hasResult) || (words && state === 'succeeded')) {
    const said = words || saidIn(json, tpl.errorPath) || text || '响应里既没有任务 ID 也没有结果地址'
    throw submitError(config, answer, said, '提交', wish)
  }
  const about = { model: config.model, provider: presetOfConfig(config).id, modelConfigId: config.id }
  // Some number their finished results too, and have no task of that number.
  return taskId && !(hasResult && state === 'succeeded')
    ? { sync: false, status: 'queued', taskId, ...about, imageMode }
    : { sync: true, status: 'succeeded', ...about, videoUrl, imageUrl }
}

/**
 * The configured paths come first. Only if they give neither result nor words is `data.0` tried,
 * and the common id fields are guessed only when no result was found, so a picture's own number
 * isn't taken for a task.
 */
function foundIn(json: unknown, { videoUrlPath, imageUrlPath, taskIdPath }: AdapterTemplate) {
  const found = resultsIn(json, videoUrlPath, imageUrlPath)
  const { videoUrl, imageUrl, words } =
    found.videoUrl || found.imageUrl || found.words ? found : resultsIn(json, '', 'data.0.url', 'data.0.b64_json')
  // What is paid for isn't given up over the name of a field.
  const taskId = textAt(json, taskIdPath, ...(videoUrl || imageUrl ? [] : ['task_id', 'id']))
  return { videoUrl, imageUrl, words, taskId }
}

function documentOf(text: string): object {
  try {
    return JSON.parse(text)
  } catch {
    // The filled-in text is shown, not the template, because a fault such as a quoted placeholder
    // appears only after filling.
    throw new Error(
      `请求体模板不是合法 JSON，${WHERE_TO_MEND}检查（占位符不要加引号）\n当前生成结果：${truncate(text, 300)}`,
    )
  }
}
