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
 * Without its "not", a rule says the opposite. In doubt a relation counts as denied: then it stays in the sentence's own
 * words, and whoever reviews it sees both.
 */
const DENIAL =
  /[不非未无没勿免禁拒缺]|除外|除了|排除|解除|例外|违反|违背|取消|撤销|终止|中止|停止|废止|作废|失效|失去|丧失/
/** Words that deny nothing, though they look like it. */
const NO_DENIAL =
  /[不无]论|不[仅但断同久良锈]|不动产|不可抗力|未[来尽注]|未成年|无[损缝锡线机形菌]|无人机|无障碍|非[标常洲]|非机动|非金属|免[费税疫]|禁区|缺陷/g

export const denies = (text: string): boolean => DENIAL.test(text.replace(NO_DENIAL, ''))

/** What ends a part of a sentence that only says when, or of what: "停止作业后", "未验收的". */
const BORDER = new RegExp(
  [
    '(?<![随先最今售提目当])(?:后(?!续|期|方|台|勤)|前(?!期|方|提|置|往))',
    '(?<![小同及临随按平暂定实])时(?!间|刻|效|长|段)',
    '时间|期间|阶段|过程中|之日起|[情况形条件]下|的话',
    `的(?=${[...ALIAS_MAP.keys()].join('|')})`,
  ].join('|'),
  'g',
)
/** "不得在验收前使用" forbids the use all the same. */
const FORBIDS_BEHIND = /(?:[不未勿][得能准许可应宜]?|禁止)[在于]/
const BY_WHOM = new RegExp(`(?:(?:[不非未无勿]${MAY}(?:再|是|必|须|需要?)?|禁止))?[由归]$`)

/** Of the words that lead to an object, those that say how it is related: what they deny is the relation. */
export function relatingPart(words: string): string {
  const border = [...words.matchAll(BORDER)].findLast(({ index }) => !FORBIDS_BEHIND.test(words.slice(0, index)))
  const rest = border ? words.slice(border.index + border[0].length) : words
  return (!FORBIDS_BEHIND.test(rest) && BY_WHOM.exec(rest)?.[0]) || rest
}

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
function relationIn(name: unknown) {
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
