/**
 * The paths that a user has typed into a text. Names may hold blanks and brackets, and no sign ends them for sure: so the
 * disk is asked what there is, folder by folder, and the longest name that the text goes on with is meant.
 */
import nodePath, { type PlatformPath } from 'node:path'
import { namesIn } from './lenient-files'
import { isLocalAbsolute, nameKey } from './paths'

const WINDOWS_ROOT = /(?:(?<![A-Za-z])[A-Za-z]:[\\/]|(?<!\\)\\\\[^\\/\s]+[\\/][^\\/，。；;"'（）()【】\s]+[\\/]?)/g
/** Not the slash of "and/or", of a date or of a web address. */
const ROOT = /(?<![\w.:/~-])\/(?!\/)/g

const ENDINGS = 'docx?|xlsx?|pptx?|pdf|txt|md|json|csv|png|jpe?g|webp'
export const DOCUMENT = new RegExp(`\\.(${ENDINGS})$`, 'i')
/** The text goes on as another name, which isn't there: a neighbour's file would be worse than none. */
const LONGER_WORD = /^(?:[\w-]|\.\w)/
const NEXT_WORD_IS_FILE = new RegExp(`^ ?[^\\s\\\\/，。；;"'“”]{0,60}\\.(?:${ENDINGS})\\b`, 'i')

type Names = (folder: string) => Promise<string[]>

export async function pathsTypedIn(
  text: string,
  rules: PlatformPath = nodePath,
  names: Names = namesIn,
): Promise<string[]> {
  const found = new Set<string>()
  let end = 0
  for (const { 0: root, index } of text.matchAll(isLocalAbsolute('/', rules) ? ROOT : WINDOWS_ROOT)) {
    if (index < end) continue
    const typed = await pathAt(text.slice(index + root.length), root, rules, names)
    end = index + root.length + typed.length
    if (typed.path) found.add(typed.path)
  }
  return [...found]
}

async function pathAt(text: string, root: string, rules: PlatformPath, names: Names) {
  let path = rules.normalize(root)
  let length = 0
  for (;;) {
    const rest = text.slice(length)
    const name = longestNameOf(await names(path), rest, rules)
    if (!name) break
    path = rules.join(path, name)
    length += name.length
    const separators = /^[\\/]+/.exec(text.slice(length))
    if (!separators) {
      const after = text.slice(length)
      const isAnother = LONGER_WORD.test(after) || (!DOCUMENT.test(name) && NEXT_WORD_IS_FILE.test(after))
      return { path: isAnother ? '' : path, length }
    }
    length += separators[0].length
  }
  // Of a path that breaks off halfway, nothing was meant that is there.
  const isWhole = length > 0 && !/^[^\s，。；;"'“”（）()【】]/.test(text.slice(length))
  return { path: isWhole ? path : '', length }
}

const longestNameOf = (names: readonly string[], text: string, rules: PlatformPath): string | undefined =>
  names
    .filter(name => nameKey(text.slice(0, name.length), rules) === nameKey(name, rules))
    .sort((one, other) => other.length - one.length)[0]

/** Whether it seems to name one, be it there or not. */
export const namesPath = (text: string): boolean => text.search(WINDOWS_ROOT) >= 0 || text.search(ROOT) >= 0
