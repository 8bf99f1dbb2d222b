/** The vendors that the platform knows: where each is, and how it is spoken to. */
import type { AdapterTemplate, VendorPreset, VideoModelConfig } from '../../../shared/connections/media'
import { SUGGESTED_MODELS } from './suggested-models'

/** The state of a task that its vendor doesn't know, or doesn't keep any more. */
export const GONE = 'gone'

/**
 * For kling, vidu, wan and runway this is the path of `queryUrl` with conn-test where the task id
 * would stand, so a change to one of these query paths usually needs the same change here. Veo has
 * no such twin: its test lists the models instead of asking after a task.
 */
interface Preset extends VendorPreset {
  /** A request that costs nothing, and tells whether a key is taken. */
  testUrl: string
}

/** Where its tasks are created; the other vendors' addresses name only their hosts. */
const ARK_DEFAULT_BASE = 'https://ark.cn-beijing.volces.com/api/v3/contents/generations/tasks'

/**
 * Each pair is read by position, the address first and the docs second. `satisfies` checks the
 * pairs but keeps the exact keys, which `Own` needs: with a plain `Record<string, …>` annotation
 * the keys would widen to string, and a preset with a misspelt id would still compile. Ark's
 * address is already the whole path for creating a task, which is why its template has no
 * `createUrl` and its `queryUrl` is just {id}, while the other templates bring paths that begin
 * with a slash.
 */
const HOSTS = {
  ark: [ARK_DEFAULT_BASE, 'https://www.volcengine.com/docs/82379'],
  kling: ['https://api-beijing.klingai.com', 'https://app.klingai.com/cn/dev/document-api'],
  vidu: ['https://api.vidu.cn', 'https://platform.vidu.cn/docs'],
  wan: ['https://dashscope.aliyuncs.com', 'https://help.aliyun.com/zh/model-studio/'],
  runway: ['https://api.dev.runwayml.com', 'https://docs.dev.runwayml.com'],
  veo: ['https://generativelanguage.googleapis.com', 'https://ai.google.dev/gemini-api/docs/video'],
  custom: ['', ''],
} satisfies Record<string, [baseURL: string, docs: string]>

/**
 * Stands in for what a preset's own template leaves out, so only the members with a workable
 * neutral value are here; auth, `body`, `queryUrl` and the result paths must come from the preset
 * itself. The two inner objects are shared, not copied: every preset without its own
 * `extraHeaders` holds this very object, and custom holds this `statusMap` too. Writing to one of
 * them in place would therefore change several vendors at once.
 */
const EMPTY_TEMPLATE: AdapterTemplate = {
  extraHeaders: {},
  createUrl: '',
  createUrlImage: '',
  queryUrlImage: '',
  bodyImage: '',
  imageUrlPath: '',
  statusMap: {},
  downloadNeedsAuth: false,
}

/**
 * What a preset has to spell out by hand. The omitted members are filled in by `preset`, and
 * naming them in an entry is a type error. Narrowing the id to the keys of `HOSTS` makes a new
 * vendor fail to compile until it has an address there.
 */
type Own = Omit<Preset, 'baseURL' | 'docs' | 'kindDefault' | 'models'> & { id: keyof typeof HOSTS }

/**
 * The order of the spreads matters. `tpl` comes after `own`, so the merged template replaces the
 * partial one, and within it the preset's values come last and win: veo keeps `downloadNeedsAuth`
 * true, while kling, which doesn't mention it, gets false. The merge is one level deep, so a
 * preset's `statusMap` replaces the default as a whole. A vendor without suggested models gets an
 * empty list. Since this runs while the module loads, `HOSTS` and `EMPTY_TEMPLATE` must stay above
 * `PRESETS`.
 */
function preset(own: Own): Preset {
  const [baseURL, docs] = HOSTS[own.id]
  const models = SUGGESTED_MODELS[own.id] ?? []
  return { ...own, baseURL, docs, kindDefault: 'video', models, tpl: { ...EMPTY_TEMPLATE, ...own.tpl } }
}

/**
 * Order counts: the first entry is the fallback of `presetOfConfig`, and the tuple type guarantees
 * there is one. Placeholders in double braces stand without quotes because `placeholderValues`
 * supplies finished JSON: for a duration of "5", {{durationStr}} gives "5" with its quotes, as
 * kling's body has it, and {{durationNum}} gives a bare 5. The bodies also steer
 * `referenceLimits`: {{imageB64}} makes room for one picture, {{images}} for up to 50, which
 * vidu's traits then cut to 1. Changing a placeholder can thus change how many references count.
 */
export const PRESETS: readonly [Preset, ...Preset[]] = [
  preset({
    id: 'ark',
    label: '火山方舟（Seedream 生图 / Seedance 生视频）',
    vendor: '字节跳动 · 火山方舟',
    credential: 'apiKey',
    testUrl: '',
    params: { duration: 5, size: '2K', aspect: '16:9', n: 1 },
    tpl: {
      auth: 'bearer',
      queryUrl: '{id}',
      body: '{"model": {{model}}, "content": {{content}}, "resolution": {{size}}, "ratio": {{aspect}}, "duration": {{durationNum}}}',
      taskIdPath: 'id',
      statusPath: 'status',
      videoUrlPath: 'content.video_url',
      imageUrlPath: 'content.image_url',
      errorPath: 'error.message',
      statusMap: { cancelled: 'canceled', canceled: 'canceled' },
    },
    credentialHint: '火山方舟控制台 → API Key 管理，复制 API-Key（不是模型 ID）',
    notes: [
      'baseURL 要填完整的「建任务」地址（默认已是官方地址，一般不用改）。',
      '模型 ID 建议用控制台「开通管理」页里带日期后缀的完整 ID，或点「🔎 拉取可用模型」直接选。',
      'Seedream 生图是同步接口，提交即出图；Seedance 生视频是异步任务，需要轮询。',
    ],
  }),
  preset({
    id: 'kling',
    label: '可灵 Kling（快手 · 文生/图生视频）',
    vendor: '快手 · 可灵 AI',
    credential: 'ak/sk',
    testUrl: '/v1/videos/text2video/conn-test',
    params: { duration: 5, aspect: '16:9', n: 1 },
    tpl: {
      auth: 'kling-jwt',
      createUrl: '/v1/videos/text2video',
      createUrlImage: '/v1/videos/image2video',
      queryUrl: '/v1/videos/text2video/{id}',
      queryUrlImage: '/v1/videos/image2video/{id}',
      body: '{"model_name": {{model}}, "prompt": {{prompt}}, "duration": {{durationStr}}, "aspect_ratio": {{aspect}}, "mode": "std"}',
      bodyImage:
        '{"model_name": {{model}}, "prompt": {{prompt}}, "image": {{imageB64}}, "duration": {{durationStr}}, "mode": "std"}',
      taskIdPath: 'data.task_id',
      statusPath: 'data.task_status',
      videoUrlPath: 'data.task_result.videos.0.url',
      errorPath: 'data.task_status_msg',
      statusMap: { submitted: 'queued', processing: 'running', succeed: 'succeeded', failed: 'failed' },
    },
    credentialHint: '可灵开放平台 → API Key 管理，复制 API Key；原有的 AccessKey（AK）与 SecretKey（SK）也可以用',
    notes: [
      '只有一个 API Key 时，SecretKey 留空即可；AK/SK 由软件现场签名（JWT），不用手工换 token。',
      'baseURL 默认就是官方域名，一般不用改；如果需要走代理，改成代理地址即可。',
      '图生视频需要传参考图（本地图片会自动转 base64 传上去）。',
    ],
  }),
  preset({
    id: 'vidu',
    label: 'Vidu（生数科技 · 文生/图生视频）',
    vendor: '生数科技 · Vidu',
    credential: 'apiKey',
    testUrl: '/ent/v2/tasks/conn-test/creations',
    params: { duration: 5, size: '720p', aspect: '16:9', n: 1 },
    tpl: {
      auth: 'vidu-token',
      createUrl: '/ent/v2/text2video',
      createUrlImage: '/ent/v2/img2video',
      queryUrl: '/ent/v2/tasks/{id}/creations',
      body: '{"model": {{model}}, "prompt": {{prompt}}, "duration": {{durationNum}}, "resolution": {{size}}, "aspect_ratio": {{aspect}}}',
      bodyImage:
        '{"model": {{model}}, "prompt": {{prompt}}, "images": {{images}}, "duration": {{durationNum}}, "resolution": {{size}}}',
      taskIdPath: 'task_id',
      statusPath: 'state',
      videoUrlPath: 'creations.0.url',
      errorPath: 'err_code',
      statusMap: {
        created: 'queued',
        queueing: 'queued',
        processing: 'running',
        success: 'succeeded',
        failure: 'failed',
        failed: 'failed',
      },
    },
    credentialHint: 'Vidu 开放平台 → API 密钥，复制 API Key',
    notes: [
      'Vidu 用 Authorization: Token（不是 Bearer），已自动处理。',
      '每个模型只接受固定的时长与分辨率组合：选预设模型时会自动填好。',
    ],
  }),
  preset({
    id: 'wan',
    label: '通义万相 Wan（阿里云百炼 · 文生/图生视频）',
    vendor: '阿里云 · 百炼 / 通义万相',
    credential: 'apiKey',
    testUrl: '/api/v1/tasks/conn-test',
    params: { duration: 5, size: '1280*720', n: 1 },
    tpl: {
      auth: 'bearer',
      extraHeaders: { 'X-DashScope-Async': 'enable' },
      createUrl: '/api/v1/services/aigc/video-generation/video-synthesis',
      queryUrl: '/api/v1/tasks/{id}',
      body: '{"model": {{model}}, "input": {"prompt": {{prompt}}}, "parameters": {"size": {{size}}, "duration": {{durationNum}}}}',
      bodyImage:
        '{"model": {{model}}, "input": {"prompt": {{prompt}}, "img_url": {{imageUrl}}}, "parameters": {"resolution": {{size}}, "duration": {{durationNum}}}}',
      taskIdPath: 'output.task_id',
      statusPath: 'output.task_status',
      videoUrlPath: 'output.video_url',
      errorPath: 'output.message',
      statusMap: {
        PENDING: 'queued',
        RUNNING: 'running',
        SUCCEEDED: 'succeeded',
        FAILED: 'failed',
        CANCELED: 'canceled',
        UNKNOWN: GONE,
      },
    },
    credentialHint: '阿里云百炼控制台 → API-KEY 页面，复制以 sk- 开头的密钥',
    notes: [
      '万相必须带 X-DashScope-Async: enable 头才是异步任务（已默认加好）。',
      '分辨率写「宽*高」（如 1280*720）或 720P 都可以，默认已填好。',
      '文生视频用 t2v 模型、图生视频用 i2v 模型，别选错。',
    ],
  }),
  preset({
    id: 'runway',
    label: 'Runway（Gen-4 / Gen-4.5 · 文生/图生视频）',
    vendor: 'Runway（美国）',
    credential: 'apiKey',
    testUrl: '/v1/tasks/conn-test',
    params: { duration: 5, aspect: '1280:720', n: 1 },
    tpl: {
      auth: 'runway',
      createUrl: '/v1/text_to_video',
      createUrlImage: '/v1/image_to_video',
      queryUrl: '/v1/tasks/{id}',
      body: '{"model": {{model}}, "promptText": {{prompt}}, "ratio": {{aspect}}, "duration": {{durationNum}}}',
      bodyImage:
        '{"model": {{model}}, "promptImage": {{imageUrl}}, "promptText": {{prompt}}, "ratio": {{aspect}}, "duration": {{durationNum}}}',
      taskIdPath: 'id',
      statusPath: 'status',
      videoUrlPath: 'output.0',
      errorPath: 'failure',
      statusMap: {
        PENDING: 'queued',
        THROTTLED: 'queued',
        RUNNING: 'running',
        SUCCEEDED: 'succeeded',
        FAILED: 'failed',
        CANCELLED: 'canceled',
      },
    },
    credentialHint: 'Runway Developer Portal → API Keys（需要海外信用卡开通付费）',
    notes: [
      'Runway 会校验 X-Runway-Version 头（已自动带 2024-11-06）。',
      'Gen-4 Turbo 只做图生视频（给它一张效果图，让它动起来）；Gen-4.5 也可以只用文字。',
      '结果地址有时效，生成完请及时下载（软件会自动下载到项目目录）。',
    ],
  }),
  preset({
    id: 'veo',
    label: 'Google Veo（Gemini API · 文生/图生视频）',
    vendor: 'Google（美国）',
    credential: 'apiKey',
    testUrl: '/v1beta/models',
    params: { duration: 6, aspect: '16:9', n: 1 },
    tpl: {
      auth: 'google-key',
      createUrl: '/v1beta/models/{model}:predictLongRunning',
      queryUrl: '/v1beta/{id}',
      downloadNeedsAuth: true,
      body: '{"instances": [{"prompt": {{prompt}}}], "parameters": {"aspectRatio": {{aspect}}, "durationSeconds": {{durationNum}}, "sampleCount": {{n}}}}',
      bodyImage:
        '{"instances": [{"prompt": {{prompt}}, "image": {"bytesBase64Encoded": {{imageBase64}}, "mimeType": {{imageMime}}}}], "parameters": {"aspectRatio": {{aspect}}, "durationSeconds": {{durationNum}}, "sampleCount": {{n}}}}',
      taskIdPath: 'name',
      statusPath: 'done',
      videoUrlPath: 'response.generateVideoResponse.generatedSamples.0.video.uri',
      errorPath: 'response.generateVideoResponse.raiMediaFilteredReasons.0',
      statusMap: { true: 'succeeded', false: 'running' },
    },
    credentialHint: 'Google AI Studio → Get API key（需付费层级，部分区域不支持）',
    notes: [
      'Veo 是长任务（operation），完成后拿到的是需要鉴权的视频地址，软件下载时会自动带密钥。',
      '需要 Google 账号已开通付费层级；部分地区/网络环境访问不到，请先确认网络。',
      '只能生成 4、6 或 8 秒短片，其他时长会直接报错。',
    ],
  }),
  preset({
    id: 'custom',
    label: '自定义 / 中转服务（任意 REST 接口）',
    vendor: '自建 · 中转 · 聚合平台',
    credential: 'apiKey',
    testUrl: '',
    params: { duration: 5, aspect: '16:9', n: 1 },
    tpl: {
      auth: 'bearer',
      createUrl: '/v1/videos',
      queryUrl: '/v1/videos/{id}',
      body: '{"model": {{model}}, "prompt": {{prompt}}}',
      bodyImage: '{"model": {{model}}, "prompt": {{prompt}}, "image": {{imageUrl}}}',
      taskIdPath: 'id',
      statusPath: 'status',
      videoUrlPath: 'video_url',
      imageUrlPath: 'image_url',
      errorPath: 'error.message',
    },
    credentialHint: '填中转平台或自建服务给你的 API-Key（也可选「不加鉴权头」）',
    notes: [
      '所有中转/聚合平台（把 Veo、可灵、Runway 包成统一接口的）都走这里：填它给的地址、密钥、模型名。',
      '如果它直接返回视频地址而不返回任务号，软件会自动识别为同步结果，直接出片。',
      '字段对不上时，展开「高级：接口细节」按它的接口文档改地址与字段路径。',
    ],
  }),
]

/**
 * Spaces around the id are forgiven, but case is not: " kling " is found, "Kling" gives undefined.
 * An unknown id stays visible to the caller here, unlike in `presetOfConfig`. The result is the
 * shared entry itself, so treat it as read-only.
 */
export const getPreset = (id: string): Preset | undefined => PRESETS.find(preset => preset.id === id.trim())

/**
 * Never undefined: a missing or unknown provider ends up with the first preset, ark. Code that
 * depends on the vendor should go on with the id of this result, not with `provider`, as
 * `referenceLimits` does. A config without a provider and with the model seedream-5-0-pro then
 * meets ark's rows, where 14 pictures are overridden by 10; looked up by its own missing provider
 * it would find no traits at all.
 */
export const presetOfConfig = ({ provider }: Pick<VideoModelConfig, 'provider'>): Preset =>
  getPreset(provider ?? '') ?? PRESETS[0]
