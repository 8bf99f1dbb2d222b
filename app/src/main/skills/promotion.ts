/** One of the user's skills becomes a system skill, perhaps under another name. */
import { readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isSkillName } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { samePath } from '../../system/paths'
import { replaceFiles } from '../../system/whole-files'
import { SKILL_FILE } from './folders'
import { updateFrontMatter } from './front-matter'
import type { InstallContext } from './install'
import { changeOwners } from './owners'
import type { SkillPlaces } from './places'

type Stock = Pick<InstallContext, 'places' | 'records'>

export interface PromotionParams {
  name?: string
  newName?: string
  newDescription?: string
}

/** Brings everything that knows the skill by its name to the new one. */
export type FollowRename = (from: string, to: string) => void

/**
 * Validates first, then renames the folder, rewrites SKILL.md and updates the records. With an
 * unchanged name, only the text and the list of custom system skills are touched. An error is
 * thrown on after the catch has undone its steps in turn.
 */
export function promote(
  { places, records }: Stock,
  protectedSkills: ReadonlySet<string>,
  params: PromotionParams,
  follow: FollowRename,
): void {
  const { from, to, folder } = checked(places, protectedSkills, params)
  const renamed = join(dirname(folder), to)
  // The lists as they were. The catch compares them by identity to see which were saved, so they
  // must be replaced, not changed in place.
  const { customSystem, registry } = records
  let hasFollowed = false
  // The folder first: when a program holds it open, nothing has changed yet.
  if (to !== from) renameSync(folder, renamed)
  try {
    const file = join(renamed, SKILL_FILE)
    const text = updateFrontMatter(decodeText(readFileSync(file)), to, params.newDescription ?? '')
    replaceFiles(new Map([[file, text]]), () => {
      // Both names are removed before the new one is appended, so it can't appear twice: a to c
      // turns [a, b] into [b, c].
      records.saveCustomSystem([...customSystem.filter(other => other !== from && other !== to), to])
      if (to === from) return
      renameRecord({ places, records }, from, to)
      // Set before the call, so that a follow that fails halfway is also reversed.
      hasFollowed = true
      follow(from, to)
    })
  } catch (error) {
    if (to !== from) renameSync(renamed, folder)
    if (hasFollowed) follow(to, from)
    if (records.registry !== registry) records.saveRegistry(registry)
    if (records.customSystem !== customSystem) records.saveCustomSystem(customSystem)
    throw error
  }
}

function checked(
  places: SkillPlaces,
  protectedSkills: ReadonlySet<string>,
  { name = '', newName = '' }: PromotionParams,
): { from: string; to: string; folder: string } {
  const from = name.trim()
  const to = newName.trim()
  if (!from) throw new Error('请选择要设为系统技能的技能')
  if (!to) throw new Error('技能名称不能为空')
  if (!isSkillName(to)) throw new Error('技能名称仅允许小写字母/数字/连字符（如 my-skill）')
  if (protectedSkills.has(from)) {
    throw new Error('系统内置技能不可改名（仅用户上传/创建的技能可设为自定义系统技能）')
  }
  const folder = places.folderOf(from)
  // The skill's own folder is no rival, even if the new name leads to it too, as Report and report
  // do on a disk that ignores case.
  const others = places.copiesOf(to).filter(copy => !samePath(copy, folder ?? ''))
  if (to !== from && others.length > 0) throw new Error(`技能名「${to}」已存在，请更换`)
  if (!folder) throw new Error('技能不存在或已被删除')
  return { from, to, folder }
}

/** Under another name it is still the same skill, so its agents keep it. */
function renameRecord({ places, records }: Stock, from: string, to: string): void {
  // An older record under the new name goes first, or two would bear it: renaming a to b in [a, b]
  // leaves one b, with a's data.
  const others = records.registry.filter(({ name }) => name !== to)
  records.saveRegistry(others.map(skill => (skill.name === from ? { ...skill, name: to } : skill)))
  // The names must differ here: with equal ones, the delete would remove the owner just set.
  changeOwners(places.enabledDir(), owners => {
    const owner = owners.get(from)
    if (owner) owners.set(to, owner)
    owners.delete(from)
  })
}
