/*
 * Runs `VideoModelsService` as a whole against a local vendor server, and checks both what it
 * sends and what it makes of the answers. `connected` joins a new server, a store in memory, a
 * scratch folder and one saved connection. A test then steers the server through `outcome` or
 * `instead`, calls the service, and reads `requests` for what arrived. Servers are bound with
 * `await using`, so they are disposed of even when an expectation fails. The idle limit in
 * `idle.ms` is shared by the tests and set back before each.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { memoryCommon } from '../../../../test/support/memory-common'
import { scratchDir } from '../../../../test/support/scratch'
import { resultBytes, startVendorServer, VENDOR_KEY } from '../../../../test/support/vendor-server'
import { ASK_AGAIN, TASK_GONE, type VideoModelInput } from '../../../shared/connections/media'
import { VideoModelsService } from '.'

/**
 * `vi.mock` is moved above the imports, so its factory can refer only to what `vi.hoisted` has
 * made by then.
 */
const idle = vi.hoisted(() => ({ ms: 0 }))
// The spread keeps the other limits real, such as the number of redirects, and only the two idle
// times are replaced.
vi.mock('./limits', async original => ({
  ...(await original<object>()),
  // A getter, so that a test can shorten the time after the modules have been loaded.
  get REQUEST_IDLE_MS() {
    return idle.ms
  },
  get DOWNLOAD_IDLE_MS() {
    return idle.ms
  },
}))
// Ten minutes, so that a slow machine doesn't run into a timeout; a test that wants one sets 100
// ms itself. `void` keeps the hook from returning the object.
beforeEach(() => void Object.assign(idle, { ms: 600_000 }))

/**
 * The store starts empty, so the saved connection is the first and becomes the active one. That is
 * why the tests can submit and query without naming it.
 */
async function connected(provider: string, changes: VideoModelInput = {}) {
  const vendor = await startVendorServer()
  const common = memoryCommon()
  const service = new VideoModelsService(common)
  const { id } = service.save({ ...vendor.connection(provider), ...changes }).configs[0]!
  // Assigned onto the server object rather than copied into a new one, so that `await using` still
  // disposes of it and setting `instead` reaches the running server.
  return Object.assign(vendor, { service, common, id, folder: scratchDir() })
}

/**
 * Each part breaks a careless substitution: the quote and the newline break JSON, `$&` is a
 * pattern in `String.replace`, and `{{model}}` would be filled in by a second pass.
 */
const prompt = '"引号"\n😀 $& {{model}}'
/**
 * 400,001 is 3 × 133,333 + 2, so the base64 ends in padding and is 533,336 characters long. A cut
 * or a wrongly joined chunk would show.
 */
const bytes = randomBytes(400_001)
const [b64, url] = [bytes.toString('base64'), `data:image/jpeg;base64,${bytes.toString('base64')}`]

// The rows give only the part of the body that matters, as `toMatchObject` ignores further fields.
// They differ in whether the picture goes as a data address or as bare base64.
test.each([
  [
    'ark',
    {
      content: [
        { type: 'image_url', image_url: { url } },
        { type: 'text', text: prompt },
      ],
      duration: 5,
      resolution: '720p',
      ratio: 'adaptive',
    },
  ],
  ['kling', { prompt, image: b64, duration: '5', mode: 'std' }],
  ['vidu', { prompt, images: [url], duration: 5, resolution: '1080p' }],
  ['wan', { input: { prompt, img_url: url }, parameters: { resolution: '720P', duration: 5 } }],
  ['runway', { promptImage: url, promptText: prompt, ratio: '1280:720', duration: 5 }],
  [
    'veo',
    {
      instances: [{ prompt, image: { bytesBase64Encoded: b64, mimeType: 'image/jpeg' } }],
      parameters: { aspectRatio: '16:9', durationSeconds: 6, sampleCount: 1 },
    },
  ],
  ['custom', { prompt, image: url }],
])('%s gets prompt and picture whole, and its failure is one', async (provider, body) => {
  await using vendor = await connected(provider, provider === 'wan' ? { model: 'wanx2.1-i2v-turbo' } : {})
  // The ending is in capitals and the bytes are random, so the content gives no hint of the type
  // `image/jpeg` that the rows expect.
  const picture = join(vendor.folder, '参考.JPG')
  writeFileSync(picture, bytes)
  const submitted = await vendor.service.submit({ prompt, images: [picture] })
  expect(vendor.requests[0]!.body).toMatchObject(body)
  // Only an answer with `sync: false` has a `taskId`; the condition is there to narrow the type.
  const ask = () => vendor.service.query({ taskId: submitted.sync ? '' : submitted.taskId })
  expect((await ask()).status).toBe('running')
  vendor.outcome = 'failed'
  // The markup in the vendor's reason has to come through as it is, neither escaped nor stripped.
  expect(await ask()).toMatchObject({ status: 'failed', error: '<b>违规</b>' })
})

/**
 * Read from the service while the file loads, because `test.each` needs its rows before any test
 * runs. A model added to a preset is thereby tested without a change here.
 */
const SUGGESTED = new VideoModelsService(memoryCommon())
  .list()
  .providers.flatMap(({ id, models, params, tpl }) =>
    models.map(({ id: model, label, kind }) => ({ provider: id, model, label, kind, params, tpl: { ...tpl } })),
  )

test.each(SUGGESTED)('$label ($model) takes what its label says, with its vendor’s defaults', async suggested => {
  const { label, ...connection } = suggested
  await using vendor = await connected(connection.provider, connection)
  const picture = join(vendor.folder, '参考.png')
  writeFileSync(picture, resultBytes('picture'))
  // First whether the model works without a picture, then whether it works with one. A label with
  // only 图生 gives `[false, true]`, one with only 文生视频 gives `[true, false]`, and one with neither
  // gives `[true, true]`.
  const takes = [!/图生/.test(label) || /文生/.test(label), !/文生视频/.test(label)]
  // The index of the round, 0 without and 1 with the picture, picks the matching entry of `takes`.
  for (const [index, images] of [[], [picture]].entries()) {
    const submitted = vendor.service.submit({ prompt, images })
    if (takes[index]) expect(await submitted).toMatchObject({ model: connection.model })
    else await expect(submitted).rejects.toThrow(index === 0 ? '请添加一张参考图' : '请去掉参考图')
  }
  expect(takes).toContain(true)
})

test.each(['ark', 'kling', 'vidu', 'wan', 'runway', 'veo', 'custom'])(
  '%s: a refusal is told in the vendor’s own words',
  async provider => {
    await using vendor = await connected(provider, { model: 'nothing-1' })
    if (provider === 'custom') {
      // `json` is declared further down, which works because this runs only when a request
      // arrives, long after the file has loaded.
      vendor.instead = (_request, response) => json(400, { error: 'The parameter is not valid: model' })(response)
    }
    const refused = await vendor.service.submit({ prompt }).catch(error => error.message)
    // The newline at the end matters: the vendor's sentence must stand on a line of its own,
    // before any advice.
    expect(refused).toMatch(/^提交失败（HTTP 400[^）]*）：The parameter is not valid: [\w .]+\n/)
  },
)

test('keys never leave in a list, stay through an edit, and go to no other host; a refusal stores nothing', async () => {
  await using vendor = await connected('kling')
  const { service, id, common } = vendor
  const listed = service.list().configs[0]!
  expect([listed.apiKey, listed.secretKey]).toEqual(['******', '******'])
  // The masked keys are sent back just as a form would do it. They must be read as "unchanged",
  // not stored as six asterisks.
  service.save({ ...listed, tpl: {}, name: '改名' })
  expect(service.get(id)).toMatchObject({ ...vendor.connection('kling'), name: '改名' })
  // Taken after the valid edit, to show below that none of the refused ones wrote anything.
  const stored = [...common.records.values()]
  // In the first two rows a key would go to another host, so the masks no longer stand for the
  // stored keys and they have to be typed again. The others are refused for their content.
  for (const [change, message] of [
    [{ baseURL: 'http://other.example' }, '请填写可灵 AccessKey（AK）'],
    [{ tpl: { queryUrl: 'http://other.example/{id}' } }, '请填写可灵 AccessKey（AK）'],
    [{ tpl: { bodyImage: '{"p": "{{prompt}}"}' } }, '「图生」请求体模板不是合法 JSON：'],
    [{ tpl: { statusMap: '{' } }, '状态映射不是合法 JSON'],
    [{ provider: 'nobody' }, '未知的服务商：nobody'],
  ] satisfies [VideoModelInput, string][]) {
    expect(() => service.save({ ...listed, tpl: {}, ...change })).toThrow(message)
  }
  expect([...common.records.values()]).toEqual(stored)
  // An id that isn't found must not fall back to the active connection, or the prompt would go to
  // a vendor that wasn't chosen.
  await expect(service.submit({ modelConfigId: 'gone', prompt })).rejects.toThrow('请先选择/连接一个视频模型')

  common.scope = 'user'
  // The elements are evaluated from left to right: the first call moves the guest's connections,
  // the second finds the scope filled, and only then is the active id read.
  expect([service.mergeFromGuest(), service.mergeFromGuest(), service.list().activeId]).toEqual([true, false, id])
})

/**
 * Takes the answer first and the response later, so that a table can hold finished replies.
 */
const json = (status: number, body: object) => (response: ServerResponse) =>
  response.writeHead(status).end(JSON.stringify(body))

// The answers cover a status that refuses, a 200 that carries an error or a page, and a connection
// that breaks or stays silent. A key that the vendor repeats must come out masked. After a 504 or
// a break the vendor may have begun the work, so the message has to mention the cost.
test.each([
  [json(401, { message: `no ${VENDOR_KEY}` }), /^字节跳动 · 火山方舟 鉴权失败（HTTP 401）：no \*{6}\n/],
  [
    json(404, { error: { message: 'not found' } }),
    /^模型「doubao-seedance-2-0-pro」不存在或该账号无访问权限（HTTP 404）/,
  ],
  [
    json(400, { error: { code: 'InvalidParameter', message: 'The parameter `ratio` specified is not valid' } }),
    /^提交失败（HTTP 400 \/ code InvalidParameter）/,
  ],
  [json(200, { id: 'x', error: { code: 'Quota' } }), /^提交失败（HTTP 200 \/ code Quota）：Quota/],
  [json(504, { message: 'gateway' }), /可能已经受理并计费/],
  [(response: ServerResponse) => response.end('<html>'), /^提交失败（HTTP 200）：<html>/],
  [(response: ServerResponse) => response.destroy(), /^提交请求发不出去：[\s\S]*可能已经受理并计费/],
  [() => true, /^提交请求发不出去：请求超时\n/],
])('a submission that fails says why: %#', async (reply, message) => {
  await using vendor = await connected('ark')
  vendor.instead = (_request, response) => reply(response)
  // Only the row that never answers gets the short limit; the others could otherwise time out on a
  // slow machine and fail for the wrong reason.
  if (message.source.includes('请求超时')) idle.ms = 100
  await expect(vendor.service.submit({ prompt })).rejects.toThrow(message)
})

test.each([
  // A connection that was saved before its vendor's preset was corrected.
  ['vidu', { tpl: { taskIdPath: 'id' }, params: { duration: 5, size: '720p' } }, { duration: 5, resolution: '1080p' }],
  ['ark', { tpl: { body: '{"model": {{model}}, "content": {{content}}}' } }, { resolution: '720p', ratio: '16:9' }],
  // What the user has chosen, in any words.
  [
    'ark',
    { params: { duration: '9', size: '480P', aspect: '9:16' } },
    { duration: 9, resolution: '480p', ratio: '9:16' },
  ],
  ['wan', { params: { size: '1080P' } }, { parameters: { size: '1920*1080' } }],
  ['wan', { params: { aspect: '9:16' } }, { parameters: { size: '720*1280' } }],
  ['runway', { params: { aspect: '9:16' } }, { ratio: '720:1280' }],
])('%s connection %j asks for %j', async (provider, saved, body) => {
  // The first two rows hold values equal to those in `FORMER`. `ownTemplate` drops them, so the
  // old Ark body, which had no `resolution`, still leads to a request with one.
  await using vendor = await connected(provider, saved)
  const submitted = await vendor.service.submit({ prompt })
  expect(vendor.requests[0]!.body).toMatchObject(body)
  // Shows that the task's number was found in the answer as well: with an outdated path for it,
  // the body alone could still be right.
  expect(await vendor.service.query(submitted as { taskId: string })).toMatchObject({ status: 'running' })
})

test.each([
  ['doubao-seedance-1-0-pro-250528', 3, 0, ['first_frame', 'last_frame']],
  ['doubao-seedance-1-0-lite-i2v', 3, 0, ['reference_image', 'reference_image', 'reference_image']],
  ['doubao-seedance-2-0-pro', 2, 1, ['reference_image', 'reference_image', 'reference_video']],
])('%s is told what %i pictures and %i videos are for', async (model, pictures, videos, roles) => {
  // Three pictures for the first model are cut to two, which then serve as first and last frame.
  // The other models get their pictures as references.
  await using vendor = await connected('ark', { model })
  const addresses = (count: number) => Array.from({ length: count }, (_, index) => `${vendor.address}/${index}`)
  await vendor.service.submit({ prompt, images: addresses(pictures), videos: addresses(videos) })
  const { content } = vendor.requests[0]!.body
  // The closing `undefined` is the prompt, a text entry without a role that comes after the
  // references.
  expect(content.map(({ role }: { role?: string }) => role)).toEqual([...roles, undefined])
})

test.each([
  [{}, '2K'],
  [{ aspect: '9:16' }, '1536x2720'],
  [{ aspect: '1:1', size: '4K' }, '4096x4096'],
])('a picture of Ark’s with %j is %s large', async (params, size) => {
  // Without an aspect the size stays a mere `2K`, which leaves the shape to the model. With 9:16
  // it becomes 1536 × 2720, about 0.565 against the exact 0.5625, and close to the area of 2048 ×
  // 2048.
  await using vendor = await connected('ark', { model: 'doubao-seedream-5-0-lite', kind: 'image', params })
  await vendor.service.submit({ prompt })
  expect(vendor.requests[0]!.body.size).toBe(size)
})

test.each([
  ['doubao-seedream-4-0', 'doubao-seedream-4-0-250828'],
  ['doubao-seedream-5-0-lite', 'doubao-seedream-5-0-260128'],
  ['doubao-seedance-2-0-pro', 'doubao-seedance-2-0-260128'],
  // Another region's account.
  ['doubao-seedance-1-5-pro', 'seedance-1-5-pro-251215'],
])('%s is found among the account’s models as %s', async (model, whole) => {
  await using vendor = await connected('ark', { model })
  // The other entries are near misses: a `fast` and a `pro` variant that weren't asked for, and an
  // earlier date of the same model, where 250828 has to win over 250101.
  const listed = [
    'doubao-seedance-2-0-fast-260128',
    'doubao-seedream-4-0-250101',
    'doubao-seedream-5-0-pro-260628',
    whole,
  ].map(id => ({ id }))
  // The short name gets a 404, which makes the service look through the list and submit again with
  // the whole name. Any wrong choice gets another 404 and fails the test.
  vendor.instead = ({ url, body }, response) => {
    if (url.endsWith('/models')) return json(200, { data: listed })(response)
    if (body.model !== whole) return json(404, { error: { message: 'does not exist' } })(response)
    // Holds both a task number and a picture, so that one answer suits the video and the picture
    // models of the table.
    return json(200, { id: 'task-1', data: [{ url: 'http://a' }] })(response)
  }
  // The result has to name the model that did the work, not the one that was saved.
  expect(await vendor.service.submit({ prompt })).toMatchObject({ model: whole })
})

test.each(['ark', 'kling', 'vidu', 'wan', 'runway', 'veo', 'custom'])(
  '%s: a wrong key never tests as valid',
  async provider => {
    await using vendor = await startVendorServer()
    // Nothing is saved here: a connection can be tested from the form's input alone.
    const service = new VideoModelsService(memoryCommon())
    const connection = vendor.connection(provider)
    expect(await service.test(connection)).toMatchObject({ ok: true })
    await expect(service.test({ ...connection, apiKey: 'wrong' })).rejects.toThrow('鉴权失败')
    // Neither status says anything about the key, so the test may report it neither as valid nor
    // as wrong, only as unconfirmed.
    for (const status of [404, 502]) {
      vendor.instead = (_request, response) => response.writeHead(status).end('<html>')
      await expect(service.test({ ...connection, apiKey: 'wrong' })).rejects.toThrow('没能确认密钥')
    }
    // Some vendors refuse inside a 200, so the code in the body has to count as well.
    vendor.instead = (_request, response) => json(200, { code: 401, msg: '令牌无效' })(response)
    await expect(service.test({ ...connection, apiKey: 'wrong' })).rejects.toThrow('鉴权失败')
  },
)

test('a single key of Kling’s needs no secret', async () => {
  await using vendor = await connected('kling', { secretKey: '' })
  // The empty secret is given again because `vendor.connection` brings the pair, and `test` works
  // on its input, not on the saved connection.
  expect(await vendor.service.test({ ...vendor.connection('kling'), secretKey: '' })).toMatchObject({ ok: true })
  expect(await vendor.service.submit({ prompt })).toMatchObject({ sync: false })
})

test.each(['ark', 'kling', 'vidu', 'wan', 'runway', 'veo', 'custom'])(
  '%s: an end without a result is a failure',
  async provider => {
    await using vendor = await connected(provider)
    // Set before the submission, so that the task is bound to end with nothing to fetch.
    vendor.outcome = 'empty'
    const submitted = (await vendor.service.submit({ prompt })) as { taskId: string }
    // The answer to this first question isn't looked at; the end is expected by the second.
    await vendor.service.query(submitted)
    // Where the vendor gives a reason of its own, it takes the place of the general sentence.
    const reason = provider === 'veo' ? '名人肖像' : '服务商已结束任务，但没有给出图片或视频'
    expect(await vendor.service.query(submitted)).toMatchObject({ status: 'failed', error: reason })
  },
)

// Several rows contain a word that points the wrong way: 提交成功 means only that the task was
// accepted, and 尚未成功 that it isn't done. 出片啦 is no usual status at all and counts as success
// because an address comes with it.
test.each([
  ['finish', 'succeeded'],
  ['SUCCESSFUL', 'succeeded'],
  ['成功', 'succeeded'],
  ['出片啦', 'succeeded'],
  ['生成完成（100%）', 'succeeded'],
  ['【失败】内容违规', 'failed'],
  ['FAILURE', 'failed'],
  ['任务执行失败', 'failed'],
  ['提交成功', 'queued'],
  ['已取消', 'canceled'],
  ['in_progress', 'running'],
  ['尚未成功', 'running'],
  ['任务排队中，请稍候', 'queued'],
  ['提交失败：积分不足', 'failed'],
  ['排队中', 'queued'],
])('a relay’s "%s" is %s', async (word, status) => {
  await using vendor = await connected('custom')
  // The address is filled only in the rows that succeed. A success without one would be reported
  // as a failure, and an address beside another status could sway the reading.
  vendor.instead = (_request, response) =>
    json(200, { status: word, video_url: status === 'succeeded' ? 'http://a/b.mp4' : '' })(response)
  expect(await vendor.service.query({ taskId: 't' })).toMatchObject({ status })
})

test('a sentence in the place of a result is a failure that repeats it', async () => {
  await using vendor = await connected('custom')
  const refusal = '抱歉，无法生成该内容'
  // Used up in this order, one for each request: three submissions, then two questions. In the
  // last, the data address claims to be a PNG, but its 30 bytes are plain text, so it is no
  // result.
  const answers = [
    { data: [{ url: refusal }] },
    { id: 'v-1', status: 'success', video_url: refusal },
    { id: 'v-1', status: 'queued', video_url: '排队中' },
    { status: 'success', message: 'ok', video_url: refusal },
    { status: 'success', image_url: `data:image/png;base64,${Buffer.from(refusal).toString('base64')}` },
  ]
  vendor.instead = (_request, response) => json(200, answers.shift()!)(response)
  for (let time = 0; time < 2; time++) await expect(vendor.service.submit({ prompt })).rejects.toThrow(refusal)
  // The sentence 排队中 stands where the address belongs, yet the task is queued, so it must go on as
  // a task.
  expect(await vendor.service.submit({ prompt })).toMatchObject({ sync: false, taskId: 'v-1' })
  expect(await vendor.service.query({ taskId: 'v-1' })).toMatchObject({ status: 'failed', error: refusal })
  expect(await vendor.service.query({ taskId: 'v-1' })).toMatchObject({ status: 'failed' })
})

// `ASK_AGAIN` leaves the task alive, `TASK_GONE` gives it up. A 429 or 502 says nothing about the
// task, even with `failed` in its body, and giving up then would lose a paid result.
test.each([
  [json(429, { error: { status: 'failed' } }), ASK_AGAIN],
  [json(502, { status: 'error' }), ASK_AGAIN],
  [(response: ServerResponse) => response.destroy(), ASK_AGAIN],
  [json(404, { error: { message: 'no such task' } }), TASK_GONE],
  [json(400, { reason: 'FieldInvalid', message: 'no such task' }), TASK_GONE],
  [json(200, { output: { task_status: 'UNKNOWN' } }), TASK_GONE],
  [json(200, { code: 1203, message: 'no such task' }), TASK_GONE],
  [json(409, { error: 'conflict' }), ASK_AGAIN],
])('a failed question after a task says whether to ask again: %#', async (reply, code) => {
  await using vendor = await connected('wan')
  vendor.instead = (_request, response) => reply(response)
  await expect(vendor.service.query({ taskId: 't' })).rejects.toMatchObject({ code })
})

test('a result that comes with a number of its own is no task', async () => {
  await using vendor = await connected('custom')
  const answers = [
    { id: 'img-1', data: [{ url: 'http://a/b.png' }] },
    { id: 'v-1', status: 'queued', video_url: 'http://a' },
  ]
  // Each request takes the next answer, so the order of the two submissions below matters.
  vendor.instead = (_request, response) => json(200, answers.shift()!)(response)
  // Without a status the address itself counts as the end, and `img-1` isn't asked after. The
  // second answer also has an address, but says `queued` and stays a task.
  expect(await vendor.service.submit({ prompt })).toMatchObject({ sync: true, imageUrl: 'http://a/b.png' })
  expect(await vendor.service.submit({ prompt })).toMatchObject({ sync: false, taskId: 'v-1' })
})

test('Ark’s picture models are asked for pictures with all references, whatever kind was left in the form', async () => {
  // The kind contradicts the model on purpose: `isArkPicture` has to decide by the model, or the
  // request would go to the task template.
  await using vendor = await connected('ark', { model: 'doubao-seedream-4-0-250828', kind: 'video' })
  const images = ['1.png', '2.png'].map(name => `${vendor.address}/${name}`)
  expect(await vendor.service.submit({ prompt, images })).toMatchObject({ sync: true })
  expect(vendor.requests[0]!.body.image).toEqual(images)
})

const png = resultBytes('inline').toString('base64')
test.each([
  ['ark', { data: [{ b64_json: png }] }],
  ['custom', { data: [{ b64_json: png }] }],
  ['custom', { image_url: `data:image/png;base64,${png}` }],
])('a picture that %s sends inline becomes a file', async (provider, answer) => {
  // For Ark the model has to be one of its picture models, so that `submitArkPicture` runs;
  // `custom` goes through the template.
  const model = provider === 'ark' ? 'doubao-seedream-4-0' : 'gpt-image'
  await using vendor = await connected(provider, { model, kind: 'image' })
  vendor.instead = (_request, response) => json(200, answer)(response)
  const { imageUrl = '' } = (await vendor.service.submit({ prompt })) as { imageUrl?: string }
  // The base64 is replaced by `result:` and 32 hex digits, 39 characters in all.
  expect(imageUrl.length).toBeLessThan(100)
  const { path, name } = await vendor.service.downloadToLocal({ url: imageUrl, targetDir: vendor.folder })
  expect([readFileSync(path), name]).toEqual([resultBytes('inline'), expect.stringMatching(/\.png$/)])
  // The stored bytes are removed once the file is written, so results don't pile up in the record
  // store.
  expect([...vendor.common.records.keys()].filter(key => key.startsWith('media-'))).toEqual([])
  // A page that was ended before it could tell of the file asks once more.
  const again = new VideoModelsService(vendor.common).downloadToLocal({ url: imageUrl, targetDir: vendor.folder })
  // The new service has no memory of the finished download and finds no record either, so it must
  // say that the result is gone instead of trying `result:` as a web address.
  await expect(again).rejects.toMatchObject({ code: TASK_GONE })
})

test('a reference’s address reaches a vendor that takes none as the picture itself', async () => {
  await using vendor = await connected('veo')
  await vendor.service.submit({ prompt, imageUrl: `${vendor.address}/files/web/photo.php` })
  // The address ends in `.php`, so the type can't be taken from its name.
  expect(vendor.requests.at(-1)!.body.instances[0].image).toEqual({
    bytesBase64Encoded: resultBytes('web').toString('base64'),
    mimeType: 'image/png',
  })
  await expect(vendor.service.submit({ prompt, imageUrl: `${vendor.address}/nothing` })).rejects.toThrow(
    '参考图下载不了',
  )
})

test('a reference that is missing or one byte too large is refused before any request', async () => {
  await using vendor = await connected('ark')
  const video = join(vendor.folder, '大.mp4')
  await expect(vendor.service.submit({ prompt, videos: [video] })).rejects.toThrow('参考文件无效：')
  writeFileSync(video, '')
  // Lengthens the empty file to 83,886,081 bytes without writing them, one more than the limit
  // allows. Rounded, that still reads 80.0MB in the message.
  truncateSync(video, 80 * 2 ** 20 + 1)
  await expect(vendor.service.submit({ prompt, videos: [video] })).rejects.toThrow(
    '参考文件过大（80.0MB，超过 80MB 上限）：大.mp4',
  )
  expect(vendor.requests).toEqual([])
})

test('a download replaces no file, stays in its folder, and takes its keys to no other origin', async () => {
  await using vendor = await connected('veo', { tpl: { extraHeaders: { 'X-Token': 'extra' } } })
  await using other = await startVendorServer()
  const fetched = (path: string) =>
    vendor.service.downloadToLocal({ url: vendor.address + path, targetDir: vendor.folder })
  // Both run at once and want the name `v.mp4`. Comparing the content of each returned path shows
  // that neither got the other's bytes.
  const both = await Promise.all([fetched('/veo/files/a/v.mp4'), fetched('/veo/files/b/v.mp4')])
  expect(both.map(({ path }) => readFileSync(path))).toEqual([resultBytes('a'), resultBytes('b')])
  // The listing includes hidden names, so it also proves that no `.part` file was left.
  expect(readdirSync(vendor.folder).sort()).toEqual(['v.mp4', 'v_2.mp4'])

  const redirect = (response: ServerResponse, location: string) => response.writeHead(302, { location }).end()
  // The chain runs from the vendor to the other server and back to the vendor at `/back`, which
  // then answers with a file.
  vendor.instead = ({ url }, response) =>
    url === '/back' ? response.setHeader('content-type', 'video/webm').end('\0') : redirect(response, other.address)
  other.instead = (_request, response) => redirect(response, `${vendor.address}/back`)
  // `CON` is a reserved name on Windows, so a name is made up. A single zero byte matches no
  // signature, which leaves the ending to the declared `video/webm`.
  expect((await fetched('/CON.mp4')).name).toMatch(/^生成-\d+\.webm$/)
  expect((await fetched('/..%2F..%5Cx.mp4')).path).toBe(join(vendor.folder, '..%2F..%5Cx.mp4'))
  // The last download's first request, the first one at the other server, and the last download's
  // return. The keys go out only with the first: once dropped, they stay away even at the vendor's
  // own origin.
  const keys = [vendor.requests.at(-2)!, other.requests[0]!, vendor.requests.at(-1)!].map(({ headers }) => [
    headers['x-goog-api-key'],
    headers['x-token'],
  ])
  expect(keys).toEqual([
    [VENDOR_KEY, 'extra'],
    [undefined, undefined],
    [undefined, undefined],
  ])
})

test('a download carries the headers of the connection that it names, and unnamed only to that one’s vendor', async () => {
  const extraHeaders = { 'X-Token': 'extra', 'content-type': 'text/json' }
  await using vendor = await connected('custom', {
    apiKey: '',
    tpl: { auth: 'none', extraHeaders, downloadNeedsAuth: true },
  })
  await using storage = await startVendorServer()
  // The file lies on another host than the vendor. Naming the connection sends its headers there;
  // an empty id means the active one, whose origin differs, so nothing is sent.
  for (const modelConfigId of [vendor.id, '']) {
    await vendor.service.downloadToLocal({
      url: `${storage.address}/files/a/v.mp4`,
      targetDir: vendor.folder,
      modelConfigId,
    })
  }
  // Whether this submission succeeds doesn't matter; it only puts a request on record whose
  // headers can be compared.
  await vendor.service.submit({ prompt }).catch(() => {})
  const sent = [...storage.requests, ...vendor.requests].map(({ headers }) => [
    headers['x-token'],
    headers['content-type'],
  ])
  // The user's `content-type` describes a request body. It therefore replaces the usual one in the
  // submission, and is left out of downloads, which have no body.
  expect(sent).toEqual([
    ['extra', undefined],
    [undefined, undefined],
    ['extra', 'text/json'],
  ])
})

test('a result is named after what it is, and a page in its place is none', async () => {
  await using vendor = await connected('custom')
  const fetched = (path: string) =>
    vendor.service.downloadToLocal({ url: vendor.address + path, targetDir: vendor.folder })
  // The declared type says nothing and the names mislead, so only the first bytes can tell the two
  // apart: `ftyp` after four bytes is MP4, and a doctype is a page in spite of `.mp4`.
  vendor.instead = ({ url }, response) =>
    response
      .setHeader('content-type', 'application/octet-stream')
      .end(url === '/video' ? '\0\0\0\x20ftypisom' : '<!DOCTYPE html><p>Sign in')
  expect((await fetched('/video')).name).toMatch(/\.mp4$/)
  await expect(fetched('/result.mp4')).rejects.toThrow('网页或报错信息')
  expect(readdirSync(vendor.folder)).toHaveLength(1)
})

// The cases end at different points: before anything is written, after an empty or a wrong file is
// whole, and in the middle of writing. The cleanup in `write` has to cover the last two.
test.each([
  ['图片或视频是空的', (response: ServerResponse) => response.end()],
  ['不是图片或视频：生成中，请稍后', (response: ServerResponse) => response.end('生成中，请稍后')],
  ['重定向次数过多', (response: ServerResponse) => response.writeHead(302, { location: '/again' }).end()],
  ['下载失败（HTTP 206）', (response: ServerResponse) => response.writeHead(206).end('half')],
  ['aborted', (response: ServerResponse) => response.write('half', () => response.destroy()) || true],
  ['下载超时', (response: ServerResponse) => response.write('half') || true],
])('a download that ends in "%s" leaves no file', async (message, reply) => {
  await using vendor = await connected('custom')
  vendor.instead = (_request, response) => reply(response)
  // The server sends a half and then nothing more, so only the idle limit can end this row.
  if (message === '下载超时') idle.ms = 100
  const url = `${vendor.address}/a.mp4`
  await expect(vendor.service.downloadToLocal({ url, targetDir: vendor.folder })).rejects.toThrow(message)
  // Has to be empty of hidden files too, so a forgotten `.part` would fail it.
  expect(readdirSync(vendor.folder)).toEqual([])
})
