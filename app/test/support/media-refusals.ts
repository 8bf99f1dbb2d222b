/**
 * What vendors refuse of a generation's request, after their documents and SDKs. Where these are silent, nothing is
 * refused. "AI" is https://github.com/vercel/ai at commit ed857f5: `packages/<vendor>/src` and `content/providers`.
 * `@runwayml/sdk` is https://github.com/runwayml/sdk-node, and `@google/genai` https://github.com/googleapis/js-genai.
 */

// biome-ignore lint/suspicious/noExplicitAny: each vendor has a body of its own
type Body = any
/** The first rule that is broken, by its words. */
type Rules = [refusal: string, isBroken: boolean][]

const unknownIn = (body: object, known: string) => Object.keys(body).filter(name => !known.split(' ').includes(name))
/**
 * Only the beginning is looked at: a web address, or a data URL that is marked as base64. A
 * missing value becomes the text "undefined" and fails.
 */
const isAddress = (value: unknown): boolean => /^(https?:\/\/|data:\w+\/[\w-]+;base64,)/.test(String(value))
/**
 * A data URL fails here, since its colon isn't among the characters.
 */
const isBase64 = (value: unknown): boolean => /^[\w+/]+=*$/.test(String(value))
/**
 * Compares as text: the number 5 is among '5 10', and a missing value is among words that include
 * "undefined". Rules that care about the type must check it themselves.
 */
const among = (value: unknown, words: string): boolean => words.split(' ').includes(String(value))
/**
 * Both ends count, and a number written as a string fails.
 */
const isBetween = (value: unknown, least: number, most: number): boolean =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most

/** AI: `bytedance-video-model.ts`, `85-bytedance.mdx`. */
function seedance({ model, content, duration, resolution, ratio, ...rest }: Body): Rules {
  const of = (type: string) => content.filter((entry: Body) => entry.type === type)
  const [pictures, videos] = [of('image_url'), of('video_url')]
  const roles = pictures.map(({ role }: Body) => role)
  // A picture without a role counts as a frame too; without pictures this is false.
  const isFrame = roles.some((role: unknown) => role !== 'reference_image')
  const isSecond = /seedance-2/.test(model)
  // A seedance-2 model takes 9 pictures. A lite-i2v model takes 4 if all are references, so three
  // references pass, but three pictures with a frame among them exceed the 2 that are left.
  const most = isSecond ? 9 : /lite-i2v/.test(model) && !isFrame ? 4 : 2
  // Several limits hang on the model: the duration runs from 4 to 15 for seedance-2, from 4 to 12
  // for a name with `-1-5-`, and from 2 to 12 otherwise. With a frame the ratio must be left out
  // or be "adaptive", as the picture sets it.
  return [
    ['the model does not exist', !/^(doubao-seedance-|ep-)/.test(model)],
    [
      `unknown parameter ${unknownIn(rest, 'seed watermark generate_audio camera_fixed return_last_frame service_tier')}`,
      unknownIn(rest, 'seed watermark generate_audio camera_fixed return_last_frame service_tier').length > 0,
    ],
    ['text is missing', of('text').length !== 1],
    ['image_url is not supported', /t2v/.test(model) && pictures.length > 0],
    ['image_url is missing', /i2v/.test(model) && pictures.length === 0],
    ['image_url is not valid', !pictures.every(({ image_url }: Body) => isAddress(image_url.url))],
    ['role is missing', pictures.length > 1 && roles.includes(undefined)],
    ['too many pictures', pictures.length > most],
    ['frames and references are mixed', isFrame && (videos.length > 0 || roles.includes('reference_image'))],
    ['video_url is not valid', videos.some(({ role }: Body) => role !== 'reference_video' || !isSecond)],
    ['duration is not valid', !isBetween(duration, isSecond || /-1-5-/.test(model) ? 4 : 2, isSecond ? 15 : 12)],
    ['resolution is not valid', !among(resolution, isSecond || /i2v/.test(model) ? '480p 720p' : '480p 720p 1080p')],
    ['ratio is not valid', !among(ratio, isFrame ? 'adaptive undefined' : '16:9 4:3 1:1 3:4 9:16 21:9 adaptive')],
  ]
}

/** AI: `bytedance-image-model.ts`, `85-bytedance.mdx`. */
function seedream({ model, prompt, size, image, ...rest }: Body): Rules {
  // No picture, a single one or a list all become a list, so the rule below can count them.
  const pictures = [image ?? []].flat()
  // A size is either pixels, such as 2048x2048, or a word. 3K passes for a 5-0-lite model alone,
  // and 1K for the others.
  return [
    ['the model does not exist', !/^doubao-seedream-/.test(model)],
    ['unknown parameter', unknownIn(rest, 'response_format watermark output_format').length > 0],
    ['prompt is missing', !prompt],
    ['size is not valid', !/^\d+x\d+$/.test(size) && !among(size, /5-0-lite/.test(model) ? '2K 3K 4K' : '1K 2K')],
    ['image is not valid', !pictures.every(isAddress) || pictures.length > (/5-0-pro/.test(model) ? 10 : 14)],
  ]
}

/** AI: `klingai-video-model.ts`, `85-klingai.mdx`. */
function kling({ model_name: model, prompt, duration, mode, aspect_ratio, image, ...rest }: Body, path: string): Rules {
  // The path decides whether a picture is required or forbidden, and the aspect ratio goes the
  // opposite way.
  const fromPicture = path.endsWith('image2video')
  // The second rule narrows the first: kling-v2-1 and kling-v1-5 are known, but refused without a
  // picture. The duration must be a string, so the number 5 is refused. A picture is a web address
  // or bare base64, not a data URL.
  return [
    ['model is not supported', !/^kling-v(2-1-master|2-1|2-master|1-6|1-5|1)$/.test(model)],
    ['model is not supported', !fromPicture && among(model, 'kling-v2-1 kling-v1-5')],
    ['unknown parameter', unknownIn(rest, 'negative_prompt cfg_scale image_tail camera_control').length > 0],
    ['prompt is missing', !prompt],
    ['duration is not valid', duration !== '5' && duration !== '10'],
    ['mode is not supported', !among(mode, model === 'kling-v2-1-master' ? 'pro' : 'std pro')],
    ['aspect_ratio is not valid', fromPicture ? aspect_ratio !== undefined : !among(aspect_ratio, '16:9 9:16 1:1')],
    ['image is not valid', fromPicture ? !/^https?:/.test(image) && !isBase64(image) : image !== undefined],
  ]
}

/** No document of Vidu's was at hand: after what its users report. */
function vidu({ model, prompt, images, duration, resolution, aspect_ratio }: Body, path: string): Rules {
  const fromPicture = path.endsWith('img2video')
  // Duration and resolution are only valid together: for models other than viduq1, 8/720p passes
  // and 8/1080p doesn't.
  const pairs = model === 'viduq1' ? '5/1080p' : '4/360p 4/720p 4/1080p 8/720p'
  // The type is checked apart, because within the joined text '4' and 4 would look the same.
  return [
    ['model', !among(model, fromPicture ? 'viduq1 vidu2.0 vidu1.5' : 'viduq1 vidu1.5')],
    ['prompt', !prompt],
    ['duration', typeof duration !== 'number' || !among(`${duration}/${resolution}`, pairs)],
    ['images', fromPicture ? images?.length !== 1 || !isAddress(images[0]) : images !== undefined],
    ['aspect_ratio', !among(aspect_ratio, fromPicture ? 'undefined' : '16:9 9:16 1:1')],
  ]
}

/** AI: `alibaba-model-catalog.ts`, `alibaba-video-model.ts`. */
function wan({ model, input, parameters: { size, resolution, duration, ...rest } }: Body): Rules {
  // Here the model's name tells the two kinds apart, not the path. Text takes a `size` and a
  // picture takes a `resolution`, and each refuses the other's.
  const fromPicture = /i2v/.test(model)
  const sizes =
    '832*480 480*832 624*624 1280*720 720*1280 960*960 1088*832 832*1088 1920*1080 1080*1920 1440*1440 1632*1248 1248*1632'
  return [
    ['Model not exist.', !/^wanx?2\.[1256]-(t2v|i2v)/.test(model)],
    ['unknown parameter', unknownIn(rest, 'seed prompt_extend watermark shot_type audio').length > 0],
    ['img_url', fromPicture ? !isAddress(input.img_url) : input.img_url !== undefined],
    ['size', fromPicture ? size !== undefined : !among(size, sizes)],
    ['resolution', fromPicture ? !among(resolution, '480P 720P 1080P') : resolution !== undefined],
    ['duration', !among(duration, '5 10')],
  ]
}

/** `@runwayml/sdk` 4.20.1: `resources/text-to-video.d.ts`, `resources/image-to-video.d.ts`. */
function runway({ model, promptText, promptImage, ratio, duration, ...rest }: Body, path: string): Rules {
  const fromPicture = path.endsWith('image_to_video')
  const ratios = fromPicture ? '1280:720 720:1280 1104:832 960:960 832:1104 1584:672' : '1280:720 720:1280'
  // A text of exactly 1000 characters still passes. The duration is a whole number here, so '5' is
  // refused.
  return [
    ['model', !among(model, fromPicture ? 'gen4.5 gen4_turbo' : 'gen4.5')],
    ['unknown key', unknownIn(rest, 'seed contentModeration').length > 0],
    ['promptText', !promptText || promptText.length > 1000],
    ['promptImage', fromPicture ? !isAddress(promptImage) : promptImage !== undefined],
    ['ratio', !among(ratio, ratios)],
    ['duration', !isBetween(duration, 2, 10)],
  ]
}

/** `@google/genai` 2.32.0, and AI: `google-video-model.ts`. */
function veo({ instances: [{ prompt, image }], parameters }: Body, path: string): Rules {
  const { aspectRatio, durationSeconds, ...rest } = parameters
  // A function, so that the picture's members are read only after `image` is known to be there.
  // Computed at once, it would throw for a request of text alone.
  const isPicture = () => isBase64(image.bytesBase64Encoded) && /^image\//.test(image.mimeType)
  // The model is looked for in the path, as the body doesn't name it. The durations are compared
  // strictly: 8 passes, '8' doesn't.
  return [
    ['model is not found', !/veo-3\.(1-generate-preview|1-fast-generate-preview|0-generate-001)/.test(path)],
    ['unknown name', unknownIn(rest, 'resolution sampleCount negativePrompt personGeneration').length > 0],
    ['prompt', !prompt],
    ['image', image !== undefined && !isPicture()],
    ['aspectRatio', !among(aspectRatio, '16:9 9:16')],
    ['durationSeconds', ![4, 6, 8].includes(durationSeconds)],
  ]
}

/**
 * Keyed by the first segment of the path: `/kling/…` finds `kling`. The two functions under
 * `/api/v3` are chosen in `refusalOf` instead.
 */
const VENDORS: Record<string, (body: Body, path: string) => Rules> = { kling, vidu, wan, runway, veo }

/** Nothing when the vendor takes the request. */
export function refusalOf(path: string, body: Body): string | undefined {
  // The longer prefix goes first, since a path for images begins with `/api/v3` as well.
  const vendor = path.startsWith('/api/v3/images') ? seedream : path.startsWith('/api/v3') ? seedance : undefined
  // A path that fits no vendor has no rules, and so is taken.
  const rules = (vendor ?? VENDORS[path.split('/')[1]!])?.(body, path) ?? []
  // The order of a table decides which refusal is reported when several rules are broken. All its
  // conditions have been computed by then, so an early broken rule doesn't keep a later one from
  // reading the body.
  return rules.find(([, isBroken]) => isBroken)?.[0]
}
