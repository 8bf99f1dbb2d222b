/** What a flow adds to the calls of its tools, what big results cost the window, and how smoothly cards are dragged. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { flowRequests } from '../../src/main/requests/flows'
import type { IpcResult } from '../../src/shared/ipc-result'
import type { RunningApplication } from '../support/running-application'
import { benchApplication } from './application'
import { type Figure, median } from './figures'
import { benchServices, timeAndBlock, timeOf } from './measuring'

const ROUNDS = 200
const CARDS = 30
/**
 * With ROUNDS of 200, a loop that collects every answer ends up with about 20 MB.
 */
const BIG = JSON.stringify({ text: 'x'.repeat(100_000) })

const httpTool = (baseUrl: string, path: string) =>
  ({ name: 'fetch', desc: 'fetch', runtime: 'http', http: { baseUrl, path } }) as const

/**
 * The edge makes the call the body of the loop, and `collect: 'all'` asks for the result of every
 * round, so big answers add up.
 */
const loopOver = (toolId: string) => ({
  name: 'rounds',
  nodes: [
    { id: 'loop', kind: 'loop', mode: 'times', times: ROUNDS, collect: 'all' },
    { id: 'call', toolId },
  ],
  edges: [{ from: 'loop', to: 'call' }],
})

function idOf(answer: IpcResult<{ id: string }>): string {
  // A failed save ends the benchmark here with its message, as there would be no flow to measure.
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.value.id
}

export async function measureFlows(): Promise<Figure[]> {
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  // Disposal runs in reverse order, so the application is stopped before the server it calls is
  // closed.
  await using server = createServer(({ url }, response) => response.end(url === '/big' ? BIG : '{}')).listen(
    0,
    '127.0.0.1',
  )
  await once(server, 'listening')
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const rounds = await measureRounds(baseUrl)
  await using application = await benchApplication()
  // The elements are evaluated in turn, so the two measurements follow each other on the same
  // page.
  return [...rounds, await measureBigResults(application, baseUrl), await measureDragging(application)]
}

async function measureRounds(baseUrl: string): Promise<Figure[]> {
  await using services = await benchServices()
  const { tools, flows } = services
  const toolId = tools.install(httpTool(baseUrl, '/')).id
  const { id } = flows.save(loopOver(toolId))
  const ratios: number[] = []
  // Each ratio sets a flow against bare calls made just before it, so a slow moment of the machine
  // tends to weigh on both: 230 ms against 200 ms gives 1.15.
  while (ratios.length < 11) {
    const bare = await timeOf(async () => {
      for (let round = 0; round < ROUNDS; round++) await tools.invoke(toolId)
    })
    ratios.push((await timeOf(() => flows.test(id))) / bare)
  }
  const big = flows.save(loopOver(tools.install(httpTool(baseUrl, '/big')).id)).id
  // Turning the result into JSON is part of the timed work, because that too blocks the process
  // when the result is large.
  const { block } = await timeAndBlock(async () => JSON.stringify(await flowRequests(services).flowTest({ id: big })))
  // A flow that fails early would look fast, so the figures count only if the last run of both
  // succeeded.
  if (flows.list().some(({ lastOk }) => !lastOk)) throw new Error('A flow failed.')
  return [
    { what: `${ROUNDS} rounds against bare calls`, value: median(ratios), unit: 'times', atMost: 1.2 },
    { what: 'longest block of the main process with 100 KB a round', value: block, unit: 'ms', atMost: 200 },
  ]
}

const open = (page: Page, dialog: 'Edit' | 'Test', id: string) => page.evaluate(`openFlow${dialog}Modal('${id}')`)

/** The times between the page's frames during the work. */
async function framesDuring(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  // Each call puts a new array on the window. The loop of an earlier call then finds that its own
  // array is no longer the current one and stops, so two never write at once.
  await page.evaluate(`{
    const times = (window.frameTimes = [])
    const note = () => times === window.frameTimes && times.push(performance.now()) && requestAnimationFrame(note)
    note()
  }`)
  await work()
  // Two more frames are awaited, so that the one following the work has been noted as well.
  const times: number[] = await page.evaluate(
    'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => done(frameTimes))))',
  )
  // Pairs each time with the one before it: 0, 16, 40 becomes 16, 24.
  return times.slice(1).map((time, index) => time - times[index]!)
}

async function measureDragging(application: RunningApplication): Promise<Figure> {
  const { page } = application
  const nodes = Array.from({ length: CARDS }, () => ({ kind: 'vars', set: [{ name: 'x' }] }))
  await open(page, 'Edit', idOf(await application.request('flowSave', { name: 'cards', nodes })))
  await page.locator('.flow-card-head').nth(1).hover()
  await page.mouse.down()
  // The 180 small steps keep the card moving over many frames; a single jump would hardly show how
  // smooth the drag is.
  const frames = await framesDuring(page, () => page.mouse.move(200, 400, { steps: 180 }))
  await page.mouse.up()
  // Frames divided by the time they took: 180 in 3000 ms are 60 a second. Rounding comes before
  // the limit is checked, so 59.6 still meets 60.
  const value = Math.round((1000 * frames.length) / frames.reduce((sum, time) => sum + time))
  return { what: `frames while one of ${CARDS} linked cards is dragged`, value, unit: 'a second', atLeast: 60 }
}

async function measureBigResults(application: RunningApplication, baseUrl: string): Promise<Figure> {
  const { page } = application
  // The application has its own store, so the tool and the flow are saved again through its
  // requests.
  const toolId = idOf(await application.request('toolSave', httpTool(baseUrl, '/big')))
  await open(page, 'Test', idOf(await application.request('flowSave', loopOver(toolId))))
  const frames = await framesDuring(page, async () => {
    await page.click('[data-do=run]')
    await page.locator('.flow-summary.good').waitFor()
  })
  // A blocked page draws no frames, so the longest gap between two frames shows the longest block.
  return { what: 'longest block of the page with 100 KB a round', value: Math.max(...frames), unit: 'ms', atMost: 200 }
}
