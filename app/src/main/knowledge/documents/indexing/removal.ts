/** Takes away what deleted bases have left in a cache folder, also of folders that they had before. */
import { closeSync, openSync, readdirSync, readSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { idOf, OLD_RECORD, TEXTS } from './cache'
import { isOnServer } from './network'
import type { TextsHead } from './texts-file'

const HEAD_BYTES = 64 * 1024
const ID = /^[0-9a-f]{16}(?=[.-])/

export interface Removal {
  cacheDir: string
  /** Nobody else writes there. */
  isOwn: boolean
  dropped: string[]
  /** The folders of the bases that remain. */
  kept: string[]
}

export function removeTexts({ cacheDir, isOwn, dropped, kept }: Removal): void {
  const [droppedIds, keptIds] = [dropped.map(idOf), kept.map(idOf)]
  const files = Map.groupBy(namesIn(cacheDir), name => ID.exec(name)?.[0])
  for (const [id, names] of files) {
    if (!id || keptIds.includes(id)) continue
    // Colleagues use what was made of a folder on a server, and have bases of their own.
    const isOurs = (name: string) => {
      const head = headOf(join(cacheDir, name))
      return !head?.isOnServer && (droppedIds.includes(id) || head?.machine === hostname())
    }
    const records = names.filter(name => name.endsWith(TEXTS) || name.endsWith(OLD_RECORD))
    const ours = isOwn ? records : records.filter(isOurs)
    const isAll = ours.length === records.length && (isOwn || records.length > 0 || droppedIds.includes(id))
    for (const name of isAll ? names : ours) {
      try {
        rmSync(join(cacheDir, name), { force: true, maxRetries: 3 })
      } catch {}
    }
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Earlier versions didn't say where the folder lies. */
function headOf(file: string): Partial<TextsHead> | undefined {
  let handle: number | undefined
  try {
    handle = openSync(file, 'r')
    const bytes = Buffer.alloc(HEAD_BYTES)
    const text = bytes.toString('utf8', 0, readSync(handle, bytes))
    if (file.endsWith(TEXTS)) return JSON.parse(text.split('\n', 1)[0]!)
    const root: string = JSON.parse(/"root":\s*("(?:[^"\\]|\\.)*")/.exec(text)![1]!)
    return { root, isOnServer: isOnServer(root) }
  } catch {
    return undefined
  } finally {
    if (handle !== undefined) closeSync(handle)
  }
}
