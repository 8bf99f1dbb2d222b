/**
 * How two programs of one user know each other on a port that every user of the machine can take or reach. Both know a
 * secret from a file that only the user can read, and show it by answering the other's random challenge. The secret
 * itself is never sent: whoever listens may be a stranger.
 */
import { createHmac, hash, randomBytes, timingSafeEqual } from 'node:crypto'

export const CHALLENGE_HEADER = 'x-oltrane-challenge'
export const PROOF_HEADER = 'x-oltrane-proof'

const ANSWER_MS = 10_000

export const randomDigits = (): string => randomBytes(32).toString('hex')

/** The two sides answer differently, and so does each port: what one has answered is of no use elsewhere. */
export const proofOf = (secret: string, side: 'service' | 'caller', port: number, challenge: string): string =>
  createHmac('sha256', secret).update(`${side} ${port} ${challenge}`).digest('hex')

export const isProof = (given: unknown, expected: string): boolean =>
  timingSafeEqual(hash('sha256', String(given), 'buffer'), hash('sha256', expected, 'buffer'))

interface Door {
  host?: string
  port: number
  /** What answers a challenge there. */
  path: string
  secret: string
}

/** The headers that let requests in; nothing when whoever answers there doesn't know the secret. */
export async function introduce({ host = '127.0.0.1', port, path, secret }: Door, timeoutMs = ANSWER_MS) {
  const challenge = randomDigits()
  const { headers, body } = await fetch(`http://${host}:${port}${path}`, {
    headers: { [CHALLENGE_HEADER]: challenge },
    redirect: 'error',
    signal: AbortSignal.timeout(timeoutMs),
  })
  await body?.cancel()
  if (!isProof(headers.get(PROOF_HEADER), proofOf(secret, 'service', port, challenge))) return undefined
  return { [PROOF_HEADER]: proofOf(secret, 'caller', port, headers.get(CHALLENGE_HEADER) ?? '') }
}
