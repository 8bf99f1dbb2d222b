/** A full chat on its way to the disk, and the answer to a phone's message. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { ChatBridgeService } from '../../src/main/teams/chat-bridge'
import { post, savePendingLogs } from '../../src/main/teams/chat-logs'
import { managerHistory, saveManager } from '../../src/main/teams/managers/records'
import { freePort } from '../support/free-port'
import { memoryCommon } from '../support/memory-common'
import type { Figure } from './figures'
import { benchServices, compared, timeAndBlock } from './measuring'

/**
 * Builds one group with a single team, fills its chat with 800 messages and then takes four
 * figures in turn. The order matters: saving is measured while the messages are still in memory,
 * and the reading only after they have been dropped from there.
 */
export async function measureTeamChats(): Promise<Figure[]> {
  await using services = await benchServices()
  const { teams, store } = services
  const [team] = teams.importSystemTeams([{ name: '群' }])
  const group = saveManager(teams.context, {
    name: '群',
    manager: { name: 'm', modelConfigId: 'm' },
    pmTeams: [{ teamId: team!.id }],
  })
  const chatId = `mgr:${group.id}`
  const say = () => post(teams.context, { teamId: chatId, text: '字'.repeat(370) })
  for (let count = 0; count < 800; count++) say()
  // Each run posts one more message first, so that there is something new to save.
  const save = () => {
    say()
    return savePendingLogs(teams.context)
  }
  const { block } = await timeAndBlock(save)
  const { deps } = teams.context
  // The yardstick sends the same list of messages through the same store and protector, so the
  // ratio shows what saving the logs costs beyond that write. A save of 30 ms against a bare one
  // of 24 ms gives 1.25.
  const [saved, bare] = await compared(9, save, async () =>
    store.write(deps.secretProtector(), 'bare', teams.context.bus.messages(chatId)),
  )
  // Without this the history could be answered from the chats held here, and the figure would say
  // nothing about reading them again.
  teams.context.loadedChats.clear()
  const opening = await timeAndBlock(async () => JSON.stringify(managerHistory(teams.context, group.id)))
  return [
    { what: 'saving a chat of 2 MiB, against a bare sealed write', value: saved / bare, unit: '×', atMost: 1.5 },
    { what: 'its longest block of the event loop', value: block, unit: 'ms', atMost: 50 },
    { what: 'reading a group’s chat of 800 messages', value: opening.time, unit: 'ms', atMost: 50 },
    { what: 'answering a callback, against a bare server', value: await callbackRatio(), unit: '×', atMost: 2 },
  ]
}

async function callbackRatio(): Promise<number> {
  const [port, barePort] = [await freePort(), await freePort()]
  const bridge = new ChatBridgeService({ ...memoryCommon(), port, route: async () => {}, log() {} })
  bridge.save({ id: 'f', name: 'f', targetId: 't', feishu: { verifyToken: 'token' } })
  // The body has to be drained with resume, because a request that nobody consumes never emits its
  // end, and the answer would not come.
  const bare = createServer((request, response) => request.resume().on('end', () => response.end('ok')))
  await once(bare.listen(barePort, '127.0.0.1'), 'listening')
  const body = JSON.stringify({ header: { token: 'token' }, event: { message: { content: '{"text":"写标书"}' } } })
  // One timing covers 100 requests, one after the other. Each answer is read to its end, so that
  // its connection is free for the next.
  const callsTo = (to: number) => async () => {
    for (let count = 0; count < 100; count++)
      await (await fetch(`http://127.0.0.1:${to}/bridge/f`, { method: 'POST', body })).text()
  }
  // Each is compiled while it is first used, which the middle leaves out.
  const [ours, least] = await compared(25, callsTo(port), callsTo(barePort))
  bridge.close()
  // Closing only refuses new connections. Those that fetch keeps alive are ended as well, or they
  // could hold the process open.
  bare.close().closeAllConnections()
  return ours / least
}
