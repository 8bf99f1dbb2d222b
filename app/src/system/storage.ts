/**
 * The record store: one JSON record per name, each in a file of its own, sealed with AES-256-GCM under one master key.
 * The master key lies beside the records, sealed for this user by the operating system.
 *
 * What can't be opened is never thrown away: it may be somebody's data under a key that comes back.
 */

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { constants, copyFileSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { SecretProtector } from './common'
import { ensureDir, errorText, sleep, uuid } from './util'

const KEY_FILE = 'vault.key'
const RECORD_ENDING = '.enc'
/** What a file of the store is called until it takes its place. */
const UNFINISHED = /(\.enc|^vault\.key)(\.later)?\.tmp$/
const CIPHER = 'aes-256-gcm'

interface SealedRecord {
  iv: string
  tag: string
  data: string
}

class KeyVault {
  private readonly _file: string
  private _key: Buffer | undefined
  private _failure: Error | undefined

  constructor(folder: string) {
    this._file = join(folder, KEY_FILE)
  }

  getKey(protector: SecretProtector): Buffer {
    if (this._failure) throw this._failure
    if (this._key) return this._key
    try {
      this._key = this._storedKey(protector) ?? this._newKey(protector)
    } catch (error) {
      // It stays so until the next start. Records have been answered as missing by now, and a key that comes back in
      // the middle would let their owners save over them.
      const message = `系统的密钥保护不可用，数据无法保存，请重启应用后再试：${errorText(error)}`
      this._failure = new Error(message, { cause: error })
      throw this._failure
    }
    return this._key
  }

  private _storedKey(protector: SecretProtector): Buffer | undefined {
    if (!existsSync(this._file)) return undefined
    const sealed = Buffer.from(readFileSync(this._file, 'utf8'), 'base64')
    try {
      const digits = protector.unseal(sealed)
      return /^[0-9a-f]{64}$/i.test(digits) ? Buffer.from(digits, 'hex') : undefined
    } catch {
      return undefined
    }
  }

  private _newKey(protector: SecretProtector): Buffer {
    const digits = randomBytes(32).toString('hex')
    const sealed = protector.seal(digits)
    // A protector that can't open what it has just sealed has failed; the key file may be perfectly good.
    if (protector.unseal(sealed) !== digits) throw new Error('密钥无法还原')
    if (existsSync(this._file)) keepCopy(this._file)
    replaceFile(this._file, sealed.toString('base64'))
    return Buffer.from(digits, 'hex')
  }
}

export class SecureStore {
  private readonly _vault: KeyVault
  /** Whether a record's file could be opened when it was last read or written in this run. */
  private readonly _opened = new Map<string, boolean>()
  /** The newest text of each file that is on its way to the disk. */
  private readonly _waiting = new Map<string, string>()
  private _queue: Promise<unknown> = Promise.resolve()

  constructor(private readonly _folder: string) {
    ensureDir(_folder)
    this._vault = new KeyVault(_folder)
  }

  /** Never fails: a record that is missing or can't be opened reads as the fallback. */
  read<T>(protector: SecretProtector, name: string, fallback: T = {} as T): T {
    const file = [this._safeFile(name), ...this._rawFile(name)].find(
      file => this._waiting.has(file) || existsSync(file),
    )
    if (!file) return fallback
    const record = this._open(protector, file)
    return (record as T | null | undefined) ?? fallback
  }

  write(protector: SecretProtector, name: string, record: unknown): void {
    const { file, sealed } = this._prepare(protector, name, record)
    replaceFile(file, sealed)
    this._waiting.delete(file)
    this._opened.set(file, true)
  }

  /**
   * Writes the record as it is now, after those that were given earlier. It is read as written from now on, and whatever
   * is written or removed under its name meanwhile wins.
   */
  async writeLater(protector: SecretProtector, name: string, record: unknown): Promise<void> {
    const { file, sealed } = this._prepare(protector, name, record)
    const isWanted = () => this._waiting.get(file) === sealed
    this._waiting.set(file, sealed)
    const written = this._queue
      .then(() => replaceFileLater(file, sealed, { isWanted, temporary: `${file}.later.tmp` }))
      .finally(() => isWanted() && this._waiting.delete(file))
    this._queue = written.catch(() => {})
    await written
    this._opened.set(file, true)
  }

  /** What a killed run had begun to write. Only for the one process that writes here. Never fails. */
  removeUnfinishedWrites(): Promise<unknown> {
    // In line with the later writes and in one turn of the event loop, so that none of this run's is among them.
    this._queue = this._queue
      .then(async () => {
        const names = (await readdir(this._folder)).filter(name => UNFINISHED.test(name))
        for (const name of names) rmSync(join(this._folder, name), { force: true })
      })
      .catch(() => {})
    return this._queue
  }

  /** When nothing is on its way to the disk any more. */
  async settled(): Promise<void> {
    while (this._waiting.size > 0) await this._queue
  }

  remove(name: string): void {
    for (const file of [this._safeFile(name), ...this._rawFile(name)]) {
      this._opened.delete(file)
      this._waiting.delete(file)
      try {
        rmSync(file, { force: true })
      } catch {
        // Held open by another program; it is overwritten or removed another time.
      }
    }
  }

  private _prepare(protector: SecretProtector, name: string, record: unknown): { file: string; sealed: string } {
    const file = this._safeFile(name)
    const sealed = seal(this._vault.getKey(protector), record)
    if (!this._waiting.has(file) && existsSync(file)) {
      if (!this._opened.has(file)) this._open(protector, file)
      if (!this._opened.get(file)) keepCopy(file)
    }
    return { file, sealed }
  }

  /** The record, or undefined when its file can't be opened. */
  private _open(protector: SecretProtector, file: string): unknown {
    try {
      const sealed = this._waiting.get(file) ?? readFileSync(file, 'utf8')
      const record = unseal(this._vault.getKey(protector), JSON.parse(sealed))
      this._opened.set(file, true)
      return record
    } catch {
      this._opened.set(file, false)
      return undefined
    }
  }

  private _safeFile(name: string): string {
    return join(this._folder, safeName(name) + RECORD_ENDING)
  }

  /** Old versions wrote some names as they were. One with a separator would lead out of the folder. */
  private _rawFile(name: string): string[] {
    return name === safeName(name) || /[\\/]/.test(name) ? [] : [join(this._folder, name + RECORD_ENDING)]
  }
}

export const safeName = (name: string): string =>
  name
    .split('')
    .map(unit => (/[A-Za-z0-9._-]/.test(unit) ? unit : `%${unit.charCodeAt(0).toString(16).toUpperCase()}`))
    .join('')

/** The text of a `SealedRecord`. */
function seal(key: Buffer, record: unknown): string {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv)
  const data = Buffer.concat([cipher.update(JSON.stringify(record), 'utf8'), cipher.final()])
  // Put together by hand: searching millions of digits for something to escape would take as long as all the rest.
  return `{"iv":"${iv.toString('base64')}","tag":"${cipher.getAuthTag().toString('base64')}","data":"${data.toString('base64')}"}`
}

function unseal(key: Buffer, { iv, tag, data }: SealedRecord): unknown {
  const decipher = createDecipheriv(CIPHER, key, Buffer.from(iv, 'base64'), { authTagLength: 16 })
  decipher.setAuthTag(Buffer.from(tag, 'base64'))
  return JSON.parse(Buffer.concat([decipher.update(Buffer.from(data, 'base64')), decipher.final()]).toString('utf8'))
}

/** Whenever the process ends or the power goes, a reader finds either the old content or the new one. */
export function replaceFile(file: string, content: string, mode?: number): void {
  const temporary = `${file}.tmp`
  try {
    writeFileSync(temporary, content, { flush: true, mode })
    for (let attempt = 1; !tookPlaceOf(file, temporary, attempt); attempt++) Atomics.wait(PAUSE, 0, 0, attempt * 10)
  } catch (error) {
    // On a full disk, the piece that was written would keep everybody else from saving.
    rmSync(temporary, { force: true, recursive: true })
    throw forTheUser(error as NodeJS.ErrnoException)
  }
}

/** In pieces when it is too large to be held at once. */
export type FileContent = string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<string | Uint8Array>

/** The same beside the event loop. The file is replaced only if that is still wanted at the last moment. */
export async function replaceFileLater(
  file: string,
  content: FileContent,
  { isWanted = (): boolean => true, temporary = `${file}.${uuid()}.tmp`, mode = 0o666 } = {},
): Promise<void> {
  if (!isWanted()) return
  try {
    await writeFile(temporary, content, { flush: true, mode })
    await takePlaceOf(file, temporary, isWanted)
  } catch (error) {
    throw forTheUser(error as NodeJS.ErrnoException)
  } finally {
    await rm(temporary, { force: true }).catch(() => {})
  }
}

/** Renames, and tries again for a while when somebody has one of the two open. */
export async function takePlaceOf(file: string, temporary: string, isWanted = (): boolean => true): Promise<void> {
  for (let attempt = 1; isWanted() && !tookPlaceOf(file, temporary, attempt); attempt++) await sleep(attempt * 10)
}

/** Whoever saves passes the message on to the page. */
function forTheUser(error: NodeJS.ErrnoException): Error {
  const reasons: Record<string, string> = {
    ENOSPC: '磁盘空间不足',
    EDQUOT: '磁盘空间不足',
    EACCES: '没有写入权限',
    EPERM: '文件被其他程序占用，或没有写入权限',
    EROFS: '磁盘为只读',
  }
  const reason = reasons[error.code ?? '']
  return reason ? Object.assign(new Error(`未能保存：${reason}`, { cause: error }), { code: error.code }) : error
}

const PAUSE = new Int32Array(new SharedArrayBuffer(4))

/** Virus scanners and search indexes look into new files, and Windows replaces none that somebody has open. */
function tookPlaceOf(file: string, temporary: string, attempt: number): boolean {
  try {
    renameSync(temporary, file)
    return true
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (process.platform !== 'win32' || !['EPERM', 'EACCES', 'EBUSY'].includes(code) || attempt === 10) throw error
    return false
  }
}

/** Keeps what is about to be overwritten, under a name that neither counts as a record nor as an old backup. */
function keepCopy(file: string): void {
  for (let number = 1; ; number++) {
    try {
      copyFileSync(file, `${file}.unreadable-${number}`, constants.COPYFILE_EXCL)
      return
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
