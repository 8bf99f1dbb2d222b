/** Triples as JSON: our own export, and the lists of nodes and links that other programs write. */

import { listIn } from '../../../../shared/json'
import { parseExactly } from '../../../../system/exact-json'
import { errorText, trimmed } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { type ImportResult, ImportRun, UNKNOWN_END } from './import-run'

const isSaid = (value: unknown): boolean => value === 0 || Boolean(value)

/** The first of these members that holds something. */
const member = (element: unknown, ...names: string[]): unknown =>
  names.map(name => (element as Record<string, unknown> | null)?.[name]).find(isSaid)

/** Some programs write a whole node at the end of a link, which as a text would be "[object Object]". */
function end(element: unknown, ...names: string[]): unknown {
  const value = member(element, ...names)
  return typeof value === 'object' && !Array.isArray(value) ? undefined : value
}

const SUBJECT = ['s', 'subject', 'from', 'start']

export function importJson(kb: TavrinKb, text: string): ImportResult {
  const whole = parse(text)
  const run = new ImportRun(kb)
  const entityAt = importEntities(kb, listIn(member(whole, 'entities', 'nodes')))
  const links = listIn(
    Array.isArray(whole) ? whole : member(whole, 'triples', 'links', 'edges', 'rels', 'relations'),
  ).map(element => {
    const isSourceSubject = !isSaid(member(element, ...SUBJECT))
    const s = end(element, ...(isSourceSubject ? ['source'] : SUBJECT))
    const source = isSourceSubject ? undefined : (element as { source?: unknown }).source
    return { element, s, o: end(element, 'o', 'target', 'to', 'object', 'end'), source }
  })
  // Where the ends are ids, one that no entity has is no name.
  const haveIds = links.some(({ s }) => entityAt(s) !== s)
  for (const { element, s, o, source } of links) {
    if (!trimmed(s)) run.skip('缺少主语')
    else if (haveIds && [s, o].some(end => isSaid(end) && !kb.findEntity(entityAt(end)))) run.skip(UNKNOWN_END)
    else {
      run.add({
        s: entityAt(s),
        p: trimmed(member(element, 'p', 'predicate', 'rel', 'relation', 'type', 'label')) || run.defaultPredicate,
        o: entityAt(o),
        lit: end(element, 'lit', 'literal', 'value'),
        weight: member(element, 'weight'),
        source: source ?? 'JSON导入',
        note: member(element, 'note'),
      })
    }
  }
  return run.result()
}

/** Answers how the ends of links lead to them: by the ids of this file, or, where it has none, by their places. */
function importEntities(kb: TavrinKb, elements: unknown[]): (end: unknown) => unknown {
  const ids = new Map<string, string>()
  const named = elements.map(element => {
    const name = trimmed(member(element, 'name', 'label', 'id'))
    if (!name) return undefined
    const { entity } = kb.upsertEntity({
      name,
      type: member(element, 'type', 'group', 'category'),
      desc: member(element, 'desc', 'description'),
      props: member(element, 'props', 'properties'),
    })
    const id = trimmed(member(element, 'id'))
    if (id) ids.set(id, entity.id)
    return entity
  })
  // Only now: one entity's alias may be another's name.
  for (const [index, entity] of named.entries()) {
    const aliases = member(elements[index], 'aliases')
    if (entity && aliases) kb.upsertEntity({ name: entity.name, aliases })
  }
  return end => ids.get(trimmed(end)) ?? (typeof end === 'number' && ids.size === 0 ? named[end]?.id : undefined) ?? end
}

function parse(text: string): unknown {
  try {
    return parseExactly(text)
  } catch (error) {
    throw new Error(`JSON 解析失败：${errorText(error)}`)
  }
}

export function jsonText(kb: TavrinKb): string {
  const { id, name, desc } = kb.summary()
  const entities = kb.entities.map(entity => {
    const { id, name, type, aliases, props, desc } = kb.entityView(entity)
    return { id, name, type, aliases, props, desc }
  })
  const triples = kb.triples.map(triple => {
    const { id, sName, p, oName, lit, weight, source, note } = kb.tripleView(triple)
    return { id, s: sName, p, o: oName, lit, weight, source, note }
  })
  return JSON.stringify({ kb: { id, name, desc }, entities, triples }, null, 2)
}
