import { expect, test } from 'vitest'
import { proxyFor } from './company-network'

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
