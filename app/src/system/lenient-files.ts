/** Looks at the disk that never fail: what is missing or can't be read counts as nothing. */
import { type Dirent, readdirSync, readFileSync, type Stats, statSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'

export const statOf = (path: string): Promise<Stats | undefined> => stat(path).catch(() => undefined)

export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

export const entriesIn = (folder: string): Promise<Dirent[]> => readdir(folder, { withFileTypes: true }).catch(() => [])

export const namesInSync = (folder: string): string[] => attempt(() => readdirSync(folder)) ?? []

/** Nothing, rather than no entries, for a folder that can't be listed. */
export const entriesInSync = (folder: string): Dirent[] | undefined =>
  attempt(() => readdirSync(folder, { withFileTypes: true }))

export const isFolder = (path: string): boolean => attempt(() => statSync(path).isDirectory()) ?? false

export const textInFile = (file: string, decode: (bytes: Buffer) => string = String): string =>
  attempt(() => decode(readFileSync(file))) ?? ''

function attempt<Found>(look: () => Found): Found | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}
