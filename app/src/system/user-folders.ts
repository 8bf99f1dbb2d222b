/**
 * Folders of the user that the system may have put elsewhere: into OneDrive, onto another drive, or under a name in the
 * user's language.
 */
import { spawnSync } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { textInFile } from './lenient-files'
import { runProcess } from './processes'
import { decodeText } from './util'

type UserFolder = 'documents' | 'desktop' | 'downloads'

/** What each is called where nobody has changed it, in the registry, and in the list that Linux desktops keep. */
const NAMES: Record<UserFolder, { usual: string; inRegistry: string; inList: string }> = {
  documents: { usual: 'Documents', inRegistry: 'Personal', inList: 'DOCUMENTS' },
  desktop: { usual: 'Desktop', inRegistry: 'Desktop', inList: 'DESKTOP' },
  downloads: { usual: 'Downloads', inRegistry: '{374DE290-123F-4565-9164-39C4925E467B}', inList: 'DOWNLOAD' },
}

const ASK_REGISTRY = ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders']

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
  const answer = await runProcess('reg', ASK_REGISTRY).catch(() => undefined)
  registry ??= answer && decodeText(answer.stdout)
}

function fromRegistry(name: string): string | undefined {
  registry ??= decodeText(spawnSync('reg', ASK_REGISTRY, { windowsHide: true }).stdout ?? Buffer.alloc(0))
  const line = registry.split(/\r?\n/).find(text => text.trimStart().startsWith(`${name} `))
  const path = line?.split(/\sREG_(?:EXPAND_)?SZ\s+/)[1]?.trim()
  // Letters that the system's code page doesn't have arrive as question marks.
  if (!path || path.includes('?')) return undefined
  return path.replace(/%([^%]+)%/g, (variable, name) => process.env[name] ?? variable)
}

function fromList(name: string): string | undefined {
  const list = textInFile(join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs'))
  const path = new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm').exec(list)?.[1]
  return path?.replace(/\\(.)/g, '$1').replace(/^\$HOME(?=\/|$)/, homedir())
}
