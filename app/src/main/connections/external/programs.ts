/** Programs of the user's own: starting one in its window, and finding one that runs. */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readdir, readFile } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { decodeText } from '../../../system/encodings'
import { runProcess, startProcess } from '../../../system/processes'
import { errorText } from '../../../system/util'

const LIST_MS = 4000
const INTERPRETER = /^(?:(?:ba|da|z|k)?sh|node(?:js)?|python|perl|ruby|php|pwsh)[\d.]*$/

/** It runs in its own folder and outlives the platform. Fails when the system can't start it. */
export async function startProgram(path: string, args: readonly string[]): Promise<ChildProcess> {
  const file = resolve(path)
  try {
    const child = startProcess(file, args, { cwd: dirname(file), detached: true, showWindow: true })
    // What goes wrong later shows as a process that has ended.
    child.on('error', () => {})
    await once(child, 'spawn')
    return child
  } catch (error) {
    throw new Error(`启动失败：${errorText(error)}`)
  }
}

/** By the name of its file alone. What can't be found out counts as not running. */
export async function findRunningAppPid(path: string): Promise<number | undefined> {
  const name = basename(path)
  try {
    if (process.platform === 'win32') {
      const list = await outputOf('tasklist', ['/FI', `IMAGENAME eq ${name}`, '/FO', 'CSV', '/NH'])
      return Number(/"[^"]+","(\d+)"/.exec(list)?.[1]) || undefined
    }
    return (await commandLines()).find(({ words }) => filesRunBy(words).includes(name))?.pid
  } catch {
    return undefined
  }
}

/** An editor that has a script open doesn't run it. */
function filesRunBy([program = '', ...args]: string[]): string[] {
  const script = INTERPRETER.test(basename(program)) ? args.find(word => !word.startsWith('-')) : undefined
  return [program, script ?? ''].map(file => basename(file))
}

async function commandLines(): Promise<{ pid: number; words: string[] }[]> {
  if (process.platform !== 'linux') {
    const lines = (await outputOf('ps', ['-A', '-o', 'pid=,command='])).split('\n')
    return lines.map(line => line.trim().split(/\s+/)).map(([pid, ...words]) => ({ pid: Number(pid), words }))
  }
  const pids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  return Promise.all(
    pids.map(async pid => ({
      pid: Number(pid),
      words: (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).split('\0'),
    })),
  )
}

const outputOf = async (command: string, args: string[]): Promise<string> =>
  decodeText((await runProcess(command, args, { timeoutMs: LIST_MS })).stdout)
