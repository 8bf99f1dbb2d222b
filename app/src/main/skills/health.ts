/**
 * Whether an installed skill has what it needs: a valid `SKILL.md`, the files that this mentions, and the Python
 * modules that its scripts import.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join, relative, sep } from 'node:path'
import type { SkillHealthReport } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { isFolder, statOf } from '../../system/lenient-files'
import { SKILL_FILE } from './folders'
import { parseSkillFrontmatter } from './front-matter'
import { collectScriptFiles } from './programs'
import { collectImportedModules, probePythonDeps } from './python-modules'

/**
 * How a skill's text speaks of its scripts, and of all files that it brings along. What is written in another way isn't
 * looked for.
 */
const SCRIPT_IN_TEXT = /(?:\.\/)?scripts?[\\/][\w.-]+\.(?:py|ps1|bat|cmd|sh|js|exe)(?!\w)|\.\/scripts?[\\/]/gi
const FILE_IN_TEXT = /\.\/scripts?[\\/][\w.-]+\.\w+|scripts?[\\/][\w.-]+\.(?:py|ps1|bat|cmd|sh|js|exe|json)(?!\w)/gi

/** What lies on the web is no file of the skill's. */
const withoutAddresses = (text: string): string => text.replace(/https?:\/\/\S+/gi, ' ')

/** Scripts that a text speaks of, repeats included. */
export const mentionedScripts = (text: string): string[] => withoutAddresses(text).match(SCRIPT_IN_TEXT) ?? []

export async function checkHealth(name: string, folder: string): Promise<SkillHealthReport> {
  const file = join(folder, SKILL_FILE)
  const written = existsSync(file) ? decodeText(await readFile(file)) : undefined
  const scripts = await collectScriptFiles(folder)
  const structure = [
    ...describeText(written),
    { ok: true, label: describeScripts(scripts.length, isFolder(join(folder, 'scripts'))) },
  ]

  const text = written ?? ''
  const refs = await lookForMentioned(folder, text)
  const { own, outside } = await modulesOf(folder, scripts, text)
  if (own.length > 0) {
    structure.push({ ok: true, label: `已识别技能自带模块：${own.join('、')}（随包脚本，无需 pip 安装）` })
  }
  const probe = outside.length > 0 ? await probePythonDeps(outside) : null
  const state = probe?.error ? 'error' : probe?.missing.length ? 'missing' : 'ok'

  return {
    name,
    ok: state === 'ok' && structure.every(({ ok }) => ok) && refs.every(({ found }) => found),
    stage: 'health',
    structure,
    refs,
    python: probe && { ...probe, state },
    ...(own.length > 0 && { selfModules: own }),
  }
}

/** The files that a skill's text speaks of, and whether they are there: it may leave out the first folders of a way. */
export async function lookForMentioned(folder: string, text: string): Promise<SkillHealthReport['refs']> {
  const mentioned = new Set((withoutAddresses(text).match(FILE_IN_TEXT) ?? []).map(ref => ref.replace(/^\.\//, '')))
  if (mentioned.size === 0) return []
  const scripts = (await collectScriptFiles(folder)).map(path => path.replaceAll(sep, '/'))
  const look = async (ref: string) => {
    const path = ref.replaceAll('\\', '/')
    const found =
      scripts.some(script => script.endsWith(`/${path}`)) || (await statOf(join(folder, path))) !== undefined
    return { ref, found }
  }
  return Promise.all([...mentioned].map(look))
}

function describeText(text: string | undefined): SkillHealthReport['structure'] {
  if (text === undefined) return [{ ok: false, label: 'SKILL.md 缺失（上传包内没有技能说明文件）' }]
  const head = parseSkillFrontmatter(text)
  return [
    { ok: true, label: 'SKILL.md 存在' },
    head
      ? { ok: true, label: `frontmatter 合法（技能名：${head.name}）` }
      : { ok: false, label: 'frontmatter 不合法（缺少 name/description 或命名不符合规范）' },
  ]
}

function describeScripts(count: number, hasFolder: boolean): string {
  if (hasFolder) return `scripts 目录存在（共 ${count} 个脚本/资源文件）`
  if (count > 0) return `未用 scripts 目录，但技能包内含 ${count} 个脚本文件`
  return '技能包未包含脚本文件（纯说明型技能可直接使用；若需生成本地文件请包含 scripts 目录）'
}

/** Imported modules: those that the skill brings along, and those that Python has to have. */
async function modulesOf(
  folder: string,
  scripts: string[],
  text: string,
): Promise<{ own: string[]; outside: string[] }> {
  const python = scripts.filter(path => /\.py$/i.test(path))
  const brought = new Set(python.flatMap(path => moduleNames(folder, path)))
  const imported = new Set<string>()
  for (const path of python) {
    for (const name of collectImportedModules(decodeText(await readFile(path)))) imported.add(name)
  }
  for (const name of collectImportedModules(text)) imported.add(name)
  return {
    own: [...imported].filter(name => brought.has(name)),
    outside: [...imported].filter(name => !brought.has(name)),
  }
}

/** Python imports a file by its name, and every folder above it too, with or without a package's marker file. */
function moduleNames(folder: string, path: string): string[] {
  const names = relative(folder, path).slice(0, -'.py'.length).split(sep)
  // Otherwise the skill's own name is none: one called "docx" still needs that package.
  return names[0] === '__init__' ? [basename(folder)] : names
}
