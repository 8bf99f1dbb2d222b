/**
 * The way out of a company: through its proxy, and past a gateway that looks into encrypted connections with a
 * certificate of its own, which only the system knows.
 */
import { type ClientRequest, Agent as PlainAgent, request as plainRequest, type RequestOptions } from 'node:http'
import { Agent as SecureAgent, request as secureRequest } from 'node:https'
import { BlockList, isIP } from 'node:net'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { Dispatcher } from 'undici'
import { escapeRegExp } from './util'

/** What every `fetch` goes through, in Node's own copy of the library too. */
const FETCH_DISPATCHER = Symbol.for('undici.globalDispatcher.1')

/** For everything that uses `fetch`. The library is loaded at the first request, since that would hold up the start. */
export function fetchThroughCompany(): void {
  const ways = new Map<string | undefined, Promise<Dispatcher>>()
  const dispatch = (options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandlers): boolean => {
    const origin = new URL(String(options.origin))
    if (origin.protocol === 'https:') trustSystem(origin.hostname)
    const proxy = proxyFor(origin)
    const way = ways.get(proxy) ?? wayThrough(proxy)
    ways.set(proxy, way)
    way.then(dispatcher => dispatcher.dispatch(options, handler)).catch(error => handler.onError?.(error))
    return true
  }
  Object.defineProperty(globalThis, FETCH_DISPATCHER, { value: { dispatch }, writable: true, configurable: true })
}

async function wayThrough(proxy: string | undefined): Promise<Dispatcher> {
  const { Agent, ProxyAgent } = await import('undici')
  // A model may think for longer than five minutes before it says anything; those who ask set their own limits.
  const patient = { headersTimeout: 0, bodyTimeout: 0 }
  return proxy ? new ProxyAgent({ uri: proxy, ...patient }) : new Agent(patient)
}

/**
 * For requests that `fetch` won't do. Each has a connection of its own: a kept one may have been closed by the other side
 * meanwhile, and what is sent then fails.
 */
export const requestTo = (address: URL, options: RequestOptions): ClientRequest =>
  (address.protocol === 'https:' ? secureRequest : plainRequest)(address, {
    ...options,
    agent: agentFor(address) ?? false,
  })

/** Nothing when there is no proxy on the way. */
export function agentFor(address: URL): PlainAgent | undefined {
  if (address.protocol !== 'http:') trustSystem(address.hostname)
  const proxy = proxyFor(address)
  if (!proxy) return undefined
  const options = { proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } }
  return address.protocol === 'http:' ? new PlainAgent(options) : new SecureAgent(options)
}

const isLoopback = (host: string): boolean => /^(localhost|.*\.localhost|127(\.\d+){3}|\[?::1\]?)$/i.test(host)

/** The environment's proxy for an address, by the usual variables. This machine itself is never reached through one. */
export function proxyFor({ protocol, hostname, port }: URL, env = process.env): string | undefined {
  if (isLoopback(hostname)) return undefined
  const isPlain = protocol === 'http:' || protocol === 'ws:'
  const proxy = isPlain ? env.http_proxy || env.HTTP_PROXY : env.https_proxy || env.HTTPS_PROXY
  if (!proxy?.trim()) return undefined
  const exceptions = (env.no_proxy || env.NO_PROXY || '').split(/[\s,;]+/).filter(Boolean)
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase()
  if (exceptions.some(exception => isMeant(exception.toLowerCase(), host, port || (isPlain ? '80' : '443')))) {
    return undefined
  }
  return /^\w+:\/\//.test(proxy) ? proxy.trim() : `http://${proxy.trim()}`
}

/** An exception is a host with all below it, a pattern such as `10.*`, or a network such as `10.0.0.0/8`. */
function isMeant(exception: string, host: string, port: string): boolean {
  const [network = '', bits] = exception.split('/')
  if (bits !== undefined && isIP(network) && isIP(host) === isIP(network)) {
    const family = isIP(network) === 6 ? 'ipv6' : 'ipv4'
    const list = new BlockList()
    list.addSubnet(network, Number(bits), family)
    return list.check(host, family)
  }
  const [, name = exception, wanted] = /^([^:]+):(\d+)$/.exec(exception) ?? []
  if (wanted && wanted !== port) return false
  const pattern = escapeRegExp(name.replace(/^\*?\./, '')).replaceAll('\\*', '.*')
  return new RegExp(`^(.*\\.)?${pattern}$`).test(host)
}

let isTrusted = false

/** Read at the first encrypted connection that leaves this machine: that takes a moment, which no start should wait for. */
function trustSystem(host: string): void {
  if (isTrusted || isLoopback(host)) return
  isTrusted = true
  const known = getCACertificates('default')
  const all = new Set([...known, ...getCACertificates('system')])
  if (all.size > known.length) setDefaultCACertificates([...all])
}
