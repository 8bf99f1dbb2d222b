/** Finding entities and triples by a keyword. */
import type { EntityView, TripleView } from '../../../../shared/knowledge/triples'
import type { TavrinKb } from './base'
import { bounded, type Entity, type Input, normKey, type Triple } from './records'

let collator: Intl.Collator | undefined

/** A whole search has no limit but the one that is given. */
type Limit = Input<'limit'> & { isWhole?: boolean }

const limitOf = ({ limit, isWhole }: Limit, initial: number): number =>
  isWhole ? Number(limit) || Number.POSITIVE_INFINITY : bounded(limit, 1, 500, initial)

/** The best match first; of equally good ones the better connected. */
export function searchEntities(kb: TavrinKb, query: unknown, options: Limit & Input<'type'> = {}): EntityView[] {
  const keyword = normKey(query)
  const type = normKey(options.type)
  const rows: { entity: Entity; score: number }[] = []
  for (const entity of kb.entities) {
    if (type && normKey(entity.type) !== type) continue
    const score = keyword ? scoreOf(entity, keyword) : 0
    if (score || !keyword) rows.push({ entity, score: score + Math.min(10, kb.degreeOf(entity.id)) })
  }
  collator ??= new Intl.Collator('zh')
  const { compare } = collator
  const limit = limitOf(options, 50)
  // Comparing names is slow, so only those that can still be among the first are compared.
  const least = Int32Array.from(rows, ({ score }) => score).sort()[rows.length - Math.ceil(limit)] ?? 0
  return rows
    .filter(({ score }) => score >= least)
    .sort((a, b) => b.score - a.score || compare(a.entity.name, b.entity.name))
    .slice(0, limit)
    .map(({ entity }) => kb.entityView(entity))
}

function scoreOf({ name, aliases, desc, props, type }: Entity, keyword: string): number {
  const holds = (text: unknown) => Boolean(text) && normKey(text).includes(keyword)
  const key = normKey(name)
  if (key === keyword) return 100
  if (key.startsWith(keyword)) return 80
  if (key.includes(keyword)) return 60
  if (aliases?.some(holds)) return 55
  if (holds(desc)) return 30
  if (Object.values(props ?? {}).some(holds)) return 25
  return holds(type) ? 15 : 0
}

/** The heaviest first, then the oldest. */
export function searchTriples(kb: TavrinKb, query: unknown, options: Limit = {}): TripleView[] {
  const keyword = normKey(query)
  const nameOf = (id: string) => kb.entityById(id)?.name
  const matches = ({ s, p, o, lit, source, note }: Triple) => {
    const fields = [nameOf(s), p, o ? nameOf(o) : lit, source, note]
    // Only a keyword with a blank in it can tell how the fields are spaced.
    const text = keyword.includes(' ') ? fields.map(normKey).join(' ') : fields.join(' ').toLowerCase()
    return text.includes(keyword)
  }
  return (keyword ? kb.triples.filter(matches) : [...kb.triples])
    .sort((a, b) => (b.weight || 1) - (a.weight || 1) || (a.createdAt || 0) - (b.createdAt || 0))
    .slice(0, limitOf(options, 100))
    .map(triple => kb.tripleView(triple))
}

export function entityDetail(kb: TavrinKb, reference: unknown) {
  const entity = kb.requireEntity(reference)
  const at = (end: 's' | 'o') => kb.triples.filter(triple => triple[end] === entity.id).map(each => kb.tripleView(each))
  return { entity: kb.entityView(entity), out: at('s'), in: at('o') }
}
