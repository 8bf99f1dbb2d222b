/*
 * Drives the tools dialogs in a real page, with the services behind them running and small local
 * servers in place of remote interfaces and models. Most tests start with `withTools`, which
 * installs tools and opens the list, then press buttons by action name and compare what the page
 * shows with what the services stored or the servers were asked. Saving and calling go on after a
 * press returns, so the tests wait for a visible sign or a stored tool before they check. Some
 * tests hold answers back to fix the order in which things arrive.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { chineseLeft } from '../../../test/support/chinese-left'
import { leaveDialogs } from '../../../test/support/dialogs'
import { serve } from '../../../test/support/external'
import { startModelServer } from '../../../test/support/model-server'
import { openPage } from '../../../test/support/page-window'
import { scriptOf } from '../../../test/support/tools'
import { openTools } from '../../../test/support/tools-dialog'
import type { ToolDefinition } from '../../shared/tools'

/**
 * A name that would become an `img` element if it reached the page as markup, which `look` in the
 * last test searches for.
 */
const MARKUP = '<img src=x>名'

/**
 * The tools are installed before the dialog opens, so its first load already lists them. A
 * definition is spread last and can replace the default name and description. `press` narrows the
 * search to one tool's row when it gets an id, and otherwise looks in the whole dialog.
 */
async function withTools(definitions: ToolDefinition[], options: Parameters<typeof openPage>[0] = {}) {
  const window = await openPage({ size: { width: 1100, height: 700 }, ...options })
  const { page, services } = window
  const ids = definitions.map(each => services.tools.install({ name: MARKUP, desc: MARKUP, ...each }).id)
  await openTools(page)
  return {
    ...window,
    ids,
    press: (action: string, id?: string) => page.click(`.dialog ${id ? `[data-id=${id}]` : ''} [data-do=${action}]`),
    addModel: (baseURL: string, name = MARKUP) =>
      services.models.save({ name, provider: 'p', model: name, apiKey: 'k', baseURL, standalone: true }),
  }
}

/**
 * The path of the request decides the content type of the answer: `/text/html` is answered as
 * text/html, with `{}` as the body each time.
 */
const answering = () => serve(({ url }, response) => response.setHeader('content-type', url!.slice(1)).end('{}'))

test('a new description changes nothing else, whatever the kind of tool', async () => {
  // The parameter has members that a form could easily lose or change: an original name beside its
  // own, a line break, a number as default and a list of options.
  const params = [{ name: 'user_id', orig: 'user-id', desc: '一\n二', default: 5, options: ['5'] }]
  const http = { baseUrl: await answering(), path: '/a/b', headers: { a: 'b' }, bodyTemplate: '{}', resultPath: 'c' }
  // One tool for each way of running: code, HTTP and MCP. The code starts and ends with line
  // breaks, which have to survive the form as well.
  const { page, services, ids, press } = await withTools([
    { params, code: `\n${scriptOf('')}\r\n`, entry: 'own.js', timeoutMs: 500_000, returns: '表', enabled: false },
    { params, runtime: 'http', http: { ...http, method: 'PUT' } },
    { params, runtime: 'mcp', mcp: { pluginId: 'p', toolName: 't', inputSchema: { type: 'object' } } },
  ])
  for (const id of ids) {
    const folder = services.tools.toolDir(id)
    // The file names and the manifest, without the time of the last change, which differs after
    // each save.
    const stored = () => [
      readdirSync(folder),
      readFileSync(join(folder, 'tool.json'), 'utf8').replace(/"updatedAt": \d+/, ''),
    ]
    const [files, manifest] = stored()
    await press('edit', id)
    await page.fill('[name=desc]', '新说明')
    await press('save')
    // The new description in the row shows that the save is through; reading the files sooner
    // could find the old state.
    await page.locator(`[data-id=${id}]`, { hasText: '新说明' }).waitFor()
    // The expected manifest is the old text with one description replaced, so a reordered or
    // dropped member would fail too. The parameter's own description is a different text and isn't
    // touched by the replacement.
    expect(stored()).toEqual([files, String(manifest).replace(`"desc": "${MARKUP}"`, '"desc": "新说明"')])
  }
})

test('a document without a host is called at the service that was chosen, with its own path', async () => {
  const baseUrl = 'http://127.0.0.1:9'
  const { page, services, press } = await withTools([])
  services.external.saveHttpService({ name: '仓库', baseUrl })
  await press('import')
  await page.click('[data-shows=document]')
  // The server in the document is just a path, so the host has to come from the chosen service.
  await page.fill('[name=document]', JSON.stringify({ servers: [{ url: '/api/v1' }], paths: { '/a': { get: {} } } }))
  await page.selectOption('[name=service]', baseUrl)
  await press('parse')
  await expect.poll(() => page.inputValue('[name=baseUrl]')).toBe(baseUrl)
  await press('operation')
  const { http } = await vi.waitUntil(() => services.tools.list()[0])
  // The chosen host and the document's path are joined, giving `/api/v1` behind the service's
  // address.
  expect(http!.baseUrl).toBe(`${baseUrl}/api/v1`)
})

test('an imported operation is shown with its own address and names, and both can be corrected', async () => {
  const asked: string[] = []
  const own = await serve(({ url, headers }, response) => {
    // Path and token are noted together, so the final check shows what was asked and with which
    // headers.
    asked.push(`${url} ${headers.token}`)
    // With a token the status is 200 although the body reports a failure. The run must therefore
    // take its reason from the message, not from the status.
    response.writeHead(headers.token ? 200 : 401).end('{"ok":false,"message":"余额不足","data":null}')
  })
  const { page, services, press } = await withTools([])
  await press('import')
  await page.click('[data-shows=document]')
  const parameters = [
    { name: 'warehouse', in: 'query', required: true, schema: { type: 'string' } },
    { name: 'count', in: 'query', required: true, schema: { type: 'integer' } },
  ]
  // The second operation has a server of its own, which must win over the one named for the whole
  // document.
  const paths = { '/a': { get: {} }, '/b': { servers: [{ url: own }], get: { summary: '库存', parameters } } }
  await page.fill('[name=document]', JSON.stringify({ servers: [{ url: 'http://127.0.0.1:9' }], paths }))
  await press('parse')
  await page.selectOption('[name=operation]', '1')
  await expect.poll(() => page.inputValue('[name=baseUrl]')).toBe(own)
  // Going to the first operation and back shows that the address follows the choice each time, not
  // just at the first change.
  await page.selectOption('[name=operation]', '0')
  await expect.poll(() => page.inputValue('[name=baseUrl]')).toBe('http://127.0.0.1:9')
  await page.selectOption('[name=operation]', '1')
  await press('operation')

  const { id } = await vi.waitUntil(() => services.tools.list()[0])
  await press('edit', id)
  // While the dialog is open, somebody writes the new token into the file.
  const file = join(services.tools.toolDir(id), 'tool.json')
  const tool = JSON.parse(readFileSync(file, 'utf8'))
  // Besides the token, the path to the result is set to `data`, which is null in the answer; the
  // service's message has to be shown all the same.
  const http = { ...tool.http, headers: { token: 'new' }, resultPath: 'data' }
  writeFileSync(file, JSON.stringify({ ...tool, http }))
  // The filled field shows that the table has been drawn, so the corrections below aren't
  // overwritten by it.
  await expect.poll(() => page.locator('[data-member=orig]').first().inputValue()).toBe('warehouse')
  // `name` is what the parameter is called in the tool, `orig` what is sent to the service.
  // Setting them to different words shows which of them ends up in the address.
  await page.locator('[data-member=name]').first().fill('store')
  await page.locator('[data-member=orig]').first().fill('site')
  await press('save')
  await press('test', id)
  // Just the first of two required values is filled, so the run has to be refused before a request
  // goes out.
  await page.locator('[data-value]').first().fill('N')
  await press('run')
  await page.getByText('执行报错：缺少必填参数：count。这次调用没有发出').waitFor()
  await page.locator('[data-value]').last().fill('3')
  await press('run')
  await page.getByText('原因：余额不足').waitFor()
  // An HTTP tool has no code to repair, so the panel for it must not appear.
  await expect.poll(() => page.locator('[data-do=repair]').count()).toBe(0)
  // Both requests carry the token written into the file, so saving the form didn't put back the
  // headers it had been opened with. The full call says `site=N`, using the corrected original
  // name instead of `store`.
  expect(asked).toEqual(['/b new', '/b?site=N&count=3 new'])
})

test('what a parameter takes is shown, and a list that is wrong can be cleared', async () => {
  const asked: string[] = []
  // `push` returns the new length, so the first request is answered with `{"asked":1}` and the
  // list keeps the addresses.
  const service = await serve(({ url }, response) => response.end(JSON.stringify({ asked: asked.push(url!) })))
  const { page, services, press } = await withTools([], { lang: 'en' })
  await press('import')
  await page.click('[data-shows=document]')
  const parameters = [{ name: 'state', in: 'query', schema: { type: 'string', enum: ['open', 'closed'] } }]
  // The schema of the answer is there for the details of the operation, which should name its
  // member `asked`.
  const schema = { properties: { asked: { type: 'integer' } } }
  const get = { parameters, responses: { 200: { content: { 'application/json': { schema } } } } }
  await page.fill('[name=document]', JSON.stringify({ servers: [{ url: service }], paths: { '/a': { get } } }))
  await press('parse')
  await expect
    .poll(() => page.innerText('.operation-detail'))
    .toMatch(/state: only open \/ closed\s+Answers: \{ asked \}/)
  await press('operation')
  const { id } = await vi.waitUntil(() => services.tools.list()[0])
  // `new` isn't among the two allowed values, so the call ends in an error that lists them.
  expect((await services.tools.invoke(id, { state: 'new' })).error).toContain('只能填「open / closed」')
  await press('edit', id)
  await expect.poll(() => page.innerText('.tool-limits .path')).toBe('only open / closed')
  await press('unlimit')
  await press('save')
  // The form disappears once the save is done; calling the tool earlier could still meet the old
  // limits.
  await page.locator('[name=baseUrl]').waitFor({ state: 'detached' })
  // The same value that was refused before now passes and reaches the service.
  expect((await services.tools.invoke(id, { state: 'new' })).success).toBe(true)
  expect(asked.at(-1)).toBe('/a?state=new')
})

test('an interface that was described in words is called as they say, and what they leave out is asked for', async () => {
  const asked: string[] = []
  // The method is noted along with the address, since the description in words has to settle both.
  const service = await serve(({ method, url }, response) =>
    response.end(`{"count":${asked.push(`${method} ${url}`)}}`),
  )
  const reply = { name: '发货', desc: '标记发货', params: [{ name: 'id', required: true }] }
  // The first answer names a method and an address that the user's words don't contain, and the
  // form is expected to ask for them. The second agrees with a hint that spells them out. `await
  // using` stops the server when the test ends.
  await using model = await startModelServer([
    [JSON.stringify({ ...reply, method: 'POST', url: 'https://shop.example/ship' })],
    [JSON.stringify({ ...reply, method: 'POST', url: `${service}/orders/{id}/ship` })],
  ])
  const { page, services, press, addModel } = await withTools([])
  await addModel(model.baseURL)
  await press('new')
  await page.selectOption('[name=runtime]', 'http')
  await page.fill('[name=hint]', '把订单标记为已发货，参数 id')
  await press('draft')
  // Base address, method and path are all asked for, although the model had offered values for
  // them.
  await expect.poll(() => page.innerText('.tool-message')).toContain('还要你填好：接口基地址、请求方法、路径')
  await page.fill('[name=hint]', `把订单标记为已发货，接口 POST ${service}/orders/{id}/ship`)
  await press('draft')
  await expect.poll(() => page.innerText('.tool-message')).toContain('✅ 已填好')
  await press('save')
  const { id } = await vi.waitUntil(() => services.tools.list()[0])
  // The id belongs in the path: `{id}` becomes 7, which gives `/orders/7/ship`.
  await services.tools.invoke(id, { id: 7 })
  expect(asked.at(-1)).toBe('POST /orders/7/ship')
})

test('what stands in the form is tried, without being saved, and is still there afterwards', async () => {
  // The stored code returns the old word, so a run that used it instead of the form would be
  // noticed by its result.
  const code = scriptOf("return '旧'")
  const { page, services, ids, press } = await withTools([{ code, params: [{ name: 'text' }] }])
  await press('edit', ids[0])
  await page.fill('[name=code]', scriptOf("return '新' + params.word"))
  // The parameter is renamed along with the code, so the trial needs the table of the form too,
  // not just its code.
  await page.fill('[data-member=name]', 'word')
  await press('test')
  await page.fill('[data-value]', '词')
  await press('run')
  await page.getByText('✅ 调用成功').waitFor()
  // The result is shown as JSON, hence the quotes: the code's `新` and the given `词` come out as
  // `"新词"`.
  await expect.poll(() => page.inputValue('.tool-outcome textarea')).toBe('"新词"')
  await press('back')
  await expect.poll(() => page.inputValue('[name=code]')).toContain('新')
  expect(services.tools.readCode(ids[0]!)).toBe(code)
  // Trying leaves no extra file behind in the tool's folder.
  expect(readdirSync(services.tools.toolDir(ids[0]!)).sort()).toEqual(['main.js', 'tool.json'])
})

test('a changed table of parameters is given up only by who says so', async () => {
  const { page, press } = await withTools([{ params: [{ name: 'one' }, { name: 'two' }], code: scriptOf('') }])
  // Two ways to change the table: editing a name and adding a row, and dropping a row without
  // typing anything. The second raises no input in a field, so it has to be noticed in another
  // way.
  const changes = [
    async () => {
      await page.locator('[data-member=name]').first().fill('eins')
      await press('add')
    },
    () => page.locator('[data-do=drop]').last().click(),
  ]
  for (const change of changes) {
    await press('edit')
    // The second row shows that the table is there; a change made before it was drawn would be
    // lost.
    await page.locator('[data-member=name]').nth(1).waitFor()
    await change()
    // A click outside the dialog asks to close it. As there are changes, a question opens above,
    // and the table goes once that is answered with its main button.
    await page.mouse.click(5, 5)
    await page.click('.mask.above .main')
    await page.locator('.tool-params').waitFor({ state: 'detached' })
  }
})

test('one press repairs twice at most, with the chosen model, and a long failure is no success', async () => {
  // The long text stands before the error, so a preview cut short doesn't reach the error. The
  // reason has to be found without it.
  const failing = (round: number) => scriptOf(`return { ok: false, text: 'x'.repeat(5000), error: '坏${round}' }`)
  // Each repair returns code that fails again under the next number. The first run reports `坏0`,
  // the first repair leads to `坏1` and the second to `坏2`, where it has to stop.
  await using model = await startModelServer(({ index }) => [JSON.stringify({ code: failing(index + 1), why: '改' })])
  const { page, services, ids, press, addModel, asked } = await withTools([{ code: failing(0) }])
  await addModel(model.baseURL, 'first')
  await addModel(model.baseURL, 'second')
  await press('test', ids[0])
  await press('run')
  await page.getByText('原因：坏0').waitFor()
  // Not the first of the two models, so that falling back to a default would show in the requests.
  await page.selectOption('[name=model]', { label: 'second（second）【独立直连】' })
  await press('repair')
  await page.getByText('原因：坏2').waitFor()
  // The panel is drawn anew after a run, and its list of models has to fill again.
  await page.locator('[name=model] option', { hasText: 'first' }).waitFor({ state: 'attached' })
  // The button's usual label shows that no further repair is under way, so the counts below are
  // final.
  await expect.poll(() => page.innerText('[data-do=repair]')).toBe('🤖 AI 修复并重测')
  expect(asked.filter(({ name }) => name === 'toolAiRepair').length).toBe(2)
  // The second repair started by itself, and it too has to use the model chosen before the panel
  // was redrawn.
  expect(model.requests.map(({ body }) => body.model)).toEqual(['second', 'second'])
  expect(readdirSync(services.tools.toolDir(ids[0]!)).some(name => name.startsWith('main.js.bak-'))).toBe(true)
})

test('a repair that fails says so, also when another run has drawn over its panel', async () => {
  // The test decides when the repair ends. The type `never` fits, since this promise is rejected
  // and has no value to give.
  const late = Promise.withResolvers<never>()
  // The tool throws whatever text it is given, so the error of the second run can be told from
  // that of the first.
  const { page, ids, press, addModel } = await withTools(
    [{ code: scriptOf('throw new Error(params.text)'), params: [{ name: 'text' }] }],
    {
      answers: { toolAiRepair: () => late.promise },
    },
  )
  await addModel('http://127.0.0.1:9')
  await press('test', ids[0])
  await press('run')
  // The repair needs a model, so the press waits until the list has been filled.
  await page.locator('[name=model] option', { hasText: MARKUP }).waitFor({ state: 'attached' })
  await press('repair')
  // While the repair is still pending, a second run replaces the outcome and with it the panel
  // from which the repair was started.
  await page.fill('[data-value]', '又坏了')
  await press('run')
  await page.getByText('执行报错：又坏了').waitFor()
  // Rejected after the new outcome is on the page, so the message has to find its way to the panel
  // that stands there now.
  late.reject(new Error('模型太忙'))
  await page.getByText('❌ 模型太忙').waitFor()
})

test('late answers leave the dialog that has come since alone', async () => {
  const late = Promise.withResolvers<void>()
  // Wraps a value in an answer that doesn't arrive until `late` is resolved, so several calls can
  // be released at the same moment.
  const after = (value: unknown) => () => late.promise.then(() => value)
  const answers = { toolSave: after({ name: '迟' }), toolCheckUrls: after([{ id: 'a', name: '迟', ok: false }]) }
  const { page, press } = await withTools([], { answers })
  // The check stays unanswered while a new tool is opened and saved, which leaves two calls
  // pending when the dialogs are closed.
  await press('check')
  await press('new')
  await press('save')
  await leaveDialogs(page)
  await page.click('[data-page=project]')
  // The title of the dialog that has come since is kept for comparison.
  const title = await page.innerText('#dialog-title')
  late.resolve()
  // The save is still announced after its form has gone. The toast also shows that the late
  // answers have arrived, without which the next check would prove nothing.
  await page.locator('.toast', { hasText: '已保存工具「迟」' }).waitFor()
  // The late save must not close this dialog, and the late check must not open its report over it.
  await expect.poll(() => page.innerText('#dialog-title')).toBe(title)
})

test.each(['zh', 'en'] as const)('all dialogs show data as text, and hold in a small window: %s', async lang => {
  const baseUrl = await answering()
  // The draft declares `spare` while its code reads `params.a`, so the two don't agree and the
  // form has something to point out.
  const draft = { name: MARKUP, desc: MARKUP, note: MARKUP, params: [{ name: 'spare' }], code: scriptOf('params.a') }
  await using model = await startModelServer([[JSON.stringify(draft)]])
  // One parameter for each type, so that each kind of field is drawn and its value read back.
  const params = (['string', 'number', 'boolean', 'array'] as const).map(type => ({
    name: `${type}Path`,
    type,
    desc: MARKUP,
  }))
  // The log contains a closing textarea tag, which would end the box early if it weren't escaped.
  // Returning `params` lets the test see what the tool was really given.
  const code = scriptOf(`console.log('</textarea>${MARKUP}'); return { ok: false, error: '${MARKUP}', params }`)
  const { page, services, ids, press, addModel } = await withTools([{ params, code }], { lang })
  await addModel(model.baseURL)
  // Waits for an element, then checks what holds for each dialog: no image made from data, no
  // sideways scrolling in the body and, in English, no Chinese left over.
  const look = async (awaited: string) => {
    await page.locator(awaited).first().waitFor()
    await expect.poll(() => page.locator('.dialog img, .toast img').count()).toBe(0)
    await expect
      .poll(() =>
        page
          .locator('.dialog-body')
          .first()
          .evaluate(body => body.scrollWidth - body.clientWidth),
      )
      .toBe(0)
    if (lang === 'en') await expect.poll(() => chineseLeft(page)).toEqual([])
  }
  await press('test', ids[0])
  // The list is unfinished JSON, so the run has to end in an error message.
  await page.locator('[data-value]').last().fill('[1')
  await press('run')
  await look('.toast.error')
  await page.locator('[data-value]').last().fill('[1, 1745678901234567891]')
  // The second number is above 9007199254740991, the largest up to which JavaScript keeps integers
  // exact. It has to reach the tool as a string, or its last digits would change.
  await press('run')
  await look('.tool-outcome.bad')
  const given = async () => JSON.parse(await page.locator('.tool-outcome textarea').first().inputValue()).params
  // The three fields left alone arrive as the empty value of their type, not as missing members.
  await expect.poll(given).toEqual({
    stringPath: '',
    numberPath: 0,
    booleanPath: false,
    arrayPath: [1, '1745678901234567891'],
  })

  await page.click('.dialog-head [data-close]')
  await press('new')
  await look('[name=hint]')
  await page.fill('[name=hint]', '做一个工具')
  await press('draft')
  await look('.tool-message.bad')
  await expect.poll(() => page.inputValue('[name=code]')).toBe(draft.code)
  // Drafting fills the form but installs nothing, so the list still holds the one tool from the
  // start.
  expect(services.tools.list()).toHaveLength(1)
  // An unfinished condition, which the syntax check has to refuse with the parser's own message.
  await page.fill('[name=code]', scriptOf('if ('))
  await press('syntax')
  await look('.toast.error:has-text("Unexpected token")')
  await page.selectOption('[name=runtime]', 'http')
  await page.fill('[name=baseUrl]', baseUrl)
  // This path makes the local server answer as a web page, so the address opens but isn't an
  // interface.
  await page.fill('[name=path]', 'text/html')
  await press('save')
  await look('.tool-message:has-text("⛔")')
  expect(services.tools.list().length).toBe(1)
  // The first press brought a warning and saved nothing; pressing again saves the tool in spite of
  // it.
  await press('save')

  await press('import')
  await page.click('[data-shows=document]')
  const paths = { '/a/{id}': { get: { summary: MARKUP, parameters: [{ name: 'id', required: true }] } } }
  await page.fill('[name=document]', JSON.stringify({ servers: [{ url: baseUrl }], paths }))
  await press('parse')
  await look('[name=operation]')
  await press('operation')
  await press('import')
  await page.click('[data-shows=definition]')
  await page.fill('[name=definition]', JSON.stringify({ name: MARKUP, description: MARKUP }))
  await press('definition')
  // Four tools by now: the first one, the one saved despite the warning, the imported operation
  // and the imported definition.
  await look('.tool-list .card:nth-child(4)')

  await press('check')
  await look('.dialog-foot .danger')
  await press('clean')
  // The question lies above the report, so its main button is looked for in the upper mask.
  await page.click('.mask.above .main')
  // A third card that is also the last means that one of the four tools has gone and the list
  // behind the report was refreshed.
  await look('.tool-list .card:nth-child(3):last-child')
  await press('switch', ids[0])
  await expect.poll(() => services.tools.get(ids[0]!)?.enabled).toBe(false)
  await press('audit')
  await look('.dialog-foot .main')
})
