/**
 * Whether a step collects pictures or inserts them is told by its name and by those of its skills, and where it finds
 * them by what its services say of themselves. No record knows it: agents and services are the user's own. In doubt a
 * step is like any other, since one with such a duty fails when no picture comes of it.
 */
import type { HttpServiceRef, Skills } from '../dependencies'

export type PictureRole = 'collect' | 'insert'

const COLLECTS =
  /归集图片|收集图片|图片(?:处理|归集|收集|检索|搜索|管理|智能|整理|采集|下载|导出|获取|素材|准备|识别归集)/

/** The verb stands beside its pictures: who finds faults in photos or writes captions for them is neither. */
const withPictures = (verbs: string): RegExp => {
  const pictures = '(?:pictures?|images?|photos?|photographs?|illustrations?)'
  const verb = `(?:${verbs})\\w*`
  const between = `(?:[\\s-]+(?:and|or|for|the|all|any|some|site|stock|suitable|matching|relevant|${verb}))*[\\s-]+`
  return new RegExp(`\\b${verb}${between}${pictures}\\b|\\b${pictures}[\\s-]+${verb}`, 'i')
}
const ENGLISH_INSERTS = withPictures('insert|embed|plac|put|add')
const ENGLISH_COLLECTS = withPictures(
  'collect|gather|fetch|find|search|retriev|download|get|export|select|prepar|process|organi[sz]|manag',
)

export function pictureRoleOf(
  skills: Pick<Skills, 'list'>,
  name: string,
  skillIds: readonly string[],
): PictureRole | null {
  const bound = skillIds.length > 0 ? skills.list().filter(({ id }) => skillIds.includes(id)) : []
  const names = [name, ...bound.map(skill => skill.name)]
  const text = names.join(' ')
  if (/插入|编排|插图|图片到word/i.test(text) && /图|word|image/i.test(text)) return 'insert'
  if (names.some(each => ENGLISH_INSERTS.test(each))) return 'insert'
  return COLLECTS.test(text) || names.some(each => ENGLISH_COLLECTS.test(each)) ? 'collect' : null
}

/** A name says more than a list of interfaces: many services can search for something. */
export const pictureServiceOf = (services: readonly HttpServiceRef[]): HttpServiceRef | undefined =>
  services.find(({ name }) => /图片|图库|图像|image|picture|photo/i.test(name)) ??
  services.find(({ endpoints = '' }) => /图片|图库|图像|search|检索/i.test(endpoints))
