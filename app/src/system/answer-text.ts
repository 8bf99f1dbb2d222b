/** The text of an HTTP answer. `Response.text()` takes every body for UTF-8; many services in China answer in GBK. */
import { decodeText, encodingIn } from './encodings'

/** The label that servers put on whatever they send, unless somebody tells them better. */
const SERVERS_DEFAULT = 'windows-1252'

/** In the encoding that the answer names; without one, as a file is read. `isCutOff`: only the beginning was fetched. */
export function answerText(bytes: Uint8Array, headers: Headers, isCutOff = false): string {
  const named = encodingIn(headers.get('content-type') ?? '')
  if (!named) return decodeText(bytes, isCutOff)
  const decode = (encoding: string, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(bytes, { stream: isCutOff })
  // Whoever says GBK or GB2312 sends the characters of their successor too.
  if (named !== SERVERS_DEFAULT) return decode(named === 'gbk' ? 'gb18030' : named)
  try {
    return decode('utf-8', true)
  } catch {
    return decode(named)
  }
}
