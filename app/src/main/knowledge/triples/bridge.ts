/** The skill folder through which agents reach the bases: the tool, where its data lies, and how to use it. */
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { bilingual } from '../../../system/user-language'
import { ensureDir } from '../../../system/util'
import { replaceFile } from '../../../system/whole-files'
import { usageText } from './usage-text'
import { englishUsageText } from './usage-text-english'

interface Bridge {
  /** The data folder. */
  root: string
  skillDir: string
  cli: string
  rootFile: string
  /** The files of the tool, which keep their names. */
  sources: string[]
}

const pointerTo = (root: string): string => JSON.stringify({ root }, null, 2)

/** Whether the tool is there and works on this data folder. */
export const isLaid = ({ root, cli, rootFile }: Bridge): boolean => existsSync(cli) && holds(rootFile, pointerTo(root))

export function layBridge({ root, skillDir, cli, rootFile, sources }: Bridge): void {
  ensureDir(skillDir)
  for (const source of sources.filter(existsSync)) {
    const [copy, bytes] = [join(skillDir, basename(source)), readFileSync(source)]
    if (!holds(copy, bytes)) replaceFile(copy, bytes)
  }
  // A run of the tool that met half of it would fall back on another data folder.
  replaceFile(rootFile, pointerTo(root))
  // Once it is there, it belongs to whoever edits it.
  const usage = join(skillDir, 'SKILL.md')
  if (!existsSync(usage)) replaceFile(usage, bilingual(usageText, englishUsageText)(root, cli))
}

function holds(file: string, content: Buffer | string): boolean {
  try {
    return readFileSync(file).equals(Buffer.from(content))
  } catch {
    return false
  }
}
