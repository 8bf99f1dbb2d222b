/**
 * A name for this computer that no other has. The network's isn't one: offices that set up all their computers from one
 * image often leave them the same, and folders that they share would then mix them up.
 */
import { linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { textInFile } from './lenient-files'
import { randomHex } from './util'

/** Where Windows keeps what doesn't follow the user to other computers. */
const localData = (): string =>
  process.platform === 'win32'
    ? process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local')
    : process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')

let known: string | undefined

export function thisComputer(): string {
  known ??= `${hostname()}#${numberIn(join(localData(), 'Oltrane', 'computer-id'))}`
  return known
}

function numberIn(file: string): string {
  const number = randomHex(16)
  const draft = `${file}.${number}`
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    writeFileSync(draft, number)
    try {
      // Of two programs that begin at once, the slower takes the number of the faster.
      linkSync(draft, file)
    } finally {
      rmSync(draft, { force: true })
    }
  } catch {
    // It is there already. Where none can be kept, each program counts as a computer of its own.
  }
  return textInFile(file).trim() || number
}
