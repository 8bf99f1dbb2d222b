/**
 * Holds the regular expressions of the source against recheck. A text from outside may be as long as it likes, and
 * must keep nobody waiting for longer than its length explains. An expression that backtracks over short texts only
 * says so in a comment on it or above it: "Backtracks, but …".
 *
 * Where recheck can't calculate an answer, it tries random texts within limits of time. So it may find today what it
 * missed yesterday, but whatever it finds has been measured here, and is a fault.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { dirname, join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { tokenizer } from 'acorn'
import { ROOT } from './set-up.mjs'

const { check } = await import('recheck').catch(() => {
  console.log('The regular expressions were left out: npm test installs what they are held against.')
  process.exit(0)
})

/** What has been found out, so that only new expressions take time. */
const CACHE = join(ROOT, 'node_modules/.cache/expressions.json')
/** An expression that reads such a text once is done within some milliseconds. */
const LONG_TEXT = 400_000
const MOST_MICROSECONDS = 300_000
/** Without one of these, an expression reads each character a fixed number of times. */
const REPEATS = /[*+]|\{\d+,\}/

const files = ['app', 'scripts']
  .flatMap(folder => readdirSync(join(ROOT, folder), { recursive: true }).map(file => join(folder, file)))
  .filter(file => /(?<!\.test)\.(?:ts|mts|js|mjs)$/.test(file) && !file.startsWith(join('app', 'test')))
const expressions = files.flatMap(expressionsIn).filter(({ source, isExcused }) => REPEATS.test(source) && !isExcused)

const known = readCache()
const found = {}
const waiting = [...new Map(expressions.map(expression => [expression.text, expression])).values()]
await Promise.all(Array.from({ length: availableParallelism() }, judgeNext))
mkdirSync(dirname(CACHE), { recursive: true })
writeFileSync(CACHE, JSON.stringify(found))

const slow = expressions.filter(({ text }) => found[text])
for (const { file, line, text } of slow) {
  console.log(`${file}:${line} ${text}\n  takes far longer for a longer text, such as ${found[text]}`)
}
if (slow.length > 0) {
  console.log(`\n${slow.length} regular expressions backtrack. Mend them, or say above them: "// Backtracks, but …".`)
}
process.exit(slow.length > 0 ? 1 : 0)

function expressionsIn(file) {
  // To a reader of JavaScript, what follows "!" is an expression, and not the divisor that it is behind a value.
  const code = readFileSync(join(ROOT, file), 'utf8').replace(/(?<=[\w)\]])! \//g, '  /')
  const excused = new Set()
  const onComment = (_isBlock, comment, _start, _end, { line: first }, { line: last }) => {
    if (comment.trimStart().startsWith('Backtracks, but')) excused.add(first).add(last + 1)
  }
  const options = { ecmaVersion: 'latest', sourceType: 'module', locations: true, onComment }
  const tokens = [...tokenizer(code, options)].filter(({ type }) => type.label === 'regexp')
  return tokens.map(({ value: { pattern, flags }, loc: { start } }) => ({
    file,
    line: start.line,
    source: pattern,
    flags,
    text: `/${pattern}/${flags}`,
    isExcused: excused.has(start.line),
  }))
}

async function judgeNext() {
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    found[next.text] = known[next.text] ?? (await attackOn(next))
  }
}

/** A text that the expression takes too long for, or none. */
async function attackOn({ source, flags }) {
  const { attack } = await check(source, flags, { timeout: 30_000 })
  return attack && isSlow(new RegExp(source, flags), attack) ? attack.pattern : ''
}

/** The engine knows ways around some attacks that recheck thinks of. */
function isSlow(expression, { pumps, suffix }) {
  const length = LONG_TEXT / pumps.length
  const pumped = pumps.map(({ prefix, pump }) => prefix + pump.repeat(Math.ceil(length / pump.length)))
  const before = process.cpuUsage()
  try {
    runInNewContext('text.replace(expression, "")', { text: pumped.join('') + suffix, expression }, { timeout: 10_000 })
  } catch {
    return true
  }
  return process.cpuUsage(before).user > MOST_MICROSECONDS
}

function readCache() {
  try {
    return JSON.parse(readFileSync(CACHE, 'utf8'))
  } catch {
    return {}
  }
}
