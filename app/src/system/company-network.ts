/**
 * The way out of a company: through its proxy, and past a gateway that looks into encrypted connections with a
 * certificate of its own, which only the system knows.
 */
import { Agent as PlainAgent } from 'node:http'
import { Agent as SecureAgent } from 'node:https'
import { BlockList, isIP } from 'node:net'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { Agent, Dispatcher, ProxyAgent, setGlobalDispatcher } from 'undici'

/** For everything that uses `fetch`. */
export function fetchThroughCompany(): void {
  setGlobalDispatcher(new CompanyDispatcher())
}

/** For requests beside `fetch`; nothing when there is no proxy on the way. */
export function agentFor(address: URL): PlainAgent | undefined {
  if (address.protocol !== 'http:') trustSystem(address.hostname)
  const proxy = proxyFor(address)
  if (!proxy) return undefined
  const options = { proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } }
  return address.protocol === 'http:' ? new PlainAgent(options) : new SecureAgent(options)
}

/** A model may think for longer than five minutes before it says anything; those who ask set their own limits. */
const PATIENT = { headersTimeout: 0, bodyTimeout: 0 }

class CompanyDispatcher extends Dispatcher {
  private readonly _direct = new Agent(PATIENT)
  private readonly _proxies = new Map<string, ProxyAgent>()

  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandlers): boolean {
    const origin = new URL(String(options.origin))
    if (origin.protocol === 'https:') trustSystem(origin.hostname)
    return this._wayTo(proxyFor(origin)).dispatch(options, handler)
  }

  private _wayTo(proxy: string | undefined): Dispatcher {
    if (!proxy) return this._direct
    const known = this._proxies.get(proxy) ?? new ProxyAgent({ uri: proxy, ...PATIENT })
    this._proxies.set(proxy, known)
    return known
  }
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
  const pattern = name
    .replace(/^\*?\./, '')
    .replace(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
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
