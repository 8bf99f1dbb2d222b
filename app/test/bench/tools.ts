/** What a call of a tool costs beyond the bare thing, with a full registry. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { leaveDialogs } from '../support/dialogs'
import { benchApplication } from './application'
import { type Figure, median } from './figures'
import { benchServices, compared, medianBlock } from './measuring'

const TOOLS = 200

/**
 * The index keeps the names apart. The same definition serves the registry of the services and the
 * requests to the whole application.
 */
const definition = (index: number) => ({
  name: `查询物资指导价 ${index}`,
  desc: '按材料名称与地区查询本企业内部物资指导价，返回单价与供应商',
  params: [{ name: 'keyword' }, { name: 'region' }],
  code: 'module.exports = { run: params => params }',
})

export const measureTools = async (): Promise<Figure[]> => [...(await measureCalls()), await measureDialog()]

async function measureCalls(): Promise<Figure[]> {
  await using services = await benchServices()
  const { tools } = services
  // Port 0 lets the system choose a free one, which can be read from the address only after the
  // server listens.
  await using server = createServer((_, response) => response.end('{}')).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Installs 199 script tools and keeps the id of the first. The HTTP tool on the next line fills
  // the registry up to 200 before anything is measured.
  const script = Array.from({ length: TOOLS - 1 }, (_, index) => tools.install(definition(index)).id)[0]!
  const http = tools.install({ ...definition(TOOLS), runtime: 'http', http: { baseUrl } }).id
  const call = (id: string) => async () => {
    // A call that fails throws, or a quick failure would pass for a quick call.
    const { success, error } = await tools.invoke(id, { keyword: '钢筋' })
    if (!success) throw new Error(error)
  }
  const bareRequest = () => new Promise(resolve => get(baseUrl, response => response.resume().on('end', resolve)))
  // Starting Node with an empty program is the least a script in a process of its own can cost.
  // The close event comes after the process has ended and its streams are shut.
  const [scriptCall, bareStart] = await compared(30, call(script), () =>
    once(spawn(process.execPath, ['-e', '0']), 'close'),
  )
  // Compared by difference and not by ratio: a call of 3 ms against a bare one of 1.5 ms costs 1.5
  // ms more, which is within the limit although it is twice the time.
  const [httpCall, bareCall] = await compared(300, call(http), bareRequest)
  // The 20 calls start together, and the run ends when the last of them has answered.
  const block = await medianBlock(5, () => Promise.all(Array.from({ length: 20 }, call(script))))
  return [
    { what: 'a script call against a bare start of Node', value: scriptCall / bareStart, unit: 'times', atMost: 1.3 },
    { what: 'an HTTP call beyond a bare request', value: httpCall - bareCall, unit: 'ms', atMost: 2 },
    { what: 'longest block with 20 script calls at once', value: block, unit: 'ms', atMost: 50 },
  ]
}

async function measureDialog(): Promise<Figure> {
  await using application = await benchApplication()
  const { page } = application
  for (let index = 0; index < TOOLS; index++) await application.request('toolSave', definition(index))
  const times: number[] = []
  // Every round opens the dialog afresh and leaves it at the end, so that no card is there when
  // the next one begins. Of seven times the median is the fourth in size.
  while (times.length < 7) {
    await page.click('[data-page=skills]')
    // The button is waited for before the function runs in the page, so opening the first dialog
    // is not part of the time.
    const time = await page.locator('.dialog [data-do=tools]').evaluate(async (button: HTMLElement) => {
      const start = performance.now()
      button.click()
      while (!document.querySelector('.tool-list .card')) await new Promise(requestAnimationFrame)
      // A frame callback runs before its frame is painted. The timeout lets the painting come
      // first.
      await new Promise(painted => setTimeout(painted))
      return performance.now() - start
    })
    times.push(time)
    await leaveDialogs(page)
  }
  return { what: `the dialog opens with ${TOOLS} tools`, value: median(times), unit: 'ms', atMost: 100 }
}
