/** Teams over the real store, a group robot, and the two services that call back. */
import { createCipheriv, createHash, randomBytes } from 'node:crypto'
import { json } from 'node:stream/consumers'
import type { Services } from '../../src/main/services'
import type { TeamInput } from '../../src/shared/teams'
import { serve } from './external'

/** A connection, and as many agents as are asked for. `input` is a team of them all. */
export function staff(
  { models, agents }: Pick<Services, 'models' | 'agents'>,
  count = 3,
  baseURL = 'http://127.0.0.1:9/v1',
) {
  // A standalone one is there at once.
  void models.save({
    standalone: true,
    name: 'local',
    provider: 'custom',
    model: 'scripted',
    baseURL,
    apiKey: 'sk-test-key',
  })
  // Takes the first connection listed, so the one saved above has to be the only one or come
  // first.
  const modelConfigId = models.list().configs[0]!.id
  // The names carry unclosed tags, as do the duty and the team's name below: text put into a page
  // unescaped would turn into elements.
  for (let index = 1; index <= count; index++) agents.save({ name: `<i>成员${index}`, modelConfigId })
  // Takes in all agents of the store, also those that a test saved before.
  const agentIds = agents.list().map(({ id }) => id)
  const members = agentIds.map(agentId => ({ agentId, duty: '<b>写', tasks: '写一章' }))
  const input = { name: '<u>投标组', pm: { name: '老王', modelConfigId }, members } satisfies TeamInput
  return { modelConfigId, agentIds, input }
}

/**
 * `answer` is read anew at each request, so a test can change it between two messages.
 */
export async function startRobot() {
  const robot = {
    address: '',
    received: [] as { text?: { content: string }; content?: { text: string } }[],
    /** Nothing for silence. */
    answer: [200, '{"errcode":0}'] as [status: number, body: string] | null,
  }
  const base = await serve(async (request, response) => {
    // Recorded before the answer, so a message counts as received even when the robot stays silent
    // and leaves the request open.
    robot.received.push((await json(request)) as never)
    if (robot.answer) response.writeHead(robot.answer[0]).end(robot.answer[1])
  })
  // Known only once the server listens, hence the empty address until here.
  robot.address = `${base}/send?key=robot-key-1234`
  return robot
}

export const FEISHU = { appId: 'cli_1', appSecret: 'app-secret-1', verifyToken: 'verify-token-1', encryptKey: '' }
/**
 * 32 bytes make 44 base64 characters, the last of them "="; the key is kept as the first 43, and
 * `wecomEncrypted` puts the "=" back.
 */
export const WECOM = {
  corpId: 'ww01',
  agentId: '7',
  token: 'wecom-token-1',
  encodingAesKey: Buffer.alloc(32, 251).toString('base64').slice(0, 43),
}

/**
 * `content` is JSON within the JSON body, and the text starts with the placeholder that `mentions`
 * lists. Calls with the default `id` repeat one message; a second message needs another id.
 */
export const feishuMessage = (text: string, id = 'om_1', token = FEISHU.verifyToken): RequestInit => ({
  method: 'POST',
  body: JSON.stringify({
    schema: '2.0',
    header: { token, event_type: 'im.message.receive_v1' },
    event: {
      message: {
        message_id: id,
        content: JSON.stringify({ text: `@_user_1 ${text}` }),
        mentions: [{ key: '@_user_1' }],
      },
    },
  }),
})

/**
 * The plain text is 16 random bytes, the length, the message and the corp id. Since the length
 * covers the message alone, whatever follows it is the corp id.
 */
export function wecomEncrypted(message: string, corpId = WECOM.corpId): string {
  const length = Buffer.alloc(4)
  // Counted in bytes, not characters: a Chinese character usually takes three in UTF-8.
  length.writeUInt32BE(Buffer.byteLength(message))
  const plain = Buffer.concat([randomBytes(16), length, Buffer.from(message + corpId)])
  // Between 1 and 32, never 0. A message of 10 bytes with 'ww01' makes 16 + 4 + 10 + 4 = 34 bytes,
  // so 30 bytes of value 30 fill it up to 64.
  const padding = 32 - (plain.length % 32)
  const key = Buffer.from(`${WECOM.encodingAesKey}=`, 'base64')
  // Node would pad to blocks of 16; with its padding off, the length must already be a multiple of
  // 16, which padding to 32 ensures.
  const cipher = createCipheriv('aes-256-cbc', key, key.subarray(0, 16)).setAutoPadding(false)
  return Buffer.concat([cipher.update(plain), cipher.update(Buffer.alloc(padding, padding)), cipher.final()]).toString(
    'base64',
  )
}

export function wecomQuery(payload: string, token = WECOM.token, sentAt = Date.now()): string {
  const [timestamp, nonce] = [String(Math.floor(sentAt / 1000)), randomBytes(4).readUInt32BE()]
  // Sorted as text before joining, so the order of the four values doesn't matter. `payload` has
  // to be the very string that the signature is checked against.
  const signature = createHash('sha1').update([token, timestamp, nonce, payload].sort().join('')).digest('hex')
  return `?msg_signature=${signature}&timestamp=${timestamp}&nonce=${nonce}`
}

/**
 * The receiver's name stays 'ww01' even if the message was encrypted for another corp id.
 */
export const wecomBody = (encrypted: string): RequestInit => ({
  method: 'POST',
  body: `<xml><ToUserName><![CDATA[ww01]]></ToUserName><Encrypt><![CDATA[${encrypted}]]></Encrypt></xml>`,
})
