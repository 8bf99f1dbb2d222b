import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { memoryCommon } from '../../../../test/support/memory-common'
import { scratchDir } from '../../../../test/support/scratch'
import { resultBytes, startVendorServer, VENDOR_KEY } from '../../../../test/support/vendor-server'
import type { VideoModelInput } from '../../../shared/connections/media'
import { VideoModelsService } from '.'

const idle = vi.hoisted(() => ({ ms: 0 }))
vi.mock('./limits', async original => ({
  ...(await original<object>()),
  get REQUEST_IDLE_MS() {
    return idle.ms
  },
  get DOWNLOAD_IDLE_MS() {
    return idle.ms
  },
}))
beforeEach(() => void Object.assign(idle, { ms: 600_000 }))

async function connected(provider: string, changes: VideoModelInput = {}) {
  const vendor = await startVendorServer()
  const common = memoryCommon()
  const service = new VideoModelsService(common)
  const { id } = service.save({ ...vendor.connection(provider), ...changes }).configs[0]!
  return Object.assign(vendor, { service, common, id, folder: scratchDir() })
}

const prompt = '"引号"\n😀 $& {{model}}'
const bytes = randomBytes(400_001)
const [b64, url] = [bytes.toString('base64'), `data:image/jpeg;base64,${bytes.toString('base64')}`]

test.each([
  [
    'ark',
    {
      content: [
        { type: 'image_url', image_url: { url } },
        { type: 'text', text: prompt },
      ],
      model: 'm-1',
    },
  ],
  ['kling', { model_name: 'm-1', prompt, image: b64, duration: '5', mode: 'std' }],
  ['vidu', { model: 'm-1', prompt, images: [url], duration: 5, resolution: '720p', aspect_ratio: '16:9' }],
  ['wan', { model: 'm-1', input: { prompt, img_url: url }, parameters: { size: '1280*720', duration: 5 } }],
  ['runway', { model: 'm-1', promptImage: url, promptText: prompt, ratio: '1280:720', duration: 5 }],
  [
    'veo',
    {
      instances: [{ prompt, image: { bytesBase64Encoded: b64, mimeType: 'image/jpeg' } }],
      parameters: { aspectRatio: '16:9', durationSeconds: 6, sampleCount: 1 },
    },
  ],
  ['custom', { model: 'm-1', prompt, image: url }],
])('%s gets prompt and picture whole, and its failure is one', async (provider, body) => {
  await using vendor = await connected(provider)
  const picture = join(vendor.folder, '参考.JPG')
  writeFileSync(picture, bytes)
  const submitted = await vendor.service.submit({ prompt, images: [picture] })
  expect(vendor.requests[0]!.body).toEqual(body)
  const ask = () => vendor.service.query({ taskId: submitted.sync ? '' : submitted.taskId })
  expect((await ask()).status).toBe('running')
  vendor.outcome = 'failed'
  expect(await ask()).toMatchObject({ status: 'failed', error: '<b>违规</b>' })
})

test('keys never leave in a list, stay through an edit, and go to no other host; a refusal stores nothing', async () => {
  await using vendor = await connected('kling')
  const { service, id, common } = vendor
  const listed = service.list().configs[0]!
  expect([listed.apiKey, listed.secretKey]).toEqual(['******', '******'])
  service.save({ ...listed, tpl: {}, name: '改名' })
  expect(service.get(id)).toMatchObject({ ...vendor.connection('kling'), name: '改名' })
  const stored = [...common.records.values()]
  for (const [change, message] of [
    [{ baseURL: 'http://other.example' }, '请填写可灵 AccessKey（AK）'],
    [{ tpl: { queryUrl: 'http://other.example/{id}' } }, '请填写可灵 AccessKey（AK）'],
    [{ id: '', apiKey: 'k', secretKey: '' }, '请填写可灵 SecretKey（SK）'],
    [{ tpl: { bodyImage: '{"p": "{{prompt}}"}' } }, '「图生」请求体模板不是合法 JSON：'],
    [{ tpl: { statusMap: '{' } }, '状态映射不是合法 JSON'],
    [{ provider: 'nobody' }, '未知的服务商：nobody'],
  ] satisfies [VideoModelInput, string][]) {
    expect(() => service.save({ ...listed, tpl: {}, ...change })).toThrow(message)
  }
  expect([...common.records.values()]).toEqual(stored)
  await expect(service.submit({ modelConfigId: 'gone', prompt })).rejects.toThrow('请先选择/连接一个视频模型')

  common.scope = 'user'
  expect([service.mergeFromGuest(), service.mergeFromGuest(), service.list().activeId]).toEqual([true, false, id])
})

const json = (status: number, body: object) => (response: ServerResponse) =>
  response.writeHead(status).end(JSON.stringify(body))

test.each([
  [json(401, { message: `no ${VENDOR_KEY}` }), /^字节跳动 · 火山方舟 鉴权失败（HTTP 401）：no \*{6}\n/],
  [json(404, { error: { message: 'not found' } }), /^模型「m-1」不存在或该账号无访问权限（HTTP 404）/],
  [json(200, { id: 'x', error: { code: 'Quota' } }), /^提交失败（HTTP 200 \/ code Quota）：Quota/],
  [(response: ServerResponse) => response.end('<html>'), /^提交失败（HTTP 200）：<html>/],
  [(response: ServerResponse) => response.destroy(), /^提交请求发不出去：/],
  [() => true, /^提交请求发不出去：请求超时\n/],
])('a submission that fails says why: %#', async (reply, message) => {
  await using vendor = await connected('ark')
  vendor.instead = (_request, response) => reply(response)
  if (message.source.includes('请求超时')) idle.ms = 100
  await expect(vendor.service.submit({ prompt })).rejects.toThrow(message)
})

test('a reference that is missing or one byte too large is refused before any request', async () => {
  await using vendor = await connected('ark')
  const video = join(vendor.folder, '大.mp4')
  await expect(vendor.service.submit({ prompt, videos: [video] })).rejects.toThrow('参考文件无效：')
  writeFileSync(video, '')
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
  const both = await Promise.all([fetched('/veo/files/a/v.mp4'), fetched('/veo/files/b/v.mp4')])
  expect(both.map(({ path }) => readFileSync(path))).toEqual([resultBytes('a'), resultBytes('b')])
  expect(readdirSync(vendor.folder).sort()).toEqual(['v.mp4', 'v_2.mp4'])

  const redirect = (response: ServerResponse, location: string) => response.writeHead(302, { location }).end()
  vendor.instead = ({ url }, response) =>
    url === '/back' ? response.setHeader('content-type', 'video/webm').end('x') : redirect(response, other.address)
  other.instead = (_request, response) => redirect(response, `${vendor.address}/back`)
  expect((await fetched('/CON.mp4')).name).toMatch(/^生成-\d+\.webm$/)
  expect((await fetched('/..%2F..%5Cx.mp4')).path).toBe(join(vendor.folder, '..%2F..%5Cx.mp4'))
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
  for (const modelConfigId of [vendor.id, '']) {
    await vendor.service.downloadToLocal({
      url: `${storage.address}/files/a/v.mp4`,
      targetDir: vendor.folder,
      modelConfigId,
    })
  }
  await vendor.service.submit({ prompt }).catch(() => {})
  const sent = [...storage.requests, ...vendor.requests].map(({ headers }) => [
    headers['x-token'],
    headers['content-type'],
  ])
  expect(sent).toEqual([
    ['extra', undefined],
    [undefined, undefined],
    ['extra', 'text/json'],
  ])
})

test.each([
  ['重定向次数过多', (response: ServerResponse) => response.writeHead(302, { location: '/again' }).end()],
  ['下载失败（HTTP 206）', (response: ServerResponse) => response.writeHead(206).end('half')],
  ['aborted', (response: ServerResponse) => response.write('half', () => response.destroy()) || true],
  ['下载超时', (response: ServerResponse) => response.write('half') || true],
])('a download that ends in "%s" leaves no file', async (message, reply) => {
  await using vendor = await connected('custom')
  vendor.instead = (_request, response) => reply(response)
  if (message === '下载超时') idle.ms = 100
  const url = `${vendor.address}/a.mp4`
  await expect(vendor.service.downloadToLocal({ url, targetDir: vendor.folder })).rejects.toThrow(message)
  expect(readdirSync(vendor.folder)).toEqual([])
})
