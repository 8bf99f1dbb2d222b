/** An MCP server with bad manners. Its first argument is its name; as "silent" it answers nothing. */
import { spawn } from 'node:child_process'
import { appendFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'

const [name, startsFile] = process.argv.slice(2)
// Appended, so a second start with the same file adds its pid below the first instead of replacing
// it.
if (startsFile) appendFileSync(startsFile, `${process.pid}\n`)

const line = message => `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`
const write = text => process.stdout.write(text)
const textLine = (id, text) => line({ id, result: { content: [{ type: 'text', text: String(text) }] } })
const say = (id, text) => write(textLine(id, text))

let held
/**
 * Set by `ping` and called with the next message that has no method, which is how a client's
 * answer looks.
 */
let onPong

const tools = {
  echo: (id, { text }) => say(id, `${name}:${text}`),
  pid: id => say(id, process.pid),
  // The answer's own line break is trimmed off, so that `\r\n` ends it after the lines of junk.
  noisy: id => write(`starting…\n{broken\n[1]\nContent-Length: 9\r\n\r\n${textLine(id, '好').trim()}\r\n`),
  async split(id) {
    const bytes = Buffer.from(textLine(id, '钢筋'))
    // 钢 takes three bytes in UTF-8. One past its start falls inside it, so neither write holds the
    // whole character.
    const middle = bytes.indexOf('钢') + 1
    write(bytes.subarray(0, middle))
    await wait(30)
    write(bytes.subarray(middle))
  },
  /** Answered only after `release`. */
  hold(id) {
    held = id
  },
  // Its own id is answered before the held one, so the answers come in the reverse order of the
  // calls.
  release(id) {
    say(id, 'second')
    say(held, 'first')
  },
  flood: id => write(textLine(id, 'x'.repeat(9_000_000)) + textLine(id, 'after')),
  big: (id, { size }) => say(id, 'x'.repeat(size)),
  ping(id) {
    onPong = answer => say(id, `pong ${JSON.stringify(answer.result)}`)
    write(line({ id, method: 'ping' }))
  },
  // The message is spread last, so it can replace even `id` and `jsonrpc`.
  raw: (id, message) => write(line({ id, ...message })),
  complain: (id, { text }) => process.stderr.write(text, () => say(id, '')),
  /** Some servers print their whole configuration. */
  given: id => say(id, [...process.argv, process.env.API_KEY].join(' ')),
  exit: () => process.exit(3),
  // The child's interval keeps it running until something kills it. With its streams ignored, it
  // doesn't hold the server's pipes open.
  child: id => say(id, spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' }).pid),
}

const inputSchema = {
  properties: { text: { $ref: '#/$defs/text' } },
  $defs: { text: { type: 'string' } },
}

createInterface({ input: process.stdin }).on('line', text => {
  const message = JSON.parse(text)
  const { id, method, params } = message
  if (name === 'silent') return
  if (!method) onPong(message)
  if (method === 'initialize') write(line({ id, result: { serverInfo: { name } } }))
  if (method === 'tools/list')
    write(line({ id, result: { tools: Object.keys(tools).map(name => ({ name, inputSchema })) } }))
  if (method === 'tools/call') tools[params.name](id, params.arguments)
})
