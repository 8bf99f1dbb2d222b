/** A company's services, called on each road: by a flow and by an agent. What arrives there is looked at. */
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { serve } from '../../../test/support/external'
import { fixed, flowServices, links, node, setting, toolNode } from '../../../test/support/flows'
import { callTools, startModelServer } from '../../../test/support/model-server'
import { startOwnBackend } from '../../../test/support/own-backend'
import { taskRunner } from '../../../test/support/task-runner'
import type { ToolValues } from '../../shared/tools'
import { mcpFunctions } from '../model-loop/external-functions'

/**
 * The server notes each request before it answers, so a test can tell a call that was held back
 * from one that was sent and refused. The tools come from one OpenAPI document, and `ids` finds
 * them by the names that the import gives them, here the summaries: `ids.cancel` is DELETE
 * /orders.
 */
async function company() {
  const arrived: string[] = []
  const baseUrl = await serve(async (request, response) => {
    const { method, url } = request
    // The body is read to its end first. Without one, `trim` drops the blank behind the URL, which
    // leaves "POST /pay".
    arrived.push(`${method} ${url} ${await text(request)}`.trim())
    // This refusal comes with status 200, so it can be told by the body alone.
    if (url === '/pay') response.end('{"ok":false,"message":"余额不足","data":null}')
    else if (url === '/moved') response.writeHead(302, { location: '/orders/7' }).end()
    else response.end('{"ok":true,"data":{"id":7}}')
  })
  const services = flowServices()
  const { tools } = services
  const orders = {
    post: {
      summary: 'order',
      requestBody: {
        content: {
          'application/json': {
            schema: {
              required: ['customer', 'sku'],
              properties: { customer: { type: 'string' }, sku: { type: 'string' } },
            },
          },
        },
      },
    },
    delete: { summary: 'cancel', parameters: [{ name: 'order', in: 'query', required: true }] },
  }
  const post = (summary: string) => ({ post: { summary } })
  // Unlike `order` above, `shelf` isn't marked as required. Without it the request is a bare
  // DELETE /stock, so the check for missing parameters can't stop it.
  const stock = { delete: { summary: 'clear', parameters: [{ name: 'shelf', in: 'query' }] } }
  const document = { paths: { '/orders': orders, '/stock': stock, '/pay': post('pay'), '/moved': post('moved') } }
  const ids = Object.fromEntries(
    tools.parseOpenApi(document).ops.map(operation => {
      // `resultPath` takes the answer from under `data`: of {"ok":true,"data":{"id":7}} a flow's
      // result is { id: 7 }.
      const { id, name } = tools.importFromOpenApi({ ...operation, baseUrl, resultPath: 'data' })
      return [name, id]
    }),
  )
  return { ...services, ids, arrived }
}

test('a flow stops before a call that lacks something, and at a refusal', async () => {
  const { ids, runOnce, arrived, tools } = await company()
  const order = (customer: unknown) =>
    toolNode('o', ids.order!, { inputs: [fixed('customer', customer), fixed('sku', 'A')] })
  // The runs go one after another, so the order in `arrived` is certain. In the last two an order
  // for 甲 stands behind the failing step, and would show up there as POST /orders if the flow went
  // on.
  const outcomes = [
    await runOnce([setting('v', 'x', '1'), order('{{customer.name}}')], links('v>o')),
    await runOnce([toolNode('c', ids.cancel!, { inputs: [fixed('order', '')] })]),
    await runOnce([toolNode('c', ids.cancel!)]),
    await runOnce([toolNode('p', ids.pay!), order('甲')]),
    await runOnce([toolNode('m', ids.moved!), order('甲')]),
  ]
  expect(outcomes.map(({ ok, error }) => `${ok} ${error}`)).toEqual([
    expect.stringContaining('缺少必填参数：customer'),
    expect.stringContaining('缺少必填参数：order'),
    expect.stringContaining('缺少必填参数：order'),
    expect.stringContaining('余额不足'),
    expect.stringMatching(/指向 http.*orders\/7。.*可能已经执行/),
  ])
  // The three incomplete calls have left no trace, and nobody has followed the redirect to
  // /orders/7.
  expect(arrived).toEqual(['POST /pay', 'POST /moved'])
  // The same order goes through by itself, so above it was the failure before it that kept it
  // back.
  expect((await runOnce([order('甲')])).result).toEqual({ id: 7 })
  // Installed again under its old id, the tool now has a default for `order`. It fills in where
  // the step takes the value from the flow's input and the run gives none.
  const usual = tools.get(ids.cancel!)!.params.map(param => ({ ...param, default: 'A-1' }))
  tools.install({ ...tools.get(ids.cancel!)!, params: usual }, { id: ids.cancel })
  await runOnce([toolNode('c', ids.cancel!, { inputs: [{ param: 'order', from: 'input' }] })])
  expect(arrived.at(-1)).toBe('DELETE /orders?order=A-1')

  const clear = (value: string) =>
    runOnce([toolNode('c', ids.clear!, { inputs: [fixed('shelf', value)] })], [], { x: '' })
  // The placeholder finds nothing, which is not the same as an empty text that somebody has put
  // there.
  expect((await clear('{{last.shelf}}')).error).toContain('参数「shelf」是空的')
  // Both are empty on purpose, written out or given as `x`, and so go out as DELETE /stock without
  // a query.
  for (const meant of ['', '{{x}}']) await clear(meant)
  const each = toolNode('c', ids.clear!, { inputs: [fixed('shelf', '{{item}}')] })
  // The first round clears shelf A. The second has an empty item and must stop, or the last entry
  // below would be a DELETE of the whole stock.
  const cleared = await runOnce([node('l', 'loop', { list: '["A",""]' }), each], links('l.body>c'))
  expect(cleared.error).toContain('参数「shelf」是空的')
  expect(arrived.slice(-3)).toEqual(['DELETE /stock', 'DELETE /stock', 'DELETE /stock?shelf=A'])
})

test('a plug-in’s deletion leaves only as wide as it was meant, on each road', async () => {
  const { tools, runOnce } = flowServices()
  const arrived: unknown[] = []
  // Flows and agents both end in this function, so one list shows what either has let through.
  const call = async (_plugin: string, _tool: string, args: unknown) => {
    arrived.push(args)
    return { success: true, result: '{}' }
  }
  tools.mcpInvoke = call
  const properties = { status: { enum: ['open', 'paid'] }, days: { type: 'number' } }
  const many = { name: 'deleteOrders', inputSchema: { type: 'object', properties } }
  const one = { name: 'delete_order', inputSchema: { ...many.inputSchema, required: ['days'] } }
  const { id } = tools.importFromMcp({ pluginId: 'p', toolName: many.name, schema: many.inputSchema })
  // The order counts: `byAgent(0, …)` calls `deleteOrders`, which requires nothing, and
  // `byAgent(1, …)` calls `delete_order`, which requires `days`.
  const plugin = [many, one].map(tool => ({ ...tool, description: '', nulls: [] }))
  const { functions } = await mcpFunctions({ tools: async () => plugin, call }, [{ id: 'p', name: 'p' }], '')
  const byAgent = async (index: number, given: ToolValues) => functions[index]!.run(given, '')

  const found = await runOnce([toolNode('d', id, { inputs: [fixed('status', '{{last.status}}')] })])
  const tool = await tools.invoke(id, { days: '' }, { source: 'agent' })
  for (const error of [found.error, tool.error]) expect(error).toContain('删除的会比想要的多')
  await expect(byAgent(0, { status: '{}' })).rejects.toThrow('删除的会比想要的多')
  expect(arrived).toEqual([])
  // An empty status written into the step itself is meant. It is left out of the arguments, so {}
  // arrives.
  await runOnce([toolNode('d', id, { inputs: [fixed('status', '')] })])
  await byAgent(0, {})
  // The required `days` is there, yet the empty `status` beside it is enough to stop the call.
  await expect(byAgent(1, { days: 3, status: '' })).rejects.toThrow('删除的会比想要的多')
  await byAgent(1, { days: 3 })
  expect(arrived).toEqual([{}, {}, { days: 3 }])
})

test.each(['standalone', 'routed'])('an agent on a %s model reads the same', async road => {
  const { ids, tools, arrived } = await company()
  const name = (key: string) => tools.get(ids[key]!)!.fnName
  // The model's first reply makes five calls at once, and its second ends the task. `order` lacks
  // its customer, `cancel` its order.
  await using server = await startModelServer([
    callTools(
      [name('order'), { sku: 'A' }],
      [name('cancel'), {}],
      [name('clear'), { shelf: '' }],
      [name('pay'), {}],
      [name('moved'), {}],
    ),
    '好',
  ])
  const { manager, dsh, models } = await startOwnBackend()
  const standalone = road === 'standalone'
  await models.save({ name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL, standalone })
  const model = models.list().configs[0]!
  const agent = { id: 'a', name: '助手', description: '', modelConfigId: model.id, toolIds: Object.values(ids) }
  const agents = [{ ...agent, skillIds: [], pluginIds: [] }]
  const { run, finish } = taskRunner({ model, agents, deps: { dsh, backendManager: manager, tools } })
  onTestFinished(() => run.dispose())
  await finish({ mode: 'single', agentIds: ['a'], message: '下单' })
  // The second request to the model carries the results of the calls from its first reply, in the
  // order of those calls.
  const results = server.requests[1]!.body.messages.filter(({ role }) => role === 'tool')
  // From an agent an empty `shelf` is refused, though a flow may send one that is written into its
  // step.
  expect(results.map(({ content }) => JSON.parse(content))).toMatchObject([
    { success: false, error: '缺少必填参数：customer。这次调用没有发出' },
    { success: false, error: '缺少必填参数：order。这次调用没有发出' },
    { success: false, error: expect.stringContaining('参数「shelf」是空的') },
    { success: false, error: '余额不足' },
    { success: false, error: expect.stringMatching(/指向 http.*orders\/7。.*可能已经执行/) },
  ])
  // The same two requests as from the flow: what was refused beforehand never reached the server.
  expect(arrived).toEqual(['POST /pay', 'POST /moved'])
})
