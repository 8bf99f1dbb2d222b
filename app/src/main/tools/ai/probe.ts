/** Whether an address can serve as an interface. It is asked by GET alone, which changes nothing. */
import { addressOf, isWebAddress, type ToolCheckRow, type ToolRecord, type UrlProbeResult } from '../../../shared/tools'
import { trimmed } from '../../../system/util'

const PROBE_TIMEOUT = 9000
const AT_ONCE = 6
const DOC_PATH_RE = /\.(html?|md|pdf|zip|rar|7z|txt|docx?|xlsx?|png|jpe?g|git)$/i
const HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0 Safari/537.36',
  Accept: '*/*',
}

type Findings = Partial<UrlProbeResult>

/** Never fails. `method` is the one by which the tool will call. */
export async function probe(address: string, method = 'GET'): Promise<UrlProbeResult> {
  const url = trimmed(address)
  const blank = { ok: false, status: 0, ms: 0, finalUrl: url, contentType: '', isDocPage: false, error: '', hint: '' }
  if (!isWebAddress(url)) return { ...blank, error: '地址不是 http:// 或 https:// 开头' }
  const start = Date.now()
  const findings = await fetch(url, { headers: HEADERS, signal: AbortSignal.timeout(PROBE_TIMEOUT) })
    .then(response => {
      // The head says all that is asked, and the body may have no end.
      response.body?.cancel().catch(() => {})
      return judge(response, method)
    })
    .catch(explain)
  return { ...blank, ...findings, ms: Date.now() - start }
}

function judge({ status, url: finalUrl, headers }: Response, method: string): Findings {
  const contentType = headers.get('content-type')?.toLowerCase() ?? ''
  const answered = { status, finalUrl, contentType }
  // It is there, and only wants to be asked as the tool will ask it.
  if (status === 405 && method !== 'GET') return { ...answered, ok: true }
  const isDocPage = /text\/html|application\/xhtml/.test(contentType) || DOC_PATH_RE.test(new URL(finalUrl).pathname)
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

function explain({ name, message, cause }: Error): Findings {
  const { code = '', message: reason = '' } = (cause ?? {}) as NodeJS.ErrnoException
  if (name === 'TimeoutError' || /ETIMEDOUT|CONNECT_TIMEOUT/.test(code)) {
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
  if (/CERT|SSL|TLS/i.test(`${reason} ${code}`)) {
    return { error: '安全证书有问题（HTTPS 证书过期或不受信任）', hint: '让对方更新证书；内网自签证书的接口需要换方案' }
  }
  return {
    error: message === 'fetch failed' ? '连不上这个地址（网络层失败）' : message,
    hint: '这个地址可能不存在、需要登录，或本机网络访问不了',
  }
}

/** A row for each HTTP tool, in the order in which they have answered. */
export async function checkTools(tools: readonly ToolRecord[]): Promise<ToolCheckRow[]> {
  const waiting = tools.filter(({ runtime, http }) => runtime === 'http' && http?.baseUrl).values()
  const rows: ToolCheckRow[] = []
  const work = async () => {
    for (const { id, name, http } of waiting) {
      const url = addressOf(http!)
      const { ok, status, ms, error, hint, isDocPage } = await probe(url, http!.method)
      rows.push({ id, name, url, ok: ok && !isDocPage, status, ms, error, hint, isDocPage })
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return rows
}
