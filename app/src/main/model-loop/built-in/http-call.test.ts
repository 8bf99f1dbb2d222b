/*
 * Runs execHttpCall against local servers and checks both what reaches them and what the caller
 * gets back. Several tests use a server that answers with the request it received, its parts
 * joined by bars, so that one string shows method, address, key, content type and body. Others
 * send chosen statuses, bytes, redirects or no answer at all, to reach the paths for decoding,
 * saving, cutting and failing.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { buffer, text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { serve } from '../../../../test/support/external'
import { freePort } from '../../../../test/support/free-port'
import { scratchDir } from '../../../../test/support/scratch'
import { execHttpCall } from './http-call'

const headers = { 'X-Key': 'k' }

/** Tells what has arrived; `/to/ADDRESS` redirects. */
const mirror = () =>
  serve(async (request, response) => {
    const { method, url = '', headers } = request
    // Cutting four characters drops "/to/": "/to//here" leads to "/here" on the same server, while
    // a whole address after it leads to another. A 307 asks the client to repeat method and body.
    if (url.startsWith('/to/')) response.writeHead(307, { location: url.slice(4) }).end()
    else
      response.end([method, decodeURI(url), headers['x-key'], headers['content-type'], await text(request)].join('|'))
  })

// A GET drops its body, and without a body no content type is set, hence the two empty fields at
// the end of the first row.
test.each([
  [{ path: 'search?q=钢筋', body: { a: 1 } }, 'GET|/search?q=钢筋|k||'],
  [{ method: 'post', body: { a: '甲' } }, 'POST|/|k|application/json|{"a":"甲"}'],
  [{ method: 'PUT', path: '/7', body: { a: 1 } }, 'PUT|/7|k|application/json|{"a":1}'],
  [{ method: 'POST', path: '/to//here', body: 'x' }, 'POST|/here|k|application/json|x'],
])('%j arrives', async (args, response) => {
  expect(await execHttpCall({ baseUrl: await mirror(), headers }, args)).toMatchObject({ success: true, response })
})

test('a whole address is taken for its path, and one of another service isn’t called', async () => {
  const [baseUrl, other] = [`${await mirror()}/api`, await mirror()]
  const call = (path: string) => execHttpCall({ baseUrl }, { path })
  expect((await call(`${baseUrl}/orders?n=1`)).response).toBe('GET|/api/orders?n=1|||')
  // The second address starts with the base too, but goes on with "s" instead of a slash, a
  // question mark or the end, so it counts as another service.
  for (const path of [`${other}/orders`, `${baseUrl}s/orders`]) {
    expect(await call(path)).toMatchObject({ success: false, error: expect.stringContaining('没有调用') })
  }
})

// A lone slash, also one before a query, is dropped before the path is joined to the base; "/v2/"
// keeps both of its slashes.
test.each([
  ['/', '/graphql', '/graphql/'],
  ['', '/graphql', '/graphql/'],
  ['?q=1', '/graphql?q=1', '/graphql/?q=1'],
  ['/?q=1', '/graphql?q=1', '/graphql/?q=1'],
  ['/v2/', '/graphql/v2/', '/graphql/v2/'],
])('a service that is one address is called there as it stands for %j', async (path, called, calledWithSlash) => {
  const base = await mirror()
  expect((await execHttpCall({ baseUrl: `${base}/graphql` }, { path })).response).toBe(`GET|${called}|||`)
  expect((await execHttpCall({ baseUrl: `${base}/graphql/` }, { path })).response).toBe(`GET|${calledWithSlash}|||`)
  // Who writes out the slash means it.
  const whole = await execHttpCall({ baseUrl: `${base}/graphql` }, { path: `${base}/graphql/` })
  expect(whole.response).toBe('GET|/graphql/|||')
})

// A filter with an empty or blank value, in the query or the body, stops a deletion, even beside
// one that is filled. "force" without an equals sign isn't looked at, and a path that names a
// single item, such as "/seats/15", skips the check; "/v2" doesn't pass for one.
test.each<[path: string, isSent: boolean, body?: object]>([
  ['/orders?status=', false],
  ['/orders?status=%20', false],
  ['/orders?status=&force=1', false],
  ['/v2?status=', false],
  ['/orders', false, { ids: [] }],
  ['/orders?status=paid', true],
  ['/orders?force', true],
  ['/orders', true],
  ['/seats/15?status=', true],
  ['/seats/15.json?status=', true],
  ['/seats/a4f8-77?status=', true],
])('a deletion at %s leaves only as wide as it was meant', async (path, isSent, body) => {
  const { success, error = '' } = await execHttpCall({ baseUrl: await mirror() }, { method: 'delete', path, body })
  expect([success, error.includes('删除的会比想要的多')]).toEqual([isSent, !isSent])
})

/** "钢筋𠀀"; its last character is one that only the successor of GBK has. */
const IN_GBK = Buffer.from('b8d6bdee95328236', 'hex')

// The bytes of "小时" are well-formed UTF-8 as well, so there the declared charset has to decide.
// The two ISO-8859-1 rows pull the other way: UTF-8 under that label is still read as UTF-8, but
// the single byte for "é" is not valid UTF-8 and is read by the label.
test.each([
  ['application/json; charset=GBK', IN_GBK, '钢筋𠀀'],
  ['text/html;charset="gb2312"', IN_GBK, '钢筋𠀀'],
  ['text/plain', IN_GBK, '钢筋𠀀'],
  ['text/plain; charset=gbk', Buffer.from('d0a1cab1', 'hex'), '小时'],
  ['text/plain; charset=utf-16le', Buffer.from('\ufeff钢筋', 'utf16le'), '钢筋'],
  ['text/plain; charset=ISO-8859-1', Buffer.from('钢筋'), '钢筋'],
  ['text/plain; charset=ISO-8859-1', Buffer.from('béton', 'latin1'), 'béton'],
  ['text/plain; charset=unheard-of', Buffer.from('钢筋'), '钢筋'],
])('an answer of the type %s is read in its encoding', async (type, bytes, text) => {
  const baseUrl = await serve((_request, response) => void response.writeHead(200, { 'content-type': type }).end(bytes))
  expect((await execHttpCall({ baseUrl }, {})).response).toBe(text)
})

test('a body goes out in the encoding that is declared for it, and a file that comes back is saved', async () => {
  const baseUrl = await serve(async (request, response) => {
    response.writeHead(200, { 'content-type': 'application/pdf' }).end(await buffer(request))
  })
  const service = { baseUrl, headers: { 'Content-Type': 'text/plain; charset=gbk' } }
  const call = { method: 'POST', path: '/清单.pdf', body: '钢筋' }
  const answer = await execHttpCall(service, call, { folder: scratchDir() })
  expect(answer).toMatchObject({ success: true, path: expect.stringMatching(/清单\.pdf$/) })
  // Two bytes for each character show GBK; in UTF-8 the same text would take six bytes.
  expect(readFileSync(answer.path!).toString('hex')).toBe('b8d6bdee')
})

test('the headers do not follow to another origin', async () => {
  // The second mirror listens on a port of its own, which makes it another origin.
  const result = await execHttpCall({ baseUrl: await mirror(), headers }, { path: `/to/${await mirror()}/there` })
  expect(result.response).toBe('GET|/there|||')
})

test.each([301, 302, 303, 307, 308])('what changes something is not taken for done after a %i', async status => {
  const other = await mirror()
  const seen: string[] = []
  const baseUrl = await serve(async (request, response) => {
    seen.push([request.method, request.url, request.headers['x-key'], await text(request)].join('|'))
    if (request.url === '/new') return response.end('好')
    return response.writeHead(status, { location: request.url === '/here' ? '/new' : `${other}/there` }).end()
  })
  const post = (path: string) => execHttpCall({ baseUrl, headers }, { method: 'POST', path, body: 'x' })
  const [here, away] = [await post('/here'), await post('/away')]
  // After 301, 302 or 303 a client may go on with a GET, so the POST could already have taken
  // effect and is reported that way. 307 and 308 ask for the same request again, which is repeated
  // only within the origin.
  const wasTaken = status < 307
  const mayBeDone = expect.stringMatching(/指向 http.*（HTTP 30\d）。.*可能已经执行/)
  expect(here).toMatchObject(
    wasTaken ? { success: false, status, error: mayBeDone } : { success: true, response: '好' },
  )
  expect(away).toMatchObject({
    success: false,
    error: wasTaken ? mayBeDone : expect.stringMatching(/there 提交.*没有转过去$/),
  })
  // The key and body sent to "/away" never go on to the other server, whatever the status.
  expect(seen).toEqual(['POST|/here|k|x', ...(wasTaken ? [] : ['POST|/new|k|x']), 'POST|/away|k|x'])
})

// A 200 whose JSON says "ok": false fails with the service's own message. In the last row the
// socket ends before the final chunk, so the status has arrived but the body is incomplete.
test.each<[string, (response: ServerResponse) => unknown, object]>([
  ['404', response => response.writeHead(404).end('无'), { status: 404, response: '无' }],
  ['a refusal', response => response.end('{"ok":false,"message":"余额不足"}'), { status: 200, error: '余额不足' }],
  [
    'an answer that breaks off',
    response => response.write('半', () => response.socket?.end()),
    { error: expect.stringContaining('响应未接收完整') },
  ],
])('%s is a failure', async (_what, answer, result) => {
  const baseUrl = await serve((_request, response) => void answer(response))
  expect(await execHttpCall({ baseUrl }, {})).toMatchObject({ success: false, ...result })
})

test('so are silence and a refused connection', async () => {
  // No answer ever exists here, so the status stays 0 when the 50 ms run out.
  expect(await execHttpCall({ baseUrl: await serve(() => {}) }, {}, { timeoutMs: 50 })).toMatchObject({
    status: 0,
    error: '请求超时，对方没有应答',
  })
  const refused = await execHttpCall({ baseUrl: `http://127.0.0.1:${await freePort()}` }, {})
  expect(refused).toMatchObject({ success: false, status: 0, error: expect.stringContaining('ECONNREFUSED') })
})

test('of a gigabyte only the beginning is fetched', async () => {
  let megabytes = 0
  let closed: Promise<unknown> | undefined
  function* gigabyte() {
    // Each piece is 333,333 characters of three bytes, about a megabyte, so the first alone
    // exceeds the limit of 120,000 bytes.
    for (; megabytes < 1000; megabytes++) yield '钢'.repeat(333_333)
  }
  const baseUrl = await serve((_request, response) => {
    closed = once(response, 'close')
    // The low mark keeps the stream from producing pieces far ahead of what the connection takes,
    // which would spoil the count.
    Readable.from(gigabyte(), { highWaterMark: 1 }).pipe(response)
  })
  const [begin, note] = (await execHttpCall({ baseUrl }, {})).response!.split('\n')
  expect([begin, note]).toEqual(['钢'.repeat(20_000), expect.stringContaining('不要当成全部结果')])
  // Only after the connection has closed is the count final. The bound of 50 leaves room for what
  // buffers on the way have swallowed.
  await closed
  expect(megabytes).toBeLessThan(50)
})
