/**
 * Keeps the writers of one file apart, in this process and in others, on this machine and on those that share the
 * folder. The lock is a file beside it, `NAME.lock`, which holds the writer's process id. Readers take none.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { readFile, rm, stat, writeFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { isAlive } from './process-trees'
import { thisComputer } from './this-computer'
import { uuid } from './util'
import { forTheUser, removeUnfinishedWrites } from './whole-files'

const GIVE_UP_MS = 30_000
const STALE_MS = 60_000
/** A lock that is held for long is written again and again, so that it never looks abandoned. */
const SIGN_OF_LIFE_MS = 15_000
/** Far longer than writing a lock's few bytes takes, or removing an abandoned one. */
const MOMENT_MS = 3000

interface LockOptions {
  /** Between two attempts. */
  pauseMs?: number
  /** The lock names the machine too, so that one of a writer that has died here is taken over without waiting. */
  namesMachine?: boolean
  /** For how long it is waited for. */
  patienceMs?: number
}

/** The last in line for each lock, so that the writers of this process go in the order of their coming. */
const lines = new Map<string, Promise<unknown>>()

/** Waits, usually for up to 30 s, without holding anybody up. The file's folder must exist. */
export function withFileLock<Result>(
  file: string,
  work: () => Result | Promise<Result>,
  options: LockOptions = {},
): Promise<Result> {
  const deadline = Date.now() + (options.patienceMs ?? GIVE_UP_MS)
  const run = async () => {
    await acquire(file, deadline, options)
    let sign: Promise<void> | undefined
    const signs = setInterval(() => {
      sign = writeFile(lockOf(file), holderOf(options), { flag: 'r+' }).catch(() => {})
    }, SIGN_OF_LIFE_MS)
    try {
      return await work()
    } finally {
      clearInterval(signs)
      await sign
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

const holderOf = ({ namesMachine }: LockOptions) =>
  namesMachine ? `${process.pid}@${thisComputer()}` : `${process.pid}`

async function acquire(file: string, deadline: number, options: LockOptions) {
  const { pauseMs = 120, namesMachine = false } = options
  const lock = lockOf(file)
  let clock: Clock | undefined
  while (!create(lock, holderOf(options))) {
    clock ??= await clockBeside(lock)
    const isFreed = (await isAbandoned(lock, namesMachine, clock)) && (await takeAway(file, namesMachine, clock))
    if (isFreed) continue
    if (Date.now() >= deadline) throw new Error(`获取文件锁超时：${lock}`)
    await wait(pauseMs)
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

/** Tells the time as the disk has it that the lock lies on. */
type Clock = () => number

/** A server's clock, and those of the others that lock there, may go minutes before ours or behind it. */
async function clockBeside(lock: string): Promise<Clock> {
  const probe = `${lock}.${uuid()}`
  try {
    await writeFile(probe, '')
    const ahead = (await stat(probe)).mtimeMs - Date.now()
    return () => Date.now() + ahead
  } catch {
    return Date.now
  } finally {
    await remove(probe)
  }
}

/** Nothing for one that is gone. */
const ageOf = (lock: string, now: Clock): Promise<number> =>
  stat(lock).then(
    ({ mtimeMs }) => now() - mtimeMs,
    error => (error.code === 'ENOENT' ? 0 : Number.POSITIVE_INFINITY),
  )

async function isAbandoned(lock: string, namesMachine: boolean, now: Clock): Promise<boolean> {
  const age = await ageOf(lock, now)
  if (age > STALE_MS || !namesMachine) return age > STALE_MS
  const holderNow = () => readFile(lock, 'utf8').catch(() => null)
  const holder = await holderNow()
  if (!holder) return holder === '' && age > MOMENT_MS
  const [id, machine] = holder.split('@')
  // Read once more: the holder may have finished in good order meanwhile, and the lock be another's.
  return machine === thisComputer() && !isAlive(Number(id)) && (await holderNow()) === holder
}

/** One at a time: of two that have found a lock abandoned, the slower would remove the new one of the faster. */
async function takeAway(file: string, namesMachine: boolean, now: Clock): Promise<boolean> {
  const lock = lockOf(file)
  const right = lockOf(lock)
  if (!create(right, '')) {
    if ((await ageOf(right, now)) > MOMENT_MS) await remove(right)
    return false
  }
  try {
    if (!(await isAbandoned(lock, namesMachine, now))) return false
    await removeUnfinishedWrites(file)
    await rm(lock, { force: true })
    return true
  } catch {
    return false
  } finally {
    await remove(right)
  }
}
