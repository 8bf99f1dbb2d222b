import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, mkdirSync, statSync, symlinkSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { claimInstance } from './instance'

/** Anybody can work out the folder's first name, and hold it. */
async function holdName(folder: string, answer: (visitor: Socket) => void): Promise<void> {
  const id = hash('sha256', `${userInfo().username}\n${folder}`).slice(0, 32)
  const visitors = new Set<Socket>()
  const stranger = createServer(visitor => {
    visitors.add(visitor.on('error', () => {}))
    answer(visitor)
  })
  await once(stranger.listen(`\0oltrane-${id}`), 'listening')
  onTestFinished(() => {
    stranger.close()
    for (const visitor of visitors) visitor.destroy()
  })
}

/** As its browser does as long as the window is open. */
function openWindow(folder: string): void {
  const profile = join(folder, 'browser')
  mkdirSync(profile)
  const browser = spawn('sh', ['-c', 'read x', profile])
  onTestFinished(() => void browser.kill())
  symlinkSync(`host-${browser.pid}`, join(profile, 'SingletonLock'))
}

test('the second start brings the first one’s window to the front, and the folder is closed to others', async () => {
  const folder = scratchDir()
  chmodSync(folder, 0o755)
  const toFront = vi.fn()
  const starts = await Promise.all([claimInstance(folder, toFront), claimInstance(folder, toFront)])
  expect(starts.sort()).toEqual([false, true])
  expect(toFront).toHaveBeenCalledOnce()
  expect(statSync(folder).mode & 0o777).toBe(0o700)
})

test.each<[string, (visitor: Socket) => void]>([
  ['says nothing', () => {}],
  ['hangs up, as an older version does', visitor => visitor.end()],
  ['guesses', visitor => visitor.end('0'.repeat(64))],
])(
  'whoever holds the name and %s keeps nobody from starting, and two starts still don’t meet',
  async (_how, answer) => {
    const folder = scratchDir()
    await holdName(folder, answer)
    const toFront = vi.fn()
    expect(await claimInstance(folder, toFront)).toBe(true)
    openWindow(folder)
    expect(await claimInstance(folder, () => {})).toBe(false)
    expect(toFront).toHaveBeenCalledOnce()
  },
)

test('an older version that has its window open keeps its folder', async () => {
  const folder = scratchDir()
  await holdName(folder, visitor => visitor.end())
  openWindow(folder)
  expect(await claimInstance(folder, () => {})).toBe(false)
})
