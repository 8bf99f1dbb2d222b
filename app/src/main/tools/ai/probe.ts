/** Whether an address can serve as an interface. It is asked by GET alone, which changes nothing. */
import type { IncomingMessage } from 'node:http'
import { isWebAddress } from '../../../shared/addresses'
import {
  addressOf,
  type HttpBinding,
  type ToolCheckRow,
  type ToolRecord,
  type UrlProbeResult,
} from '../../../shared/tools'
import { requestTo } from '../../../system/company-network'
import { isSameService, redirectIn } from '../../../system/redirects'
import { trimmed } from '../../../system/util'

const PROBE_TIMEOUT = 9000
const AT_ONCE = 6
const MAX_REDIRECTS = 20
const NO_CONNECTION = '连不上这个地址（网络层失败）'
/** What is read or installed, and not called. */
export const DOC_PATH = /\.(html?|md|pdf|zip|rar|7z|txt|docx?|xlsx?|png|jpe?g|git)$/i
const HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0 Safari/537.36',
  Accept: '*/*',
}

type Findings = Partial<UrlProbeResult>
type Head = Pick<UrlProbeResult, 'status' | 'finalUrl' | 'contentType'>

/**
 * Never fails. `method` is the one by which the tool will call, and with values it will fill in more than stands here. What
 * the tool sends with each call goes along, to its own service alone.
 */
export async function probe(
  address: string,
  method = 'GET',
  hasValues = false,
  tool?: Pick<HttpBinding, 'baseUrl' | 'headers'> | null,
): Promise<UrlProbeResult> {
  const url = trimmed(address)
  const blank = { ok: false, status: 0, ms: 0, finalUrl: url, contentType: '', isDocPage: false, error: '', hint: '' }
  if (!isWebAddress(url)) return { ...blank, error: '地址不是 http:// 或 https:// 开头' }
  const start = Date.now()
  const signal = AbortSignal.timeout(PROBE_TIMEOUT)
  const findings = await headOf(url, signal, tool).then(
    head => judge(head, method, complaintsOf(url, hasValues)),
    error => explain(error, signal.aborted),
  )
  return { ...blank, ...findings, ms: Date.now() - start }
}

/**
 * Asks with the client that a tool's call uses. `fetch` refuses ports such as 10080 and an address with a user name,
 * and tools that work would be offered for removal.
 */
async function headOf(address: string, signal: AbortSignal, tool: Parameters<typeof probe>[3]): Promise<Head> {
  const own = tool ? URL.parse(tool.baseUrl) : null
  let url = new URL(address)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const headers = { ...HEADERS, ...(own && isSameService(own, url) && tool?.headers) }
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      requestTo(url, { headers, signal }).on('response', resolve).on('error', reject).end()
    })
    // The head says all that is asked, and the body may have no end.
    response.destroy()
    const { statusCode: status = 0, headers: said } = response
    const next = redirectIn(status, said.location, url)
    if (!next) return { status, finalUrl: url.href, contentType: said['content-type']?.toLowerCase() ?? '' }
    url = next
  }
  throw new Error(NO_CONNECTION)
}

const PLACEHOLDER = /\{[^{}]+\}/

/** How an interface refuses a request in which its values are missing: nobody has the number "{id}". One may be its key. */
const complaintsOf = (url: string, hasValues: boolean): number[] =>
  PLACEHOLDER.test(url) ? [400, 401, 403, 404, 422] : hasValues ? [400, 401, 403, 422] : []

function judge(answered: Head, method: string, complaints: readonly number[]): Findings {
  const { status, finalUrl, contentType } = answered
  // It is there, and only wants to be asked as the tool will ask it.
  if (status === 405 && method !== 'GET') return { ...answered, ok: true }
  if (complaints.includes(status)) {
    return { ...answered, ok: true, hint: '对方有应答，只是还没填参数：请用「🧪 测试」填上真实的值确认一次' }
  }
  const isDocPage = /text\/html|application\/xhtml/.test(contentType) || DOC_PATH.test(new URL(finalUrl).pathname)
  if (status < 400) {
    const hint = isDocPage ? '这是网页/文档/安装说明页，不是接口；工具调用它只会拿到一堆网页代码' : ''
    return { ...answered, ok: true, isDocPage, hint }
  }
  const hint =
    status === 404
      ? '这个地址已经失效或本来就写错（404=页面不存在），不要把它做成工具'
      : '这个地址打不开，可能不是给程序调用的接口'
  return { ...answered, isDocPage, error: `地址返回 HTTP ${status}`, hint }
}

function explain({ code, message }: NodeJS.ErrnoException, isLate: boolean): Findings {
  if (isLate || code === 'ETIMEDOUT') {
    return {
      error: `访问超时（等了 ${PROBE_TIMEOUT / 1000} 秒对方没响应）`,
      hint: '对方服务器太慢或本机网络不通；也可能是这个地址只允许内网访问',
    }
  }
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') {
    return {
      error: `找不到这个网站（域名不存在或本机 DNS 解析不了）：${code}`,
      hint: '检查地址有没有写错（多打字母、少了 www）；域名已过期或需要公司内网才能访问也会这样',
    }
  }
  if (code === 'ECONNREFUSED') {
    return { error: `对方拒绝连接（${code}）`, hint: '地址对但服务没开着：确认本机程序/服务器已经启动，端口号写对' }
  }
  if (/CERT|SSL|TLS/i.test(`${message} ${code}`)) {
    return { error: '安全证书有问题（HTTPS 证书过期或不受信任）', hint: '让对方更新证书；内网自签证书的接口需要换方案' }
  }
  return {
    error: code === 'ERR_INVALID_URL' ? message : NO_CONNECTION,
    hint: '这个地址可能不存在、需要登录，或本机网络访问不了',
  }
}

/** Empty for a tool that has no address. */
const toolUrl = ({ runtime, http }: ToolRecord): string => (runtime === 'http' && http?.baseUrl ? addressOf(http) : '')

/** A row for each HTTP tool, in the order in which they have answered. */
export async function checkTools(tools: readonly ToolRecord[]): Promise<ToolCheckRow[]> {
  const waiting = tools.filter(toolUrl).values()
  const rows: ToolCheckRow[] = []
  const work = async () => {
    for (const tool of waiting) {
      const { id, name, http, params } = tool
      const url = toolUrl(tool)
      const { ok, status, ms, error, hint, isDocPage } = await probe(url, http?.method, params.length > 0, http)
      rows.push({ id, name, url, ok: ok && !isDocPage, status, ms, error, hint, isDocPage })
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return rows
}
