/** Secrets that say which field they were typed into, wherever they turn up. */
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'

export const secret = (field: string): string => `hush-${field}-0123456789`

/** Their fields, sorted. Browsers keep some texts with two bytes a character. */
export function secretsIn(text: string): string[] {
  const found = text.replaceAll('\0', '').matchAll(/hush-(\w+)-0123456789/g)
  return [...new Set([...found].map(([, field = '']) => field))].sort()
}

/** For each file that holds any. */
export function secretsBelow(folder: string): Record<string, string[]> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
  const found = files.map(file => [relative(folder, file), secretsIn(readIfThere(file))] as const)
  return Object.fromEntries(found.filter(([, fields]) => fields.length > 0))
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'latin1')
  } catch (error) {
    // A temporary file of the running application.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
