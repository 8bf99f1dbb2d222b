import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../../test/support/free-port'
import { memoryCommon } from '../../../../test/support/memory-common'
import { FEISHU, feishuMessage, WECOM, wecomBody, wecomEncrypted, wecomQuery } from '../../../../test/support/teams'
import { ChatBridgeService } from '.'

async function bridge({ common = memoryCommon(), port = 0 } = {}) {
  const logged: string[] = []
  const goals: string[] = []
  const route = (type: string, id: string, text: string) => {
    goals.push(`${type}:${id}:${text}`)
    return new Promise(() => {})
  }
  port ||= await freePort()
  const service = new ChatBridgeService({ ...common, port, route, log: line => logged.push(line) })
  onTestFinished(() => service.close())
  if (service.list().channels.length === 0) {
    service.save({ id: 'f', name: 'f', targetId: 't', feishu: FEISHU })
    service.save({ id: 'w', name: 'w', type: 'WECOM', targetType: 'manager', targetId: 'g', wecom: WECOM })
    service.save({ id: 'off', name: 'f', targetId: 't', feishu: FEISHU, enabled: false })
    service.save({ id: 'unset', name: 'f', targetId: 't' })
  }
  await expect.poll(() => logged).toHaveLength(1)
  const call = async (path: string, init?: RequestInit) => {
    const response = await fetch(`http://127.0.0.1:${port}/bridge/${path}`, init)
    return `${response.status} ${await response.text()}`
  }
  const wecom = (xml: string) => {
    const encrypted = wecomEncrypted(xml)
    return call(`w${wecomQuery(encrypted)}`, wecomBody(encrypted))
  }
  return { service, common, port, logged, goals, call, wecom }
}

const post = (body: unknown): RequestInit => ({ method: 'POST', body: JSON.stringify(body) })

test('after a restart, both services pass their address checks, and each text becomes one goal', async () => {
  const { call, wecom, goals } = await bridge({ common: (await bridge()).common })
  expect(await call('f', post({ token: FEISHU.verifyToken, challenge: 'c1' }))).toBe('200 {"challenge":"c1"}')
  const echo = wecomEncrypted('1616140317555161061')
  expect(await call(`w${wecomQuery(echo)}&echostr=${encodeURIComponent(echo)}`)).toBe('200 1616140317555161061')

  for (const _again of [1, 2]) {
    expect(await call('f/more?x=1', feishuMessage(' 写标书 '))).toBe('200 ok')
    expect(await wecom('<xml><Content><![CDATA[甲</Content>&amp;]]></Content><MsgId>1</MsgId></xml>')).toBe('200 ok')
  }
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
  const again = (call: typeof first.call) => call(`w${query}`, wecomBody(encrypted))
  await again(first.call)
  await expect.poll(() => first.goals).toEqual(['manager:g:停止'])
  await again(first.call)
  const next = await bridge({ common: first.common })
  await again(next.call)
  expect(await next.call(`w${query}&echostr=${encodeURIComponent(encrypted)}`)).toBe('404 channel not found')
  const old = wecomQuery(encrypted, WECOM.token, Date.now() - 3_600_000)
  expect(await next.call(`w${old}`, wecomBody(encrypted))).toBe('404 channel not found')
  await next.call('f', feishuMessage('继续'))
  await expect.poll(() => next.goals).toEqual(['team:t:继续'])
  expect(first.goals).toHaveLength(1)
})

test('strangers all get the same answer, and start nothing', async () => {
  const { call, goals, logged } = await bridge()
  const text = '<xml><Content>x</Content></xml>'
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
  for (const attempt of attempts) expect(await call(...attempt), attempt[0]).toBe('404 channel not found')
  expect(await call('')).toBe('404 not found')
  await expect(call('f', feishuMessage('x'.repeat(1_048_576)))).rejects.toThrow()
  await call('f', feishuMessage('still there'))
  await expect.poll(() => goals).toEqual(['team:t:still there'])
  expect(logged).toHaveLength(1)
})

test('secrets are masked, and stay when the mask or nothing comes back; a taken port is told once', async () => {
  const first = await bridge()
  const { service, logged, common } = await bridge({ port: first.port })
  const [listed] = service.list().channels
  expect(listed!.feishu).toEqual({ appId: 'cli_1', appSecret: '******', verifyToken: '******', encryptKey: '' })
  service.save({ ...listed, feishu: { ...listed!.feishu, appSecret: '' } })
  expect(common.storeRead(common.secretProtector(), 'bridge:__guest__', {})).toMatchObject({
    channels: [{ feishu: FEISHU }, {}, {}, {}],
  })
  expect(service.test({ id: 'f' }).msg).toContain('App ID cli_1')
  expect(() => service.test({ type: 'wecom' })).toThrow('请填写 CorpID')
  expect(() => service.save({ type: 'lark' })).toThrow('仅支持')
  expect(logged).toEqual([expect.stringContaining('本地回调服务异常: ')])
})
