/** Addresses, command lines and a plug-in's own words as they may be quoted: such texts end up in logs and in the records of tasks. */
import type { McpPlugin } from '../../../shared/connections/external'
import { asText } from '../../../system/util'

const MASK = '***'
const SECRET_NAME = /key|token|secret|password/i
/** What is shorter would be found in harmless words too. */
const SHORTEST_SECRET = 8

/** Without user info and the values of its query. */
export function maskAddress(address: string): string {
  return address
    .replace(/(:\/\/)[^/?#]*@/, `$1${MASK}@`)
    .replace(/\?.*/s, query => query.replace(/=[^&]*/g, `=${MASK}`))
}

export const maskCommandLine = (words: readonly string[]): string => maskWords(words).join(' ').trim()

/** Servers quote the key that they refuse, and some print their whole configuration. */
export const withoutSecretsOf = (plugin: Partial<McpPlugin>, text: string): string => without(secretsOf(plugin), text)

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

const without = (secrets: readonly string[], text: string): string =>
  secrets.reduce((rest, secret) => rest.replaceAll(secret, MASK), text)

/** The longest comes first, because it may hold another. */
function secretsOf({ args, env, url, headers }: Partial<McpPlugin>): string[] {
  const words = Array.isArray(args) ? args.map(asText) : []
  const masked = maskWords(words)
  const given = [
    ...Object.values(env ?? {}),
    ...Object.values(headers ?? {}),
    ...words.filter((word, index) => word !== masked[index]),
  ]
  return [...given, url]
    .flatMap(value => secretsIn(asText(value)))
    .filter(secret => secret.length >= SHORTEST_SECRET)
    .sort((one, other) => other.length - one.length)
}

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
