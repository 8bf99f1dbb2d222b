/*
 * Tries claimInstance with real sockets, child processes and /proc, so it needs Linux. A claim
 * that gives true has got the folder; false means that it stays with somebody else. holdName
 * occupies the socket name that belongs to a folder and has to run before the claim it is to
 * disturb, while openWindow leaves the lock of a living process in the folder. Both leave their
 * clearing up to onTestFinished, so nothing they hold reaches into the next test.
 */
import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { on, once } from 'node:events'
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startProgram } from '../../test/support/program'
import { scratchDir } from '../../test/support/scratch'
import { claimInstance } from './instance'
import { browserOn } from './profile-use'

/** Anybody can work out the folder's first name, and hold it. */
async function holdName(folder: string, answer: (visitor: Socket) => void): Promise<void> {
  // The stranger is in the way only if claimInstance works out the same name from the same user
  // and folder.
  const id = hash('sha256', `${userInfo().username}\n${folder}`).slice(0, 32)
  const visitors = new Set<Socket>()
  const stranger = createServer(visitor => {
    // A socket error that nobody listens for would be thrown and end the test run.
    visitors.add(visitor.on('error', () => {}))
    answer(visitor)
  })
  // The leading zero character puts the name in Linux's abstract namespace: no file is made, and
  // the name is free again once the server closes.
  await once(stranger.listen(`\0oltrane-${id}`), 'listening')
  onTestFinished(() => {
    stranger.close()
    // Closing the server only stops new visitors; those already connected have to be ended one by
    // one.
    for (const visitor of visitors) visitor.destroy()
  })
}

/** As its browser does as long as the window is open. */
function openWindow(folder: string): void {
  const profile = join(folder, 'browser')
  mkdirSync(profile)
  // read waits on a pipe that is never written to, so the process lives until it is killed. The
  // profile's path becomes $0 and thereby stands in its command line.
  const browser = spawn('sh', ['-c', 'read x', profile])
  onTestFinished(() => void browser.kill())
  // The link leads nowhere; what counts is its text, which for process 4711 is "host-4711".
  symlinkSync(`host-${browser.pid}`, join(profile, 'SingletonLock'))
}

test('the second start brings the first one’s window to the front, and the folder is closed to others', async () => {
  const folder = scratchDir()
  // Begins open to others, so that the 0o700 below can only come from the claim.
  chmodSync(folder, 0o755)
  const toFront = vi.fn(async () => true)
  const starts = await Promise.all([claimInstance(folder, toFront), claimInstance(folder, toFront)])
  // Either start may win, hence the sorting.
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
    const toFront = vi.fn(async () => true)
    expect(await claimInstance(folder, toFront)).toBe(true)
    openWindow(folder)
    expect(await claimInstance(folder, toFront)).toBe(false)
    expect(toFront).toHaveBeenCalledOnce()
  },
)

/** The names under which this process listens, as every user of the machine sees them. */
function namesHeld(): string[] {
  const files = readdirSync('/proc/self/fd').map(name => join('/proc/self/fd', name))
  // Sockets are told apart by inode. The descriptor that read the directory is closed by now, so a
  // missing entry must not throw.
  const ours = new Set(files.map(file => String(statSync(file, { throwIfNoEntry: false })?.ino)))
  // This table writes the leading zero character of an abstract name as "@".
  const sockets = readFileSync('/proc/net/unix', 'utf8').matchAll(/ (\d+) @(oltrane-\w+)$/gm)
  return [...sockets].flatMap(([, id, name]) => (ours.has(id!) ? name! : []))
}

test('a stranger who passes on what the owner says hangs no second start, and his knocking shows no window', async () => {
  const folder = scratchDir()
  const before = new Set(namesHeld())
  let ownerName = ''
  await holdName(folder, visitor => {
    const owner = connect(`\0${ownerName}`).on('error', () => {})
    onTestFinished(() => void owner.destroy())
    visitor.pipe(owner, { end: false }).pipe(visitor, { end: false })
  })
  const [strangers = ''] = namesHeld().filter(name => !before.has(name))
  const toFront = vi.fn(async () => false)
  // His own name answers nobody yet.
  expect(await claimInstance(folder, toFront)).toBe(true)
  // The folder's own name is the stranger's, so the other new one belongs to the owner.
  ownerName = namesHeld().find(name => name !== strangers && !before.has(name))!
  const knocking = connect(`\0${ownerName}`)
  knocking.write('x'.repeat(200))
  // Unless what arrives is read away, the socket may never come to its close.
  await once(knocking.resume(), 'close')
  expect(toFront).not.toHaveBeenCalled()

  toFront.mockResolvedValue(true)
  expect(await claimInstance(folder, toFront)).toBe(false)
  expect(toFront).toHaveBeenCalledOnce()
})

test('an older version that has its window open keeps its folder', async () => {
  const folder = scratchDir()
  await holdName(folder, visitor => visitor.end())
  openWindow(folder)
  expect(await claimInstance(folder, async () => true)).toBe(false)
})

test('a copy of a folder that is in use is one of its own, and its window isn’t that of the original', async () => {
  const [folder, elsewhere] = [scratchDir(), scratchDir()]
  const toFront = vi.fn(async () => true)
  expect(await claimInstance(folder, toFront)).toBe(true)
  openWindow(folder)
  // As in a backup, whose path ends like the original's.
  const copy = join(elsewhere, folder)
  // Copies the lock link word for word, so the copy names the same living process as the original.
  cpSync(folder, copy, { recursive: true, verbatimSymlinks: true })
  expect(await claimInstance(copy, toFront)).toBe(true)
  expect(toFront).not.toHaveBeenCalled()
  expect([folder, copy].map(each => browserOn(join(each, 'browser')) !== undefined)).toEqual([true, false])
})

test('who starts while the owner is about to end waits for that, and takes its place', async () => {
  const folder = scratchDir()
  const owner = await startProgram('support/leaving-owner.ts', [folder])
  const lines = on(createInterface({ input: owner.stdout! }), 'line')
  expect((await lines.next()).value).toEqual(['owner'])
  const claim = claimInstance(folder, async () => true)
  // Waits until the claim has reached the owner; killed any earlier, it would leave just an
  // ordinary first start to test.
  expect((await lines.next()).value).toEqual(['asked'])
  owner.kill()
  expect(await claim).toBe(true)
})
