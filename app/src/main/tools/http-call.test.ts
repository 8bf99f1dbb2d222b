import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { serve } from '../../../test/support/external'
import { toolRegistry } from '../../../test/support/tools'
import type { HttpBinding, ToolValues } from '../../shared/tools'

const echo: RequestListener = (request, response) =>
  void text(request).then(body => response.end(`${request.method} ${request.url} ${body}`.trim()))

async function call(listener: RequestListener, http: Partial<HttpBinding>, values: ToolValues = {}, timeoutMs = 0) {
  const { tools, add } = toolRegistry()
  const params = [{ name: 'user_id', orig: 'user-id' }]
  const tool = add({ runtime: 'http', params, timeoutMs, http: { baseUrl: await serve(listener), ...http } })
  return tools.invoke(tool.id, values)
}

const FORM = { 'content-type': 'application/x-www-form-urlencoded' }

test.each<[Partial<HttpBinding>, ToolValues, string]>([
  [{ path: '/items/{id}' }, { id: 'a b/c', q: false, none: '' }, 'GET /items/a%20b%2Fc?q=false'],
  [{ path: '/a?n={n}{constructor}' }, { user_id: 5, n: '..', list: [1] }, 'GET /a?n=..&list=%5B1%5D&user-id=5'],
  [{ path: '/{user-id}/{user_id}' }, { user_id: 5 }, 'GET /5/5'],
  [{ method: 'POST' }, {}, 'POST / {}'],
  [
    { method: 'PATCH', bodyTemplate: '{"a":"{a}","b":{b}}' },
    { a: '钢"\n$&', b: { c: 1 } },
    'PATCH / {"a":"钢\\"\\n$&","b":{"c":1}}',
  ],
  [{ method: 'POST', headers: FORM, bodyTemplate: 'a={a}' }, { a: '钢&' }, 'POST / a=%E9%92%A2%26'],
  [{ path: '/a/{id}/b' }, { id: '..' }, '路径参数不能是 . 或 ..，请求没有发出'],
  [{ method: 'DELETE', path: '/a/{id}' }, {}, '路径参数 id 不能为空，请求没有发出'],
])('%j with %j', async (http, values, expected) => {
  const { result, error } = await call(echo, http, values)
  expect(result ?? error).toBe(expected)
})

test.each([
  ['data.items.0', null],
  [' data. .items.length', 1],
  ['data.none', { data: { items: [null] } }],
])('the result at %s', async (resultPath, result) => {
  const outcome = await call((_, response) => response.end('{"data":{"items":[null]}}'), { resultPath })
  expect(outcome).toMatchObject({ success: true, result, bytes: 25 })
})

test.each<[string, RequestListener, string]>([
  ['a redirect', (_, response) => response.writeHead(302, { location: '/other' }).end(), '接口返回 HTTP 302'],
  ['a stall', (_, response) => response.write('{'), '接口调用超时（1 秒）'],
  ['a cut', (_, response) => response.write('{', () => response.destroy()), '接口调用失败：回复没传完，连接就中断了'],
])('%s fails with its reason', async (what, listener, error) => {
  expect(await call(listener, {}, {}, what === 'a stall' ? 1000 : 0)).toMatchObject({ success: false, error })
})

test('a service that repeats the tool’s own keys doesn’t give them away', async () => {
  const http = { method: 'POST', path: '/a?key=abcd1234', bodyTemplate: '{"token":"efgh5678","q":"{q}"}' } as const
  const { result } = await call(echo, http, { q: '钢筋-20261227' })
  expect(result).toBe('POST /a?key=*** {"token":"***","q":"钢筋-20261227"}')
})

test('a stop closes the request', async () => {
  const { tools, add } = toolRegistry()
  const stop = new AbortController()
  const closed = vi.fn()
  const baseUrl = await serve((_, response) => {
    response.on('close', closed)
    stop.abort()
  })
  const { error } = await tools.invoke(add({ runtime: 'http', http: { baseUrl } }).id, {}, { signal: stop.signal })
  expect(error).toBe('工具调用已被停止')
  await vi.waitFor(() => expect(closed).toHaveBeenCalled())
})

const ref = (to: string) => ({ $ref: `#/${to}` })
const SHARED = {
  Id: { name: 'pet-id', in: 'path', required: true, schema: ref('x/Number') },
  Number: { type: 'integer' },
  Named: { required: ['姓名'], properties: { 姓名: {}, 年龄: ref('x/Number') } },
  Pet: { allOf: [ref('x/Named'), ref('x/Pet'), { properties: { mother: ref('x/Pet') } }] },
  Body: { content: { 'application/json': { schema: ref('x/Pet') } } },
  Circle: ref('x/Circle'),
}

test.each([
  ['OpenAPI 3', (url: URL) => ({ servers: [{ url: `${url}v1` }] }), { requestBody: ref('x/Body') }],
  [
    'Swagger 2',
    (url: URL) => ({ host: url.host, basePath: '/v1' }),
    { parameters: [{ name: 'body', in: 'body', schema: ref('x/Pet') }] },
  ],
])('the operations of %s reach their server', async (_kind, head, withBody) => {
  const { tools } = toolRegistry()
  const parameters = [ref('x/Id'), ref('x/Circle'), { $ref: 'http://127.0.0.1:9/other' }]
  const item = { parameters, get: {}, post: withBody, put: withBody, delete: {}, patch: withBody }
  const document = { ...head(new URL(await serve(echo))), x: SHARED, paths: { '/pets/{pet-id}': item } }
  const { baseUrl, ops } = tools.parseOpenApi(JSON.stringify(document))
  const imported = ops.map(operation => tools.importFromOpenApi({ ...operation, baseUrl }))
  expect(imported[2]!.params.map(({ name, type, required }) => `${name} ${type} ${required}`).sort()).toEqual([
    '_ string true',
    '_2 number false',
    'mother object false',
    'pet_id number true',
  ])
  const values = (index: number) => (index % 3 === 0 ? { pet_id: 7 } : { pet_id: 7, _: '旺财', _2: 3 })
  const outcomes = await Promise.all(imported.map((tool, index) => tools.invoke(tool, values(index))))
  expect(
    outcomes
      .map(({ result }) => String(result).split(' '))
      .map(([method, url, body]) => [method, url, JSON.parse(body ?? 'null')]),
  ).toEqual(
    ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'].map((method, index) => [
      method,
      '/v1/pets/7',
      index % 3 === 0 ? null : { 'pet-id': 7, 姓名: '旺财', 年龄: 3 },
    ]),
  )
})
