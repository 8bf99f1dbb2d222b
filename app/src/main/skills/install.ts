/**
 * Installing a skill of the user's own.
 */
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { NAME_CLASH, type SkillHealthReport, type SkillInstallResult } from '../../shared/skills'
import type { Emit } from '../../system/common'
import { isBelow, samePath } from '../../system/paths'
import { requireAnswer } from '../../system/silent-disks'
import { errorText } from '../../system/util'
import type { DevelopedSkills } from './developed'
import { moveFolder, replaceSkill } from './folders'
import type { FrontMatter } from './front-matter'
import { checkHealth, mentionedScripts } from './health'
import { changeOwners } from './owners'
import type { SkillPlaces } from './places'
import type { SkillRecords } from './records'
import { newSkill } from './registry'
import { openSource, requireFrontMatter, type SkillSource, Stage, stageSkill } from './source'

export interface InstallContext {
  places: SkillPlaces
  records: SkillRecords
  developed: DevelopedSkills
  emit: Emit
  /** Set by the first install: what earlier ones have left behind that ended with the platform. */
  leftoversGone?: Promise<void>
}

/** All that takes time happens aside; then the new skill takes its place in one go. */
export async function installSkill(
  context: InstallContext,
  path: string,
  overwrite: boolean,
): Promise<SkillInstallResult> {
  const { places, developed } = context
  context.leftoversGone ??= rm(places.stageDir(), { recursive: true, force: true }).catch(() => {})
  await context.leftoversGone
  const stage = new Stage(places.stageDir())
  let name = basename(path)
  try {
    await requireAnswer(places.enabledDir())
    const source = await openSource(path, stage, developed.in(path)?.own)
    const head = requireFrontMatter(source.text)
    name = head.name
    refuseClash(places, name, source, overwrite)
    const staged = await prepare(places, path, name, source, stage)
    // Asked again: other requests were answered in the meantime.
    refuseClash(places, name, source, overwrite)
    const backup = putInPlace(context, staged, head)
    developed.markInstalled(path)
    const notice = source.others.length > 0 ? leftOut(name, source) : undefined
    tellPage(context, name, source, { backup, notice })
    return { name, ok: true, error: '', notice }
  } catch (error) {
    const failure = { ok: false, error: errorText(error) || '技能安装失败' }
    if (error instanceof NameClash) return { ...failure, name, code: NAME_CLASH }
    // The file system's words speak of the source, not of the skill.
    return { ...failure, name: (error as NodeJS.ErrnoException).code ? basename(path) : name }
  } finally {
    await stage.clear()
  }
}

class NameClash extends Error {}

function refuseClash(places: SkillPlaces, name: string, { kind, folder }: SkillSource, overwrite: boolean): void {
  if (kind !== 'archive' && places.of(name).some(place => samePath(place, folder))) {
    throw new Error(`技能「${name}」的来源就是本机技能目录，无需再次上传`)
  }
  if (overwrite || places.copiesOf(name).length === 0) return
  throw new NameClash(
    places.isShipped(name)
      ? `技能「${name}」与系统内置技能同名，请更换技能名称后再上传`
      : `技能「${name}」已存在（同名冲突），可勾选「覆盖安装」后重新上传`,
  )
}

async function prepare(
  places: SkillPlaces,
  path: string,
  name: string,
  source: SkillSource,
  stage: Stage,
): Promise<string> {
  try {
    return await stageSkill(path, source, name, stage)
  } catch (error) {
    if (source.kind !== 'folder' || !isBelow(places.enabledDir(), source.folder)) throw error
    throw new Error(
      `技能「${name}」位于技能目录内部且无法复制到临时目录：${errorText(error)}。请先把该文件夹移动到桌面或其它普通位置，再重新上传。`,
    )
  }
}

/** Answers where the old version went, if there was one. */
function putInPlace(
  { places, records }: InstallContext,
  staged: string,
  { name, description }: FrontMatter,
): string | undefined {
  const { scope } = records
  const [target] = places.of(name)
  const copies = places.copiesOf(name)
  const isShipped = places.isShipped(name)
  const register = () => {
    const { id, remark, createdAt, ...fresh } = newSkill(name, scope, isShipped)
    records.put({ id, remark, createdAt, ...records.named(name), ...fresh, description })
    // The user's own version must not be replaced by the shipped one.
    if (isShipped && copies.length > 0) records.markDeleted(name)
    records.becomesUsers(name)
    changeOwners(places.enabledDir(), owners => owners.set(name, scope))
  }
  return replaceSkill(copies, places.backupOf(name), target, folder => moveFolder(staged, folder), register)
}

function tellPage(
  { places, emit }: InstallContext,
  name: string,
  { kind, text }: SkillSource,
  { backup, notice }: { backup?: string; notice?: string },
): void {
  if (notice) emit('skillWarning', { name, message: notice })
  const scripts = kind === 'file' ? mentionedScripts(text) : []
  if (scripts.length > 0) {
    const message = `技能「${name}」的说明中引用了脚本文件（${scripts.slice(0, 3).join('、')} 等），但本次仅上传了 SKILL.md，脚本未随技能复制到本机。执行该技能时模型将无法找到脚本，生成文件类技能建议上传整个技能文件夹（含 SKILL.md 与 scripts 等资源）。`
    emit('skillWarning', { name, message })
  }
  if (backup) {
    const message = `技能「${name}」为覆盖安装：原有旧版本已备份到 ${backup}（如需还原，把该目录拷回技能目录即可），本次上传的新版本已生效。`
    emit('skillWarning', { name, message })
  }
  // It takes a while and changes nothing, so the installation doesn't wait for it.
  void checkHealth(name, places.of(name)[0])
    .catch((error: Error) => failedReport(name, error))
    .then(report => emit('skillReport', report))
}

const leftOut = (name: string, { kind, others }: SkillSource): string =>
  kind === 'archive'
    ? `压缩包内有多个技能，本次只安装了「${name}」，未安装：${others.join('、')}。如需安装，请先解压，再用「批量上传」选择它们的文件夹。`
    : `文件夹内不属于技能「${name}」的文件没有随它安装：${others.join('、')}。如需随技能使用，请放进它的 scripts 文件夹后重新安装。`

const failedReport = (name: string, error: Error): SkillHealthReport => ({
  name,
  ok: false,
  stage: 'health',
  error: `技能体检失败：${error.message}`,
  structure: [],
  refs: [],
  python: null,
})
