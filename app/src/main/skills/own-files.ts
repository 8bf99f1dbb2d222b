/**
 * Which files of a folder that the user has chosen belong to the skill. Others may lie beside it, and are nobody's
 * business. A folder counts whole when it came with the skill.
 */
import { join } from 'node:path'
import { namesIn, statOf } from '../../system/lenient-files'

export class OwnFiles {
  private readonly _entries: Set<string>

  constructor(
    private readonly _dir: string,
    entries: Iterable<string> = [],
  ) {
    this._entries = new Set(entries)
  }

  get entries(): string[] {
    return [...this._entries]
  }

  /** Before a file is written. The path is relative, with forward slashes. */
  async add(path: string): Promise<void> {
    if (isAmong(this._entries, path)) return
    const [top = ''] = path.split('/')
    this._entries.add((await statOf(join(this._dir, top))) ? path : top)
  }

  /** What appears while a script of the skill runs has come from it. */
  async during<Result>(script: () => Promise<Result>): Promise<Result> {
    const before = new Set(await namesIn(this._dir))
    try {
      return await script()
    } finally {
      for (const name of await namesIn(this._dir)) if (!before.has(name)) this._entries.add(name)
    }
  }
}

/** Whether the path is one of the entries, or lies in one. */
export function isAmong(entries: ReadonlySet<string>, path: string): boolean {
  const parts = path.split('/')
  return parts.some((_part, index) => entries.has(parts.slice(0, index + 1).join('/')))
}

/** Whether one of the entries lies in the folder. */
export const holdsAny = (entries: ReadonlySet<string>, folder: string): boolean =>
  [...entries].some(entry => entry.startsWith(`${folder}/`))
