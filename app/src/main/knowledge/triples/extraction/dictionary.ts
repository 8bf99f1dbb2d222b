/** Tells a model the standard relations, and folds what it writes in their place back onto them. */
import type { Relation } from '../../../../shared/knowledge/triples'
import { trimmed } from '../../../../system/util'
import { RELATIONS } from './relations'

const bare = (text: string): string => text.replace(/[\s《》「」"'·、,，。:：;；()（）]/g, '')

const BY_KEY = new Map(RELATIONS.map(relation => [relation.key, relation]))
const ALIAS_MAP = new Map(RELATIONS.flatMap(({ key, aliases }) => [key, ...aliases].map(name => [bare(name), key])))

export const dictInfo = (): Relation[] => structuredClone([...RELATIONS])

/** All of them where none is named. */
export const relationKeys = (enabledKeys?: readonly string[]): string[] =>
  Array.isArray(enabledKeys) && enabledKeys.length > 0 ? enabledKeys.filter(key => BY_KEY.has(key)) : [...BY_KEY.keys()]

export const isLiteralRelation = (key: string): boolean => BY_KEY.get(key)?.lit ?? false

/** The standard relation that a text names, also with a remark around it. Empty where it names none. */
export function normalizePredicate(name: unknown): string {
  const text = bare(trimmed(name))
  const [best] = [...ALIAS_MAP]
    .map(([entry, key]) => ({ key, length: entry.length, place: placeOf(entry, text) }))
    .filter(({ place }) => place >= 0)
    .sort((a, b) => b.length - a.length || a.place - b.place)
  return best?.key ?? ''
}

/** Not where the sign before it turns it round: "不属于" is no "属于", and "最低限值" no upper limit. */
function placeOf(entry: string, text: string): number {
  const opposites = entry === '限值' ? '不非未无低' : '不非未无'
  let place = text.indexOf(entry)
  while (place > 0 && opposites.includes(text.charAt(place - 1))) place = text.indexOf(entry, place + 1)
  return place
}

export function dictPrompt(enabledKeys?: readonly string[]): string {
  const keys = relationKeys(enabledKeys)
  return RELATIONS.filter(({ key }) => keys.includes(key))
    .map(({ key, lit, desc, example }, index) => {
      const mark = lit ? '（宾语是数值/条款号等文字值）' : ''
      return `${index + 1}. ${key}${mark}：${desc}。示例：${example.join('｜')}`
    })
    .join('\n')
}
