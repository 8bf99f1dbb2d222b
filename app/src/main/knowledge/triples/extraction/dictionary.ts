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

/** Limits as rules word them: "不应大于", "至少". */
const LIMITS: [RegExp, string][] = [
  [/不[得应宜可能准]?(?:超过|超出|大于|高于|多于)|至多/, '最大限值'],
  [/不[得应宜可能准]?(?:小于|低于|少于)|至少|最低限值/, '最小限值'],
]

const DENIAL = /[不非未无没勿免禁拒]|除外|除了|排除|解除|例外|违反|违背|取消|撤销|终止/
const NO_DENIAL = /无损|无缝|不锈|非标/g

/** The standard relation that a text names, also with a remark around it, and whether that remark denies it. */
function relationIn(name: unknown) {
  const text = bare(trimmed(name))
  const entries = [...ALIAS_MAP].map(([part, key]) => ({ part, key }))
  const limits = LIMITS.map(([pattern, key]) => ({ part: pattern.exec(text)?.[0] ?? '', key }))
  const [best] = [...entries, ...limits]
    .filter(({ part }) => part && text.includes(part))
    .sort((a, b) => b.part.length - a.part.length || text.indexOf(a.part) - text.indexOf(b.part))
  if (!best) return undefined
  const isDenied = DENIAL.test(text.replace(best.part, '').replace(NO_DENIAL, ''))
  return { key: best.key, isDenied, words: text.slice(0, text.indexOf(best.part) + best.part.length) }
}

/** Empty where the text names none, or denies it: "没有上限" is no upper limit. */
export function normalizePredicate(name: unknown): string {
  const relation = relationIn(name)
  return relation && !relation.isDenied ? relation.key : ''
}

/** The relation that a text names only to deny it, and the words that do so. */
export function deniedRelation(name: unknown): { key: string; words: string } | undefined {
  const relation = relationIn(name)
  return relation?.isDenied ? relation : undefined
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
