/*
 * Runs HTTP tools against small servers on this machine and compares what arrives there, or what
 * the caller gets back, with what is expected. Mostly `call` registers a tool and invokes it once,
 * with a listener in the part of the service; `echo` answers with the request itself, so that the
 * result shows what was sent. Where a test needs parameters of its own, a stop signal or several
 * tools, it takes `toolRegistry` directly. Listeners often note requests in an array, which also
 * proves that nothing was sent.
 */
import { readFileSync, rmSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { buffer, text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { serve } from '../../../test/support/external'
import { freePort } from '../../../test/support/free-port'
import { toolRegistry } from '../../../test/support/tools'
import type { HttpBinding, ToolValues } from '../../shared/tools'

/**
 * Answers once the whole body has been read. Without a body the line would end with a space, which
 * `trim` takes away.
 */
const echo: RequestListener = (request, response) =>
  void text(request).then(body => response.end(`${request.method} ${request.url} ${body}`.trim()))

/**
 * `http` is spread after `baseUrl`, so a test can put another address in its place. The one
 * parameter is `user_id` to the caller and `user-id` to the service.
 */
async function call(
  listener: RequestListener,
  http: Partial<HttpBinding> = {},
  values: ToolValues = {},
  timeoutMs = 0,
) {
  const { tools, add } = toolRegistry()
  const params = [{ name: 'user_id', orig: 'user-id' }]
  const tool = add({ runtime: 'http', params, timeoutMs, http: { baseUrl: await serve(listener), ...http } })
  return tools.invoke(tool.id, values)
}

// A path of `/` adds nothing to an address that has a path. Otherwise the slashes where the two
// meet become one, and a slash at the very end stays, since a service may tell both addresses
// apart.
test.each([
  ['/hook/a1', '/', 'GET /hook/a1?q=1'],
  ['/hook/a1/', '/', 'GET /hook/a1/?q=1'],
  ['/hook/a1', '/x/', 'GET /hook/a1/x/?q=1'],
  ['/hook/a1/', '/x', 'GET /hook/a1/x?q=1'],
  ['', '/', 'GET /?q=1'],
])('an address that ends with %s is called with the path %s as it is', async (base, path, expected) => {
  // The address has to be known before `base` can be joined to it, hence a second server; the one
  // that `call` starts gets no request.
  const { result } = await call(echo, { baseUrl: (await serve(echo)) + base, path }, { q: 1 })
  expect(result).toBe(expected)
})

const FORM = { 'content-type': 'application/x-www-form-urlencoded' }
/**
 * Written as it is, it would close its element, open a second one and end an attribute. In an
 * attribute its quote has to become `&#34;`, between tags it may stay.
 */
const TRAP = '5</a><a>"9&'

// What a placeholder has used isn't sent again in the query, whichever of its two names stands
// there, and an empty value is left out. `$&` would bring back the placeholder if the value were
// used as a replacement pattern. Outside of quotes `5` becomes a number, but `1,"n":9` is no JSON
// value and gets quotes. `<]]>` is written in three ways: the plain section is split, the section
// with a document escapes once, and the escaped document escapes twice.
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
  [{ method: 'POST', bodyTemplate: '{"n":{n},"a":{a}}' }, { n: '5', a: '1,"n":9' }, 'POST / {"n":5,"a":"1,\\"n\\":9"}'],
  [
    { method: 'POST', bodyTemplate: '<r b="{x}"><a>{x}</a>{none}</r>' },
    { x: TRAP },
    'POST / <r b="5&lt;/a&gt;&lt;a&gt;&#34;9&amp;"><a>5&lt;/a&gt;&lt;a&gt;"9&amp;</a></r>',
  ],
  [
    {
      method: 'POST',
      bodyTemplate: '<a><![CDATA[{x}]]></a><b><![CDATA[<a>{x}</a>]]></b><c>&lt;a&gt;{x}&lt;/a&gt;</c>',
    },
    { x: '<]]>' },
    'POST / <a><![CDATA[<]]]]><![CDATA[>]]></a><b><![CDATA[<a>&lt;]]&gt;</a>]]></b><c>&lt;a&gt;&amp;lt;]]&amp;gt;&lt;/a&gt;</c>',
  ],
  [{ path: '/a/{id}/b' }, { id: '..' }, '路径参数不能是 . 或 ..，请求没有发出'],
  [{ method: 'POST', path: '/a/{id}/b' }, {}, '路径参数 id 不能为空，请求没有发出'],
  [{ method: 'DELETE', path: '/a/{id}' }, {}, '路径参数 id 不能为空，请求没有发出'],
])('%j with %j', async (http, values, expected) => {
  // A call that is held back has no result, so its error is compared. Had it been sent, the echo
  // would stand here instead.
  const { result, error } = await call(echo, http, values)
  expect(result ?? error).toBe(expected)
})

// Steps are trimmed and blank ones skipped, and a number picks from a list. A `null` at the end of
// the path was found and is the result; only a missing step brings the whole answer with a note.
test.each([
  ['data.items.0', null],
  [' data. .items.length', 1],
  ['data.none', { data: { items: [null] } }, '没有「data.none」这一层'],
])('the result at %s', async (resultPath, result, note = '') => {
  const outcome = await call((_, response) => response.end('{"data":{"items":[null]}}'), { resultPath })
  expect(outcome).toMatchObject({ success: true, result, bytes: 25 })
  if (note) expect(outcome.note).toContain(note)
})

// A number other than 0 in `code` refuses, while `success` of 0 beside `failed` of 0 is a count
// and no refusal. With code 0 and empty data the message isn't a refusal but reaches the caller in
// the note, which quotes the whole answer.
test.each([
  ['{"ok":false,"message":"余额不足","data":null}', '余额不足', ''],
  ['{"code":500,"msg":"余额不足","data":{}}', '余额不足', ''],
  ['{"success":0,"msg":"余额不足","data":{}}', '余额不足', ''],
  ['{"success":0,"failed":0,"data":{}}', '', ''],
  ['{"code":1001,"msg":"余额不足","data":null}', '余额不足', ''],
  ['{"code":0,"msg":"没有这张单","data":null}', '', '没有这张单'],
  ['{"code":0,"msg":"成功","data":{"ok":1}}', '', ''],
])('of %s more is read than the part that was chosen', async (answer, refusal, note) => {
  const outcome = await call((_, response) => response.end(answer), { resultPath: 'data' })
  expect(outcome.refusal?.reason ?? '').toBe(refusal)
  // A row with an empty `note` demands nothing here, because any text contains the empty one.
  expect(outcome.note ?? '').toContain(note)
})

/** What the service gets, as bytes. */
async function bytesSent(http: Partial<HttpBinding>, values: ToolValues) {
  let bytes: Buffer | undefined
  const { error } = await call(
    async (request, response) => {
      // Set before the answer ends, so it is there when `call` returns. If no request came it is
      // still undefined, and the error takes its place.
      bytes = await buffer(request)
      response.end()
    },
    { method: 'POST', ...http },
    values,
  )
  return bytes ?? error
}

// GBK has no `𠮷`. XML can write it as the reference 134071 and JSON as two escapes, but plain text
// has no such way and isn't sent. Without a charset in the header the XML declaration decides. A
// form turns the GBK bytes into percent signs and digits, so its body reads the same as UTF-8.
test.each([
  [{ 'content-type': 'text/xml; charset=GBK' }, '<a>{x}</a>', '水泵𠮷', 'gbk', '<a>水泵&#134071;</a>'],
  [
    {},
    '<?xml version="1.0" encoding="gb2312"?><a>{x}</a>',
    '水泵',
    'gbk',
    '<?xml version="1.0" encoding="gb2312"?><a>水泵</a>',
  ],
  [{ 'content-type': 'application/json; charset=GBK' }, '', '水泵𠮷', 'gbk', '{"x":"水泵\\ud842\\udfb7"}'],
  [{ 'content-type': `${FORM['content-type']}; charset=gbk` }, 'x={x}', '水泵', 'utf-8', 'x=%CB%AE%B1%C3'],
  [{ 'content-type': 'text/plain; charset=big5' }, '{x}', '水泵', 'big5', '水泵'],
  [{ 'content-type': 'text/plain; charset=GBK' }, '{x}', '𠮷', '', '内容里有 gbk 编码写不出的字，请求没有发出'],
])('a body of the type %j is sent in its encoding', async (headers, bodyTemplate, x, encoding, text) => {
  const sent = await bytesSent({ headers, bodyTemplate }, { x })
  // A string is the error of a call that wasn't sent; the last row's empty encoding is therefore
  // not used.
  expect(typeof sent === 'string' ? sent : new TextDecoder(encoding).decode(sent)).toBe(text)
})

// After 307 and 308 the same method and body go to the new address. After 301 to 303 a POST isn't
// repeated: its caller learns the address, and that the call may have been carried out.
test.each([301, 302, 303, 307, 308])('a call that is answered with %i', async status => {
  const seen: string[] = []
  const listener: RequestListener = async (request, response) => {
    seen.push(`${request.method} ${request.url} ${await text(request)}`)
    if (request.url === '/') response.writeHead(status, { location: '/orders/?a=1' }).end()
    else response.end('"收到"')
  }
  const outcome = await call(listener, { method: 'POST' }, { n: 1 })
  if (status > 303) {
    expect([outcome.result, seen]).toEqual(['收到', ['POST / {"n":1}', 'POST /orders/?a=1 {"n":1}']])
  } else {
    expect(outcome.error).toMatch(/指向 http.*\/orders\/\?a=1。.*可能已经执行/)
    // Exactly one request: following the redirect, even as a GET, would have added a second.
    expect(seen.length).toBe(1)
  }
})

test('a question gets its answer where the service wants a slash at the end of the address', async () => {
  const path = '/stock?kind=%E6%B0%B4%E6%B3%B5'
  // `/stock?kind=…` is sent to `/stock/?kind=…`, the same address but for its slash, and that is
  // followed. `/moved?a=1` is sent to `/moved/moved?a=1`, which is another one, so the status
  // comes back as an error.
  const listener: RequestListener = ({ url }, response) => {
    if (url?.startsWith('/stock/?')) response.end('7')
    else response.writeHead(301, { location: url?.replace('?', url.includes('moved') ? '/moved?' : '/?') }).end()
  }
  expect((await call(listener, { path })).result).toBe(7)
  expect((await call(listener, { path: '/moved?a=1' })).error).toContain('接口返回 HTTP 301')
})

test('a call that lacks what it needs doesn’t leave, whatever the way to run it', async () => {
  const { tools, add, addScript } = toolRegistry()
  const asked: string[] = []
  const baseUrl = await serve((request, response) => {
    asked.push(`${request.method} ${request.url}`)
    response.end()
  })
  // `p2` can be given under either name, and a message shows both. `kind` has a default, so it
  // isn't reported as missing.
  const params = [
    { name: 'order', required: true },
    { name: 'p2', orig: '客户', required: true },
    { name: 'kind', required: true, default: '普通' },
  ]
  const deletion = add({ runtime: 'http', params, http: { baseUrl, method: 'DELETE', path: '/orders' } })
  const several = add({
    runtime: 'http',
    params: [{ name: 'orders', type: 'array', required: true }],
    http: { baseUrl, method: 'DELETE', path: '/orders' },
  })
  const order = add({ runtime: 'http', params, http: { baseUrl, method: 'POST', path: '/orders' } })
  const script = addScript('return params', { params })
  const errorOf = async (id: string, values: ToolValues) => (await tools.invoke(id, values)).error
  // For a deletion a blank text counts as missing. The value under `客户` is taken for `p2`, so only
  // `order` is named.
  expect(await errorOf(deletion.id, { order: ' ', 客户: '甲' })).toBe('缺少必填参数：order。这次调用没有发出')
  // A list counts as missing when it is empty, when it is written as a text, and when it holds
  // only blanks.
  for (const orders of [[], '[]', '[" "]'])
    expect(await errorOf(several.id, { orders })).toContain('缺少必填参数：orders')
  // Unlike in the deletion, an empty `order` passes in a POST, where a service may be told that
  // something is empty. `null` doesn't.
  expect(await errorOf(order.id, { order: '', p2: null })).toBe('缺少必填参数：p2（客户）。这次调用没有发出')
  expect(await errorOf(script.id, {})).toBe('缺少必填参数：order、p2（客户）。这次调用没有发出')
  expect(asked).toEqual([])
  await tools.invoke(deletion.id, { order: '7', p2: '甲' })
  // The one complete call is the only request noted: the default was filled in, and `p2` left
  // under its outside name.
  expect(decodeURI(asked.join())).toBe('DELETE /orders?order=7&kind=普通&客户=甲')
})

// An empty filter would drop out of the query, and the deletion would reach further than the model
// meant. The same goes for a name that the tool doesn't have, such as `state`, and for one empty
// filter beside a filled one. A 0 is a value and is sent. Where the address itself names one
// thing, as `/orders/7` does, an empty filter can't widen it.
test.each<[path: string, given: ToolValues, sent: string]>([
  ['/orders', { status: '' }, ''],
  ['/orders', { status: null, force: true }, ''],
  ['/orders', { 状态: ' ' }, ''],
  ['/orders', { ids: '[]' }, ''],
  ['/orders?status={status}', { status: '' }, ''],
  ['/orders', { status: '作废', ids: [] }, ''],
  ['/orders', { state: '作废' }, ''],
  // Whoever means all says nothing, and one thing stays one thing.
  ['/orders', {}, '/orders'],
  ['/orders', { status: 0 }, '/orders?状态=0'],
  ['/orders/{id}', { id: 7, status: '' }, '/orders/7'],
  ['/orders/{id}.json', { id: 7, status: '' }, '/orders/7.json'],
  ['/seats/15', { status: '' }, '/seats/15'],
])('a model’s deletion at %s with %j leaves only as wide as it was meant', async (path, given, sent) => {
  const { tools, add } = toolRegistry()
  const asked: string[] = []
  const baseUrl = await serve(({ url = '' }, response) => {
    asked.push(decodeURI(url))
    response.end()
  })
  const params = [{ name: 'status', orig: '状态' }, { name: 'ids', type: 'array' as const }, { name: 'id' }]
  const tool = add({ runtime: 'http', params, http: { baseUrl, method: 'DELETE', path } })
  const { success, error = '' } = await tools.invoke(tool.id, given, { source: 'agent' })
  // Has to come before `tools.test` below, whose request would be noted in `asked` as well.
  expect([success, asked]).toEqual(sent ? [true, [sent]] : [false, []])
  expect(error).toContain(sent ? '' : '删除的会比想要的多')
  // A person who tries it sees the empty field.
  expect((await tools.test(tool.id, given)).ok).toBe(true)
})

// The redirect leads to another path, so even a question doesn't follow it. The stalled answer is
// begun but not ended, and only the limit of 1000 ms ends the call.
test.each<[string, RequestListener, string]>([
  ['a redirect', (_, response) => response.writeHead(302, { location: '/other' }).end(), '接口返回 HTTP 302'],
  ['a stall', (_, response) => response.write('{'), '接口调用超时（1 秒）'],
  ['a cut', (_, response) => response.write('{', () => response.destroy()), '接口调用失败：回复没传完，连接就中断了'],
])('%s fails with its reason', async (what, listener, error) => {
  expect(await call(listener, {}, {}, what === 'a stall' ? 1000 : 0)).toMatchObject({ success: false, error })
})

// The error holds the status alone; the service's own words stand beside it in `body`.
test('what a service says of its refusal is handed on', async () => {
  const outcome = await call((_, response) => response.writeHead(404).end('没有这张单'))
  expect(outcome).toMatchObject({ success: false, status: 404, body: '没有这张单', error: '接口返回 HTTP 404' })
})

// The echo brings back both keys, one from the address and one from the body. The value of `q`
// looks much like a number to hide, but belongs to the caller and stays readable.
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
    // Listens before the stop, so that the end can't be missed. The stop comes from inside the
    // listener, when the request has surely arrived, and no answer is sent that could end it
    // otherwise.
    response.on('close', closed)
    stop.abort()
  })
  const { error } = await tools.invoke(add({ runtime: 'http', http: { baseUrl } }).id, {}, { signal: stop.signal })
  expect(error).toBe('工具调用已被停止')
  // The server may notice the closed connection later than the caller gets its error, so this
  // waits.
  await vi.waitFor(() => expect(closed).toHaveBeenCalled())
})

// Doubt remains where a call that changes something got no full answer, or a 504 from a gateway. A
// 400 is the service's own decision, and a question changes nothing, however it ends.
test.each<[string, Partial<HttpBinding>, RequestListener, boolean]>([
  ['a cut answer', { method: 'POST' }, (_, response) => response.write('{', () => response.destroy()), true],
  ['no answer', { method: 'DELETE' }, request => request.socket.destroy(), true],
  ['a gateway that has lost it', { method: 'POST' }, (_, response) => response.writeHead(504).end(), true],
  ['a refusal', { method: 'POST' }, (_, response) => response.writeHead(400).end(), false],
  ['no answer to a question', {}, request => request.socket.destroy(), false],
])('%s: whether the call may have been carried out', async (_what, http, listener, mayBeDone) => {
  const { error } = await call(listener, http)
  // Without an error this would compare undefined and fail, so each row also proves that the call
  // has failed.
  expect(error?.includes('可能已经执行')).toBe(mayBeDone)
})

test('where nobody listens nothing was carried out', async () => {
  const { tools, add } = toolRegistry()
  const baseUrl = `http://127.0.0.1:${await freePort()}`
  const { error } = await tools.invoke(add({ runtime: 'http', http: { baseUrl, method: 'POST' } }).id)
  // The pattern is bound to the end of the text: a hint that the call may have been carried out
  // would break it.
  expect(error).toMatch(/^接口调用失败：connect ECONNREFUSED [\d.:]+$/)
})

test('long numbers, GBK and files arrive as they were sent', async () => {
  const answer = (type: string, body: string | Buffer, headers = {}) =>
    call((_, response) => response.writeHead(200, { 'content-type': type, ...headers }).end(body))
  // The number is above 2^53, where a plain parse would round its last digits, so it arrives as a
  // text. `1.50` loses nothing as a number.
  const json = '{"id":1745678901234567891,"n":1.50}'
  expect((await answer('application/json', json)).result).toEqual({ id: '1745678901234567891', n: 1.5 })
  expect((await answer('text/plain; charset=GBK', Buffer.from('b8d6bdee', 'hex'))).result).toBe('钢筋')
  // These bytes aren't valid UTF-8: read as a text and written again, they would come out changed.
  const bytes = Buffer.from([0xff, 0, 0x80, 0xd8])
  // The encoded name holds a slash, `%2F`, which becomes `_` so that it can't name a folder. The
  // pattern below also accepts a number after the name.
  const disposition = { 'content-disposition': "attachment; filename*=UTF-8''%E8%AE%A2%E5%8D%95%2F1.xlsx" }
  const { result, path } = await answer('application/octet-stream', bytes, disposition)
  expect(result).toMatchObject({ path, bytes: 4 })
  expect(path).toMatch(/订单_1(_\d+)?\.xlsx$/)
  expect(readFileSync(path!)).toEqual(bytes)
  rmSync(path!)
})

test.each([
  ['GET', '分几次取'],
  ['POST', '已经执行'],
] as const)('of an answer to a %s that is too big nothing is handed on', async (method, said) => {
  // Spaces fill it up to 5,000,000 bytes, more than the 4,194,304 allowed.
  const outcome = await call((_, response) => response.end('[1'.padEnd(5_000_000)), { method })
  expect([outcome.success, outcome.result]).toEqual([false, undefined])
  // The message for a GET names the size first and then the advice, the one for a POST says first
  // that it was carried out; hence both orders.
  expect(outcome.error).toMatch(new RegExp(`超过 4 MB.*${said}|${said}.*超过 4 MB`))
})
