/** The scripts of a skill that a model is told of. */
import { join } from 'node:path'
import { isScript } from '../../system/interpreters'
import { entriesInSync } from '../../system/lenient-files'

const MAX_SCRIPTS = 12
const SCRIPT_FOLDERS = ['scripts', 'bin']

/** Scripts in the skill's folder itself and in its folders made for them. */
export function listSkillScripts(skillHome: string): string[] {
  const found: string[] = []
  const walk = (folder: string) => {
    for (const entry of entriesInSync(folder) ?? []) {
      if (found.length === MAX_SCRIPTS) return
      if (entry.name.startsWith('.')) continue
      const path = join(folder, entry.name)
      if (entry.isDirectory()) {
        if (SCRIPT_FOLDERS.includes(entry.name)) walk(path)
      } else if (isScript(path)) found.push(path)
    }
  }
  walk(skillHome)
  return found
}
