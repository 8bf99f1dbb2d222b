/*
 * Runs ChatBridgeService on local ports and talks to it over real HTTP, as Feishu and WeCom would.
 * The bridge helper saves the channels, waits until the service has logged its first line, and
 * collects the goals, senders and log lines that come out. Handing one bridge's `common` to the
 * next stands for a restart, because the stored state goes along with it. Goals arrive apart from
 * the HTTP answers, so the tests poll for them.
 */
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../../test/support/free-port'
import { memoryCommon } from '../../../../test/support/memory-common'
import { FEISHU, feishuMessage, WECOM, wecomBody, wecomEncrypted, wecomQuery } from '../../../../test/support/teams'
import type { BridgeTarget } from '../../../shared/teams/chat-bridge'
import type { Sender } from '../round'
import { ChatBridgeService } from '.'

async function bridge({ common = memoryCommon(), port = 0 } = {}) {
  const logged: string[] = []
  const goals: string[] = []
  const senders: Sender[] = []
  const route = ({ targetType, targetId }: BridgeTarget, text: string, sender: Sender) => {
    goals.push(`${targetType}:${targetId}:${text}`)
    senders.push(sender)
    // Never settles, so an answer of 200 also shows that the callback doesn't wait for the work to
    // finish.
    return new Promise(() => {})
  }
  port ||= await freePort()
  const service = new ChatBridgeService({ ...common, port, route, log: line => logged.push(line) })
  onTestFinished(() => service.close())
  // With a `common` from an earlier bridge the channels are there already, and the test then works
  // with what was stored.
  if (service.list().channels.length === 0) {
    service.save({ id: 'f', name: 'f', targetId: 't', feishu: FEISHU })
    service.save({ id: 'w', name: 'w', type: 'WECOM', targetType: 'manager', targetId: 'g', wecom: WECOM })
    service.save({ id: 'off', name: 'f', targetId: 't', feishu: FEISHU, enabled: false })
    service.save({ id: 'unset', name: 'f', targetId: 't' })
  }
  // The first line tells either that the service listens or that its port is taken. Calls made
  // before it could come too early.
  await expect.poll(() => logged).toHaveLength(1)
  const call = async (path: string, init?: RequestInit) => {
    const response = await fetch(`http://127.0.0.1:${port}/bridge/${path}`, init)
    return `${response.status} ${await response.text()}`
  }
  // Query and body must come from the same ciphertext, or the signature wouldn't match.
  const wecom = (xml: string) => {
    const encrypted = wecomEncrypted(xml)
    return call(`w${wecomQuery(encrypted)}`, wecomBody(encrypted))
  }
  return { service, common, port, logged, goals, senders, call, wecom }
}

const post = (body: unknown): RequestInit => ({ method: 'POST', body: JSON.stringify(body) })

test('after a restart, both services pass their address checks, and each text becomes one goal', async () => {
  // The inner bridge saves the channels. The outer one, on a port of its own, knows them only from
  // the store.
  const { call, wecom, goals } = await bridge({ common: (await bridge()).common })
  expect(await call('f', post({ token: FEISHU.verifyToken, challenge: 'c1' }))).toBe('200 {"challenge":"c1"}')
  const echo = wecomEncrypted('1616140317555161061')
  expect(await call(`w${wecomQuery(echo)}&echostr=${encodeURIComponent(echo)}`)).toBe('200 1616140317555161061')

  // The second pass repeats the messages of the first, and the goals below still hold each text
  // once.
  for (const _again of [1, 2]) {
    expect(await call('f/more?x=1', feishuMessage(' 写标书 '))).toBe('200 ok')
    // Inside CDATA a closing tag and an entity are plain text and must stay as they are. In the
    // message without CDATA further down, &#x4e59; and &#19993; are decoded to 乙 and 丙.
    expect(await wecom('<xml><Content><![CDATA[甲</Content>&amp;]]></Content><MsgId>1</MsgId></xml>')).toBe('200 ok')
  }
  // A message without text and one that breaks off are answered with ok all the same, but neither
  // becomes a goal.
  expect(await wecom('<xml><MsgType>image</MsgType><MsgId>2</MsgId></xml>')).toBe('200 ok')
  expect(await wecom('<xml><Content><![CDATA[never closed')).toBe('200 ok')
  await wecom('<xml><Content>a &lt; &#x4e59;&#19993;</Content></xml>')
  await call(`w${wecomQuery(' 丁 ')}`, post({ text: { content: ' 丁 ' } }))
  await expect
    .poll(() => goals)
    .toEqual(['team:t:写标书', 'manager:g:甲</Content>&amp;', 'manager:g:a < 乙丙', 'manager:g:丁'])
})

test('a recorded callback is worth nothing: not again, not after a restart, not later, and not as an address check', async () => {
  const first = await bridge()
  const encrypted = wecomEncrypted('<xml><Content>停止</Content></xml>')
  const query = wecomQuery(encrypted)
  // Sends the very same query and body each time, as a recording would.
  const again = (call: typeof first.call) => call(`w${query}`, wecomBody(encrypted))
  await again(first.call)
  await expect.poll(() => first.goals).toEqual(['manager:g:停止'])
  await again(first.call)
  const next = await bridge({ common: first.common })
  await again(next.call)
  expect(await next.call(`w${query}&echostr=${encodeURIComponent(encrypted)}`)).toBe('404 channel not found')
  // The query is made anew with the right token, but its time lies an hour back.
  const old = wecomQuery(encrypted, WECOM.token, Date.now() - 3_600_000)
  expect(await next.call(`w${old}`, wecomBody(encrypted))).toBe('404 channel not found')
  // A new message after the repeats: once it is the only goal, none of them has slipped through.
  await next.call('f', feishuMessage('继续'))
  await expect.poll(() => next.goals).toEqual(['team:t:继续'])
  expect(first.goals).toHaveLength(1)
})

test('strangers all get the same answer, and start nothing', async () => {
  const { call, goals, logged } = await bridge()
  const text = '<xml><Content>x</Content></xml>'
  // The first two hold the same text but are encrypted separately, so the query of one doesn't fit
  // the body of the other. The third has a fitting query but is made for another id, ww02.
  const [good, changed, foreign] = [wecomEncrypted(text), wecomEncrypted(text), wecomEncrypted(text, 'ww02')]
  const attempts: [string, RequestInit][] = [
    ['f', feishuMessage('x', '1', 'wrong')],
    ['f', post({ challenge: 'c' })],
    ['f', { method: 'POST', body: '{"token":' }],
    ['unset', feishuMessage('x', '1', '')],
    ['off', feishuMessage('x')],
    ['unknown', feishuMessage('x')],
    ['w', wecomBody(good)],
    [`w${wecomQuery(good, 'wrong')}`, wecomBody(good)],
    [`w${wecomQuery(good)}`, wecomBody(changed)],
    [`w${wecomQuery(foreign)}`, wecomBody(foreign)],
    [`w${wecomQuery('%%%')}`, wecomBody('%%%')],
    [`w${wecomQuery('x')}`, post({ Content: 'y' })],
  ]
  // One answer for a wrong token, a broken body, a disabled channel and an unknown one, so that it
  // doesn't tell which channels exist.
  for (const attempt of attempts) expect(await call(...attempt), attempt[0]).toBe('404 channel not found')
  expect(await call('')).toBe('404 not found')
  // With the JSON around it the body is larger than 1,048,576 bytes. The request fails without an
  // answer, and the next message shows that the service has survived.
  await expect(call('f', feishuMessage('x'.repeat(1_048_576)))).rejects.toThrow()
  await call('f', feishuMessage('still there'))
  await expect.poll(() => goals).toEqual(['team:t:still there'])
  // Still just the line from the start: refused calls write nothing to the log.
  expect(logged).toHaveLength(1)
})

test('secrets are masked, and stay when the mask or nothing comes back', async () => {
  const { service, common } = await bridge()
  const [listed] = service.list().channels
  expect(listed!.feishu).toEqual({ appId: 'cli_1', appSecret: '******', verifyToken: '******', encryptKey: '' })
  // The token comes back as its mask and the app secret as nothing. Neither may overwrite what is
  // stored.
  service.save({ ...listed, feishu: { ...listed!.feishu, appSecret: '' } })
  // Reads the store directly, since list() would show masks. The saved channel has also kept its
  // place among the four.
  expect(common.storeRead(common.secretProtector(), 'bridge:__guest__', {})).toMatchObject({
    channels: [{ feishu: FEISHU }, {}, {}, {}],
  })
  expect((await service.test({ id: 'f' })).msg).toContain('App ID cli_1')
  await expect(service.test({ type: 'wecom' })).rejects.toThrow('请填写 CorpID')
  await expect(service.test({ feishu: { appId: 'a', appSecret: 's' } })).rejects.toThrow('请填写 Verification Token')
  expect(() => service.save({ type: 'lark' })).toThrow('仅支持')
})

test('a taken port is told by the test, and callbacks arrive as soon as it is free', async () => {
  const first = await bridge()
  // The second service gets the port that the first still holds, so the one line that the helper
  // waits for reports the failure.
  const { service, logged, call, goals } = await bridge({ port: first.port })
  await expect(service.test({ id: 'f' })).rejects.toThrow(`端口 ${first.port} 正被其它程序占用`)
  // Nothing calls the second service again: it has to take the freed port by itself.
  first.service.close()
  await expect.poll(() => logged.at(-1)).toContain('本地回调服务已启动')
  await call('f', feishuMessage('写标书'))
  await expect.poll(() => goals).toEqual(['team:t:写标书'])
  // However often the port was tried in the meantime, the failure is logged once.
  expect(logged.filter(line => line.includes('异常'))).toHaveLength(1)
})

/**
 * The text holds only the key. For a person the name takes its place; the robot's own mention is
 * dropped.
 */
const ROBOT = { key: '@_user_1', name: '标书助手' }
const PERSON = { key: '@_user_2', name: '张三' }

// Each row gives a message's content, its mentions and the goal, where undefined means none.
// Without a mentioned_type the robot's mention stands at the beginning; in the row where it comes
// last, the type 'bot' marks it.
test.each([
  [
    'rich text',
    {
      content: [[{ tag: 'text', text: '写标书' }], [{ tag: 'a', text: '招标公告', href: 'https://x.cn' }]],
      title: '任务',
    },
    [],
    '任务\n写标书\n招标公告（https://x.cn）',
  ],
  [
    'people in rich text',
    {
      content: [
        [
          { tag: 'at', user_id: '@_user_1' },
          { tag: 'text', text: '通知' },
          { tag: 'at', user_id: '@_user_2' },
        ],
      ],
    },
    [ROBOT, PERSON],
    '通知 张三',
  ],
  ['people in a text', { text: '@_user_1 给@_user_2写通知' }, [ROBOT, PERSON], '给张三写通知'],
  [
    'a robot at the end',
    { text: '给@_user_2写通知 @_user_1' },
    [
      { ...ROBOT, mentioned_type: 'bot' },
      { ...PERSON, mentioned_type: 'user' },
    ],
    '给张三写通知',
  ],
  ['an announcement', { text: '@_all 停止' }, [], undefined],
  ['a picture', { image_key: 'img_1' }, [], undefined],
])('Feishu: %s', async (_what, content, mentions, goal) => {
  const { call, goals, senders } = await bridge()
  // The content is a JSON text within the JSON body, so it is stringified twice.
  const send = (id: string, said: object, people: object[]) =>
    call(
      'f',
      post({
        header: { token: FEISHU.verifyToken },
        event: {
          sender: { sender_id: { open_id: 'ou_7' } },
          message: { message_id: id, content: JSON.stringify(said), mentions: people },
        },
      }),
    )
  await send('1', content, mentions)
  // That no goal comes can't be waited for. This second message can, and whatever arrived before
  // it is then compared.
  await send('2', { text: '完' }, [])
  await expect.poll(() => goals.at(-1)).toBe('team:t:完')
  expect(goals.slice(0, -1)).toEqual(goal === undefined ? [] : [`team:t:${goal}`])
  // Both messages have the same sender, so this also holds for rows whose own message starts
  // nothing.
  expect(senders[0]).toEqual({ name: 'ou_7', via: 'feishu' })
})
