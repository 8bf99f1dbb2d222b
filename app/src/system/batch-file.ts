/**
 * Batch files as Windows' command shell reads them: in the code page of its console. Texts of models are in UTF-8, and a
 * Chinese path in one would lead nowhere.
 */
import { runProcess } from './processes'

const CHINESE = 936
const UTF8 = 65001

export const isBatchFile = (path: string): boolean => /\.(bat|cmd)$/i.test(path)

export async function batchFileBytes(text: string): Promise<Uint8Array> {
  // Without its carriage returns the shell misses labels.
  const lines = text.replace(/^\ufeff/, '').replace(/\r?\n/g, '\r\n')
  // What every code page has.
  if (/^[\u0000-\u007f]*$/.test(lines)) return Buffer.from(lines)
  const chinese = (await consoleCodePage()) === CHINESE && inGbk(lines.replace(CHANGE, `$1${CHINESE}`))
  if (chinese) return chinese
  return Buffer.from(CHANGE.test(lines) ? lines : `@chcp ${UTF8}>nul\r\n${lines}`)
}

/** Models like to begin with this, and the file must be in what it changes to. */
const CHANGE = /^(\s*@?chcp(?:\.com)?\s+)65001\b/im

let codePage: Promise<number> | undefined

function consoleCodePage(): Promise<number> {
  if (process.platform !== 'win32') return Promise.resolve(UTF8)
  codePage ??= runProcess('cmd', ['/d', '/c', 'chcp']).then(
    ({ stdout }) => Number(/\d+/.exec(stdout.toString('latin1'))?.[0]),
    () => UTF8,
  )
  return codePage
}

let codes: Map<string, number> | undefined

/** Nothing when it has characters that the code page lacks. */
function inGbk(text: string): Uint8Array | undefined {
  codes ??= gbkCodes()
  const bytes: number[] = []
  for (const character of text) {
    const code = character < '\u0080' ? character.charCodeAt(0) : codes.get(character)
    if (code === undefined) return undefined
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Buffer.from(bytes)
}

/** Node only reads this encoding, so what each pair of bytes means is turned around. */
function gbkCodes(): Map<string, number> {
  const decoder = new TextDecoder('gbk')
  const found = new Map<string, number>()
  for (let high = 0x81; high <= 0xfe; high++) {
    for (let low = 0x40; low <= 0xfe; low++) {
      const character = decoder.decode(Uint8Array.of(high, low))
      if ([...character].length === 1 && character !== '\ufffd') found.set(character, (high << 8) | low)
    }
  }
  return found
}
