/**
 * Folders of the user that the system may have put elsewhere: into OneDrive, onto another drive, or under a name in the
 * user's language.
 */
import { spawnSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { decodeText } from './encodings'
import { textInFile } from './lenient-files'
import { runProcess } from './processes'
import { uuid } from './util'

type UserFolder = 'documents' | 'desktop' | 'downloads'

/** What each is called where nobody has changed it, in the registry, and in the list that Linux desktops keep. */
const NAMES: Record<UserFolder, { usual: string; inRegistry: string; inList: string }> = {
  documents: { usual: 'Documents', inRegistry: 'Personal', inList: 'DOCUMENTS' },
  desktop: { usual: 'Desktop', inRegistry: 'Desktop', inList: 'DESKTOP' },
  downloads: { usual: 'Downloads', inRegistry: '{374DE290-123F-4565-9164-39C4925E467B}', inList: 'DOWNLOAD' },
}

const IN_REGISTRY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** It costs a process, so Windows is asked once. */
let registry: string | undefined

export function userFolder(folder: UserFolder): string {
  const { usual, inRegistry, inList } = NAMES[folder]
  const found = process.platform === 'win32' ? fromRegistry(inRegistry) : fromList(inList)
  return found ?? join(homedir(), usual)
}

/** For the start: the answer is then there when it is first asked for, which would hold up everything else. */
export async function lookForUserFolders(): Promise<void> {
  if (process.platform !== 'win32') return
  const answer = registryFile()
  await runProcess('reg', answer.command).catch(() => undefined)
  registry ??= answer.take()
}

/** Into a file, since what `reg` prints lacks all letters that the system's code page doesn't have. */
function registryFile() {
  const file = join(tmpdir(), `folders-${uuid()}.reg`)
  return {
    command: ['export', IN_REGISTRY, file, '/y'],
    take(): string {
      const text = textInFile(file, decodeText)
      rmSync(file, { force: true })
      return text
    },
  }
}

function askRegistry(): string {
  const answer = registryFile()
  spawnSync('reg', answer.command, { windowsHide: true })
  return answer.take()
}

function fromRegistry(name: string): string | undefined {
  registry ??= askRegistry()
  // Long values go on behind a backslash. Those with variables are written as bytes.
  const lines = registry.replace(/\\\r?\n\s*/g, '').split(/\r?\n/)
  const value = lines.find(line => line.startsWith(`"${name}"=`))?.slice(name.length + 3)
  const [, bytes] = /^hex\(2\):([\da-f,]+)/i.exec(value ?? '') ?? []
  const path = bytes
    ? Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0.*$/s, '')
    : /^"(.+)"$/.exec(value ?? '')?.[1]?.replace(/\\(.)/g, '$1')
  return path?.replace(/%([^%]+)%/g, (variable, name) => process.env[name] ?? variable)
}

function fromList(name: string): string | undefined {
  const list = textInFile(join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs'))
  const path = new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm').exec(list)?.[1]
  return path?.replace(/\\(.)/g, '$1').replace(/^\$HOME(?=\/|$)/, homedir())
}
