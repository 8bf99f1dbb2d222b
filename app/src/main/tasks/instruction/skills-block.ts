/** The texts of the step's skills, with the paths that are right on this machine. */

import { join } from 'node:path'
import { escapeRegExp } from '../../../system/util'
import { truncateToBudget } from '../../model-loop/cut-texts'
import { listSkillScripts } from '../../skills/scripts'
import type { RunDependencies } from '../dependencies'

const MAX_SKILLS = 3

interface Options {
  deps: Pick<RunDependencies, 'skills' | 'skillTools'>
  skillIds: readonly string[]
  budgetTokens: number
  clean(text: string): string
}

export function skillsBlock({ deps, skillIds, budgetTokens, clean }: Options): string {
  const { skills, skillTools } = deps
  // Each skill gets a third of the budget but at least 800: 9,000 gives 3,000, while 1,500 gives
  // 800, so three skills may then exceed the budget. The folder note and the tool steps are added
  // after the cut and aren't counted.
  const limit = Math.max(800, Math.floor(budgetTokens / MAX_SKILLS))
  const registered = new Map(skills.list().map(skill => [skill.id, skill]))
  const entries: string[] = []
  // The order of the ids decides who gets a place. Unknown, disabled and empty skills are skipped
  // without using one up.
  for (const id of skillIds) {
    if (entries.length === MAX_SKILLS) break
    const skill = registered.get(id)
    const content = skill?.enabled ? skills.readSkillContent(skill.name) : null
    if (!skill || !content) continue
    const folder = join(skills.dshSkillsDir(), skill.name)
    // `clean` runs after the paths are made local, so it judges the present ones, and before the
    // cut, so that whatever it adds counts towards the limit.
    const text = truncateToBudget(clean(localText(content, skill.name, folder)), limit)
    entries.push(`技能「${skill.name}」说明：${text}\n${folderNote(folder)}${toolSteps(skillTools, skill.name)}`)
  }
  return entries.length > 0 ? `【已绑定技能】\n${entries.join('\n\n')}` : ''
}

/** Skills written elsewhere name the folder in which they lay there. */
function localText(content: string, name: string, folder: string): string {
  const home = String.raw`(?:[A-Za-z]:[\\/]Users[\\/][^\\/]+[\\/])?`
  // The lookahead keeps a skill from matching a longer name: “word” is replaced in
  // `.tessivar/skills/word/run.py` but not in `.tessivar/skills/word-tools`. The part for the
  // user's home is optional, so relative mentions match too.
  const formerFolder = new RegExp(String.raw`${home}\.tessivar[\\/]skills[\\/]${escapeRegExp(name)}(?![\w-])`, 'gi')
  // The front matter goes only if the text begins with it. The folder is passed as a function
  // because a `$` in a replacement string could be read as a pattern.
  return content
    .replace(/^---[\s\S]*?---/, '')
    .replace(formerFolder, () => folder)
    .trim()
}

function folderNote(folder: string): string {
  const scripts = listSkillScripts(folder)
  if (scripts.length === 0) {
    return `（技能本机目录：${folder}。若技能说明中的脚本路径与本机实际路径不一致，请以本机实际存在的脚本路径为准。）`
  }
  return (
    `（技能本机目录：${folder}。\n` +
    '本技能在本机实际存在的可执行脚本（请直接通过 run_script 运行下列脚本完成技能工作，不要自行编写功能相同的临时脚本）：\n' +
    `${scripts.map(script => `  - ${script}`).join('\n')}）`
  )
}

/**
 * The description is an extra: if it can't be had, the skill is still handed over with its text
 * and folder.
 */
function toolSteps(skillTools: RunDependencies['skillTools'], name: string): string {
  try {
    const text = skillTools.describe(name)
    return text ? `\n${text}` : ''
  } catch {
    return ''
  }
}
