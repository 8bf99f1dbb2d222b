/**
 * The build variant and the interface language: fixed when a copy is packaged, overridden by the environment.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { decodeText } from './encodings'
import { resourcesDir } from './folders'

type Edition = 'full' | 'client'
type Lang = 'zh' | 'en'

/** Asked afresh at every call, so that a changed file or variable counts at once. */
function choose<T extends string>(variable: string, member: string, values: readonly [T, ...T[]]): T {
  const known = (value: unknown): value is T => values.includes(value as T)
  const fromEnvironment = process.env[variable]
  if (known(fromEnvironment)) return fromEnvironment
  try {
    const fromFile = JSON.parse(decodeText(readFileSync(join(resourcesDir(), 'edition.json'))))[member]
    if (known(fromFile)) return fromFile
  } catch {
    // No such file, or not one of ours: the default holds.
  }
  return values[0]
}

export const getEdition = (): Edition => choose('QUOR_VANE_EDITION', 'edition', ['full', 'client'])
export const getLang = (): Lang => choose('QUOR_VANE_LANG', 'lang', ['zh', 'en'])

export function editionLabel(edition: string, lang: string): string {
  if (lang === 'en') return edition === 'client' ? 'Client Edition' : 'Developer Edition'
  return edition === 'client' ? '客户版' : '开发版'
}
