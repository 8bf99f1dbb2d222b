/**
 * Models retype long paths badly: with blanks, invisible characters, other punctuation, another letter case. These
 * functions tell when two spellings mean the same path, and rebuild the one that was meant from names on the disk.
 */
import { existsSync } from 'node:fs'
import nodePath, { type PlatformPath } from 'node:path'
import { namesInSync } from '../../../system/lenient-files'

const INVISIBLE = '\u200B-\u200F\u202A-\u202E\u2060-\u2064\uFEFF\u180E'
const UNUSUAL_BLANKS = '\u00A0\u1680\u2000-\u200A\u202F\u205F\u3000'
const IGNORED = new RegExp(`[${INVISIBLE}\\s]`, 'g')
const SHOWN_AS_CODE = new RegExp(`[${INVISIBLE}${UNUSUAL_BLANKS}]`, 'g')
const MAX_VISITS = 300

/** The form that all spellings of one name share. Only for comparing: nothing on the disk gets this name. */
export const canonName = (name: string): string => name.normalize('NFKC').replace(IGNORED, '').toLowerCase()

const showInvisibles = (text: string): string =>
  text.replace(SHOWN_AS_CODE, character => `⟦U+${character.charCodeAt(0).toString(16).toUpperCase()}⟧`)

const segmentsOf = (file: string, path: PlatformPath): string[] => path.resolve(file).split(path.sep).filter(Boolean)

/** Tells the model where its path leaves the folder. */
export function pathMismatchHint(file: string, folder: string, path: PlatformPath = nodePath): string {
  const given = segmentsOf(file, path)
  const real = segmentsOf(folder, path)
  for (const [index, right] of real.entries()) {
    const wrong = given[index]
    if (wrong === undefined) break
    if (canonName(wrong) === canonName(right)) continue
    return `（第 ${index + 1} 段不一致：模型给的是「${showInvisibles(wrong)}」，真实目录是「${showInvisibles(right)}」）`
  }
  return given.length > real.length ? '' : '（模型给的路径比输出目录还短，像是把目录名截断了）'
}

/** The name of the folder's entry that the given name means, or the given name when there is none. */
function matchExistingChild(folder: string, name: string): string {
  const key = canonName(name)
  return namesInSync(folder).find(entry => canonName(entry) === key) ?? name
}

/**
 * For a path outside the folder: the path inside it that was meant. Empty unless the whole folder is there, misspelt.
 */
export function repairOutputPath(file: string, folder: string, path: PlatformPath = nodePath): string {
  const real = segmentsOf(folder, path)
  const given = segmentsOf(file, path)
  if (real.length === 0 || given.length <= real.length) return ''
  if (real.some((name, index) => canonName(name) !== canonName(given[index] ?? ''))) return ''
  return given
    .slice(real.length)
    .reduce((built, name) => path.join(built, matchExistingChild(built, name)), path.resolve(folder))
}

/**
 * The existing file or folder that a path means, or nothing. Look-alikes on the way are tried and left again when they
 * don't hold the rest of the path.
 */
export function fuzzyExistingPath(file: string): string {
  if (!file) return ''
  const absolute = nodePath.resolve(file)
  const { root } = nodePath.parse(absolute)
  const segments = absolute.slice(root.length).split(nodePath.sep).filter(Boolean)
  if (segments.length === 0) return ''
  let visits = 0

  const search = (place: string, depth: number): string => {
    if (++visits > MAX_VISITS) return ''
    const name = segments[depth]
    if (name === undefined) return existsSync(place) ? place : ''
    const asWritten = nodePath.join(place, name)
    if (existsSync(asWritten)) {
      const found = search(asWritten, depth + 1)
      if (found) return found
    }
    const key = canonName(name)
    for (const entry of namesInSync(place)) {
      if (entry === name || canonName(entry) !== key) continue
      const found = search(nodePath.join(place, entry), depth + 1)
      if (found) return found
    }
    return ''
  }
  return search(root, 0)
}
