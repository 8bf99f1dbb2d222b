/** The folder that a session writes into: making it ready, and what it holds afterwards. */
import { cp, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillDevFile, SkillDevResult, SkillDevTokens } from '../../../shared/skills/development'
import { isScript } from '../../../system/interpreters'
import { entriesIn, statOf } from '../../../system/lenient-files'
import { isInside } from '../../../system/real-paths'
import { truncate } from '../../../system/util'
import { SKILL_FILE } from '../folders'
import { parseSkillFrontmatter } from '../front-matter'
import { lookForMentioned } from '../health'
import { holdsAny, isAmong, type OwnFiles } from '../own-files'
import { syntaxFaults } from '../syntax'
import type { SkillDevSession } from './session'

/**
 * Removes what is in the folder but not the folder itself, which must exist, or `readdir` throws.
 * `force` lets an entry that has gone meanwhile pass.
 */
export async function emptyFolder(dir: string): Promise<void> {
  for (const name of await readdir(dir)) await rm(join(dir, name), { recursive: true, force: true })
}

/** The model sees the base skill's text alone, and would lose all that this refers to. */
export async function seedBaseSkillFiles(base: string, dir: string, own?: OwnFiles): Promise<void> {
  // Copies in the place of links: what the model changes must not reach the installed skill.
  const filter = async (from: string, to: string) => isInside(dir, to) && (await statOf(from)) !== undefined
  // The base skill's files are recorded as the skill's before the copying starts. Without a record
  // everything in the folder counts as the skill's, so nothing is listed.
  for (const { path } of own ? await listFilesRecursive({ dir: base }) : [])
    if (path !== SKILL_FILE) await own!.add(path)
  for (const name of await readdir(base)) {
    // SKILL.md stays out, so the folder lacks one until the model has written it, and `faultsOf`
    // can report that.
    if (name !== SKILL_FILE) await cp(join(base, name), join(dir, name), { recursive: true, dereference: true, filter })
  }
}

/**
 * Skipped by name at every depth.
 */
const UNLISTED = ['__pycache__', '.git']

/** With the files that lie beside the skill in a folder of the user's, but not with what its other folders hold. */
export async function listFilesRecursive({ dir, own }: Folder): Promise<SkillDevFile[]> {
  // Undefined without a record, and then no file is marked as another's.
  const entries = own && new Set(own.entries)
  const files: SkillDevFile[] = []
  // The prefix is empty or ends in a slash, so "scripts/" and "a.py" give "scripts/a.py", with
  // forward slashes on Windows too.
  const walk = async (prefix: string) => {
    for (const entry of await entriesIn(join(dir, prefix))) {
      if (UNLISTED.includes(entry.name)) continue
      const path = prefix + entry.name
      // A folder that isn't the skill's is entered only if it holds something of the skill's,
      // while a file that isn't is listed and marked.
      const isOther = entries !== undefined && !isAmong(entries, path)
      if (!entry.isDirectory()) {
        // A file whose size can't be read is still listed, with 0.
        const size = (await statOf(join(dir, path)))?.size ?? 0
        files.push({ path, size, ...(isOther && { isOther }) })
      } else if (!isOther || holdsAny(entries, path)) await walk(`${path}/`)
    }
  }
  await walk('')
  return files.sort((one, other) => one.path.localeCompare(other.path))
}

type Folder = Pick<SkillDevSession, 'dir' | 'own'>

export const skillFilesIn = async (folder: Folder): Promise<SkillDevFile[]> =>
  (await listFilesRecursive(folder)).filter(({ isOther }) => !isOther)

/**
 * Undefined means that the file can't be read. An empty file gives an empty string, which
 * `faultsOf` reports as bad front matter rather than as missing.
 */
export const readSkillText = (dir: string): Promise<string | undefined> =>
  readFile(join(dir, SKILL_FILE), 'utf8').catch(() => undefined)

export const hasSkillFile = async (dir: string): Promise<boolean> => (await statOf(join(dir, SKILL_FILE))) !== undefined

/** What keeps the folder from being a whole skill, in words for the user and the model. */
export async function shortcomingsOf(session: SkillDevSession): Promise<string[]> {
  // Kept apart from `faultsOf`, whose list leaves out files that were only cut.
  const { cutFiles } = session
  const isCut = cutFiles.size > 0 ? [`以下文件只收到一部分：${[...cutFiles.keys()].join('、')}`] : []
  return [...(await faultsOf(session)), ...isCut]
}

/** The scripts that a skill speaks of and doesn't have. */
export async function lackedIn(dir: string): Promise<string[]> {
  const mentioned = await lookForMentioned(dir, (await readSkillText(dir)) ?? '')
  return mentioned.flatMap(({ ref, found }) => (!found && isScript(ref) ? ref : []))
}

/** The scripts that can't run for their syntax, each with its first fault. */
export async function faultyScriptsIn(folder: Folder): Promise<string[]> {
  // Scripts of the user's that lie beside the skill are left out, so their faults aren't held
  // against it.
  const paths = (await skillFilesIn(folder)).map(({ path }) => path)
  return syntaxFaults(folder.dir, paths)
}

export async function faultsOf(session: SkillDevSession): Promise<string[]> {
  const { dir, lackedBefore, faultyBefore, cutFiles, shortenedFiles } = session
  const text = await readSkillText(dir)
  // Without a SKILL.md only its absence is reported. What the installed skill lacked already isn't
  // held against the new version.
  const missing = text === undefined ? [] : (await lackedIn(dir)).filter(ref => !lackedBefore.includes(ref))
  // A cut file is bound to look faulty, and `shortcomingsOf` names it anyway. The match relies on
  // a fault beginning with its file's path.
  const isUnfinished = (fault: string) => [...cutFiles.keys()].some(file => fault.startsWith(file))
  // Faults are compared as whole texts, so a script that was faulty before counts again if its
  // first fault now reads differently.
  const faulty = (await faultyScriptsIn(session)).filter(fault => !faultyBefore.includes(fault) && !isUnfinished(fault))
  return [
    ...(text === undefined ? ['技能输出目录中没有 SKILL.md 文件（模型可能未调用保存工具完成写入）'] : []),
    ...(text === undefined || parseSkillFrontmatter(text)
      ? []
      : ['SKILL.md 的 frontmatter 不符合规范（缺少 name/description，或 name 含非法字符）']),
    ...(missing.length > 0 ? [`SKILL.md 提到的脚本没有写出：${missing.join('、')}`] : []),
    ...(faulty.length > 0 ? [`脚本有语法错误，无法运行：${faulty.join('、')}`] : []),
    ...(shortenedFiles.size > 0 ? [`以下文件省略了部分内容，没有保存：${[...shortenedFiles].join('、')}`] : []),
  ]
}

export const totalOf = ({ tokens }: SkillDevSession): SkillDevTokens => ({
  ...tokens,
  total: tokens.input + tokens.output,
})

/**
 * Reads the folder anew instead of relying on what the model said. Any shortcoming makes `ok`
 * false and takes the place of the success message.
 */
export async function validate(session: SkillDevSession): Promise<SkillDevResult> {
  const { dir, wantName, said } = session
  const files = await listFilesRecursive(session)
  const ownFiles = files.filter(({ isOther }) => !isOther)
  // Without valid front matter the name falls back to the wanted one and the description to an
  // empty string.
  const head = parseSkillFrontmatter((await readSkillText(dir)) ?? '')
  // Counted by folder, not by ending: any file of the skill's below "scripts/" is one, also a
  // resource.
  const scripts = ownFiles.filter(({ path }) => path.startsWith('scripts/'))
  const problems = await shortcomingsOf(session)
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
      `技能包生成完成：共 ${ownFiles.length} 个文件${withScripts}。点击下方「安装到技能列表」即可登记并体检。`,
    notes: [
      ...(head && wantName && head.name !== wantName ? [otherName(head.name, wantName)] : []),
      ...(problems.length > 0 && said ? [`模型最后说：${truncate(said, 400)}`] : []),
    ],
  }
}

/**
 * Only a note: a differing name leaves `ok` as it is.
 */
const otherName = (name: string, wanted: string): string =>
  `提示：模型生成的技能名为「${name}」，与您填写的期望名「${wanted}」不一致（安装将以生成文件的 frontmatter name 为准）。`
