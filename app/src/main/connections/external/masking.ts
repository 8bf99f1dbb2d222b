/** Addresses and command lines as they may be quoted: such texts end up in logs and in the records of tasks. */

const MASK = '***'
const SECRET_NAME = /key|token|secret|password/i

/** Without user info and the values of its query. */
export function maskAddress(address: string): string {
  return address
    .replace(/(:\/\/)[^/?#]*@/, `$1${MASK}@`)
    .replace(/\?.*/s, query => query.replace(/=[^&]*/g, `=${MASK}`))
}

export function maskCommandLine(words: readonly string[]): string {
  const masked = words.map((word, index) => {
    const before = words[index - 1] ?? ''
    if (/^-[^=]*$/.test(before) && SECRET_NAME.test(before) && !word.startsWith('--')) return MASK
    // Also settings that are handed on, as in `-e API_KEY=…` or `--header "X-Key: …"`.
    const [name] = /^[\w./-]+=|^[\w-]+:(?![\\/])/.exec(word) ?? []
    if (name && (SECRET_NAME.test(name) || /^authorization/i.test(name))) return name + MASK
    return word.includes('://') ? maskAddress(word) : word
  })
  return masked.join(' ').trim()
}
