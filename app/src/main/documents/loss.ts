/** Whether a new version of a file lacks something that the earlier one had. In doubt it does. */
import { extname } from 'node:path'
import { statOf } from '../../system/lenient-files'
import { askWorker } from '../../system/workers'
import { readWholeText } from './document-text'
import type { Loss } from './revision/loss'

const KINDS: Record<string, Parameters<typeof readWholeText>[0]> = {
  '.docx': 'docx',
  '.xlsx': 'sheets',
  '.xls': 'sheets',
  '.csv': 'text',
  '.md': 'text',
  '.txt': 'text',
}

/** `wish` is what the user wants changed. */
export async function lossOf(earlier: string, now: string, wish: string): Promise<Loss> {
  const kind = KINDS[extname(now).toLowerCase()]
  // Of others only their size is known.
  if (!kind) return (await sizeOf(now)) < (await sizeOf(earlier)) ? 'more' : 'little'
  try {
    const texts = [await readWholeText(kind, earlier), await readWholeText(kind, now), wish]
    const loss = await askWorker<Loss>('loss', texts)
    // Other documents are more than their lines.
    return loss === 'nothing' && kind !== 'text' ? 'little' : loss
  } catch {
    return 'more'
  }
}

const sizeOf = async (path: string): Promise<number> => (await statOf(path))?.size ?? 0
