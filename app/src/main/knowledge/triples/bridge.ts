/** The skill folder through which agents reach the bases: the tool, where its data lies, and how to use it. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { builtFile } from '../../../system/folders'
import { ensureDir } from '../../../system/util'
import { usageText } from './usage-text'

export const SKILL_NAME = 'tavrin'
export const CLI_FILE = 'tavrin-cli.js'
export const ROOT_FILE = 'root.json'

export function layBridge(skillDir: string, root: string): void {
  ensureDir(skillDir)
  for (const name of [CLI_FILE, 'tavrin-core.js']) {
    const source = builtFile(`main/${name}`)
    if (existsSync(source)) writeIfDifferent(join(skillDir, name), readFileSync(source))
  }
  writeFileSync(join(skillDir, ROOT_FILE), JSON.stringify({ root }, null, 2))
  // Once it is there, it belongs to whoever edits it.
  const usage = join(skillDir, 'SKILL.md')
  if (!existsSync(usage)) writeFileSync(usage, usageText(root, join(skillDir, CLI_FILE)))
}

function writeIfDifferent(file: string, bytes: Buffer): void {
  try {
    if (readFileSync(file).equals(bytes)) return
  } catch {
    // What can't be read is different.
  }
  writeFileSync(file, bytes)
}
