/** What our MCP client adds to a call, and how long a big answer holds up everybody else. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { McpClient } from '../../src/main/connections/external/mcp/client'
import { type Figure, median } from './figures'

/**
 * Relative to the working directory, so the benchmark has to be run from the folder that holds
 * `node_modules`.
 */
const EVERYTHING = 'node_modules/@modelcontextprotocol/server-everything/dist/index.js'
const CALLS = 1000
const ROUNDS = 7

/**
 * The second measurement starts only when the first has ended, so neither disturbs the other.
 */
export const measureExternal = async (): Promise<Figure[]> => [...(await measureCalls()), await measureBigAnswer()]

async function timeOf(call: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  // One call at a time, so the sum shows the delay of each call and not how many can run side by
  // side.
  for (let count = 0; count < CALLS; count++) await call()
  return performance.now() - start
}

async function measureCalls(): Promise<Figure[]> {
  const server = spawn(process.execPath, [EVERYTHING], { stdio: ['pipe', 'pipe', 'ignore'] })
  const lines = createInterface({ input: server.stdout })
  const params = { name: 'echo', arguments: { message: '你好' } }
  const bareCall = async () => {
    // The same id serves every call, since the next one is written only after the line that
    // answers this one.
    server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })}\n`)
    return JSON.parse((await once(lines, 'line'))[0]).result.content
  }
  const client = new McpClient({ command: process.execPath, args: [EVERYTHING] })
  const bare: number[] = []
  const ours: number[] = []
  try {
    // In turns, so that a busy moment of the machine meets both.
    for (let round = 0; round < ROUNDS; round++) {
      // The server was only just spawned, so its start falls into the first round; the median of
      // seven keeps that from counting.
      bare.push(await timeOf(bareCall))
      ours.push(await timeOf(() => client.callTool(params.name, params.arguments)))
    }
  } finally {
    // Runs after a failed call too, so that no server process is left behind.
    server.kill()
    await client.close()
  }
  return [
    { what: `${CALLS} calls of echo`, value: median(ours), unit: 'ms' },
    { what: 'against a bare loop on a pipe', value: median(ours) / median(bare), unit: 'times', atMost: 1.5 },
  ]
}

async function measureBigAnswer(): Promise<Figure> {
  const client = new McpClient({ command: process.execPath, args: ['app/test/support/mcp-server.mjs', 'big'] })
  // Started beforehand, so that launching the server does not count as a block.
  await client.start()
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await wait(20)
  await client.callTool('big', { size: 7_000_000 })
  // A block is counted when the loop has come round again.
  await wait(20)
  delay.disable()
  await client.close()
  // The histogram is in nanoseconds: a maximum of 45,000,000 is shown as 45 ms.
  return { what: 'longest block during an answer of 7 MB', value: delay.max / 1e6, unit: 'ms', atMost: 100 }
}
