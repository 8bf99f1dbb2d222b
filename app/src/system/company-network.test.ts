import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { ProxyAgent } from 'undici'
import { expect, onTestFinished, test, vi } from 'vitest'
import { proxyFor, requestTo } from './company-network'
import { errorText } from './util'

const THERE = 'http://proxy.corp.cn:8080'

test.each([
  ['https://api.example.com/v1', {}, undefined],
  ['https://api.example.com/v1', { HTTPS_PROXY: 'proxy.corp.cn:8080' }, THERE],
  ['wss://relay.example.com', { https_proxy: THERE }, THERE],
  ['http://api.example.com', { HTTPS_PROXY: THERE }, undefined],
  ['http://api.example.com', { HTTP_PROXY: THERE }, THERE],
  ['https://localhost:8443', { HTTPS_PROXY: THERE }, undefined],
  ['https://127.0.0.1', { HTTPS_PROXY: THERE }, undefined],
  ['https://[::1]:1', { HTTPS_PROXY: THERE }, undefined],
  ['https://llm.corp.cn', { HTTPS_PROXY: THERE, NO_PROXY: 'a.com, corp.cn' }, undefined],
  ['https://llm.corp.cn', { HTTPS_PROXY: THERE, no_proxy: '*.corp.cn' }, undefined],
  ['https://notcorp.cn', { HTTPS_PROXY: THERE, NO_PROXY: 'corp.cn' }, THERE],
  ['https://llm.corp.cn', { HTTPS_PROXY: THERE, NO_PROXY: 'corp.cn:8443' }, THERE],
  ['https://10.1.2.3', { HTTPS_PROXY: THERE, NO_PROXY: '10.0.0.0/8' }, undefined],
  ['https://10.1.2.3', { HTTPS_PROXY: THERE, NO_PROXY: '10.*;192.168.*' }, undefined],
  ['https://11.1.2.3', { HTTPS_PROXY: THERE, NO_PROXY: '10.0.0.0/8,10.*' }, THERE],
  ['https://example.com', { HTTPS_PROXY: THERE, NO_PROXY: '*' }, undefined],
])('%s with %o', (address, env, proxy) => {
  expect(proxyFor(new URL(address), env)).toBe(proxy)
})

test.each([
  [407, /要求登录/],
  [403, /拒绝了连接.*HTTP 403/],
])('a proxy that answers %d is told as what it is', async (status, words) => {
  const proxy = createServer().on('connect', (_request, socket) => socket.end(`HTTP/1.1 ${status} No\r\n\r\n`))
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void proxy.close())
  const uri = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  vi.stubEnv('https_proxy', uri)
  vi.stubEnv('no_proxy', '')
  const address = new URL('https://example.invalid')
  const failures = [
    fetch(address, { dispatcher: new ProxyAgent(uri) } as RequestInit),
    once(requestTo(address, {}).end(), 'response'),
  ]
  for (const failure of failures) expect(errorText(await failure.catch(error => error))).toMatch(words)
})

test('a service that takes no second request on a connection answers each', async () => {
  const used = new Set<Socket>()
  const service = createServer(({ socket }, response) => {
    if (used.has(socket)) socket.destroy()
    else response.end('OK')
    used.add(socket)
  })
  await once(service.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void service.close())
  const address = new URL(`http://127.0.0.1:${(service.address() as AddressInfo).port}`)
  for (let round = 0; round < 3; round++) {
    const [answer] = await once(requestTo(address, {}).end(), 'response')
    expect(await text(answer)).toBe('OK')
  }
})
