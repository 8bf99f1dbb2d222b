/**
 * The master key of a folder of records. It lies beside them, sealed for this user by the operating system.
 *
 * A key that can't be opened is never replaced: the reason may pass, and without it the records are lost. A new one is
 * made only where there is nothing yet.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SecretProtector } from './common'
import { insist, readPresent, refusalText } from './patient-reading'
import { errorText } from './util'
import { replaceFile } from './whole-files'

export const KEY_FILE = 'vault.key'
export const RECORD_ENDING = '.enc'

export class KeyVault {
  private readonly _file: string
  private _key: Buffer | undefined
  private _hasFailed = false

  constructor(private readonly _folder: string) {
    this._file = join(_folder, KEY_FILE)
  }

  getKey(protector: SecretProtector): Buffer {
    this._key ??= this.storedKey(protector) ?? this._newKey(protector)
    return this._key
  }

  /** Nothing in a folder without records. */
  storedKey(protector: SecretProtector, isPatient = !this._hasFailed): Buffer | undefined {
    try {
      return insist(() => this._open(protector), isPatient)
    } catch (error) {
      // Many records are read at the start, and the same refusal is waited for only once.
      this._hasFailed = true
      throw new Error(`已有数据的密钥打不开：${refusalText(error)}`, { cause: error })
    }
  }

  private _open(protector: SecretProtector): Buffer | undefined {
    const sealed = readPresent(this._file)
    if (sealed === undefined) {
      if (readdirSync(this._folder).some(name => name.endsWith(RECORD_ENDING))) {
        throw new Error(`缺少密钥文件：${this._file}`)
      }
      return undefined
    }
    return opened(sealed, protector, this._file)
  }

  private _newKey(protector: SecretProtector): Buffer {
    const digits = randomBytes(32).toString('hex')
    replaceFile(this._file, sealedAndTried(protector, digits).toString('base64'))
    return Buffer.from(digits, 'hex')
  }
}

function opened(sealed: string, protector: SecretProtector, file: string): Buffer {
  const digits = protector.unseal(Buffer.from(sealed, 'base64'))
  if (!/^[0-9a-f]{64}$/i.test(digits)) throw new Error(`密钥文件已损坏：${file}`)
  return Buffer.from(digits, 'hex')
}

/** Nothing for one that doesn't open now. */
export function keyIn(file: string, protector: SecretProtector): Buffer | undefined {
  try {
    return opened(readPresent(file) ?? '', protector, file)
  } catch {
    return undefined
  }
}

/** A protector that can't open what it has just sealed would cost everything that is written from now on. */
export function sealedAndTried(protector: SecretProtector, secret: string): Buffer {
  try {
    const sealed = protector.seal(secret)
    if (protector.unseal(sealed) !== secret) throw new Error('密钥无法还原')
    return sealed
  } catch (error) {
    throw new Error(`系统的密钥保护不可用，数据无法保存，请重启应用后再试：${errorText(error)}`, { cause: error })
  }
}

/** The first of `name-1`, `name-2` and so on that isn't taken. */
export function nextNumbered(name: string): string {
  for (let number = 1; ; number++) if (!existsSync(`${name}-${number}`)) return `${name}-${number}`
}
