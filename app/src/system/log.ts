/** The log of the whole main process: a file in the user's data folder, and the console. */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from './common'
import { ensureDir } from './util'

/** An address may begin with a name and a password, and whoever refuses it quotes the whole of it. */
const SIGN_IN = /(?<=:\/\/)[^\s/?#]+(?=@)/g

/** Never fails its caller. */
export function createLog(userDataDir: string): Log {
  // The terminal that we were started from may be closed. Logged, that error would cause the next one, without end.
  process.stdout.on('error', () => {})
  return message => {
    const line = `[${new Date().toISOString()}] ${message.replace(SIGN_IN, '******')}`
    console.log(line)
    try {
      appendFileSync(join(ensureDir(userDataDir), 'app.log'), `${line}\n`)
    } catch {
      // A full disk must not stop what is being logged.
    }
  }
}
