/*
 * Checks when an HTTP service counts as reachable, and how often rounds probe and start one. The
 * probe runs against small local servers that answer by path. The rounds go through a task runner
 * whose external service is a stub, with a model that gives the same answer each time; what they
 * share is the runner's memory of earlier probes.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { NO_RESOURCES } from '../../../../test/support/external'
import { startModelServer } from '../../../../test/support/model-server'
import { taskRunner } from '../../../../test/support/task-runner'
import type { HttpServiceRef } from '../dependencies'
import { probeHttp } from './http-probe'

/** A service that answers each path with a status, or cuts the connection. */
async function serviceWith(answers: Record<string, number | 'cut'>): Promise<string> {
  const server = createServer(({ url = '' }, response) => {
    // A path that isn't listed gets 404, which the probe counts as an answer.
    const answer = answers[url] ?? 404
    // Destroying the response makes the fetch reject, unlike a status of 500, which is an answer.
    if (answer === 'cut') response.destroy()
    else response.writeHead(answer).end('x')
  })
  // Port 0 lets the system choose a free one, which is only known once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

// The health address is only tried when the root gives no answer at all. So 500 at the root means
// unreachable, even where /api/health would say 200.
test.each([
  ['says that there is nothing at its root', { '/': 404 }, true],
  ['fails', { '/': 500, '/api/health': 200 }, false],
  ['answers only where it is asked for its health', { '/': 'cut', '/api/health': 200 }, true],
  ['answers nowhere', { '/': 'cut', '/api/health': 'cut' }, false],
] as const)('a service that %s', async (_what, answers, reachable) => {
  expect(await probeHttp(await serviceWith(answers))).toBe(reachable)
})

test('a service that is down is started once, also for tasks that need it at the same time', async () => {
  await using server = await startModelServer(() => '好')
  const service = {
    kind: 'http',
    id: 'h',
    name: '图库',
    baseUrl: 'http://127.0.0.1:9',
    startCommand: 'run',
  } as HttpServiceRef
  const started: string[] = []
  const { finish, events } = taskRunner({
    ...server,
    deps: {
      external: {
        ...NO_RESOURCES,
        resolveRef: () => service,
        startHttpService: async id => {
          started.push(id)
          return { reachable: true, started: true, message: '服务已启动并连接成功' }
        },
      },
    },
  })
  // Two tasks overlap and the third comes after them, all in one runner.
  await Promise.all(['一', '二'].map(message => finish({ message, pluginId: 'h' })))
  await finish({ message: '三', pluginId: 'h' })
  expect(started).toEqual(['h'])
  // The status is reported once per probe and not per task, so three tasks leave one event.
  expect(events.flatMap(({ externalStatus }) => externalStatus ?? [])).toEqual([
    {
      name: '图库',
      baseUrl: service.baseUrl,
      reachable: true,
      autoStarted: true,
      startMessage: '服务已启动并连接成功',
    },
  ])
})

test('a service that was down is looked at again by the next round', async () => {
  await using server = await startModelServer(() => '好')
  const answers = { '/': 500 }
  const service: HttpServiceRef = { kind: 'http', id: 'h', name: '图库', baseUrl: await serviceWith(answers) }
  const { finish } = taskRunner({ ...server, deps: { external: { ...NO_RESOURCES, resolveRef: () => service } } })
  await finish({ pluginId: 'h' })
  // The server looks into this object at each request, so the service recovers without a restart.
  answers['/'] = 200
  await finish({ pluginId: 'h' })
  const told = server.requests.map(
    ({ body }) => /服务当前不可达|服务已探测可达/.exec(JSON.stringify(body.messages))?.[0],
  )
  expect(told).toEqual(['服务当前不可达', '服务已探测可达'])
})
