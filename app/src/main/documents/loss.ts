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
    const loss = await askWorker<Loss>('loss', [await textOf(earlier), await textOf(now), wish])
    // Other documents are more than their lines.
    return loss === 'nothing' && kind !== 'text' ? 'little' : loss
  } catch {
    return 'more'
  }
}

/**
 * Whether what somebody has changed in a document is still there `now`. `before` is what it was made from; where that is
 * empty, all counts as changed.
 */
export async function keepsChangesIn(
  { before, theirs, now }: { before: string; theirs: string; now: string },
  wish: string,
): Promise<boolean> {
  const texts = [before && (await textOf(before)), await textOf(theirs), await textOf(now), wish]
  return askWorker<boolean>('kept-changes', texts)
}

const textOf = (path: string): Promise<string> => readWholeText(KINDS[extname(path).toLowerCase()] ?? 'text', path)

const sizeOf = async (path: string): Promise<number> => (await statOf(path))?.size ?? 0
