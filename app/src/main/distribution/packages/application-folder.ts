/** The folder that an installer installs: this copy's own, or in a checkout one that is laid out for it. */
import { copyFile, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { builtFile, installedDir, resolveAppPath } from '../../../system/folders'
import { entriesIn } from '../../../system/lenient-files'
import { runProcess } from '../../../system/processes'
import { errorText } from '../../../system/util'

export const APP_EXE_NAME = process.platform === 'win32' ? 'Oltrane.exe' : 'oltrane'

const COPY_TRIES = 4
const COPY_PAUSE_MS = 400

export async function applicationFolder(signal: AbortSignal): Promise<string> {
  const ready = process.env.OLTRANE_APP_DIR || installedDir()
  if (ready) return ready
  await runTool(
    process.execPath,
    [join(resolveAppPath(), 'scripts/application.mjs'), '--as-built'],
    'application',
    signal,
  )
  return builtFile('application')
}

export const isDiskFull = (error: unknown): error is NodeJS.ErrnoException =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')

/** How the archiver says it, in its own words or in the system's. */
const SAYS_DISK_FULL = /no space left|not enough space|磁盘空间不足/i

export async function runTool(program: string, args: string[], name: string, signal: AbortSignal): Promise<void> {
  // In another locale the archiver garbles Chinese names.
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const { code, stderr } = await runProcess(program, args, { env, signal, maxOutputBytes: 4096 })
  signal.throwIfAborted()
  if (code === 0) return
  const said = String(stderr).trim().slice(-300)
  throw Object.assign(new Error(said || `${name} 退出码 ${code}`), SAYS_DISK_FULL.test(said) && { code: 'ENOSPC' })
}

const isLeftOut = (name: string): boolean =>
  name.includes('.bak') || name.endsWith('.blockmap') || name.startsWith('Uninstall ')

/** Below the folder, with their paths from there. A folder that can't be listed counts as empty. */
export async function listApplication(
  root: string,
  below = '',
  found = { folders: [] as string[], files: [] as string[] },
) {
  for (const entry of await entriesIn(join(root, below))) {
    if (isLeftOut(entry.name)) continue
    const path = join(below, entry.name)
    found[entry.isDirectory() ? 'folders' : 'files'].push(path)
    if (entry.isDirectory()) await listApplication(root, path, found)
  }
  return found
}

/** A virus scanner may hold a file for a moment. None is ever left out. */
export async function copyPatiently(from: string, to: string, signal: AbortSignal): Promise<void> {
  for (let tries = 1; ; tries++) {
    signal.throwIfAborted()
    try {
      await mkdir(dirname(to), { recursive: true })
      return await copyFile(from, to)
    } catch (cause) {
      if (isDiskFull(cause)) throw cause
      if (tries === COPY_TRIES) {
        const reason = errorText(cause) || '未知错误'
        throw new Error(`复制程序文件失败：${from}（${reason}）。该文件可能被占用，请关闭正在运行的软件后重试。`, {
          cause,
        })
      }
    }
    await wait(COPY_PAUSE_MS)
  }
}
