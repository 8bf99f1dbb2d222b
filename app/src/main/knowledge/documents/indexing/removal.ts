/** Takes away what deleted bases have left in a cache folder, also of folders that they had before. */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { namesInSync } from '../../../../system/lenient-files'
import { thisComputer } from '../../../../system/this-computer'
import { readBeginning } from '../../../../system/util'
import { idOf, isNamesake, OLD_RECORD, TEXTS } from './cache'
import { isOnServer } from './network'
import { readHead, type TextsHead } from './texts-file'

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
  const files = Map.groupBy(namesInSync(cacheDir), name => ID.exec(name)?.[0])
  for (const [id, names] of files) {
    if (!id || keptIds.includes(id)) continue
    // Colleagues use what was made of a folder on a server, and have folders of their own under the same paths.
    const isOurs = (name: string) => {
      const head = headOf(join(cacheDir, name))
      if (head?.isOnServer) return false
      if (head?.machine === thisComputer()) return true
      return droppedIds.includes(id) && (!head?.machine || isNamesake(head))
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

/** Earlier versions didn't say where the folder lies. */
function headOf(file: string): Partial<TextsHead> | undefined {
  if (file.endsWith(TEXTS)) return readHead(file)
  try {
    const beginning = readBeginning(file, HEAD_BYTES).toString()
    const root: string = JSON.parse(/"root":\s*("(?:[^"\\]|\\.)*")/.exec(beginning)![1]!)
    return { root, isOnServer: isOnServer(root) }
  } catch {
    return undefined
  }
}
