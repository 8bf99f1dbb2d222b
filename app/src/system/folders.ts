/**
 * Where things lie: the user's data, the application's own files, and the agent backend's home.
 */
import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve, sep } from 'node:path'

const PRODUCT_FOLDER = 'Oltrane'

/** The folder in which applications keep their users' data; older versions of ours lie there too. */
export function applicationDataRoot(): string {
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

export const defaultUserDataDir = (): string => resolve(applicationDataRoot(), PRODUCT_FOLDER)

export const resolveUserDataDir = (): string => resolve(process.env.QUOR_VANE_USER_DATA || defaultUserDataDir())

/** Other users of the machine can't enter the folder, and so reach nothing below it. Older versions left it open. */
export function closedToOthers(folder: string): string {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch {
    // A drive that knows no permissions. What else keeps the folder from being used shows as soon as it is.
  }
  return folder
}

let appPath = ''

/** The folder that holds the application's own files: the nearest one above this code with a package file. */
export function resolveAppPath(): string {
  if (appPath) return appPath
  let folder = __dirname
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) folder = dirname(folder)
  appPath = folder
  return folder
}

/** A file that the build has made or copied; its folder mirrors the source. */
export const builtFile = (path: string): string => join(resolveAppPath(), 'build', path)

/** An installed copy has its own files in `resources/app`, beside its launcher. A checkout has no such folder. */
export function installedDir(): string | undefined {
  const folder = resolveAppPath()
  return folder.endsWith(join(sep, 'resources', 'app')) ? resolve(folder, '../..') : undefined
}

/** Files that an installed copy brings along: edition, branding, built-in packages. */
export const resourcesDir = (): string =>
  process.env.OLTRANE_RESOURCES || join(installedDir() ?? resolveAppPath(), 'resources')

/** The agent backend's home folder, which also holds the enabled skills. */
export const backendHome = (settings: { dshHome?: string }): string =>
  settings.dshHome || process.env.QUOR_VANE_DSH_HOME || process.env.DSH_HOME || join(homedir(), '.dsh')

/** Files that the main process' own code needs: they lie beside it, in the source and in the bundles. */
export const assetsDir = (): string => join(__dirname, '..', 'main', 'assets')
