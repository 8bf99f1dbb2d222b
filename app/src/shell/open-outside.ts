/**
 * Opens addresses and paths with whatever the system has for them. No command shell ever reads them.
 * Tests name a file in `OLTRANE_NOTE_OPENED`: what would be opened is then noted there, a line of JSON each.
 */
import { appendFileSync, existsSync } from 'node:fs'
import { resolve as absolutePath } from 'node:path'
import { startProcess } from '../system/processes'
import { silenceOf } from '../system/silent-disks'
import type { OpenExternal, OpenPath } from './contract'

/** Some handlers run for as long as what they opened. After this time without a complaint it counts as open. */
const COMPLAINT_MS = 3000

/** The path reaches PowerShell as data, never as part of what it runs. */
const OPEN_ON_WINDOWS = 'Invoke-Item -LiteralPath $env:OLTRANE_OPEN -ErrorAction Stop'

export const openExternal: OpenExternal = async address => {
  const { protocol, href } = new URL(address)
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('仅支持打开 http/https 链接')
  if (note({ address: href })) return
  const complaint = await (process.platform === 'win32'
    ? open('rundll32.exe', ['url.dll,FileProtocolHandler', href])
    : open('xdg-open', [href]))
  if (complaint) throw new Error(complaint)
}

export const openPath: OpenPath = async target => {
  const path = absolutePath(target)
  const silence = await silenceOf([path])
  if (silence) return silence
  if (!existsSync(path)) return `文件或文件夹不存在：${path}`
  if (note({ path })) return ''
  if (process.platform !== 'win32') return open('xdg-open', [path])
  return open('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', OPEN_ON_WINDOWS], { OLTRANE_OPEN: path })
}

function note(opened: { address: string } | { path: string }): boolean {
  const file = process.env.OLTRANE_NOTE_OPENED
  if (file) appendFileSync(file, `${JSON.stringify(opened)}\n`)
  return Boolean(file)
}

function open(command: string, args: string[], env: NodeJS.ProcessEnv = {}): Promise<string> {
  return new Promise(resolve => {
    const handler = startProcess(command, args, { detached: true, showWindow: true, env: { ...process.env, ...env } })
    const timer = setTimeout(() => resolve(''), COMPLAINT_MS)
    const settle = (complaint: string) => {
      clearTimeout(timer)
      resolve(complaint)
    }
    handler.once('error', error => settle(`系统无法打开（${error.message}）`))
    handler.once('exit', code => settle(code ? `系统没有能打开它的程序（${command} 返回 ${code}）` : ''))
  })
}
