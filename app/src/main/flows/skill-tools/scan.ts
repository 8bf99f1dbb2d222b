/** The web addresses in a skill's text, and a guess which of them are interfaces. */
import { withoutEndSlash } from '../../../shared/addresses'
import type { ScannedUrl } from '../../../shared/flows/skill-tools'
import { DOC_PATH } from '../../tools/ai/probe'

const MAX_SCAN = 20

const ADDRESSES = /https?:\/\/[^\s)"'`<>，。、；）]+/g
const API_PATH = /\/(apis?|openapi|swagger|graphql|rest|v\d+)(\/|$)|\.json$/i
const DOC_HOST = /^(docs?|wiki|help|support|blog)\./i
const API_WORDS = /接口|请求|调用|查询|发起|POST|PUT|DELETE|curl|api|endpoint|webhook/i
const DOC_WORDS =
  /安装|下载|教程|说明|文档|官网|首页|点击这里|详见|参考|install|download|doc|guide|manual|readme|tutorial|release|getting.?started/i

/** The words around an address only sort a list from which the user chooses. In doubt it says so. */
function classifyScanUrl(address: string, context: string): ScannedUrl['kind'] {
  const url = URL.parse(address)
  if (!url) return 'unknown'
  if (API_PATH.test(url.pathname)) return 'api'
  if (DOC_PATH.test(url.pathname) || DOC_HOST.test(url.hostname)) return 'doc'
  if (API_WORDS.test(context)) return 'api'
  return DOC_WORDS.test(context) ? 'doc' : 'unknown'
}

/** `bases` are the addresses that the skill's tool nodes call already. */
export function scanText(skillText: string, bases: readonly string[]): ScannedUrl[] {
  const found: ScannedUrl[] = []
  for (const [index, line] of skillText.split(/\r?\n/).entries()) {
    for (const [written] of line.matchAll(ADDRESSES)) {
      const url = written.replace(/(?<![.,;:])[.,;:]+$/, '')
      if (found.some(earlier => earlier.url === url)) continue
      const text = line.trim().slice(0, 200)
      const kind = classifyScanUrl(url, text)
      const covered = bases.some(base => url.startsWith(withoutEndSlash(base)))
      if (found.push({ url, line: index + 1, text, kind, looksApi: kind === 'api', covered }) === MAX_SCAN) return found
    }
  }
  return found
}
