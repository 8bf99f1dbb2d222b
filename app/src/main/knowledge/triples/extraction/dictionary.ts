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

const MAY = '(?:得|应当?|宜|可以?|能够?|准|允?许)?'
/** Limits as rules word them: "不应大于", "至少". */
const LIMITS: [RegExp, string][] = [
  [new RegExp(`不${MAY}(?:超过|超出|大于|高于|多于|长于|晚于|迟于)|至多|最多`), '最大限值'],
  [new RegExp(`不${MAY}(?:小于|低于|少于|短于|早于)|至少|最少|最低限值`), '最小限值'],
]

/**
 * Signs that a few words deny something: "不得位于" is no "位于". In doubt they do, and stay as they are written. A longer
 * text is the model's to judge.
 */
const DENIAL = /[不非未无没勿免禁拒]|除外|以外|例外/

export const denies = (text: string): boolean => DENIAL.test(text)

/** Words that forbid or exclude, as rules do. "无害化", "非承重" and "不锈钢" deny nothing. */
const FORBIDS =
  /[不勿](?:得|应|该|准|许|可(?!抗)|能|宜|再|由|以|予|属|在|归|适用|符合|位于|包[括含]|承担|负责)|(?:没有?|未)(?:设在|放在|位于|由)|禁止|严禁|[无不]需|无须|无权|免除|并非|除外|以外|例外/

export const forbids = (text: string): boolean => FORBIDS.test(text)

/** The limit that stands last in a text: "不低于80%且不超过" is an upper one. */
export function limitIn(text: string): string {
  const found = LIMITS.map(([pattern, key]) => ({
    key,
    at: [...text.matchAll(new RegExp(pattern, 'g'))].at(-1)?.index,
  }))
  const [last] = found.filter(({ at }) => at !== undefined).sort((a, b) => b.at! - a.at!)
  return last?.key ?? ''
}

/** The standard relation that a text names, also with a remark around it, and whether that remark denies it. */
export function relationIn(name: unknown) {
  const text = bare(trimmed(name))
  const entries = [...ALIAS_MAP].map(([part, key]) => ({ part, key }))
  const limits = LIMITS.map(([pattern, key]) => ({ part: pattern.exec(text)?.[0] ?? '', key }))
  const [best] = [...entries, ...limits]
    .filter(({ part }) => part && text.includes(part))
    .sort((a, b) => b.part.length - a.part.length || text.indexOf(a.part) - text.indexOf(b.part))
  if (!best) return undefined
  const start = text.slice(0, text.indexOf(best.part))
  const isDenied = denies(text.replace(best.part, ' '))
  // "上限不适用" says so behind.
  return { key: best.key, isDenied, words: denies(start) ? start + best.part : text }
}

/** Empty where the text names none, or denies it: "没有上限" is no upper limit. */
export function normalizePredicate(name: unknown): string {
  const relation = relationIn(name)
  return relation && !relation.isDenied ? relation.key : ''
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
