/**
 * What a new version of a file lacks of the earlier one. Lines are counted, and nobody guesses what they say: where
 * another line has come for each that has gone, something was reworded. In doubt more is lost than was asked for.
 */
import { extname } from 'node:path'
import { statOf } from '../../system/lenient-files'
import { readWholeText } from '../documents/document-text'
import { wantsLess } from '../documents/revision'

/** Of a text that only lacks what it has in other words, or what the user wanted gone, `little` is lost. */
type Loss = 'nothing' | 'little' | 'more'

type Kind = Parameters<typeof readWholeText>[0]

const KINDS: Record<string, Kind> = {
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
  if (!kind) return (await sizeOf(now)) < (await sizeOf(earlier)) ? 'more' : 'little'
  try {
    const loss = lossIn(await readWholeText(kind, earlier), await readWholeText(kind, now), wish)
    // Of a text there is nothing but its lines.
    return loss === 'nothing' && kind !== 'text' ? 'little' : loss
  } catch {
    return 'more'
  }
}

const sizeOf = async (path: string): Promise<number> => (await statOf(path))?.size ?? 0

export function lossIn(earlier: string, now: string, wish: string): Loss {
  const old = linesIn(earlier)
  const left = linesIn(now)
  const gone: string[] = []
  for (const line of old) {
    const count = left.get(line[0]) ?? 0
    // As often as it stood there: two similar tables may share their heading.
    for (let missing = line[1] - count; missing > 0; missing--) gone.push(line[0])
    left.set(line[0], Math.max(0, count - line[1]))
  }
  if (gone.length === 0) return 'nothing'
  const came = [...left].flatMap(([line, count]) => Array<string>(count).fill(line))
  const stayed = [...old.values()].reduce((sum, count) => sum + count, 0) - gone.length
  if (gone.length > stayed) return 'more'
  const isShorter = came.length < gone.length || 2 * came.join('').length < gone.join('').length
  return isShorter && !wantsLess(wish) ? 'more' : 'little'
}

function linesIn(text: string): Map<string, number> {
  const lines = new Map<string, number>()
  for (const line of text.split('\n').map(each => each.trim())) if (line) lines.set(line, (lines.get(line) ?? 0) + 1)
  return lines
}
