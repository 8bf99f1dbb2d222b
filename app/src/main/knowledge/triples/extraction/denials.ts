/**
 * A text may deny the relation that a model has found in it: "不得位于" isn't "所在部位". The model is asked to quote it.
 * Where it doesn't, the words around the object tell. In doubt those are stored: whoever reviews them sees the sentence
 * too.
 */
import { denies, limitIn, relationIn } from './dictionary'
import { bare, type Evidence } from './evidence'

const PAUSE = /[，,；;。！？]/

/** What is stored for a standard relation. `told` is the model's quotation of a denial, empty where there is none. */
export function relationAsSaid(
  relation: string,
  told: unknown,
  { between, after, around }: Evidence = { between: '', after: '', around: '', sentence: '' },
): string {
  const leading = between.split(PAUSE).at(-1)!
  const denial = told === '' ? '' : quotedFrom(around, told)
  // Models take one limit for the other, and "不得超过" for a denial.
  const limit = /^最[大小]限值$/.test(relation) && limitIn(denial || leading)
  if (limit) return limit
  // That one denies by itself.
  if (relation === '违反条款') return relation
  return (denial ?? denialIn(leading, after.split(PAUSE)[0])) || relation
}

/** Nothing for what the text doesn't have: many a model writes "无" or "none" where there is no denial. */
function quotedFrom(text: string, told: unknown): string | undefined {
  const words = typeof told === 'string' ? told.trim() : ''
  return bare(words).length > 1 && words.split('…').every(part => text.includes(bare(part))) ? words : undefined
}

/** Of the words before the object, and behind it. */
function denialIn(leading: string, behind = ''): string {
  const named = relationIn(leading)
  if (named?.isDenied) return named.words
  if (!denies(leading) && !/^等?(?:除外|例外)/.test(behind)) return ''
  return behind ? `${leading}…${behind}` : leading
}
