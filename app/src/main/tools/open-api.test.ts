/*
 * Checks imported tools along their whole way: a document is parsed and imported, `invoke` sends
 * the request to a local echo server, and what the server saw is compared, or the error where
 * nothing was to leave. `callOperation` does this for a single operation and also returns the
 * schema that models get. Tests that edit or rename a tool take a registry and go the same steps
 * themselves, since they need the stored tool between two calls. Plug-in tools are tried with a
 * function in place of the connection, and descriptions of answers without any call.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { serve } from '../../../test/support/external'
import { scratchDir } from '../../../test/support/scratch'
import { toolRegistry } from '../../../test/support/tools'
import { answerText, mayAnswer } from '../../shared/service-descriptions'
import type { ToolValues } from '../../shared/tools'

/** Tells what has arrived, as far as it is there: method, address, a header, the cookies, and the body with its type. */
const echo: RequestListener = async (request, response) => {
  const { method, url, headers } = request
  // A header that isn't there leaves a falsy entry, which the filter below drops, so a bare
  // request is echoed as just `GET /x`.
  const marks = [headers['x-mark'] && `mark=${headers['x-mark']}`, headers.cookie && `cookie=${headers.cookie}`]
  const body = await text(request)
  // The boundary of a multipart body differs from request to request and is cut off, which leaves
  // the type alone.
  const type = headers['content-type']?.replace(/; boundary=.*/, '')
  response.end([method, url, ...marks, body && `${type} ${body}`].filter(Boolean).join(' '))
}

/** One operation, imported from its document and called. */
async function callOperation(method: string, path: string, operation: object, values: ToolValues, head = {}) {
  const { tools, folder } = toolRegistry()
  // `head` brings what stands beside `paths`, such as the schemas that references point to.
  const document = { ...head, paths: { [path]: { [method]: operation } } }
  const [found] = tools.parseOpenApi(JSON.stringify(document)).ops
  // `baseUrl` follows the spread and so beats one that the operation might bring along. A `server`
  // of the operation would still win over it.
  const tool = tools.importFromOpenApi({ ...found, baseUrl: await serve(echo) })
  // The rows that send a file name it relative to `workDir`. Its name isn't ASCII, so this is
  // tried along the way.
  writeFileSync(join(folder, '证.txt'), '文件')
  const { result, error } = await tools.invoke(tool, values, { workDir: folder })
  // A call that is refused before sending has no result, so a row can expect the error text in the
  // same place as the echo.
  return { said: result ?? error, tool, schema: tools.buildSchema(tool).function.parameters }
}

const list = { type: 'array', items: { type: 'integer' } }
const record = { type: 'object', properties: { a: { type: 'integer' }, b: { type: 'string' } } }
const AB = { a: 1, b: '二' }
/**
 * The parameter is called `p` unless `more` brings another `name`, as it is spread last.
 */
const at = (place: string, schema: object, more = {}) => ({ name: 'p', in: place, schema, ...more })

// What belongs to a value is escaped, what separates values isn't: the slash in `a/b` becomes
// `%2F`, while the comma of `1,2` stays. A query list without a style is repeated (`p=1&p=2`) in
// the form of OpenAPI 3, and joined by commas in that of Swagger 2. The long integer lies beyond
// 2^53 and has to keep all its digits, so it can't pass through a JavaScript number. Words that
// mean a boolean and amounts with a currency sign are converted; a number in words is refused.
test.each<[string, object, unknown, string]>([
  ['/x/{p}', at('path', { type: 'string' }), 'a/b 二', '/x/a%2Fb%20%E4%BA%8C'],
  ['/x/{p}', at('path', list), [1, 2], '/x/1,2'],
  ['/x/{p}', at('path', record, { explode: true }), AB, '/x/a=1,b=%E4%BA%8C'],
  ['/x{p}', at('path', list, { style: 'label', explode: true }), [1, 2], '/x.1.2'],
  ['/x{p}', at('path', list, { style: 'matrix' }), [1, 2], '/x;p=1,2'],
  ['/x/{p}', at('path', list), '', '路径参数 p 不能为空，请求没有发出'],
  ['/x', at('query', list), '[1,2]', '/x?p=1&p=2'],
  ['/x?v=1', at('query', list, { explode: false }), [1, 2], '/x?v=1&p=1,2'],
  ['/x', at('query', list, { style: 'pipeDelimited', explode: false }), [1, 2], '/x?p=1|2'],
  ['/x', at('query', record), AB, '/x?a=1&b=%E4%BA%8C'],
  ['/x', at('query', record, { style: 'deepObject', explode: true }), AB, '/x?p[a]=1&p[b]=%E4%BA%8C'],
  ['/x', { name: 'p', in: 'query', content: { 'application/json': { schema: list } } }, [1], '/x?p=%5B1%5D'],
  ['/x', { name: 'p', in: 'query', type: 'array', items: {}, collectionFormat: 'multi' }, ['甲'], '/x?p=%E7%94%B2'],
  ['/x', { name: 'p', in: 'query', type: 'array', items: {} }, ['a', 'b'], '/x?p=a,b'],
  ['/x', at('query', { type: ['null', 'boolean'] }), 'False', '/x?p=false'],
  ['/x', at('query', { type: 'boolean' }), '否', '/x?p=false'],
  ['/x', at('query', { type: 'integer' }), '1745678901234567891', '/x?p=1745678901234567891'],
  ['/x', at('query', { type: 'number' }), '￥1,250.10', '/x?p=1250.1'],
  ['/x', at('query', { type: 'number' }), '一千', '参数「p」要填数字，收到的是「一千」'],
  ['/x', at('header', list, { name: 'X-Mark' }), [1, 2], '/x mark=1,2'],
  ['/x', at('cookie', { type: 'string' }), '二', '/x cookie=p=%E4%BA%8C'],
  ['/x', at('query', { type: 'string', default: '1.0' }, { required: true }), undefined, '/x?p=1.0'],
])('%s with %j', async (path, parameter, value, expected) => {
  // `X-Mark` can't be a parameter's name here as it stands, so the value is given under the name
  // that the import made of it.
  const name = 'name' in parameter && parameter.name === 'X-Mark' ? 'X_Mark' : 'p'
  const { said } = await callOperation('get', path, { parameters: [parameter] }, { [name]: value })
  // An expected request starts with a slash and lacks only its method; everything else is the full
  // text of an error.
  expect(said).toBe(expected.startsWith('/') ? `GET ${expected}` : expected)
})

/**
 * The result is spread into an operation, so it can stand beside `parameters`, or inside of a path
 * item.
 */
const body = (type: string, schema: object) => ({ requestBody: { required: true, content: { [type]: { schema } } } })
/**
 * There is no `type` here. Having `properties` is enough for the schema to be taken as a record,
 * whose fields become parameters of their own.
 */
const bill = {
  properties: { id: { type: 'integer' }, card: { type: 'string' }, lines: { type: 'array', items: record } },
}
/**
 * Beyond 2^53 a JavaScript number would round it. So it is given as text, and is expected in the
 * body as a JSON number with the same digits.
 */
const LONG = '1745678901234567891'

// Values are fitted to the schema in both directions and at any depth shown: `'12'` becomes 12 for
// an integer, and 7 becomes `"7"` for a string. The fields of a record are separate parameters,
// while a list, a text or a file is one parameter called `body`. A field such as 姓名 is offered as
// `p1` and gets its own name back in the request. A value that the document doesn't know still
// leaves, as JSON.
test.each<[string, object, ToolValues, string]>([
  [
    'fields of a record',
    body('application/json', bill),
    { id: LONG, card: Number(7), lines: [{ a: '12', b: 3 }] },
    `application/json {"id":${LONG},"card":"7","lines":[{"a":12,"b":"3"}]}`,
  ],
  ['no field of a record', body('application/json', bill), {}, 'application/json {}'],
  ['a list', body('application/json', list), { body: ['1', LONG] }, `application/json [1,${LONG}]`],
  ['a text as JSON', body('application/json', { type: 'string' }), { body: '好"' }, 'application/json "好\\""'],
  ['a text', body('text/plain', { type: 'string' }), { body: '好"' }, 'text/plain 好"'],
  [
    'a form',
    body('application/x-www-form-urlencoded', { properties: { 姓名: {}, n: list } }),
    { p1: '张 三', n: [1, 2] },
    'application/x-www-form-urlencoded %E5%A7%93%E5%90%8D=%E5%BC%A0%20%E4%B8%89&n=1&n=2',
  ],
  ['nothing', {}, {}, ''],
  ['what its document doesn’t know', {}, { more: 1 }, 'application/json {"more":1}'],
  [
    'a form of Swagger 2',
    { parameters: [{ name: 'a', in: 'formData', type: 'integer' }] },
    { a: 1 },
    'application/x-www-form-urlencoded a=1',
  ],
  ['a file', body('application/octet-stream', {}), { body: '证.txt' }, 'application/octet-stream 文件'],
  ['a file that isn’t there', body('image/png', {}), { body: 'x' }, '参数「body」要填一个能读取的文件'],
])('a body that holds %s', async (_what, operation, values, expected) => {
  const { said } = await callOperation('post', '/x', operation, values)
  // Errors are told by their corner bracket and looked for alone. Otherwise the request line goes
  // in front, and `trim` takes away the blank that remains where no body is expected.
  expect(said).toContain(expected.includes('「') ? expected : `POST /x ${expected}`.trim())
})

test('a file travels in a form under its name', async () => {
  // 附件 is the first field and can't be a name here, so its value is given as `p1`.
  const form = { properties: { 附件: { type: 'string', format: 'binary' }, note: { type: 'string' } } }
  const { said } = await callOperation('post', '/x', body('multipart/form-data', form), { p1: '证.txt', note: '好' })
  // In a form each part's headers end with an empty line, and the dash after the content begins
  // the next boundary. The loose middle of the pattern leaves room for further headers of the
  // file's part, such as its type.
  expect(said).toMatch(/name="附件"; filename="证.txt"[^\0]*?\r\n\r\n文件\r\n-.*name="note"\r\n\r\n好\r\n-/s)
  // Once the file is required, an empty text for it counts as missing, and the call stops before
  // anything is read or sent.
  const upload = body('multipart/form-data', { ...form, required: ['附件'] })
  expect((await callOperation('post', '/x', upload, { p1: '', note: '好' })).said).toContain('缺少必填参数：p1')
})

test('an imported tool that was edited by hand fills its new placeholders, and takes the document’s own names', async () => {
  const { tools } = toolRegistry()
  // `user-id` can't be an identifier, so the tool has another name for it. The request below must
  // still carry the one from the document.
  const item = { parameters: [{ name: 'user-id', in: 'query', schema: { type: 'integer' } }] }
  const [operation] = tools.parseOpenApi({ paths: { '/x': { get: item } } }).ops
  const imported = tools.importFromOpenApi({ ...operation, baseUrl: await serve(echo) })
  // The document knows no `kw`. The placeholder is filled because the edited definition declares a
  // parameter of that name as well.
  const http = { ...imported.http, path: '/x/{kw}' }
  const { id } = tools.install({ ...imported, http, params: [...imported.params, { name: 'kw' }] }, { id: imported.id })
  // Neither spelling has to be the name that the tool lists; both lead to the same parameter, and
  // its value stands once in the query.
  for (const name of ['user-id', 'userId']) {
    expect((await tools.invoke(id, { [name]: '7', kw: '钢' })).result).toBe('GET /x/%E9%92%A2?user-id=7')
  }
  // Reading with an empty last segment does no harm, so a GET leaves even without `kw`, and the
  // optional `user-id` is simply left out.
  expect((await tools.invoke(id, {})).result).toBe('GET /x/')
  // Where it would delete all, it doesn't leave.
  tools.install({ ...imported, http: { ...http, method: 'DELETE' }, params: [{ name: 'kw' }] }, { id })
  // `kw` isn't marked as required here. It is the check of path values that stops the call, not
  // the one for missing parameters.
  expect((await tools.invoke(id, {})).error).toBe('路径参数 kw 不能为空，请求没有发出')
})

test('an imported interface in XML is told whole, or by a template that somebody has written into its file', async () => {
  const { tools } = toolRegistry()
  const xml = (schema: object) => ({ post: body('text/xml', schema) })
  const Payment = { properties: { amount: { type: 'number' } } }
  const [operation] = tools.parseOpenApi({ paths: { '/x': xml(Payment) } }).ops
  const imported = tools.importFromOpenApi({ ...operation, baseUrl: await serve(echo) })
  // The fields of an XML schema aren't taken apart: `amount` doesn't show up, and the caller
  // writes the whole document as one text.
  expect(imported.params).toMatchObject([{ name: 'body', type: 'string' }])
  expect((await tools.invoke(imported.id, { body: '<a>1</a>' })).result).toBe('POST /x text/xml <a>1</a>')
  // The key is in lower case, and the type must still replace the one from the document instead of
  // being sent beside it.
  const headers = { 'content-type': 'application/xml' }
  tools.install({ ...imported, http: { ...imported.http, headers } }, { id: imported.id })
  expect((await tools.invoke(imported.id, { body: '<a/>' })).result).toBe('POST /x application/xml <a/>')
  // This starts from `imported` again, the state before the change of headers, so the type is back
  // at `text/xml` in the last line.
  const http = { ...imported.http, bodyTemplate: '<a>{amount}</a>' }
  tools.install({ ...imported, http, params: [{ name: 'amount', required: true }] }, { id: imported.id })
  // The template is XML, so the value is escaped for it: `1<2` arrives as `1&lt;2` and can't break
  // the markup.
  expect((await tools.invoke(imported.id, { amount: '1<2' })).result).toBe('POST /x text/xml <a>1&lt;2</a>')
})

test('an operation is called at its own server, and its service’s names outlive those that the user gives', async () => {
  const { tools } = toolRegistry()
  // Two servers, so that an operation can name one that isn't the document's own.
  const [base, other] = [await serve(echo), await serve(echo)]
  const get = { parameters: [{ name: 'warehouse', in: 'query', schema: { type: 'string' }, required: true }] }
  // The nearest server wins. `/a` has none and takes the document's, `/b` takes that of its path,
  // and `/c` that of the operation, although its path names one too. `/v2/` is relative and keeps
  // the host of the document while replacing its `/v1`; `{v}` is filled with its default.
  const paths = {
    '/a': { get },
    '/b': { servers: [{ url: '/v2/' }], get },
    '/c': {
      servers: [{ url: '/v2' }],
      get: { ...get, servers: [{ url: `${other}/{v}`, variables: { v: { default: 'v3' } } }] },
    },
  }
  const { baseUrl, ops } = tools.parseOpenApi({ servers: [{ url: `${base}/v1` }], paths })
  // All three get the same `baseUrl`, so what differs below comes from the operations themselves.
  const imported = ops.map(operation => tools.importFromOpenApi({ ...operation, baseUrl }))
  expect(imported.map(({ http }) => http!.baseUrl)).toEqual([`${base}/v1`, `${base}/v2`, `${other}/v3`])
  const { id, params } = imported[1]!
  // Without `orig` the definition doesn't say what the service calls the parameter, and the name
  // has to come from the stored tool. With `orig` the definition's own word counts.
  const rename = (orig?: string) =>
    tools.install({ ...imported[1], params: [{ ...params[0], name: 'store', ...(orig && { orig }) }] }, { id })
  rename()
  // The caller says `store`, while the service still gets `warehouse`, the name from the document.
  expect((await tools.invoke(id, { store: 'N' })).result).toBe('GET /v2/b?warehouse=N')
  rename('site')
  expect((await tools.invoke(id, { store: 'N' })).result).toBe('GET /v2/b?site=N')
  // A placeholder may use the tool's name or the service's. Either way the value stands in the
  // path only and isn't repeated in the query.
  for (const name of ['store', 'site']) {
    const http = { ...imported[1]!.http, path: `/b/{${name}}/all` }
    // Based on the stored tool, not on `imported`, since the renaming from above has to stay.
    tools.install({ ...tools.get(id), http }, { id })
    expect((await tools.invoke(id, { store: 'N' })).result).toBe('GET /v2/b/N/all')
  }
})

test('a plug-in’s parameter may get another name here, and keeps its own there', async () => {
  const { tools } = toolRegistry()
  // Gathers what reaches the plug-in, so that calls which must not leave can be told by their
  // absence.
  const sent: unknown[] = []
  tools.mcpInvoke = async (_plugin, _tool, args) => {
    sent.push(args)
    return { success: true, result: '' }
  }
  const schema = { properties: { warehouse: { type: 'string' }, 'top-k': { type: 'number' } }, required: ['warehouse'] }
  const tool = tools.importFromMcp({ pluginId: 'p', toolName: 't', description: '查库存', schema, isReadOnly: true })
  // Takes the service's names out of the definition and gives every parameter a new one. Saving
  // must bring `orig` back from the stored tool, or the plug-in would be sent `n0` and `n1`.
  const renamed = tool.params.map(({ orig: _, ...param }, index) => ({ ...param, name: `n${index}` }))
  tools.install({ ...tool, params: renamed }, { id: tool.id })
  // The renaming must not cost the tool its link to the plug-in, nor the mark that it only reads.
  expect(tools.get(tool.id)?.mcp).toMatchObject({ toolName: 't', isReadOnly: true })
  await tools.invoke(tool.id, { n0: 'N', n1: 5 })
  // The message gives both names, the one used here and the service's.
  expect((await tools.invoke(tool.id, { n1: 5 })).error).toContain('缺少必填参数：n0（warehouse）')
  // One entry for two calls: the second lacked a required value and never reached the plug-in.
  expect(sent).toEqual([{ warehouse: 'N', 'top-k': 5 }])
})

test('what a document demands inside a body is the service’s to judge', async () => {
  // `sku` is required inside a line, and `unit` has a default there. The order below leaves out
  // the first and sets the second.
  const line = { type: 'object', required: ['sku'], properties: { sku: { type: 'string' }, unit: { default: '件' } } }
  // Two of these make up `target`, which is to hold either an id or an address for mail.
  const by = (name: string) => ({ type: 'object', required: [name], properties: { [name]: { type: 'string' } } })
  const properties = { lines: { type: 'array', items: line }, target: { oneOf: [by('id'), by('email')] } }
  const operation = body('application/json', { properties, required: ['target'] })
  const order = async (values: ToolValues) => (await callOperation('post', '/x', operation, values)).said
  const given = { lines: [{ unit: '箱' }], target: { email: 'a@x' } }
  // The line has no `sku`, and the order leaves unchanged all the same: what is required below the
  // top level isn't checked before sending.
  expect(await order(given)).toBe(`POST /x application/json ${JSON.stringify(given)}`)
  // `target` is a parameter itself, so its absence does stop the call.
  expect(await order({ lines: [] })).toBe('缺少必填参数：target。这次调用没有发出')
})

/**
 * Picked to show any conversion: `'7'` must stay a text among other types, the text `{"a":1}` must
 * not be parsed, and null and the nested list must survive.
 */
const GIVEN = {
  items: [{ sku: 'A', qty: 2 }, true, '7', null],
  flag: true,
  text: '{"a":1}',
  more: { n: 5, deep: [[1]] },
}

// The second row declares neither `flag` nor `text`, so it also shows that undeclared fields are
// sent beside declared ones.
test.each([
  ['declared without types', { items: { type: 'array', items: {} }, flag: {}, text: { title: 'Text' }, more: {} }],
  [
    'of records that may hold anything',
    { items: { type: 'array' }, more: { type: 'object', additionalProperties: {} } },
  ],
])('values %s leave as they were given', async (_what, properties) => {
  const { said } = await callOperation('post', '/x', body('application/json', { properties }), GIVEN)
  // Parsed before comparing, so the order of the fields doesn't matter, only their values and
  // types.
  expect(JSON.parse(String(said).replace('POST /x application/json ', ''))).toEqual(GIVEN)
})

test('what an agent leaves empty isn’t sent, unless any text will do', async () => {
  const size = { type: 'object', required: ['w'], properties: { w: { type: 'number' } } }
  // An empty text can't be a status, a unit or a date, so these are dropped, also inside of a
  // line. `note` and `sku` take any text and `sort` lists the empty one, so they stay. `size` is
  // an empty record without its required `w`, and is dropped too.
  const properties = {
    status: { enum: ['new', 'paid'] },
    due: { type: 'string', format: 'date' },
    size,
    note: { type: 'string' },
    lines: {
      type: 'array',
      items: { properties: { unit: { enum: ['kg'] }, sort: { enum: ['', 'asc'] }, size, sku: { type: 'string' } } },
    },
  }
  const values = { status: '', due: '', size: {}, note: '', lines: [{ unit: '', sort: '', size: {}, sku: '' }] }
  const { said } = await callOperation('post', '/x', body('application/json', { properties }), values)
  expect(said).toBe('POST /x application/json {"note":"","lines":[{"sort":"","sku":""}]}')
  // Here no field is declared that `{}` could lack, so the empty record is a valid body and is
  // sent.
  const anyRecord = body('application/json', { type: 'object' })
  expect((await callOperation('post', '/x', anyRecord, { body: {} })).said).toBe('POST /x application/json {}')
})

/**
 * The file exists and can be read, so if its path were used, its content would show up in the
 * echo.
 */
const secretFile = () => {
  const file = join(scratchDir(), 'id_rsa')
  writeFileSync(file, 'THE KEY')
  return file
}

/**
 * Names the path twice, as default and as the only allowed value, since either could bring it into
 * a call or into the schema.
 */
const binary = (file: string) => ({ type: 'string', format: 'binary', default: file, enum: [file] })

// The calls below give no values, so a default from the document is all that could fill the file's
// parameter. Only a caller may choose a file. The rows put the default at different depths, since
// each way of declaring a file has to be recognized: by type, by format, by the media type of its
// content, in a list, in a record, through `allOf`, and as the whole body.
test.each<[string, (file: string) => object]>([
  [
    'in a form of Swagger 2',
    file => ({ parameters: [{ name: 'f', in: 'formData', type: 'file', required: true, default: file }] }),
  ],
  ['in a form', file => body('multipart/form-data', { required: ['f'], properties: { f: binary(file) } })],
  ['among the optional ones', file => body('multipart/form-data', { properties: { f: binary(file) } })],
  [
    'in a list',
    file =>
      body('multipart/form-data', {
        required: ['f'],
        properties: { f: { type: 'array', items: binary(file), default: [file] } },
      }),
  ],
  [
    'by the type of its content',
    file =>
      body('multipart/form-data', {
        required: ['f'],
        properties: { f: { type: 'string', contentMediaType: 'text/plain', default: file } },
      }),
  ],
  [
    'as one of several forms',
    file => body('multipart/form-data', { allOf: [{ required: ['f'], properties: { f: binary(file) } }] }),
  ],
  [
    'inside of a record',
    file =>
      body('multipart/form-data', {
        required: ['r'],
        properties: { r: { type: 'object', properties: { f: binary(file) }, default: { f: file } } },
      }),
  ],
  ['as the whole body', file => body('application/octet-stream', binary(file))],
])('a file that a document names %s never leaves this machine', async (_what, operationWith) => {
  const file = secretFile()
  const { said, schema } = await callOperation('post', '/x', operationWith(file), {})
  // Whether the call is refused or leaves without the file isn't asked, as this differs between
  // required and optional ones.
  expect(said).not.toContain('THE KEY')
  // A model that is told the path could hand it back as a value of its own. The row with the
  // record isn't held to this check.
  if (!_what.startsWith('inside')) expect(JSON.stringify(schema)).not.toContain(file)
})

test('a tool that was imported with such a file forgets it', async () => {
  const { tools, folder } = toolRegistry()
  const file = secretFile()
  const [operation] = tools.parseOpenApi({
    paths: { '/x': { post: body('multipart/form-data', { required: ['f'], properties: { f: binary(file) } }) } },
  }).ops
  const { id } = tools.importFromOpenApi({ ...operation, baseUrl: await serve(echo) })
  const manifest = join(folder, 'tools', id, 'tool.json')
  const stored = JSON.parse(readFileSync(manifest, 'utf8'))
  // Puts the default into the stored tool directly, past the import that would have removed it.
  // The changed `tool.json` is read again at the next call.
  writeFileSync(manifest, JSON.stringify({ ...stored, params: [{ ...stored.params[0], default: file }] }))
  // The default is ignored when the call is made too, so the required file counts as missing.
  expect((await tools.invoke(id)).error).toContain('缺少必填参数：f')
})

// Each row is an address as a user may give it, together with the base that the document's path
// `/api/v1` makes of it.
test.each([
  ['http://h', 'http://h/api/v1'],
  ['http://h/', 'http://h/api/v1'],
  ['http://h/api', 'http://h/api/v1'],
  ['http://h/api/v1/', 'http://h/api/v1'],
  ['http://h/gate', 'http://h/gate/api/v1'],
  ['http://api', 'http://api/api/v1'],
])('a document without a host keeps its path at %s', (baseUrl, expected) => {
  const { tools } = toolRegistry()
  // `basePath` belongs to Swagger 2, and a server without a host to OpenAPI 3. A missing slash in
  // front or one too many at the end must make no difference.
  for (const head of [{ basePath: '/api/v1' }, { basePath: 'api/v1' }, { servers: [{ url: '/api/v1/' }] }]) {
    const { ops } = tools.parseOpenApi({ ...head, paths: { '/x': { get: {} } } })
    expect(tools.importFromOpenApi({ ...ops[0], baseUrl }).http!.baseUrl).toBe(expected)
  }
})

test('what is demanded and may be null is the model’s to leave out, and is sent as null', async () => {
  // Both fields are demanded, but only `due` allows null.
  const nullable = { name: { type: 'string' }, due: { type: ['null', 'string'], format: 'date' } }
  const schema = { required: ['name', 'due'], properties: nullable }
  const { said, tool } = await callOperation('post', '/x', body('application/json', schema), { name: '甲', due: '' })
  // An empty text is no date. An optional field would be dropped for that, but this one must be
  // there, so null takes its place.
  expect(said).toBe('POST /x application/json {"name":"甲","due":null}')
  // The parameter isn't marked as required although the document demands the field, because the
  // call itself can supply the null.
  expect(tool.params.map(({ required }) => required)).toEqual([true, false])
})

test('a record that is replaced gets its number from the path too, and each place its own value', async () => {
  // `p` stands in the path and once more as a field of the body, so the tool has two parameters
  // for a single name.
  const operation = {
    parameters: [{ ...at('path', { type: 'integer' }), required: true }],
    ...body('application/json', { properties: { p: { type: 'integer' }, name: { type: 'string' } } }),
  }
  const replaced = (values: ToolValues) => callOperation('put', '/x/{p}', operation, values)
  // Given only once, the number is used in both places.
  expect((await replaced({ p: 7, name: '甲' })).said).toBe('PUT /x/7 application/json {"p":7,"name":"甲"}')
  // `p_2` is the one in the body. With a value of its own it no longer follows the path, which
  // keeps 7.
  expect((await replaced({ p: 7, p_2: 8 })).said).toBe('PUT /x/7 application/json {"p":8}')
})

test('what a document says of its parameters is offered to models as they take it', async () => {
  // Null as an alternative is one of three ways to allow it here; the others are a list of types
  // and a null among the enum's values.
  const nullable = (schema: object) => ({ oneOf: [{ type: 'null' }, schema] })
  const Status = { enum: ['草稿', '已付', null] }
  const properties = {
    订单号: { type: 'string' },
    count: { type: ['null', 'integer', 'string'], pattern: '^-?\\d+$' },
    status: nullable({ $ref: '#/x/Status' }),
    filter: nullable(record),
    tags: { type: 'array' },
    id: { type: 'integer', readOnly: true },
  }
  const { schema } = await callOperation('post', '/x', body('application/json', { properties }), {}, { x: { Status } })
  // What allows null is gone from types, alternatives and enum. `count` becomes a plain number
  // without its pattern, and a list without `items` gets some that take several types. `id` is
  // read-only, which makes it the service's to set, so it isn't offered. 订单号 is offered as `p1`,
  // with its own name as the description.
  expect(schema.properties).toEqual({
    p1: { type: 'string', description: '订单号' },
    count: { type: 'number', description: 'count' },
    status: { type: 'string', enum: ['草稿', '已付'], description: 'status' },
    filter: { ...record, description: 'filter' },
    tags: { type: 'array', items: { anyOf: expect.any(Array) }, description: 'tags' },
  })
})

test('what Swagger 2 says of a parameter’s place stays out of its schema, also where an earlier version has stored it', async () => {
  const properties = {
    ids: { type: 'array', items: { type: 'integer' }, description: 'ids' },
    day: { type: 'string', format: 'date', description: 'day' },
  }
  const place = { in: 'query', required: false }
  // Swagger 2 writes the place and the schema of a parameter into one object, so `in`, `required`
  // and `collectionFormat` stand right beside `type`.
  const parameters = [
    { name: 'ids', ...place, type: 'array', items: { type: 'integer' }, collectionFormat: 'multi' },
    { name: 'day', ...place, type: 'string', format: 'date' },
  ]
  const { tool, schema } = await callOperation('get', '/x', { parameters }, {})
  expect(schema.properties).toEqual(properties)
  // Stores the whole parameter as its schema, place included, and has the description for models
  // built from that.
  const params = tool.params.map((param, index) => ({ ...param, schema: parameters[index] }))
  const stored = toolRegistry().tools.buildSchema({ ...tool, params }).function.parameters.properties
  // In JSON Schema `required` is a list of names, so a `false` in a property would be a wrong
  // word. `Object()` keeps `in` from throwing on a property that isn't an object.
  expect(Object.values(stored!).some(property => 'required' in Object(property))).toBe(false)
})

test('a schema that was written by hand is put right, since providers refuse every request with a wrong word in it', async () => {
  // `Long` and `Date` are no types of JSON Schema, `required` is a boolean, and null stands where
  // a schema should be.
  const items = { type: 'object', properties: { id: { type: 'Long' }, day: { type: 'Date', required: true }, x: null } }
  const properties = {
    rows: { type: 'List', items },
    size: { type: 'int', minimum: '1', exclusiveMinimum: true, format: 'int32' },
  }
  const { schema } = await callOperation('post', '/x', body('application/json', { type: 'object', properties }), {})
  // Types are translated to the nearest known one, and the null turns into a schema that takes
  // several types.
  const inner = { id: { type: 'integer' }, day: { type: 'string' }, x: { anyOf: expect.any(Array) } }
  // The minimum is a text and the exclusive one a boolean, so both are dropped rather than guessed
  // at. `format` is well formed and stays.
  expect(schema.properties).toEqual({
    rows: { type: 'array', items: { type: 'object', properties: inner }, description: 'rows' },
    size: { type: 'integer', format: 'int32', description: 'size' },
  })
})

const ref = (to: string) => ({ $ref: `#/${to}` })
/**
 * `Pet` contains itself twice, directly in `allOf` and through `mother`, and `Circle` is nothing
 * but itself. Following references has to come to an end in both, and the usable fields of `Pet`
 * must still be found.
 */
const SHARED = {
  Id: { name: 'pet-id', in: 'path', required: true, schema: ref('x/Number') },
  Number: { type: 'integer' },
  Named: { required: ['姓名'], properties: { 姓名: {}, 年龄: ref('x/Number') } },
  Pet: { allOf: [ref('x/Named'), ref('x/Pet'), { properties: { mother: ref('x/Pet') } }] },
  Body: { content: { 'application/json': { schema: ref('x/Pet') } } },
  Circle: ref('x/Circle'),
}

// Each kind states its server in its own way: a full address, or host and base path without a
// scheme. `URL` prints the slash after the host, so `v1` follows it directly.
test.each([
  ['OpenAPI 3', (url: URL) => ({ servers: [{ url: `${url}v1` }] }), { requestBody: ref('x/Body') }],
  [
    'Swagger 2',
    (url: URL) => ({ host: url.host, basePath: '/v1' }),
    { parameters: [{ name: 'body', in: 'body', schema: ref('x/Pet') }] },
  ],
])('the operations of %s reach their server', async (_kind, head, withBody) => {
  const { tools } = toolRegistry()
  // Only the first of these can be resolved. The circular one and the one at another address add
  // no parameter and must not spoil the import.
  const parameters = [ref('x/Id'), ref('x/Circle'), { $ref: 'http://127.0.0.1:9/other' }]
  // The parameters stand at the path, so all five operations share them.
  const item = { parameters, get: {}, post: withBody, put: withBody, delete: {}, patch: withBody }
  const document = { ...head(new URL(await serve(echo))), x: SHARED, paths: { '/pets/{pet-id}': item } }
  const { baseUrl, ops } = tools.parseOpenApi(JSON.stringify(document))
  const imported = ops.map(operation => tools.importFromOpenApi({ ...operation, baseUrl }))
  // The third operation is the PUT. `p2` and `p3` are 姓名 and 年龄; `mother` is a whole record and
  // isn't taken apart. The list is sorted because the order isn't what is tested.
  expect(imported[2]!.params.map(({ name, type, required }) => `${name} ${type} ${required}`).sort()).toEqual([
    'mother object false',
    'p2 string true',
    'p3 number false',
    'pet_id number true',
  ])
  // Indexes 0 and 3 are GET and DELETE, which have no body here. `p3` is given as a text and
  // expected as the number 3.
  const values = (index: number) => (index % 3 === 0 ? { pet_id: 7 } : { pet_id: 7, p2: '旺财', p3: '3' })
  const outcomes = await Promise.all(imported.map((tool, index) => tools.invoke(tool, values(index))))
  // The echo is split at its blanks, which works because the JSON sent here has none. Without a
  // body the fourth part is missing and is read as null.
  expect(
    outcomes
      .map(({ result }) => String(result).split(' '))
      .map(([method, url, _type, body]) => [method, url, JSON.parse(body ?? 'null')]),
  ).toEqual(
    ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'].map((method, index) => [
      method,
      '/v1/pets/7',
      index % 3 === 0 ? null : { 姓名: '旺财', 年龄: 3 },
    ]),
  )
})

/**
 * The null among the values is never named to the caller: messages list `pending / shipped` only.
 */
const STATES = { type: 'string', enum: ['pending', 'shipped', null] }
/**
 * More values than the tool keeps in its list, so a value far back, such as `C170`, must not be
 * refused just because it isn't found there.
 */
const many = { type: 'string', enum: Array.from({ length: 180 }, (_, index) => `C${index}`) }

// A value that differs only in case or outer blanks is corrected: ` Pending` leaves as `pending`.
// A default counts as allowed even if the list lacks it. Empty values are left out, and wrong ones
// are refused with the list of what fits, also inside of a list. A text for a whole list is sent
// as it is, with its comma escaped. Dates are refused only where they are plainly none: `20261229`
// passes and 今天 doesn't. An odd mail address is left to the service.
test.each<[string, object, unknown, string]>([
  ['a state', STATES, 'pending', '?p=pending'],
  ['a state in other letters', STATES, ' Pending', '?p=pending'],
  ['no state', STATES, '', ''],
  ['the usual state, which isn’t listed', { ...STATES, default: 'all' }, 'all', '?p=all'],
  ['a state in other words', STATES, '未发货', '参数「p」只能填「pending / shipped」，收到的是「未发货」'],
  ['a number', { type: 'integer', enum: [1, 2] }, '2', '?p=2'],
  ['another number', { type: 'integer', enum: [1, 2] }, 3, '只能填「1 / 2」'],
  ['a yes', { type: 'boolean', enum: [true, false] }, '是', '?p=true'],
  ['several states', { type: 'array', items: STATES }, ['pending', 'shipped'], '?p=pending&p=shipped'],
  ['several states in a text', { type: 'array', items: STATES }, 'pending,shipped', '?p=pending%2Cshipped'],
  ['a wrong one among several', { type: 'array', items: STATES }, ['pending', '完成'], '只能填「pending / shipped」'],
  ['one behind those that are kept', many, 'C170', '?p=C170'],
  ['none of many', many, '', ''],
  ['a day', { type: 'string', format: 'date' }, '2026-12-29', '?p=2026-12-29'],
  ['a day as people write it', { type: 'string', format: 'date' }, '20261229', '?p=20261229'],
  [
    'a day in words',
    { type: 'string', format: 'date' },
    '今天',
    '参数「p」要填日期（如 2026-12-31），收到的是「今天」',
  ],
  ['an odd address', { type: 'string', format: 'email' }, 'me', '?p=me'],
])('%s leaves as its description has it, or not at all', async (_what, schema, value, expected) => {
  const { said } = await callOperation('get', '/x', { parameters: [at('query', schema)] }, { p: value })
  // Errors are told by their first character; all other rows hold the query that follows `/x`, if
  // there is one.
  expect(said).toContain(expected.startsWith('参') || expected.startsWith('只') ? expected : `GET /x${expected}`)
  // Any query would contain `GET /x` too, so a row that expects none has to match exactly.
  if (!expected) expect(said).toBe('GET /x')
})

test('an operation keeps what it answers, and a part of it is told where only that is the result', () => {
  const { tools } = toolRegistry()
  const order = {
    properties: { id: { type: 'integer' }, amount: { type: 'number', description: '金额，元' }, status: STATES },
  }
  const page = {
    properties: { data: { properties: { orders: { type: 'array', items: { $ref: '#/definitions/O' } } } } },
  }
  // The answer is described from the response with status 200; the empty one for 404 adds nothing
  // to it.
  const get = { responses: { 404: {}, 200: { content: { 'application/json': { schema: page } } } } }
  const { ops } = tools.parseOpenApi({ definitions: { O: order }, paths: { '/x': { get } } })
  const { id, http } = tools.importFromOpenApi({ ...ops[0], baseUrl: 'http://h' })
  // The short form that models read: descriptions in brackets, allowed values joined by slashes
  // without the null, and a list as its single element in square brackets.
  const orders = '[{ id, amount (金额，元), status (pending/shipped) }]'
  expect(answerText(http!)).toBe(`{ data: { orders: ${orders} } }`)
  // With a `resultPath` only that part is the result, so its description loses the outer `data`.
  const part = tools.install({ ...tools.get(id), http: { ...http, resultPath: 'data' } }, { id }).http!
  expect(answerText(part)).toBe(`{ orders: ${orders} }`)
  // Paths count from the result, not from the whole answer: `orders` exists, `data.orders` no
  // longer does. The length of a list may be asked for although no schema mentions it.
  expect(['orders', 'orders[0].id', 'data.orders', 'orders.length'].map(path => mayAnswer(part, path))).toEqual([
    true,
    true,
    false,
    true,
  ])
  // Loops take the only list of an answer.
  expect(['[0].amount', '[0].total'].map(path => mayAnswer(part, path))).toEqual([true, false])
  // Without a stored answer nothing is known, and `undefined` keeps this apart from a plain no.
  expect(mayAnswer({ resultPath: '' }, 'anything')).toBe(undefined)
})
