/** What may be quoted of addresses, command lines and the words of services: all of it ends up in logs, in the records of tasks and with models. */
import type { McpPlugin } from '../../../shared/connections/external'
import { isRecord, listOf, parseObject, textOrJson } from '../../../shared/json'
import { asText, percentDecoded } from '../../../system/util'

const MASK = '***'
/** Of a command line, which is only looked at, rather too much is hidden. */
const SECRET_NAME = /key|token|secret|password/i
/** What is shorter would be found in harmless words too. */
const SHORTEST_SECRET = 8

/** Without user info, the values of its query, and keys in its path. */
export function maskAddress(address: string): string {
  return address
    .replace(/(:\/\/)[^/?#]*@/, `$1${MASK}@`)
    .replace(/(:\/\/[^/?#]*)(\/[^?#]*)/, (_whole, host, path) => host + without(keysInPath(path), path))
    .replace(/\?.*/s, query => query.replace(/=[^&]*/g, `=${MASK}`))
}

export const maskCommandLine = (words: readonly string[]): string => maskWords(words).join(' ').trim()

/** Servers quote the key that they refuse, and some print their whole configuration. */
export const withoutSecretsOf = (plugin: Partial<McpPlugin>, text: string): string => without(secretsOf(plugin), text)

type Named = readonly [name: string, value: unknown]

/** What a plug-in or a service was given. */
interface Given extends Partial<Pick<McpPlugin, 'url' | 'headers' | 'args' | 'env'>> {
  others?: readonly Named[]
}

/**
 * Takes the keys out of what a plug-in or a service answers: some repeat them. What else they were given stays, since a
 * model works with it, as with a folder or the number of a project.
 */
export function keyMask(given: Given): <Value>(answer: Value) => Value {
  const keys = keysOf(given).flatMap(key => [key, encodeURIComponent(key.toWellFormed())])
  const secrets = [...new Set(keys)].filter(isLongEnough).sort(longestFirst)
  return answer => (secrets.length > 0 ? changeTexts(answer, text => without(secrets, text)) : answer)
}

function keysOf({ url, headers, args, env, others = [] }: Given): string[] {
  const named: Named[] = [env, headers].flatMap(record => Object.entries(record ?? {}))
  const given: Named[] = [...named, ...namedWords(listOf(args).map(asText)), ...others, ['', url]]
  return given.flatMap(keysIn)
}

/** Not "keyword" or "max_tokens": what models are told must stay readable. */
const KEY_NAME =
  /(^|[_-]|api|access|app|secret|private)keys?$|token$|secrets?$|pass(word|wd|phrase)?$|pwd$|_pat$|auth(orization)?$|cookie$|credentials?$/i
export const isKeyName = (name: string): boolean => KEY_NAME.test(name)

/** As the keys of well-known providers begin. */
const KEY_BEGINNING = /^(sk-|gh[opsu]_|github_pat_|glpat-|xox[a-z]-|hf_|AIza|AKIA|eyJ)/
/** Where a key is kept is no secret. */
const PATH = /^(~|\.{0,2}\/[\w.-]+\/|[a-z]:[\\/])/i

function keysIn([name, given]: Named): string[] {
  const value = textOrJson(given)
  // Some plug-ins take all their headers in one variable.
  const members = parseObject(value)
  if (members) return Object.entries(members).flatMap(keysIn)
  const address = value.includes('://') && URL.parse(value)
  if (address) {
    const { username, password, pathname, searchParams } = address
    const [user, word] = [username, password].map(percentDecoded)
    const login = word ? [word, Buffer.from(`${user}:${word}`).toString('base64')] : [user!]
    return [...login, ...keysInPath(pathname), ...[...searchParams].flatMap(keysIn)]
  }
  const last = value.split(' ').at(-1)!
  return (isKeyName(name) || KEY_BEGINNING.test(last)) && !PATH.test(value) ? [value, last] : []
}

/** No name and no number of a model or a project changes so often between letters and digits without a sign. */
const isRandom = (word: string): boolean =>
  (word.match(/[a-z\d]{16,}/gi) ?? []).some(run => run.match(/\d+|[a-z]+/gi)!.length > 3)

function keysInPath(path: string): string[] {
  const parts = path.split('/')
  const isKey = (part: string, index: number) =>
    KEY_BEGINNING.test(part) || isRandom(part) || (isLongEnough(part) && isKeyName(parts[index - 1] ?? ''))
  return parts.filter(isKey)
}

/** The words of a command line with the names of the options that they belong to. */
const namedWords = (words: readonly string[]): Named[] =>
  words.map((word, index) => {
    const [, name, value] = /^([\w./-]+)[=:]\s*(?!\/)(.+)$/s.exec(word) ?? []
    return name && value ? [name, value] : [/^-+(\w[\w-]*)$/.exec(words[index - 1] ?? '')?.[1] ?? '', word]
  })

function changeTexts<Value>(value: Value, change: (text: string) => string): Value
function changeTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map(item => changeTexts(item, change))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [change(name), changeTexts(item, change)]))
}

/** Masks what a plug-in prints. That arrives in pieces, and a key may lie across two of them. */
export class OutputMask {
  private readonly _secrets: string[]
  private _held = ''

  constructor(plugin: Partial<McpPlugin>) {
    this._secrets = secretsOf(plugin)
  }

  /** What can be shown now. An end that may be the beginning of a key waits for the next piece. */
  take(piece: string): string {
    const text = this._held + piece
    let cut = text.length
    // A whole key may reach into what waits, and then waits too.
    const earliest = Math.max(0, cut - 2 * (this._secrets[0]?.length ?? 0))
    for (let at = cut - 1; at >= earliest; at--) {
      const reachesOver = (secret: string) =>
        at + secret.length > cut && secret.startsWith(text.slice(at, at + secret.length))
      if (this._secrets.some(reachesOver)) cut = at
    }
    this._held = text.slice(cut)
    return without(this._secrets, text.slice(0, cut))
  }

  /** When no piece follows any more. */
  rest(): string {
    return this._held.length < SHORTEST_SECRET ? this._held : MASK
  }
}

/**
 * What a program prints before it ends, for the user to read. It may quote keys that nobody has given it here, such as those
 * of its environment or its own files.
 */
export function withoutPrintedKeys(plugin: Partial<McpPlugin>, text: string): string {
  let before = ''
  return withoutSecretsOf(plugin, text).replace(/\S+/g, word => {
    const name = before.replace(/^\W+/, '').replace(/["']?[:=]$/, '')
    const isNamed = (/[:=]$/.test(before) && isKeyName(name)) || /^bearer$/i.test(before)
    before = word
    if (word.includes('://')) return maskAddress(word)
    if (isNamed && isLongEnough(word)) return MASK
    return word
      .replace(/(?<![\w-])([\w-]+)(["']?[:=]["']?)([^"',;&]+)/g, (pair, key, sign) =>
        isKeyName(key) ? key + sign + MASK : pair,
      )
      .replace(/[\w-]{8,}/g, part => (KEY_BEGINNING.test(part) ? MASK : part))
  })
}

const without = (secrets: readonly string[], text: string): string =>
  secrets.reduce((rest, secret) => rest.replaceAll(secret, MASK), text)

/** The longest comes first, because it may hold another. */
function secretsOf(plugin: Partial<McpPlugin>): string[] {
  const { args, env, url, headers } = plugin
  const words = Array.isArray(args) ? args.map(asText) : []
  const masked = maskWords(words)
  const given = [
    ...Object.values(env ?? {}),
    ...Object.values(headers ?? {}),
    ...words.filter((word, index) => word !== masked[index]),
  ]
  return [...[...given, url].flatMap(value => secretsIn(asText(value))), ...keysOf(plugin)]
    .filter(isLongEnough)
    .sort(longestFirst)
}

const isLongEnough = ({ length }: string): boolean => length >= SHORTEST_SECRET
const longestFirst = (one: string, other: string): number => other.length - one.length

/** Of "Bearer …" or "--key=…" the last part may be quoted alone. */
function secretsIn(value: string): string[] {
  const address = value.includes('://') && URL.parse(value.replace(/^[\w-]+=/, ''))
  if (!address)
    return [
      value.replace(/^-[\w-]+=/, ''),
      value
        .replace(/^[\w./-]+[=:]/, '')
        .split(' ')
        .at(-1)!,
    ]
  const asWritten = address.search.split('&').map(pair => pair.replace(/^[^=]*=?/, ''))
  return [address.username, address.password, ...address.searchParams.values(), ...asWritten]
}

function maskWords(words: readonly string[]): string[] {
  return words.map((word, index) => {
    const before = words[index - 1] ?? ''
    if (/^-[^=]*$/.test(before) && SECRET_NAME.test(before) && !word.startsWith('--')) return MASK
    // Also settings that are handed on, as in `-e API_KEY=…` or `--header "X-Key: …"`.
    const [name] = /^[\w./-]+=|^[\w-]+:(?![\\/])/.exec(word) ?? []
    if (name && (SECRET_NAME.test(name) || /^authorization/i.test(name))) return name + MASK
    return word.includes('://') ? maskAddress(word) : word
  })
}
