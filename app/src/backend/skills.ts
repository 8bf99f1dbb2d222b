/** The skills of the home folder, and the function by which a model reads them. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { FunctionDefinition, StepFunction } from '../main/model-loop/work'
import { listFolders, SKILL_FILE } from '../main/skills/folders'
import { parseSkillFrontmatter } from '../main/skills/front-matter'
import { listSkillScripts } from '../main/skills/scripts'
import { errorText, isInside, readTextFileSafe, truncate } from '../system/util'

interface Skill {
  name: string
  description: string
  folder: string
}

/** With very many skills the model is told of the first ones, and asks for the rest. */
const LISTED_CHARS = 4000

export function listSkills(home: string): Skill[] {
  const root = join(home, 'skills')
  try {
    return listFolders(root).flatMap(name => skillIn(join(root, name)) ?? [])
  } catch {
    return []
  }
}

function skillIn(folder: string): Skill | undefined {
  const file = join(folder, SKILL_FILE)
  if (!existsSync(file)) return undefined
  return {
    name: basename(folder),
    description: parseSkillFrontmatter(readTextFileSafe(file))?.description ?? '',
    folder,
  }
}

export function skillsText(skills: Skill[]): string {
  if (skills.length === 0) return ''
  const lines = skills.map(({ name, description }) => `- ${name}：${truncate(description, 120)}`)
  const shown = truncate(lines.join('\n'), LISTED_CHARS)
  return `【本机技能】需要用到某项技能时，先用 read_skill 读取它的说明，再按说明执行。共 ${skills.length} 项：\n${shown}`
}

/** Offered to the model beside the functions for files and scripts. */
export const skillReader = (home: string): StepFunction => ({
  definition: READ_SKILL,
  run: async args => readSkill(listSkills(home), args),
})

const READ_SKILL: FunctionDefinition = {
  type: 'function',
  function: {
    name: 'read_skill',
    description: '读取本机一项技能的说明（SKILL.md）或技能目录内的其他文本文件；不写 name 时列出全部技能。',
    parameters: {
      type: 'object',
      properties: {
        name: { type: 'string', description: '技能名' },
        file: { type: 'string', description: '可选：技能目录内的相对路径，如 references/format.md' },
      },
    },
  },
}

function readSkill(skills: Skill[], { name, file }: Record<string, unknown>): { success: boolean; message: string } {
  if (!name) return { success: true, message: skills.map(skill => `${skill.name}：${skill.description}`).join('\n') }
  const skill = skills.find(skill => skill.name === name)
  if (!skill)
    return { success: false, message: `没有名为「${name}」的技能。现有：${skills.map(({ name }) => name).join('、')}` }
  const path = join(skill.folder, String(file || SKILL_FILE))
  if (!isInside(skill.folder, path)) return { success: false, message: '只能读取技能目录内的文件' }
  try {
    const scripts = listSkillScripts(skill.folder).map(script => `\n- ${script}`)
    return {
      success: true,
      message: `${readTextFileSafe(path)}\n\n技能目录：${skill.folder}\n可执行脚本：${scripts.join('') || '无'}`,
    }
  } catch (error) {
    return { success: false, message: `读取失败：${errorText(error)}` }
  }
}
