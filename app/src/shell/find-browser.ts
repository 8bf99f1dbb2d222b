/** Finds the browser that shows the window. One of this family is on every Windows machine, and on most others. */
import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { getLang } from '../system/edition'

const WINDOWS_PROGRAMS = [
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
]
export const BROWSER_COMMANDS = [
  'google-chrome-stable',
  'google-chrome',
  'chromium',
  'chromium-browser',
  'microsoft-edge-stable',
]
const MAC_PROGRAMS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
]

interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  exists(path: string): boolean
}

export const findBrowser = (machine?: Machine): string => findBrowsers(machine)[0]

/**
 * All that are installed, the first choice first. Without a browser there is no box that would translate the failure, so
 * it is worded in the user's language.
 */
export function findBrowsers(
  { platform, env, exists }: Machine = { ...process, exists: existsSync },
): [string, ...string[]] {
  const fail = (chinese: string, english: string) => new Error(getLang() === 'en' ? english : chinese)
  const named = env.OLTRANE_BROWSER
  if (named) {
    if (exists(named)) return [named]
    throw fail(
      `环境变量 OLTRANE_BROWSER 指定的浏览器不存在：${named}`,
      `The browser that OLTRANE_BROWSER names does not exist: ${named}`,
    )
  }
  const [found, ...others] = places(platform, env).filter(exists)
  if (found) return [found, ...others]
  throw fail(
    '没有找到用来显示界面的浏览器：请安装 Microsoft Edge、Google Chrome 或 Chromium',
    'No browser was found to show the window. Please install Microsoft Edge, Google Chrome or Chromium.',
  )
}

function places(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') return MAC_PROGRAMS
  if (platform !== 'win32') {
    const folders = (env.PATH ?? '').split(posix.delimiter).filter(Boolean)
    return BROWSER_COMMANDS.flatMap(command => folders.map(folder => posix.join(folder, command)))
  }
  const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter(root => root !== undefined)
  return WINDOWS_PROGRAMS.flatMap(program => roots.map(root => win32.join(root, program)))
}
