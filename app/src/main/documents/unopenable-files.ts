/**
 * Scripts like to write a text under the name of an office file or a PDF. No program opens such a file, and whoever has asked
 * for it hears of a success.
 */
import { open } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join } from 'node:path'
import { textsWithin } from '../../shared/json'
import { namesIn, statOf } from '../../system/lenient-files'
import { existsInTime } from '../../system/silent-disks'

const FORMS: Record<string, string> = {
  '.docx': 'Word',
  '.xlsx': 'Excel',
  '.xlsm': 'Excel',
  '.pptx': 'PowerPoint',
  '.pdf': 'PDF',
}

const formOf = (path: string): string | undefined => FORMS[extname(path).toLowerCase()]

/** So many places and files are looked at. In a folder of thousands, only what the values name themselves is sure to be. */
const MOST = 200
const PATIENCE_MS = 1000

/** The first that was written since then in the folders that these values name, and beside the files. */
export async function unopenableSince(
  since: number,
  ...values: unknown[]
): Promise<{ path: string; reason: string } | undefined> {
  const named = textsWithin(values).filter(text => isAbsolute(text))
  const places = [...new Set(named.flatMap(place => [place, dirname(place)]))].slice(0, MOST)
  // A server that is only mentioned may be gone.
  const answers = await Promise.all(places.map(place => existsInTime(place, PATIENCE_MS)))
  const found = places.filter((_, index) => answers[index])
  const inside = await Promise.all(found.map(async place => (await namesIn(place)).map(name => join(place, name))))
  for (const path of [...found, ...inside.flat()].filter(formOf).slice(0, MOST)) {
    const status = await statOf(path)
    if (!status?.isFile() || status.mtimeMs < since || !(await isMereText(path))) continue
    return { path, reason: `「${basename(path)}」里只有普通文本，不是真正的 ${formOf(path)} 文件，打不开` }
  }
  return undefined
}

/** In doubt it is none. An empty one may be a place that a browser keeps for what it is loading. */
async function isMereText(path: string): Promise<boolean> {
  const file = await open(path).catch(() => undefined)
  if (!file) return false
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096))
    const beginning = buffer.subarray(0, bytesRead)
    return bytesRead > 0 && !beginning.includes(0) && !/^PK|%PDF-/.test(beginning.toString('latin1'))
  } finally {
    await file.close()
  }
}
