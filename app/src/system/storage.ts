/**
 * The record store: one JSON record per name, each in a file of its own, sealed with AES-256-GCM under one master key.
 *
 * What can't be opened is never thrown away: it may be somebody's data under a key that comes back. And what can't be
 * read at this moment is not written: its owner has been given a fallback, which would bury the real record. It is
 * writable again once its owner has read it.
 */

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, renameSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { SecretProtector } from './common'
import { KeyVault, nextNumbered, RECORD_ENDING } from './key-vault'
import { insist, readPresent, refusalText } from './patient-reading'
import { dataNamed } from './record-names'
import { ensureDir } from './util'
import { replaceFile, replaceFileLater } from './whole-files'

/** What a file of the store is called until it takes its place. */
const UNFINISHED = /(\.enc|^vault\.key)(\.later)?\.tmp$/
const CIPHER = 'aes-256-gcm'

interface SealedRecord {
  iv: string
  tag: string
  data: string
}

/** A record that is there and doesn't open. `refused`: not now; its owner works with a fallback. */
export interface ClosedRecord {
  name: string
  state: 'refused' | 'damaged'
  reason: string
}

type Found = { state: 'missing' } | { state: 'open'; record: unknown } | Omit<ClosedRecord, 'name'>

export class SecureStore {
  private readonly _vault: KeyVault
  /** How each record was found when it was last read or written in this run. */
  private readonly _states = new Map<string, Found['state']>()
  /** The newest record of each file that is on its way to the disk, as JSON. */
  private readonly _waiting = new Map<string, { json: string }>()
  private _queue: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly _folder: string,
    /** Told once of each record that its owner gets a fallback for. */
    private readonly _onClosed: (closed: ClosedRecord) => void = () => {},
  ) {
    ensureDir(_folder)
    this._vault = new KeyVault(_folder)
  }

  /** Never fails: a record that is missing or can't be opened reads as the fallback. */
  read<T>(protector: SecretProtector, name: string, fallback: T = {} as T): T {
    const found = this._find(protector, name)
    const isNews = this._states.get(name) !== found.state
    this._states.set(name, found.state)
    if (found.state === 'open') return (found.record as T | null | undefined) ?? fallback
    if (found.state !== 'missing' && isNews) this._onClosed({ name, ...found })
    return fallback
  }

  /** Whether the record's owner works with a fallback for what can't be read, and must read anew before it saves. */
  isRefused(name: string): boolean {
    return this._states.get(name) === 'refused'
  }

  write(protector: SecretProtector, name: string, record: unknown): void {
    const { file, key } = this._prepare(protector, name)
    replaceFile(file, seal(key, JSON.stringify(record)))
    this._waiting.delete(file)
    this._states.set(name, 'open')
  }

  /**
   * Writes the record as it is now, after those that were given earlier. It is read as written from now on, and whatever
   * is written or removed under its name meanwhile wins.
   */
  async writeLater(protector: SecretProtector, name: string, record: unknown): Promise<void> {
    const { file, key } = this._prepare(protector, name)
    const waiting = { json: JSON.stringify(record) }
    const isWanted = () => this._waiting.get(file) === waiting
    this._waiting.set(file, waiting)
    const temporary = `${file}.later.tmp`
    const written = this._queue
      // Sealed in its turn: by then, most that work in progress writes has a successor.
      .then(() => (isWanted() ? replaceFileLater(file, seal(key, waiting.json), { isWanted, temporary }) : undefined))
      .finally(() => isWanted() && this._waiting.delete(file))
    this._queue = written.catch(() => {})
    await written
    this._states.set(name, 'open')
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
    this._states.delete(name)
    for (const file of this._filesOf(name)) {
      this._waiting.delete(file)
      try {
        rmSync(file, { force: true })
      } catch {
        // Held open by another program; it is overwritten or removed another time.
      }
    }
  }

  private _prepare(protector: SecretProtector, name: string): { file: string; key: Buffer } {
    const file = this._safeFile(name)
    const state = this._states.get(name) ?? this._find(protector, name).state
    if (state === 'refused') throw refusedToSave(name)
    const key = this._vault.getKey(protector)
    if (state === 'damaged') {
      if (existsSync(file)) insist(() => renameSync(file, nextNumbered(`${file}.unreadable`)))
      this._states.set(name, 'missing')
    }
    return { file, key }
  }

  private _find(protector: SecretProtector, name: string): Found {
    const waiting = this._waiting.get(this._safeFile(name))
    if (waiting) return { state: 'open', record: JSON.parse(waiting.json) }
    let sealed: string | undefined
    let key: Buffer
    try {
      // One that was refused before is asked for only once: its owner may try again and again.
      sealed = insist(() => this._sealed(name), !this.isRefused(name))
      if (sealed === undefined) return { state: 'missing' }
      key = this._vault.getKey(protector)
    } catch (error) {
      return { state: 'refused', reason: refusalText(error) }
    }
    try {
      return { state: 'open', record: unseal(key, JSON.parse(sealed)) }
    } catch {
      return { state: 'damaged', reason: '文件已损坏，或来自另一台电脑' }
    }
  }

  private _sealed(name: string): string | undefined {
    for (const file of this._filesOf(name)) {
      const sealed = readPresent(file)
      if (sealed !== undefined) return sealed
    }
    return undefined
  }

  private _safeFile(name: string): string {
    return join(this._folder, safeName(name) + RECORD_ENDING)
  }

  /** Old versions wrote some names as they were. One with a separator would lead out of the folder. */
  private _filesOf(name: string): string[] {
    const isOwnName = name === safeName(name) || /[\\/]/.test(name)
    return [this._safeFile(name), ...(isOwnName ? [] : [join(this._folder, name + RECORD_ENDING)])]
  }
}

export const refusedToSave = (name: string): Error =>
  new Error(`未能保存：「${dataNamed(name)}」的原有数据现在读不出来，为免覆盖，请稍后再试`)

/** What the user is told of a record that doesn't open. */
export const closedText = ({ name, state, reason }: ClosedRecord): string =>
  state === 'refused'
    ? `「${dataNamed(name)}」现在读不出来（${reason}）。原有数据保持不变，能读出后会自动恢复`
    : `「${dataNamed(name)}」打不开（${reason}）。原文件会另外保留`

export const safeName = (name: string): string =>
  name
    .split('')
    .map(unit => (/[A-Za-z0-9._-]/.test(unit) ? unit : `%${unit.charCodeAt(0).toString(16).toUpperCase()}`))
    .join('')

/** The text of a `SealedRecord`. */
function seal(key: Buffer, json: string): Buffer {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv)
  // The end of this cipher is always empty.
  const digits = cipher.update(json, 'utf8').toString('base64') + cipher.final('base64')
  const start = `{"iv":"${iv.toString('base64')}","tag":"${cipher.getAuthTag().toString('base64')}","data":"`
  // Put together by hand, in the bytes of the file: to search millions of digits for something to escape, or to join
  // them with another text, would take longer than all the rest.
  const text = Buffer.allocUnsafeSlow(start.length + digits.length + 2)
  text.write(start)
  text.write(digits, start.length, 'latin1')
  text.write('"}', start.length + digits.length)
  return text
}

/** Whether the file holds a record under this key. */
export function opensWith(key: Buffer, file: string): boolean {
  try {
    unseal(key, JSON.parse(readPresent(file) ?? ''))
    return true
  } catch {
    return false
  }
}

function unseal(key: Buffer, { iv, tag, data }: SealedRecord): unknown {
  const decipher = createDecipheriv(CIPHER, key, Buffer.from(iv, 'base64'), { authTagLength: 16 })
  decipher.setAuthTag(Buffer.from(tag, 'base64'))
  return JSON.parse(Buffer.concat([decipher.update(Buffer.from(data, 'base64')), decipher.final()]).toString('utf8'))
}
