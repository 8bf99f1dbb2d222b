/**
 * One application per data folder. Whoever listens under the folder's own name owns it; the system takes the name back
 * when the owner's process ends, however it ends, so nothing stale is ever left to clear away.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { userInfo } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { pathKey } from '../system/paths'
import type { ClaimInstance } from './contract'

const ATTEMPTS = 20
const ANSWER_MS = 2000

export const claimInstance: ClaimInstance = async (userDataDir, onSecondStart) => {
  const name = nameOf(userDataDir)
  for (let attempt = 1; ; attempt++) {
    if (await listen(name, onSecondStart)) return true
    if (await knock(name)) return false
    // The owner ended between the two questions, so the name is free in a moment.
    if (attempt === ATTEMPTS) throw new Error(`无法确认数据目录是否正在使用：${userDataDir}`)
    await wait(50)
  }
}

function nameOf(userDataDir: string): string {
  mkdirSync(userDataDir, { recursive: true })
  const folder = pathKey(realpathSync(userDataDir))
  const id = createHash('sha256').update(`${userInfo().username}\n${folder}`).digest('hex').slice(0, 32)
  // The leading zero makes it a name in the kernel, not a file.
  return process.platform === 'win32' ? `\\\\.\\pipe\\oltrane-${id}` : `\0oltrane-${id}`
}

function listen(name: string, onSecondStart: () => void): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const server = createServer(visitor => {
      visitor.on('error', () => {})
      visitor.end()
      onSecondStart()
    })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false)
      else reject(error)
    })
    server.listen(name, () => {
      server.unref()
      resolve(true)
    })
  })
}

/** Whether somebody is there. A busy owner may take its time to answer, but its name alone proves that it lives. */
function knock(name: string): Promise<boolean> {
  return new Promise(resolve => {
    let met = false
    const socket = connect(name)
    socket.setTimeout(ANSWER_MS, () => socket.destroy())
    socket.once('connect', () => {
      met = true
    })
    socket.once('error', () => {})
    socket.once('close', () => resolve(met))
    socket.resume()
  })
}
