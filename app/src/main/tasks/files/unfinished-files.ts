/** Which files a step has left unfinished: their new version has broken off, and the one before it is worth more. */
import { open } from 'node:fs/promises'
import { readToolResult } from '../../../shared/tasks/tool-results'
import { statOf } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import type { KeptFile, LiveStep } from '../records'

export type EndedStep = Pick<LiveStep, 'events' | 'status' | '_roundLimitHit' | '_workedIn'>

/** How a step has left a file. Nothing where it is gone. */
export interface Change extends KeptFile {
  now: FileState | undefined
}

export interface FileState {
  /** As a text, for comparing. */
  state: string
  size: number
  mtimeMs: number
}

const PACKAGES = /\.(?:docx|xlsx|xlsm|pptx)$/i

export async function unfinishedOf(changed: readonly Change[], step: EndedStep): Promise<Change[]> {
  const lastWritten = Math.max(...changed.map(({ now }) => now?.mtimeMs ?? 0))
  const brokeOff = step.status !== 'done' || step._roundLimitHit === true
  const cut = await cutSaves(step)
  const whole = new Set((step._workedIn ?? []).map(path => pathKey(path)))
  const isCut = ({ path, origin, size, now }: Change) =>
    cut.has(pathKey(path)) ||
    (brokeOff &&
      origin !== 'given' &&
      !whole.has(pathKey(path)) &&
      now !== undefined &&
      now.size < size &&
      now.mtimeMs === lastWritten)
  const areUnfinished = await Promise.all(changed.map(async file => isCut(file) || (await isTorn(file.path))))
  return changed.filter((_file, index) => areUnfinished[index])
}

/** A killed writer leaves an office file without the list of its parts, which stands at its end. */
async function isTorn(path: string): Promise<boolean> {
  if (!PACKAGES.test(path)) return false
  const file = await open(path).catch(() => undefined)
  if (!file) return false
  try {
    const { size } = await file.stat()
    const end = Buffer.alloc(Math.min(size, 65_557))
    await file.read(end, 0, end.length, size - end.length)
    return !end.includes('PK\x05\x06', 0, 'latin1')
  } finally {
    await file.close()
  }
}

/** The files that are still as a save has left them whose text was cut before its end. By the keys of their paths. */
export async function cutSaves({ events }: Pick<LiveStep, 'events'>): Promise<Set<string>> {
  const left = new Map<string, { path: string; bytes: number }>()
  let isCut = false
  for (const { type, data } of events) {
    if (type === 'tool/call-args-salvaged') isCut = data?.isCut === true
    if (type !== 'tool/result') continue
    const { path } = readToolResult(data)
    if (path && data?.bytes !== undefined) {
      if (isCut) left.set(pathKey(path), { path, bytes: data.bytes })
      else left.delete(pathKey(path))
    }
    isCut = false
  }
  // The step may have written the rest by a script.
  const found = await Promise.all(
    [...left].map(async ([key, { path, bytes }]) => [key, (await statOf(path))?.size === bytes] as const),
  )
  return new Set(found.flatMap(([key, isAsLeft]) => (isAsLeft ? key : [])))
}
