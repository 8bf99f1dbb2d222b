/** The skills of the home folder. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { listFolders, SKILL_FILE } from '../main/skills/folders'
import { parseSkillFrontmatter } from '../main/skills/front-matter'
import { readTextFileSafe } from '../system/util'

/**
 * A folder without the skill file is passed over, and a missing description becomes empty text. If
 * listing or reading throws, the result is no skills at all, not a partial list.
 */
export function listSkills(home: string): { name: string; description: string }[] {
  const root = join(home, 'skills')
  try {
    return listFolders(root).flatMap(name => {
      const file = join(root, name, SKILL_FILE)
      return existsSync(file)
        ? { name, description: parseSkillFrontmatter(readTextFileSafe(file))?.description ?? '' }
        : []
    })
  } catch {
    return []
  }
}
