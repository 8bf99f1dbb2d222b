/** Whether a step collects pictures or inserts them is told by its name and by those of its skills. */
import type { Skills } from '../dependencies'

export type PictureRole = 'collect' | 'insert'

const COLLECTS =
  /归集图片|收集图片|图片(?:处理|归集|收集|检索|搜索|管理|智能|整理|采集|下载|导出|获取|素材|准备|识别归集)/

export function pictureRoleOf(
  skills: Pick<Skills, 'list'>,
  name: string,
  skillIds: readonly string[],
): PictureRole | null {
  const bound = skillIds.length > 0 ? skills.list().filter(({ id }) => skillIds.includes(id)) : []
  const text = [name, ...bound.map(skill => skill.name)].join(' ')
  if (/插入|编排|插图|图片到word/i.test(text) && /图|word|image/i.test(text)) return 'insert'
  return COLLECTS.test(text) ? 'collect' : null
}
