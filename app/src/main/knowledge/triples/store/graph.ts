/** A base as a graph: entities are its nodes, and triples with an object entity its edges. Nothing is changed here. */
import type { EntityView, TripleView } from '../../../../shared/knowledge/triples'
import { trimmed } from '../../../../system/util'
import type { TavrinKb } from './base'
import { append, bounded, type Entity, type Input, normKey, type Triple } from './records'

/**
 * The values arrive unchecked: `neighbors` and `wayOf` put them in range, so form or command-line
 * text can be handed on as it is.
 */
export type NeighborOptions = Input<'depth' | 'direction' | 'limit'> & { predicates?: unknown[] }
export type GraphOptions = Input<'focus' | 'depth' | 'limit'>

/** The edges at each of these entities, in stored order. One pass for each hop costs less than a table of all. */
function edgesAt({ triples }: TavrinKb, ids: string[]): Map<string, Triple[]> {
  const wanted = new Set(ids)
  const edges = new Map<string, Triple[]>()
  for (const triple of triples) {
    // A literal leads to no entity, so such a triple is no edge.
    if (!triple.o) continue
    if (wanted.has(triple.s)) append(edges, triple.s, triple)
    // A triple from an entity to itself is entered once. One between two wanted entities is
    // entered at both.
    if (triple.o !== triple.s && wanted.has(triple.o)) append(edges, triple.o, triple)
  }
  return edges
}

/** Where a triple leads from the entity at one of its ends. Nothing where it isn't to be walked. */
type Way = (triple: Triple, from: string) => string | undefined

/** Walks from one entity to ever farther ones. Each triple comes from both of its ends, `isNew` at the first visit. */
function* walk(kb: TavrinKb, start: string, lastHop: number, way: Way) {
  const seen = new Set([start])
  let frontier = [start]
  for (let depth = 1; depth <= lastHop && frontier.length > 0; depth++) {
    const edges = edgesAt(kb, frontier)
    const next: string[] = []
    for (const id of frontier) {
      for (const triple of edges.get(id) ?? []) {
        const other = way(triple, id)
        if (other === undefined) continue
        // An entity met before is still yielded, so that links between known entities aren't lost,
        // but it doesn't enter the next frontier. That keeps cycles from being walked again.
        const isNew = !seen.has(other)
        if (isNew) next.push(other)
        seen.add(other)
        // The walk pauses here, so a caller that breaks off spares the passes for later hops.
        yield { triple, other, depth, isNew }
      }
    }
    frontier = next
  }
}

/**
 * The same triple can be listed twice, with the depth at which each end was walked: from A, the
 * triple A to B comes at depth 1 and, seen from B, at depth 2.
 */
export function neighbors(kb: TavrinKb, reference: unknown, options: NeighborOptions = {}) {
  const start = kb.requireEntity(reference)
  const limit = bounded(options.limit, 1, 2000, 300)
  const nodes: (EntityView & { depth: number })[] = []
  const links: (TripleView & { depth: number })[] = []
  for (const { triple, other, depth, isNew } of walk(kb, start.id, bounded(options.depth, 1, 4, 1), wayOf(options))) {
    links.push({ ...kb.tripleView(triple), depth })
    // An id that no entity has gives a link but no node.
    const entity = isNew ? kb.entityById(other) : undefined
    if (entity) nodes.push({ ...kb.entityView(entity), depth })
    // Nodes and links count together, without the start. The check follows the adding, so the
    // result may pass the limit by one or two.
    if (nodes.length + links.length > limit) break
  }
  return { start: kb.entityView(start), nodes, links }
}

/**
 * A blank direction means both, while an unknown word opens neither and nothing is walked. Blank
 * predicates are dropped, and an empty set lets all of them through.
 */
function wayOf({ direction: given, predicates: wanted = [] }: NeighborOptions): Way {
  const direction = trimmed(given) || 'both'
  const goesOut = direction === 'out' || direction === 'both'
  const goesIn = direction === 'in' || direction === 'both'
  const predicates = new Set(wanted.map(normKey).filter(Boolean))
  return ({ s, p, o }, from) => {
    if (predicates.size > 0 && !predicates.has(normKey(p))) return undefined
    return goesOut && s === from ? o : goesIn && o === from ? s : undefined
  }
}

export interface Path {
  found: boolean
  nodes: EntityView[]
  /** Each triple in its own direction, which may be against that of the path. */
  path: TripleView[]
  hops?: number
  message?: string
}

/**
 * The walk goes outwards hop by hop and ignores direction, so the triple that first reaches an
 * entity lies on a path with the fewest hops. Among equally short paths the stored order decides.
 */
export function shortestPath(kb: TavrinKb, from: unknown, to: unknown, options: Input<'maxDepth'> = {}): Path {
  const first = kb.requireEntity(from)
  const last = kb.requireEntity(to)
  const maxDepth = bounded(options.maxDepth, 1, 6, 4)
  // Leads from each entity to the triple that first reached it. The null at the start is what ends
  // the way back.
  const reachedBy = new Map<string, Triple | null>([[first.id, null]])
  for (const { triple, other, isNew } of walk(kb, first.id, maxDepth, otherEnd)) {
    if (isNew) reachedBy.set(other, triple)
    // Where both ends are the same entity this holds from the beginning, and the path is empty
    // with 0 hops.
    if (reachedBy.has(last.id)) break
  }
  if (!reachedBy.has(last.id)) {
    const message = `在 ${maxDepth} 跳内未找到「${first.name}」到「${last.name}」的路径`
    return { found: false, path: [], nodes: [], message }
  }
  let id = last.id
  const ids = [id]
  const path: TripleView[] = []
  // Goes back from the end to the start, hence the `unshift`. For D to A over A-B, C-B and C-D it
  // adds A-B, C-B, C-D, and the ids become D, C, B, A.
  for (let triple = reachedBy.get(id); triple; triple = reachedBy.get(id)) {
    path.unshift(kb.tripleView(triple))
    id = otherEnd(triple, id)
    ids.unshift(id)
  }
  const nodes = ids.flatMap(id => kb.entityById(id) ?? []).map(entity => kb.entityView(entity))
  return { found: true, nodes, path, hops: path.length }
}

/**
 * Serves as a `Way` that takes every edge in both directions, and as the step back in
 * `shortestPath`.
 */
const otherEnd = ({ s, o }: Triple, id: string): string => (s === id ? o : s)

export interface Graph {
  nodes: EntityView[]
  /** The object's id stands in `o` around a focus, and in `t` otherwise. */
  links: { id: string; s: string; p: string; o?: string; t?: string; weight: number }[]
  focused: boolean
  /**
   * Counts the whole base, not just the nodes shown. Left out around a focus.
   */
  total?: number
}

/** What lies around the focus, or without one the best connected entities. */
export function graph(kb: TavrinKb, { focus, depth, limit: wanted }: GraphOptions = {}): Graph {
  // Without a focus this limits the nodes alone; around one, `neighbors` counts nodes and links
  // together.
  const limit = bounded(wanted, 10, 2000, 200)
  if (trimmed(focus)) {
    const { start, nodes, links } = neighbors(kb, focus, { depth: depth || 2, limit })
    return { nodes: [start, ...nodes], links: links.map(({ sName: _, ...link }) => link), focused: true }
  }
  const nodes = bestConnected(kb, limit).map(entity => kb.entityView(entity))
  const shown = new Set(nodes.map(({ id }) => id))
  // A link needs both ends among the shown nodes, which also leaves out literal triples.
  const links = kb.triples
    .filter(({ s, o }) => shown.has(s) && shown.has(o))
    .map(({ id, s, o, p, weight }) => ({ id, s, t: o, p, weight: weight || 1 }))
  return { nodes, links, focused: false, total: kb.entities.length }
}

/**
 * Degrees are fetched before the sorting, once for each entity. The sort is stable, so equal
 * degrees keep the stored order.
 */
const bestConnected = (kb: TavrinKb, count: number): Entity[] =>
  kb.entities
    .map(entity => ({ entity, degree: kb.degreeOf(entity.id) }))
    .sort((a, b) => b.degree - a.degree)
    .slice(0, count)
    .map(({ entity }) => entity)

export function stats(kb: TavrinKb) {
  const { entities, triples, predicates } = kb.data
  // At least 1, so that an empty base divides by no zero.
  const count = Math.max(1, entities.length)
  // Density sets the triples against the possible pairs of entities: 4 triples among 4 entities
  // give 4 / 6 = 0.6667. Literal triples count here too, and as two ends each in `avgDegree`.
  return {
    kb: kb.summary(),
    entityCount: entities.length,
    tripleCount: triples.length,
    literalTriples: triples.filter(({ o }) => !o).length,
    predicateCount: predicates.length,
    types: tally(entities.map(({ type }) => type || '未分类')),
    predicates: tally(triples.map(({ p }) => p)),
    topEntities: bestConnected(kb, 10).map(({ id, name, type }) => ({ name, type, degree: kb.degreeOf(id) })),
    density: count < 2 ? 0 : Number((triples.length / ((count * (count - 1)) / 2)).toFixed(4)),
    avgDegree: Number(((2 * triples.length) / count).toFixed(2)),
  }
}

/**
 * Names are grouped exactly as written, so `Leads` and `leads` stay apart. Equal counts keep the
 * order of first appearance.
 */
function tally(names: string[]): { name: string; count: number }[] {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  return [...counts].map(([name, count]) => ({ name, count })).sort((a, b) => b.count - a.count)
}
