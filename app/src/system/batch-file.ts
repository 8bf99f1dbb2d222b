/**
 * Batch files as Windows' command shell reads them: in the code page of its console. Texts of models are in UTF-8, and a
 * Chinese path in one would lead nowhere.
 */
import { encodeText } from './encodings'
import { runProcess } from './processes'

const CHINESE = 936
const UTF8 = 65001

export const isBatchFile = (path: string): boolean => /\.(bat|cmd)$/i.test(path)

export async function batchFileBytes(text: string): Promise<Uint8Array> {
  // Without its carriage returns the shell misses labels.
  const lines = text.replace(/^\ufeff/, '').replace(/\r?\n/g, '\r\n')
  // What every code page has.
  if (/^[\u0000-\u007f]*$/.test(lines)) return Buffer.from(lines)
  const chinese = (await consoleCodePage()) === CHINESE && encodeText(lines.replace(CHANGE, `$1${CHINESE}`), 'gbk')
  if (chinese) return chinese
  return Buffer.from(CHANGE.test(lines) ? lines : `@chcp ${UTF8}>nul\r\n${lines}`)
}

/** Models like to begin with this, and the file must be in what it changes to. */
const CHANGE = /^([ \t]*@?chcp(?:\.com)?[ \t]+)65001\b/im

let codePage: Promise<number> | undefined

function consoleCodePage(): Promise<number> {
  if (process.platform !== 'win32') return Promise.resolve(UTF8)
  codePage ??= runProcess('cmd', ['/d', '/c', 'chcp']).then(
    ({ stdout }) => Number(/\d+/.exec(stdout.toString('latin1'))?.[0]),
    () => UTF8,
  )
  return codePage
}
