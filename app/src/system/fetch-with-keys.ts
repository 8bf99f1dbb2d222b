/**
 * Requests with headers that the user has configured. Any of them may be a key, and `fetch` would hand all but a few
 * well-known ones to wherever a redirect leads.
 */

const MAX_REDIRECTS = 20
const REDIRECTS = [301, 302, 303, 307, 308]

/** What another origin is still told. */
const HARMLESS_HEADERS = ['accept', 'content-type', 'user-agent']

/** Like `fetch`, but the headers stay with the origin of the address. The body must be one that can be sent again. */
export async function fetchWithKeys(address: string | URL, init: RequestInit = {}): Promise<Response> {
  let { method = 'GET', body } = init
  let headers = new Headers(init.headers)
  let target = address
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await fetch(target, { ...init, method, headers, body, redirect: 'manual' })
    const location = response.headers.get('location')
    if (!REDIRECTS.includes(response.status) || location === null) return response
    await response.body?.cancel()

    const next = new URL(location, target)
    if (!/^https?:$/.test(next.protocol)) throw new Error(`无法跟随重定向：${next.protocol}`)
    if (next.origin !== new URL(target).origin) {
      headers = new Headers([...headers].filter(([name]) => HARMLESS_HEADERS.includes(name)))
    }
    if (becomesGet(response.status, method.toUpperCase())) {
      method = 'GET'
      body = undefined
      headers.delete('content-type')
    }
    target = next
  }
  throw new Error('重定向次数过多')
}

const becomesGet = (status: number, method: string): boolean =>
  status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST'
