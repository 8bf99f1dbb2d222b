/** Which tools send or change something, so that nobody runs their steps again without knowing. */
import { join } from 'node:path'
import { piecesOf } from '../../shared/flows/skill-tools'
import type { ToolView } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { scriptSends, toolActs } from '../model-loop/outside-calls'
import { fixedIn } from './skill-tools/script-tools'

/** In JavaScript, in Python, and by a command. In doubt the user is asked. */
const CHANGES_FILES = new RegExp(
  [
    /\b(?:unlink|rm|rmdir|rename|truncate|writeFile|appendFile|copyFile|cp|createWriteStream)(?:Sync)?\s*\(/,
    /\bos\.(?:remove|replace)\(|\bshutil\.\w+\(/,
    /\b(?:exec|spawn)\w*\([^)]{0,400}\b(?:rm|del|erase|rd|move|mv|ren|copy|robocopy|Remove-Item|Move-Item)\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
)

type FolderOfSkill = (name: string) => string | undefined

/** What the tool runs in the end: its own code, or the script of a skill. */
function programOf({ entryPath }: ToolView, folderOfSkill: FolderOfSkill): string {
  const fixed = entryPath ? fixedIn(textInFile(entryPath)) : undefined
  return fixed ? join(folderOfSkill(fixed.skill) ?? '', ...piecesOf(fixed.script)) : entryPath
}

export function acts(tool: ToolView, folderOfSkill: FolderOfSkill): boolean {
  if (toolActs(tool)) return true
  const program = programOf(tool, folderOfSkill)
  return program !== '' && (scriptSends(program) || CHANGES_FILES.test(textInFile(program)))
}
