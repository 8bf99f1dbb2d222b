/**
 * A text may deny the relation that a model has found in it: "不得位于" isn't "所在部位". The model is asked to quote it.
 * Where it doesn't, though the words around the object forbid something, it is asked once more. In doubt those words are
 * stored: whoever reviews them sees the sentence too.
 */

import { choiceIn, YES_OR_NO } from '../../../../system/choices'
import { type JsonObject, readObject } from '../../../../system/model-replies'
import { forbids, limitIn, relationIn } from './dictionary'
import { bare, type Evidence } from './evidence'

const PAUSE = /[，,；;。！？]/

export interface Said {
  relation: string
  /** What holds if the text denies nothing, where the model has quoted no denial. */
  unless?: string
  /** The text says it of the object: "顺丰快递不负责偏远地区" has no "责任单位", and is about 顺丰快递. */
  isTurned?: boolean
}

/** What is stored for a standard relation. `told` is the model's quotation of a denial. */
export function relationAsSaid(
  relation: string,
  told: unknown,
  { between, after, around, behindObject = '' }: Evidence = { between: '', after: '', around: '', sentence: '' },
): Said {
  const leading = between.split(PAUSE).at(-1)!
  const quoted = quotedFrom(around, told)
  // Models take one limit for the other, and "不得超过" for a denial.
  const limit = /^最[大小]限值$/.test(relation) && limitIn(quoted || leading)
  if (limit) return { relation: limit }
  // That one denies by itself.
  if (relation === '违反条款') return { relation }
  if (quoted) return { relation: quoted, isTurned: behindObject.includes(bare(quoted)) }
  const denial = denialIn(leading, after.split(PAUSE)[0])
  if (!denial) return { relation }
  const isTurned = denial === `…${behindObject}`
  return { relation: isTurned ? behindObject : denial, unless: relation, isTurned }
}

/** Empty for what the text doesn't have: many a model writes "无", "none" or false where there is no denial. */
function quotedFrom(text: string, told: unknown): string {
  const words = typeof told === 'string' ? told.trim() : ''
  // "No" stands in "Leeds Northern", too.
  const isNone = /^(?:no|not|none|false|n\/a)\W*$/i.test(words)
  return !isNone && bare(words).length > 1 && words.split('…').every(part => text.includes(bare(part))) ? words : ''
}

/** Of the words before the object, and behind it. */
function denialIn(leading: string, behind = ''): string {
  const isBehind = /^等?(?:除外|例外)/.test(behind)
  if (!forbids(leading) && !isBehind) return ''
  const named = relationIn(leading)
  if (named?.isDenied) return named.words
  return behind ? `${leading}…${behind}` : leading
}

interface Doubtful {
  s: string
  p: string
  o: string
  lit: string
  sentence?: string
  unless?: string
  isTurned?: boolean
}

const turn = (row: Doubtful): void => void Object.assign(row, { s: row.o, o: row.s, isTurned: false })

export const doubtsRequest = (rows: readonly Doubtful[]): string =>
  [
    '下面每一条都有原文和从中得出的关系。请逐条判断：原文是不是否定、免除或排除了这个关系？',
    ...rows.map(
      ({ s, o, lit, sentence, unless, isTurned }, index) =>
        `${index + 1}. 原文：${sentence}\n关系：${isTurned ? o : s}｜${unless}｜${isTurned ? s : o || lit}`,
    ),
    '只输出一个 JSON 对象，键是编号，值是“是”（否定了）或“否”（没有否定），例如 {"1":"否"}。',
  ].join('\n')

/** Where the answer isn't clear, what the text says stays. */
export function settleDoubts(rows: readonly Doubtful[], answer: string): void {
  const reply: JsonObject = readObject(answer, 'last').object ?? {}
  for (const [index, row] of rows.entries()) {
    if (choiceIn(reply[index + 1], YES_OR_NO) !== 'no' || !row.unless) continue
    row.p = row.unless
    if (row.isTurned) turn(row)
  }
}
