/*
 * Answers requests about installed skills, skills in development and the picking of skill sources.
 * Most handlers pass their arguments on to one service. Removing and renaming reach further,
 * because flows, tool nodes and settings refer to a skill by its name and have to be told. The two
 * pickers differ from the rest in that they use the desktop, with defaults for whatever the page
 * leaves out.
 */
import type { SkillDevParams } from '../../shared/skills/development'
import type { DialogFilter } from '../../shell/contract'
import type { Services } from '../services'
import type { UploadParams } from '../skills'
import type { PromotionParams } from '../skills/promotion'
import { type Desktop, type PickOptions, pickPaths } from './desktop'

const SKILL_FILTERS: DialogFilter[] = [{ name: '技能文件/压缩包', extensions: ['md', 'markdown', 'txt', 'zip'] }]

export const skillRequests = (
  {
    skills,
    skillDev,
    skillTools,
    flows,
    settings,
  }: Pick<Services, 'skills' | 'skillDev' | 'skillTools' | 'flows' | 'settings'>,
  desktop: Desktop,
) => ({
  skillList: () => skills.list(),
  skillAwaited: () => skills.awaited(),
  skillSyncSystem: () => skills.syncSystemSkills(),
  skillUpload: (upload: UploadParams) => skills.upload(upload),
  skillBatchUpload: (upload: UploadParams) => skills.batchUpload(upload),
  skillToggle: (id: string) => skills.toggle(id),
  skillRemove: (id: string) => {
    // The name has to be read before the removal, since the request brings only the id and the
    // flows know the skill by name.
    const name = skills.list().find(skill => skill.id === id)?.name
    const left = skills.remove(id)
    // Without a second name the flows learn that the skill is gone, not renamed. An id that isn't
    // in the list gives no name, and the flows are left alone.
    if (name) flows.followSkillRename(name)
    return left
  },
  /** Tools, flows and local commands know a skill by its name. Left behind, they would stop working without a word. */
  skillPromoteSystem: (promotion: PromotionParams = {}) =>
    skills.promoteToSystemSkill(promotion, (from, to) => {
      // Runs inside the promotion, with the old and new name that it reports. The settings also
      // get both skill folders, because their entries hold the paths of scripts and not just the
      // skill's name.
      skillTools.followRename(from, to)
      flows.followSkillRename(from, to)
      settings.followSkillRename(from, to, [skills.dshSkillsDir(), skills.disabledDir()])
    }),
  skillUpdateRemark: (id: string, remark: string) => skills.updateRemark(id, remark),
  skillPrograms: (name: string) => skills.listPrograms(name),

  skillDevStart: (params: SkillDevParams) => skillDev.start(params),
  skillDevStop: (sessionId: string) => skillDev.stop(sessionId),
  skillDevList: () => skillDev.list(),
  skillDevWaiting: () => skills.developed.waiting(),
  skillDevForget: (dir: string) => skills.developed.forget(dir),

  // An empty title falls back to the default text, but an empty list of filters is kept as it is:
  // only missing filters are replaced.
  pickSkillSource: ({ title, filters }: PickOptions = {}) =>
    pickPaths(desktop, {
      title: title || '选择技能：可直接选 .zip 压缩包，或选 SKILL.md 文件，或选整个技能文件夹',
      choose: 'either',
      filters: filters ?? SKILL_FILTERS,
    }),
  pickSkillSources: ({ title, filters }: PickOptions = {}) =>
    pickPaths(desktop, {
      title: title || '批量选择技能：可多选 .zip 压缩包、SKILL.md 文件或整个技能文件夹',
      choose: 'either',
      several: true,
      filters: filters ?? SKILL_FILTERS,
    }),
})
