/**
 * One application per data folder. Whoever listens under the folder's own names owns it; the system takes them back when
 * the owner's process ends, however it ends, so nothing stale is ever left to clear away.
 *
 * Every user of the machine can listen under any name, and knock at any. So both sides prove themselves by a secret that
 * lies in the folder, and a stranger neither keeps an application from starting nor shows its window. Of the two names, strangers can work out only the first. The second
 * is the same by whatever path the folder is reached, and another one for a copy, which brings the secret along.
 *
 * An owner that is about to end shows no window any more. Whoever has asked it for one waits, and takes its place.
 */
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { closedToOthers } from '../system/folders'
import { pathKey } from '../system/paths'
import { isProof, proofOf, randomDigits } from '../system/proof'
import type { ClaimInstance, SecondStart } from './contract'
import { browserProfile, isInUse } from './profile-use'

const SECRET_FILE = 'instance-secret'
const DIGITS = randomDigits().length
const ATTEMPTS = 20
const ANSWER_MS = 2000
/** The owner's last word, as soon as the user has its window. */
const SHOWN = '+'

export const claimInstance: ClaimInstance = async (userDataDir, onSecondStart) => {
  const folder = pathKey(realpathSync(closedToOthers(userDataDir)))
  const secret = await secretIn(userDataDir)
  let isUnclear = false
  for (const source of [`${userInfo().username}\n${folder}`, `${secret}\n${identityOf(folder)}`]) {
    const holder = await claim(nameFrom(source), secret, onSecondStart)
    if (holder === 'owner') return false
    isUnclear ||= holder === 'unknown'
  }
  // An older version proves nothing, and a busy owner takes its time. Either has its window open.
  return !(isUnclear && isInUse(browserProfile(userDataDir)))
}

/** Some drives number no files. */
function identityOf(folder: string): string {
  const { dev, ino } = statSync(folder, { bigint: true })
  return ino ? `${dev} ${ino}` : folder
}

type Holder = 'owner' | 'unknown'

/** Answers who has the name, when it can't be ours. */
async function claim(name: string, secret: string, onSecondStart: SecondStart): Promise<Holder | undefined> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (await listen(name, secret, onSecondStart)) return undefined
    const holder = await knock(name, secret)
    if (holder) return holder
    // It ended between the two questions, so the name is free in a moment.
    await wait(50)
  }
  return 'unknown'
}

function nameFrom(source: string): string {
  const id = hash('sha256', source).slice(0, 32)
  // The leading zero makes it a name in the kernel, not a file.
  return process.platform === 'win32' ? `\\\\.\\pipe\\oltrane-${id}` : `\0oltrane-${id}`
}

/** Made at the first start. Another one that starts at the same moment may still be writing it. */
async function secretIn(userDataDir: string): Promise<string> {
  const file = join(userDataDir, SECRET_FILE)
  for (let attempt = 1; ; attempt++) {
    try {
      writeFileSync(file, randomDigits(), { mode: 0o600, flag: attempt < ATTEMPTS ? 'wx' : 'w' })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    const secret = readFileSync(file, 'utf8')
    if (secret.length === DIGITS) return secret
    await wait(10)
  }
}

/** Bound to the name: a stranger who holds one of the two and passes on what the other's owner says proves nothing. */
const proof = (secret: string, name: string, side: 'service' | 'caller', challenge: string): string =>
  proofOf(secret, side, 0, `${name} ${challenge}`)

/** Answers whether the name was free. */
function listen(name: string, secret: string, onSecondStart: SecondStart): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const server = createServer(visitor => void receive(visitor, name, secret, onSecondStart))
    server.once('error', (error: NodeJS.ErrnoException) => {
      // Windows says the second of another user's pipe.
      if (error.code === 'EADDRINUSE' || error.code === 'EACCES') resolve(false)
      else reject(error)
    })
    server.listen(name, () => {
      server.unref()
      resolve(true)
    })
  })
}

/** Whoever can't prove that it is one of the user's own programs is sent away, and shows no window. */
async function receive(visitor: Socket, name: string, secret: string, onSecondStart: SecondStart): Promise<void> {
  visitor.on('error', () => {})
  visitor.setTimeout(ANSWER_MS, () => visitor.destroy())
  const read = reader(visitor)
  const given = await read(DIGITS)
  const challenge = randomDigits()
  visitor.write(proof(secret, name, 'service', given) + challenge)
  if (!isProof(await read(DIGITS), proof(secret, name, 'caller', challenge))) return void visitor.destroy()
  visitor.setTimeout(0)
  // Otherwise the connection lasts as long as this process.
  if (await onSecondStart()) visitor.end(SHOWN)
}

/** Who has the name, if anybody still has. An owner that is about to end is waited for. */
async function knock(name: string, secret: string): Promise<Holder | undefined> {
  const socket = connect(name)
  let holder: Holder | undefined
  socket.once('connect', () => {
    holder = 'unknown'
  })
  socket.on('error', () => {})
  // Also of somebody who never stops talking.
  const patience = setTimeout(() => socket.destroy(), ANSWER_MS)
  const closed = once(socket, 'close')
  const ask = async () => {
    const read = reader(socket)
    const challenge = randomDigits()
    socket.write(challenge)
    const isOwner = isProof(await read(DIGITS), proof(secret, name, 'service', challenge))
    if (!isOwner) return void socket.destroy()
    socket.write(proof(secret, name, 'caller', await read(DIGITS)))
    clearTimeout(patience)
    holder = undefined
    await read(SHOWN.length)
    holder = 'owner'
    socket.destroy()
  }
  void ask()
  await closed
  clearTimeout(patience)
  return holder
}

/** Reads so many characters at a time. What never comes is waited for until the connection is forgotten. */
function reader(socket: Socket): (length: number) => Promise<string> {
  let said = ''
  let check = () => {}
  socket.on('data', piece => {
    said += piece
    check()
  })
  return length =>
    new Promise(resolve => {
      check = () => {
        if (said.length < length) return
        check = () => {}
        const read = said.slice(0, length)
        said = said.slice(length)
        resolve(read)
      }
      check()
    })
}
