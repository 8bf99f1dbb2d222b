/**
 * One application per data folder. Whoever listens under the folder's own names owns it; the system takes them back when
 * the owner's process ends, however it ends, so nothing stale is ever left to clear away.
 *
 * Every user of the machine can listen under any name. So the owner proves itself by a secret that lies in the folder,
 * and a stranger keeps no application from starting. Of the two names, strangers can work out only the first. The second
 * is the same by whatever path the folder is reached, and another one for a copy, which brings the secret along.
 *
 * An owner that is about to end shows no window any more. Whoever has asked it for one waits, and takes its place.
 */
import { hash } from 'node:crypto'
import { readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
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
/** Follows the owner's proof as soon as the user has its window. */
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

/** Answers whether the name was free. */
function listen(name: string, secret: string, onSecondStart: SecondStart): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const server = createServer(visitor => {
      visitor.on('error', () => {})
      visitor.setTimeout(ANSWER_MS, () => visitor.destroy())
      visitor.once('data', async challenge => {
        visitor.setTimeout(0)
        visitor.write(proofOf(secret, 'service', 0, String(challenge)))
        // Otherwise the connection lasts as long as this process.
        if (await onSecondStart()) visitor.end(SHOWN)
      })
    })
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

/** Who has the name, if anybody still has. An owner that is about to end is waited for. */
function knock(name: string, secret: string): Promise<Holder | undefined> {
  return new Promise(resolve => {
    const challenge = randomDigits()
    const proof = proofOf(secret, 'service', 0, challenge)
    let holder: Holder | undefined
    let said = ''
    const socket = connect(name)
    // Also of somebody who never stops talking.
    const patience = setTimeout(() => socket.destroy(), ANSWER_MS)
    socket.once('connect', () => {
      holder = 'unknown'
      socket.write(challenge)
    })
    socket.on('data', answer => {
      said += answer
      if (said.length < proof.length) return
      clearTimeout(patience)
      const isOwner = isProof(said.slice(0, proof.length), proof)
      holder = isOwner ? undefined : 'unknown'
      if (isOwner && said.length > proof.length) holder = 'owner'
      if (holder) socket.destroy()
    })
    socket.once('error', () => {})
    socket.once('close', () => {
      clearTimeout(patience)
      resolve(holder)
    })
  })
}
