/** A message for the moment when no browser can show one. */
import { once } from 'node:events'
import { join } from 'node:path'
import { installedDir, resolveAppPath } from '../system/folders'
import { startProcess } from '../system/processes'

/** Answers whether somebody sees it. */
export async function showMessageAlone(title: string, text: string): Promise<boolean> {
  for (const [program, ...args] of boxes(title, text)) {
    const options = { detached: true, showWindow: true, env: { ...process.env, OLTRANE_MESSAGE: text } }
    const box = startProcess(program, args, options)
    const hasStarted = once(box, 'spawn').then(
      () => true,
      () => false,
    )
    if (await hasStarted) return true
  }
  return false
}

/** On Windows the launcher shows what stands in its environment. */
function boxes(title: string, text: string): [string, ...string[]][] {
  if (process.platform === 'win32') {
    const folder = installedDir()
    return [[folder ? join(folder, 'Oltrane.exe') : join(resolveAppPath(), 'scripts/installer/launcher.exe')]]
  }
  return [
    ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
  ]
}
