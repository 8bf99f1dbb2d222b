import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { availableParallelism } from 'node:os'

/** `fetch` refuses the one below. From 32,768 on the system hands them out by itself. */
const [FIRST, LAST] = [10_081, 32_000]
/** Tests that run at the same time have ports of their own, because theirs may not be in use yet. */
const workers = availableParallelism()
const share = Math.floor((LAST - FIRST) / workers)
const first = FIRST + share * (Number(process.env.VITEST_POOL_ID ?? 0) % workers)
let next = randomInt(share)

export async function freePort(): Promise<number> {
  const port = first + (next++ % share)
  const server = createServer().listen(port, '127.0.0.1')
  try {
    await once(server, 'listening')
  } catch {
    return freePort()
  }
  server.close()
  await once(server, 'close')
  return port
}
