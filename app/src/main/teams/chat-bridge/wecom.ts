/** WeCom signs each callback with the channel's Token and encrypts it with its EncodingAESKey. */
import { createDecipheriv, hash } from 'node:crypto'
import { recordIn } from '../../../shared/json'
import type { WecomCredentials } from '../../../shared/teams/chat-bridge'
import { asText } from '../../../system/util'
import { type Callback, isSameSecret, type Loose, type Meaning, textOrNothing } from './callback'
import { isFresh } from './taken-callbacks'

const CHECK_TEXT = /^[\w-]{1,64}$/
const PADDED_TO = 32
const RANDOM_BYTES = 16
const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

export function readWecom(credentials: Partial<WecomCredentials>, { query, body }: Callback): Meaning | null {
  const { token } = credentials
  if (!token || !isFresh(Number(query.get('timestamp')) * 1000)) return null
  const isSigned = (payload: string) => {
    const signed = [token, query.get('timestamp') ?? '', query.get('nonce') ?? '', payload].sort().join('')
    return isSameSecret(query.get('msg_signature'), hash('sha1', signed))
  }
  // Base64 has no blanks: they are plus signs that nobody has escaped.
  const check = query.get('echostr')?.replaceAll(' ', '+')
  const encrypted = check || elementText(body, 'Encrypt')
  const signature = query.get('msg_signature') ?? ''
  if (!encrypted) return readPlain(body, isSigned, signature)
  const message = isSigned(encrypted) ? decrypt(credentials, encrypted) : null
  if (message === null) return null
  if (check) return answerTo(message)
  return {
    text: elementText(message, 'Content').trim(),
    marks: [signature, elementText(message, 'MsgId')],
    sender: elementText(message, 'FromUserName'),
  }
}

/** A recorded message, sent as an address check, would be read out to whoever sends it. */
const answerTo = (check: string): Meaning | null => (CHECK_TEXT.test(check) ? { echo: check } : null)

/** From a relay that has decrypted it already, as JSON. */
function readPlain(json: string, isSigned: (payload: string) => boolean, signature: string): Meaning | null {
  const body: Loose = recordIn(json)
  const echo = textOrNothing(body.echostr)
  const text = textOrNothing([body.Content, body.text?.content, body.text].find(value => typeof value === 'string'))
  if (!isSigned(echo || text)) return null
  return echo
    ? answerTo(echo)
    : { text: text.trim(), marks: [signature, asText(body.MsgId)], sender: textOrNothing(body.FromUserName) }
}

/** Inside stand random bytes, the length, the message, and whose it is. */
function decrypt({ encodingAesKey, corpId }: Partial<WecomCredentials>, encrypted: string): string | null {
  try {
    const key = Buffer.from(`${encodingAesKey}=`, 'base64')
    // Node's own unpadding knows only blocks of 16.
    const decipher = createDecipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false)
    const padded = Buffer.concat([decipher.update(encrypted, 'base64'), decipher.final()])
    const padding = padded.at(-1) ?? 0
    if (padding < 1 || padding > PADDED_TO) return null
    const plain = padded.subarray(RANDOM_BYTES, -padding)
    const end = 4 + plain.readUInt32BE()
    return corpId && plain.toString('utf8', end) === corpId ? plain.toString('utf8', 4, end) : null
  } catch {
    return null
  }
}

/** Reads each character once, whatever a stranger sends. A text may hold its own closing tag, inside CDATA. */
function elementText(xml: string, name: string): string {
  const opening = xml.indexOf(`<${name}>`)
  if (opening < 0) return ''
  let text = ''
  for (let at = opening + name.length + 2; ; ) {
    const tag = xml.indexOf('<', at)
    if (tag < 0) return ''
    text += withoutEntities(xml.slice(at, tag))
    if (!xml.startsWith('<![CDATA[', tag)) return text
    const end = xml.indexOf(']]>', tag)
    if (end < 0) return ''
    text += xml.slice(tag + '<![CDATA['.length, end)
    at = end + ']]>'.length
  }
}

const withoutEntities = (text: string): string =>
  text.replace(
    /&(?:(lt|gt|amp|quot|apos)|#(\d{1,7}|x[\da-fA-F]{1,6}));/g,
    (entity, name: string | undefined, number: string) => {
      if (name) return ENTITIES[name]!
      const code = Number(`0${number}`)
      return code <= 0x10ffff ? String.fromCodePoint(code) : entity
    },
  )
