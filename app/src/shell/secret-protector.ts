/**
 * Seals short texts so that only this user can open them again: with the user's data protection on Windows, elsewhere
 * under a key in a file that only the user can read. That file lies apart from the data folder, so a copy of the data
 * alone opens nothing.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { Dpapi } from '@primno/dpapi'
import type { SecretProtector } from '../system/common'
import type { CreateSecretProtector } from './contract'

export const createSecretProtector: CreateSecretProtector = () =>
  process.platform === 'win32' ? userDataProtection : keyFileProtection(defaultKeyFile())

const userDataProtection: SecretProtector = {
  seal: text => Buffer.from(Dpapi.protectData(Buffer.from(text), null, 'CurrentUser')),
  unseal: sealed => Buffer.from(Dpapi.unprotectData(sealed, null, 'CurrentUser')).toString(),
}

const defaultKeyFile = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Oltrane', 'protector.key')

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

export const keyFileProtection = (file: string): SecretProtector => ({
  seal: text => {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, keyIn(file) ?? createKey(file), nonce, { authTagLength: TAG_BYTES })
    const data = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), data])
  },
  unseal: sealed => {
    const key = keyIn(file)
    // A new one would open nothing, and lie where the user is to put the old one.
    if (!key) throw new Error(`缺少密钥文件：${file}`)
    const nonce = sealed.subarray(0, NONCE_BYTES)
    const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES })
    decipher.setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
    try {
      return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString()
    } catch (error) {
      throw new Error(`数据不是用这个密钥文件加密的：${file}`, { cause: error })
    }
  },
})

function keyIn(file: string): Buffer | undefined {
  try {
    const key = readFileSync(file)
    if (key.length !== KEY_BYTES) throw new Error(`密钥文件已损坏：${file}`)
    return key
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function createKey(file: string): Buffer {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  const draft = `${file}.${process.pid}`
  writeFileSync(draft, randomBytes(KEY_BYTES), { mode: 0o600, flush: true })
  try {
    // Unlike a rename this never replaces a key that another start has just made.
    linkSync(draft, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(draft, { force: true })
  }
  return readFileSync(file)
}
