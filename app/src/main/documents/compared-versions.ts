/** What a new version of a file has kept and lost of the earlier one. In doubt it lacks something. */
import { extname } from 'node:path'
import { statOf } from '../../system/lenient-files'
import { askWorker } from '../../system/workers'
import type { Comparisons } from './compared-versions.worker'
import { readWholeText } from './document-text'
import type { Comparison } from './revision/kept-chapters'
import type { Loss } from './revision/versions'
import type { Origin } from './word-revision/origin'

const KINDS: Record<string, Parameters<typeof readWholeText>[0]> = {
  '.docx': 'docx',
  '.xlsx': 'sheets',
  '.xlsm': 'sheets',
  '.xls': 'sheets',
  '.pptx': 'slides',
  '.csv': 'text',
  '.md': 'text',
  '.markdown': 'text',
  '.txt': 'text',
  '.html': 'text',
  '.htm': 'text',
}

const compare = <Name extends keyof Comparisons>(name: Name, ...given: Parameters<Comparisons[Name]>) =>
  askWorker<Awaited<ReturnType<Comparisons[Name]>>>('compared-versions', [name, given])

/** `wish` is what the user wants changed. */
export async function lossOf(earlier: string, now: string, wish: string): Promise<Loss> {
  const kind = KINDS[extname(now).toLowerCase()]
  try {
    const before = kind ? await textOf(earlier) : ''
    // Of others only their size is known, and so it is of those that hold nothing but pictures.
    if (!before.trim()) return (await sizeOf(now)) < (await sizeOf(earlier)) ? 'more' : 'little'
    const loss = await compare('lossIn', before, await textOf(now), wish)
    // Other documents are more than their lines.
    return loss === 'nothing' && kind !== 'text' ? 'little' : loss
  } catch {
    return 'more'
  }
}

/** What one text still has of the texts that it was made of. */
export const keptOf = (texts: readonly string[], whole: string): Promise<Comparison> => compare('keptIn', texts, whole)

/** Fails where the file can't be read as a text. */
export const textOf = (path: string): Promise<string> =>
  readWholeText(KINDS[extname(path).toLowerCase()] ?? 'text', path)

const sizeOf = async (path: string): Promise<number> => (await statOf(path))?.size ?? 0

/** Whether a Word file was edited from an earlier one, or is a copy of it, or was written anew. */
export const originOf = (earlier: string, now: string): Promise<Origin> => compare('originOf', earlier, now)

/** Whether a text has so much of another that it was made of it. */
export const isMadeOf = async (text: string, other: string): Promise<boolean> =>
  text === other || (await compare('shareOfLines', text, other)) >= 0.5
