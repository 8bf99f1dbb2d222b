/** Finding the tool and the parameter that a model means, when it doesn't quite write their names. */
import type { ToolParam, ToolView } from '../../../shared/tools'
import { cutTo } from '../text'

export interface FoundTool {
  tool: ToolView
  how: string
  /** Where the name is only similar. */
  score?: number
}

/**
 * Cuts a text into pairs of neighbouring characters: "归档合同" gives "归档", "档合" and "合同". A text of
 * one character gives none.
 */
function bigramsOf(text: string): string[] {
  const plain = text.toLowerCase().replace(/[^\w\u4e00-\u9fa5]/g, '')
  // What the pattern has left takes one UTF-16 unit per character, so `plain[index]` is the
  // character just before `second`. A wider pattern could break that.
  return [...plain.slice(1)].map((second, index) => plain[index] + second)
}

/** How much of the one text is found in the other, from 0 to 1. */
function overlap(one: string, other: string): number {
  const wanted = bigramsOf(one)
  const there = new Set(bigramsOf(other))
  // The share is of the first text's pairs, so swapping the two changes the result. "归档合同" finds
  // one of its three in "删除合同", about 0.33. Dividing by 1 when there are no pairs gives 0 instead
  // of NaN.
  return wanted.filter(bigram => there.has(bigram)).length / (wanted.length || 1)
}

const isSame = (name: string | undefined, wanted: string) => name?.toLowerCase() === wanted.toLowerCase()
/** Models put names in quotation marks, or an "@" before them. */
const withoutMarks = (said: string): string =>
  said.replace(/^[@\s「『【《“"'`]+|(?<![\s」』】》”"'`])[\s」』】》”"'`]+$/g, '')
/**
 * Every text includes the empty one, so without the first check a nameless tool would match
 * whatever is asked for.
 */
const eitherHolds = (name: string, wanted: string) => name !== '' && (name.includes(wanted) || wanted.includes(name))

/** Of equal ones the earlier. */
const best = <Item>(items: readonly Item[], least: number, scoreOf: (item: Item) => number) =>
  items
    .map(item => ({ item, score: scoreOf(item) }))
    .filter(({ score }) => score >= least)
    .sort((one, other) => other.score - one.score)[0]

/**
 * The order counts: a function name found in any tool wins over an id, and an id over a display
 * name.
 */
const EXACT = [
  ['fnName', 'fn 名一致'],
  ['id', 'id 一致'],
  ['name', '名称一致'],
] as const

export function namedTool(tools: readonly ToolView[], said: unknown): FoundTool | undefined {
  const wanted = cutTo(said, 120)
  if (!wanted) return undefined
  // The text as written goes first, so marks that really belong to a name still match.
  for (const meant of [wanted, withoutMarks(wanted)]) {
    for (const [field, how] of EXACT) {
      const tool = tools.find(each => isSame(each[field], meant))
      if (tool) return { tool, how }
    }
  }
  return undefined
}

export function similarTool(tools: readonly ToolView[], said: unknown): FoundTool | undefined {
  const wanted = cutTo(said, 120)
  if (!wanted) return undefined
  const similar = best(tools, 0.34, ({ name, fnName, desc }) => {
    if (eitherHolds(name, wanted)) return 0.9
    if (eitherHolds(fnName.toLowerCase(), wanted.toLowerCase())) return 0.8
    // A description alone reaches 0.6 at most, below both cases above, and passes 0.34 only when
    // it holds about 57% of the wanted pairs.
    return Math.max(overlap(wanted, name), overlap(wanted, fnName), 0.6 * overlap(wanted, desc))
  })
  if (!similar) return undefined
  const score = Number(similar.score.toFixed(2))
  return { tool: similar.item, how: `名称相近 ${score}`, score }
}

export function matchParam({ params }: Pick<ToolView, 'params'>, key: string): ToolParam | undefined {
  const wanted = cutTo(key, 80)
  if (!wanted) return undefined
  const scoreOf = ({ name, desc }: ToolParam) =>
    Math.max(
      eitherHolds(name.toLowerCase(), wanted.toLowerCase()) ? 0.8 : 0,
      overlap(wanted, name),
      0.8 * overlap(wanted, desc),
    )
  // An exact `name` in any parameter wins over an exact `orig`, and both over likeness, which
  // needs 0.5 here. By description alone that takes 62.5% of the pairs, since 0.8 × 0.625 = 0.5.
  return (
    params.find(({ name }) => isSame(name, wanted)) ??
    params.find(({ orig }) => isSame(orig, wanted)) ??
    best(params, 0.5, scoreOf)?.item
  )
}
