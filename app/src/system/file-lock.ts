/**
 * Keeps the writers of one file apart, in this process and in others, on this machine and on those that share the
 * folder. The lock is a file beside it, `NAME.lock`, which holds the writer's process id. Readers take none.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { readFile, rm, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { sleep } from './util'
import { forTheUser, removeUnfinishedWrites } from './whole-files'

const GIVE_UP_MS = 30_000
const STALE_MS = 60_000
/** Far longer than writing a lock's few bytes takes, or removing an abandoned one. */
const MOMENT_MS = 3000

interface LockOptions {
  /** Between two attempts. */
  pauseMs?: number
  /** The lock names the machine too, so that one of a writer that has died here is taken over without waiting. */
  namesMachine?: boolean
}

/** The last in line for each lock, so that the writers of this process go in the order of their coming. */
const lines = new Map<string, Promise<unknown>>()

/** Waits for up to 30 s without holding anybody up. The file's folder must exist. */
export function withFileLock<Result>(
  file: string,
  work: () => Result | Promise<Result>,
  options: LockOptions = {},
): Promise<Result> {
  const deadline = Date.now() + GIVE_UP_MS
  const run = async () => {
    await acquire(file, deadline, options)
    try {
      return await work()
    } finally {
      await remove(lockOf(file))
    }
  }
  const turn = (lines.get(file) ?? Promise.resolve()).then(run, run)
  const leave = () => lines.get(file) === turn && lines.delete(file)
  lines.set(file, turn)
  turn.then(leave, leave)
  return turn
}

const lockOf = (file: string) => `${file}.lock`

const remove = (lock: string) => rm(lock, { force: true, maxRetries: 3 }).catch(() => {})

async function acquire(file: string, deadline: number, { pauseMs = 120, namesMachine = false }: LockOptions) {
  const lock = lockOf(file)
  while (!create(lock, namesMachine ? `${process.pid}@${hostname()}` : String(process.pid))) {
    const isFreed = (await isAbandoned(lock, namesMachine)) && (await takeAway(file, namesMachine))
    if (isFreed) continue
    if (Date.now() >= deadline) throw new Error(`获取文件锁超时：${lock}`)
    await sleep(pauseMs)
  }
}

/** In one go: a lock that stays empty while this process does other things would look abandoned. */
function create(lock: string, holder: string, attempt = 1): boolean {
  try {
    writeFileSync(lock, holder, { flag: 'wx' })
    return true
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'EEXIST') return false
    // Windows says this of a file that is just being deleted, as well as of a folder that isn't ours.
    if (code === 'EPERM' && attempt < 50) return create(lock, holder, attempt + 1)
    // On a full disk it is there, but empty, and would keep everybody waiting.
    if (code === 'ENOSPC') rmSync(lock, { force: true })
    throw forTheUser(error as NodeJS.ErrnoException)
  }
}

/** Nothing for one that is gone. */
const ageOf = (lock: string): Promise<number> =>
  stat(lock).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    error => (error.code === 'ENOENT' ? 0 : Number.POSITIVE_INFINITY),
  )

async function isAbandoned(lock: string, namesMachine: boolean): Promise<boolean> {
  const age = await ageOf(lock)
  if (age > STALE_MS || !namesMachine) return age > STALE_MS
  const holderNow = () => readFile(lock, 'utf8').catch(() => null)
  const holder = await holderNow()
  if (!holder) return holder === '' && age > MOMENT_MS
  const [id, machine] = holder.split('@')
  // Read once more: the holder may have finished in good order meanwhile, and the lock be another's.
  return machine === hostname() && !isAlive(Number(id)) && (await holderNow()) === holder
}

function isAlive(id: number): boolean {
  try {
    return process.kill(id, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** One at a time: of two that have found a lock abandoned, the slower would remove the new one of the faster. */
async function takeAway(file: string, namesMachine: boolean): Promise<boolean> {
  const lock = lockOf(file)
  const right = lockOf(lock)
  if (!create(right, '')) {
    if ((await ageOf(right)) > MOMENT_MS) await remove(right)
    return false
  }
  try {
    if (!(await isAbandoned(lock, namesMachine))) return false
    await removeUnfinishedWrites(file)
    await rm(lock, { force: true })
    return true
  } catch {
    return false
  } finally {
    await remove(right)
  }
}
