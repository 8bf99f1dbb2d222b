/** What the phone's link costs running tasks, and how soon it answers. */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import WebSocket, { WebSocketServer } from 'ws'
import { startModelServer } from '../support/model-server'
import { type Figure, median } from './figures'
import { benchServices, medianTime } from './measuring'

/**
 * First times the task list over the link against an echo of equal size, then compares the
 * processor time of streaming tasks with the link on and off. The order matters: the list is
 * measured while it holds just the first 100 tasks.
 */
export async function measureRemote(): Promise<Figure[]> {
  // The model server reads this variable at each request, so the tasks that merely fill the list
  // stay short, and raising it later lengthens the streams.
  let pieces = 1
  // Without a breath between them, chance would say how many pieces are read at once.
  await using models = await startModelServer(() => ({ pieces: '字'.repeat(pieces), everyMs: 1 }))
  await using services = await benchServices(models.baseURL)
  const { remote, settings, finish } = services
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(relay, 'listening')
  const address = `127.0.0.1:${(relay.address() as AddressInfo).port}`
  settings.set({ cloudServerUrl: `http://${address}`, remoteToken: 'token' })
  // Resolves once the application has connected and sent its first message. Taking that message
  // here keeps `ask` from mistaking it for an answer.
  const link = async (): Promise<WebSocket> => {
    remote.start()
    const [socket] = await once(relay, 'connection')
    await once(socket, 'message')
    return socket
  }
  const many = (count: number) => Promise.all(Array.from({ length: count }, () => finish({})))

  await many(100)
  const phone = await link()
  const ask = async (socket: WebSocket) => {
    socket.send('{"type":"task:list"}')
    return String((await once(socket, 'message'))[0])
  }
  const list = await ask(phone)
  const listed = await medianTime(201, () => ask(phone))
  // This client sends back the list's own bytes whatever it is asked, so the baseline carries the
  // same payload over the same relay without any work to produce it.
  const echo = new WebSocket(`ws://${address}`).on('message', () => echo.send(list))
  const [bare] = await once(relay, 'connection')
  const echoed = await medianTime(201, () => ask(bare))
  echo.terminate()

  pieces = 500
  // Adds up user and system time of this whole process, in microseconds. Waiting between pieces
  // costs nothing here, which elapsed time would hide the link's share behind.
  const processorTime = async () => {
    const before = process.cpuUsage()
    await many(20)
    const { user, system } = process.cpuUsage(before)
    return user + system
  }
  const times = { off: [] as number[], online: [] as number[] }
  const sides = ['off', 'online'] as const
  for (let run = 0; run < 20; run++) {
    // Each comes first as often as the other: the more tasks there are, the more the next ones cost.
    for (const side of run % 2 === 0 ? sides : sides.toReversed()) {
      // Stopping first gives both sides the same beginning: `off` runs without a link, and
      // `online` gets a fresh one, set up before the processor time is read.
      remote.stop()
      if (side === 'online') await link()
      times[side].push(await processorTime())
    }
  }
  relay.close()
  return [
    {
      what: '20 tasks streaming: processor time, link online against off',
      value: median(times.online) / median(times.off),
      unit: '×',
      atMost: 1.05,
    },
    { what: 'the list of 100 tasks, against an echo of its bytes', value: listed / echoed, unit: '×', atMost: 3 },
  ]
}
