/** Which tools send or change something, so that nobody runs their steps again without knowing. */
import type { ToolView } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { type FolderOfSkill, programOf, toolActs } from '../model-loop/outside-calls'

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

export const acts = (tool: ToolView, folderOfSkill: FolderOfSkill): boolean =>
  toolActs(tool, folderOfSkill) || CHANGES_FILES.test(textInFile(programOf(tool, folderOfSkill)))
