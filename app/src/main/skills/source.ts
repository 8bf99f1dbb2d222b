/**
 * What a skill is installed from: a folder, a zip file with one in it, or a single Markdown file. Everything is made
 * ready in a folder aside, so that the installed skills are only touched once nothing can be missing any more.
 */
import { copyFile, cp, mkdtemp, readFile, readlink, realpath, rm, stat, symlink } from 'node:fs/promises'
import { basename, dirname, extname, join, relative, resolve, sep } from 'node:path'
import { isSkillName } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { namesIn, statOf } from '../../system/lenient-files'
import { isBelow } from '../../system/paths'
import { requireAnswer } from '../../system/silent-disks'
import { ensureDir, errorText } from '../../system/util'
import { isPlainText } from '../documents/file-kinds'
import { extractZip, findSkillFolders } from './archive'
import { SKILL_FILE, SKIPPED_NAMES } from './folders'
import { claimsOf, type FrontMatter, parseSkillFrontmatter } from './front-matter'
import { holdsAny, isAmong } from './own-files'

export interface SkillSource {
  kind: 'folder' | 'file' | 'archive'
  /** The folder that holds the `SKILL.md` or the single file; for archives, where it was unpacked. */
  folder: string
  text: string
  /** What lies beside the skill and stays out: other skills in an archive, other files in a folder of the user's. */
  others: string[]
  /** The entries of the folder that are the skill's, when not all are. */
  own?: ReadonlySet<string>
}

/** Temporary folders of one install. */
export class Stage {
  private readonly _folders: string[] = []

  constructor(private readonly _root: string) {}

  async newFolder(label: string): Promise<string> {
    const folder = await mkdtemp(join(ensureDir(this._root), `${label}-${Date.now()}-`))
    this._folders.push(folder)
    return folder
  }

  async clear(): Promise<void> {
    // What another program still holds open stays until somebody deletes it.
    await Promise.allSettled(this._folders.map(folder => rm(folder, { recursive: true, force: true })))
  }
}

/** Of a folder in which a skill was developed, `own` names what belongs to it. */
export async function openSource(path: string, stage: Stage, own?: readonly string[]): Promise<SkillSource> {
  await requireAnswer(path)
  if (extname(path).toLowerCase() === '.zip') return openArchive(path, stage)
  const status = await stat(path).catch(() => {
    throw new Error(`文件不存在：${path}`)
  })
  if (status.isDirectory()) return { ...(await openFolder(path, 'folder')), ...(own && (await partOf(path, own))) }
  if (!isPlainText(path)) throw new Error('技能文件需为 Markdown（.md）格式')
  return { kind: 'file', folder: dirname(path), text: decodeText(await readFile(path)), others: [] }
}

async function partOf(folder: string, entries: readonly string[]): Promise<Pick<SkillSource, 'own' | 'others'>> {
  const own = new Set([SKILL_FILE, ...entries])
  const names = (await namesIn(folder)).filter(name => !SKIPPED_NAMES.has(name))
  return { own, others: names.filter(name => !own.has(name) && !holdsAny(own, name)) }
}

async function openArchive(path: string, stage: Stage): Promise<SkillSource> {
  if (!(await statOf(path))) throw new Error(`压缩包不存在：${path}`)
  try {
    const unpacked = await stage.newFolder('unzip')
    await extractZip(path, unpacked)
    const [folder, ...others] = await findSkillFolders(unpacked)
    if (!folder) throw new Error(`压缩包内未找到 ${SKILL_FILE}`)
    const source = await openFolder(folder, 'archive')
    return { ...source, others: await namesOfOthers(source, others) }
  } catch (error) {
    throw new Error(
      `压缩包解压失败：${errorText(error)}（请先把压缩包手动解压成文件夹，再选择里面的 SKILL.md 或整个技能文件夹上传）`,
    )
  }
}

async function namesOfOthers({ folder, text }: SkillSource, others: string[]): Promise<string[]> {
  const names = new Set<string>()
  for (const other of others) {
    const said = decodeText(await readFile(join(other, SKILL_FILE)))
    // A skill may bring templates for others, which are none themselves.
    if (parseSkillFrontmatter(said) || !isBelow(folder, other)) names.add(claimsOf(said).name || basename(other))
  }
  // Some repositories keep a copy for each of several tools.
  names.delete(claimsOf(text).name ?? '')
  return [...names]
}

async function openFolder(folder: string, kind: 'folder' | 'archive'): Promise<SkillSource> {
  const file = join(folder, SKILL_FILE)
  if (!(await statOf(file))) {
    throw new Error(
      `所选目录「${basename(folder)}」内未找到 SKILL.md。请选择「直接包含 SKILL.md 的那一层文件夹」（打开后应能看到 SKILL.md 与 skills 等子目录），不要选它的上一级或下一级。`,
    )
  }
  return { kind, folder, text: decodeText(await readFile(file)), others: [] }
}

/** A folder that can be moved to where the skill will live. */
export async function stageSkill(
  path: string,
  { kind, folder, own }: SkillSource,
  name: string,
  stage: Stage,
): Promise<string> {
  if (kind === 'archive') return folder
  const copy = await stage.newFolder(name)
  // The folder itself may be a link.
  if (kind === 'folder') await copyFolder(await realpath(folder), copy, own)
  else await copyFile(path, join(copy, SKILL_FILE))
  return copy
}

/** Links stay links. One that leads out of the folder names its whole way, or it would lead nowhere from the copy. */
async function copyFolder(folder: string, copy: string, own?: ReadonlySet<string>): Promise<void> {
  const filter = async (from: string, to: string) => {
    const path = relative(folder, from).replaceAll(sep, '/')
    if (own && path && !isAmong(own, path) && !holdsAny(own, path)) return false
    const way = await readlink(from).catch(() => '')
    const target = resolve(dirname(from), way)
    if (!way || isBelow(folder, target)) return true
    await symlink(target, to)
    return false
  }
  await cp(folder, copy, { recursive: true, verbatimSymlinks: true, filter })
}

export function requireFrontMatter(text: string): FrontMatter {
  const head = parseSkillFrontmatter(text)
  if (head) return head
  const { name } = claimsOf(text)
  const hint = !name
    ? '当前未检测到 name 字段'
    : isSkillName(name)
      ? `当前检测到的 name 是「${name}」，未检测到 description 字段`
      : `当前检测到的 name 是「${name}」，不符合规则（name 只允许小写字母/数字/连字符，例如 blender-skills）`
  throw new Error(`技能文件缺少合法的 YAML frontmatter（必须包含 name 与 description）。${hint}`)
}
