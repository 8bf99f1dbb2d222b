/**
 * Results that a vendor sends as base64 or as a data address. They are too long for any text, so they wait in the record
 * store, under an address of their own, until they are downloaded like the others.
 */
import { createHash } from 'node:crypto'
import { isWebAddress } from '../../../shared/addresses'
import type { Common } from '../../../system/common'
import { isMedia, typeOf } from './file-types'

const ADDRESS = 'result:'

export const isInlineResult = (address: string): boolean => /^result:[0-9a-f]{32}$/.test(address)

interface InlineResult {
  type: string
  base64: string
}

function inlineResultIn(value: string): InlineResult | undefined {
  const comma = value.indexOf(',')
  const [, declared] = /^data:([^;,]*)(?:;[^,]*)?;base64$/i.exec(value.slice(0, Math.max(0, comma))) ?? []
  const base64 = declared === undefined ? value : value.slice(comma + 1)
  const type = typeOf(Buffer.from(base64.slice(0, 64), 'base64')) ?? declared
  return type && isMedia(type) && base64 ? { type, base64 } : undefined
}

/** Some answer with a sentence where the address of a picture or video should stand. */
export const isResult = (value: string): boolean =>
  isWebAddress(value) ? URL.canParse(value) : inlineResultIn(value) !== undefined

export class InlineResults {
  constructor(private readonly _deps: Common) {}

  /** Any other address stays as it is. */
  async shortAddress(value: string): Promise<string> {
    const result = inlineResultIn(value)
    if (!result) return value
    const address = ADDRESS + createHash('sha256').update(value).digest('hex').slice(0, 32)
    await this._deps.storeWriteLater(this._deps.secretProtector(), recordOf(address), result)
    return address
  }

  read(address: string): { type: string; bytes: Buffer } | undefined {
    if (!isInlineResult(address)) return undefined
    const { secretProtector, storeRead } = this._deps
    const stored = storeRead<InlineResult | null>(secretProtector(), recordOf(address), null)
    return stored ? { type: stored.type, bytes: Buffer.from(stored.base64, 'base64') } : undefined
  }

  remove(address: string): void {
    this._deps.storeRemove(recordOf(address))
  }
}

const recordOf = (address: string) => `media-${address.replace(':', '-')}`
