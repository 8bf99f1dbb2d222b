/** The folder that a session writes into: making it ready, and what it holds afterwards. */
import { existsSync } from 'node:fs'
import { cp, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillDevFile, SkillDevResult, SkillDevTokens } from '../../../shared/skills/development'
import { entriesIn, namesIn, statOf } from '../../../system/lenient-files'
import { isInside } from '../../../system/util'
import { SKILL_FILE } from '../folders'
import { type FrontMatter, parseSkillFrontmatter } from '../front-matter'
import type { SkillDevSession } from './session'

export async function emptyFolder(dir: string): Promise<void> {
  for (const name of await readdir(dir)) await rm(join(dir, name), { recursive: true, force: true })
}

/** The model sees the base skill's text alone, and would lose all that this refers to. */
export async function seedBaseSkillFiles(base: string, dir: string): Promise<void> {
  // Copies in the place of links: what the model changes must not reach the installed skill.
  const options = { recursive: true, dereference: true, filter: (_from: string, to: string) => isInside(dir, to) }
  for (const name of await namesIn(base)) {
    if (name !== SKILL_FILE) await cp(join(base, name), join(dir, name), options).catch(() => {})
  }
}

const UNLISTED = ['__pycache__', '.git']

export async function listFilesRecursive(dir: string): Promise<SkillDevFile[]> {
  const files: SkillDevFile[] = []
  const walk = async (prefix: string) => {
    for (const entry of await entriesIn(join(dir, prefix))) {
      if (UNLISTED.includes(entry.name)) continue
      const path = prefix + entry.name
      if (entry.isDirectory()) await walk(`${path}/`)
      else files.push({ path, size: (await statOf(join(dir, path)))?.size ?? 0 })
    }
  }
  await walk('')
  return files.sort((one, other) => one.path.localeCompare(other.path))
}

export const hasSkillFile = (dir: string): boolean => existsSync(join(dir, SKILL_FILE))

export const frontMatterIn = async (dir: string): Promise<FrontMatter | null> =>
  parseSkillFrontmatter(await readFile(join(dir, SKILL_FILE), 'utf8').catch(() => ''))

export const totalOf = ({ tokens }: SkillDevSession): SkillDevTokens => ({
  ...tokens,
  total: tokens.input + tokens.output,
})

export async function validate(session: SkillDevSession): Promise<SkillDevResult> {
  const { dir, wantName, cutFiles } = session
  const files = await listFilesRecursive(dir)
  const head = await frontMatterIn(dir)
  const scripts = files.filter(({ path }) => path.startsWith('scripts/'))
  const problems: string[] = []
  if (!hasSkillFile(dir)) problems.push('技能输出目录中没有 SKILL.md 文件（模型可能未调用保存工具完成写入）')
  else if (!head) problems.push('SKILL.md 的 frontmatter 不符合规范（缺少 name/description，或 name 含非法字符）')
  if (cutFiles.size > 0) problems.push(`以下文件只收到一部分：${[...cutFiles].join('、')}`)
  const withScripts = scripts.length > 0 ? `（含 ${scripts.length} 个脚本）` : ''
  return {
    ok: problems.length === 0,
    dir,
    files,
    name: head?.name ?? wantName,
    description: head?.description ?? '',
    hasScripts: scripts.length > 0,
    scriptCount: scripts.length,
    pySyntaxHint: scripts.some(({ path }) => /\.py$/i.test(path)),
    tokens: totalOf(session),
    message:
      problems.join('；') ||
      `技能包生成完成：共 ${files.length} 个文件${withScripts}。点击下方「安装到技能列表」即可登记并体检。`,
    notes: head && wantName && head.name !== wantName ? [otherName(head.name, wantName)] : [],
  }
}

const otherName = (name: string, wanted: string): string =>
  `提示：模型生成的技能名为「${name}」，与您填写的期望名「${wanted}」不一致（安装将以生成文件的 frontmatter name 为准）。`
