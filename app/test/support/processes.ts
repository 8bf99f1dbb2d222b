/** What tests ask about processes that the platform has started. */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, vi } from 'vitest'

/** One that has ended may still be listed, until somebody asks how. */
export function isRunning(pid: number): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

/** The number that a program writes into a file as soon as it runs. */
export async function pidIn(file: string): Promise<number> {
  const pid = await vi.waitFor(() => {
    const text = readFileSync(file, 'utf8')
    expect(text).toMatch(/^\d+$/)
    return text
  })
  return Number(pid)
}

/** Whatever an application on this data folder has started, wherever it hangs now: each has inherited the folder's name. */
export function processesOn(userDataDir: string): { pid: number; commandLine: string }[] {
  return readdirSync('/proc').flatMap(name => {
    try {
      const commandLine = readFileSync(`/proc/${name}/cmdline`, 'utf8')
      const environment = readFileSync(`/proc/${name}/environ`, 'utf8')
      const isOurs = (commandLine + environment).includes(userDataDir) && isRunning(Number(name))
      return isOurs ? [{ pid: Number(name), commandLine: commandLine.replaceAll('\0', ' ') }] : []
    } catch {
      return []
    }
  })
}
