/**
 * Requests with headers that the user has configured. Any of them may be a key, and `fetch` would hand all but a few
 * well-known ones to wherever a redirect leads. It would also make a GET of a POST, and take what that one finds for the
 * outcome of the call.
 */
import { changesSomething, NotTakenError } from './lost-answer'
import { isSameService, redirectIn, wantsRepetition } from './redirects'

const MAX_REDIRECTS = 20

/** What another service is still told. */
const HARMLESS_HEADERS = ['accept', 'content-type', 'user-agent']

/** A request that changes something was answered with the address of something else. */
export class RedirectError extends Error {
  constructor(
    readonly status: number,
    to: URL,
  ) {
    super(`对方没有给出结果，而是指向 ${to}（HTTP ${status}）`)
  }
}

/**
 * Like `fetch`, but the headers stay with the service of the address, and so does what changes something: that is repeated
 * only where the service says that it hasn't taken it. The body must be one that can be sent again.
 */
export async function fetchWithKeys(address: string | URL, init: RequestInit = {}): Promise<Response> {
  const changes = changesSomething(init.method ?? 'GET')
  let headers = new Headers(init.headers)
  let target = address
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await fetch(target, { ...init, headers, redirect: 'manual' })
    const { status } = response
    const here = new URL(target)
    const next = redirectIn(status, response.headers.get('location'), here)
    if (!next) return response
    await response.body?.cancel()

    const isSame = isSameService(here, next)
    if (changes && !wantsRepetition(status)) throw new RedirectError(status, next)
    if (changes && !isSame) {
      throw new NotTakenError(`对方要求改到 ${next} 提交（HTTP ${status}）。那是另一个服务，请求没有转过去`)
    }
    if (!/^https?:$/.test(next.protocol)) throw new Error(`无法跟随重定向：${next.protocol}`)
    if (!isSame) headers = new Headers([...headers].filter(([name]) => HARMLESS_HEADERS.includes(name)))
    target = next
  }
  throw new Error('重定向次数过多')
}
