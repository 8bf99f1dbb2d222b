/** Triples as JSON: our own export, and the lists of nodes and links that other programs write. */

import { listIn } from '../../../../shared/json'
import { parseExactly } from '../../../../system/exact-json'
import { errorText, trimmed } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { DEFAULT_PREDICATE, type ImportResult, ImportRun } from './import-run'

/** The first of these members that holds something. */
const member = (element: unknown, ...names: string[]): unknown =>
  names.map(name => (element as Record<string, unknown> | null)?.[name]).find(Boolean)

/** Some programs write a whole node at the end of a link, which as a text would be "[object Object]". */
function end(element: unknown, ...names: string[]): unknown {
  const value = member(element, ...names)
  return typeof value === 'object' && !Array.isArray(value) ? undefined : value
}

export function importJson(kb: TavrinKb, text: string): ImportResult {
  const whole = parse(text)
  const run = new ImportRun(kb)
  for (const element of listIn(member(whole, 'entities', 'nodes'))) {
    const name = trimmed(member(element, 'name', 'label', 'id'))
    if (!name) continue
    kb.upsertEntity({
      name,
      type: member(element, 'type', 'group', 'category'),
      aliases: member(element, 'aliases'),
      desc: member(element, 'desc', 'description'),
      props: member(element, 'props', 'properties'),
    })
  }
  for (const element of listIn(Array.isArray(whole) ? whole : member(whole, 'triples', 'links', 'rels', 'relations'))) {
    const s = end(element, 's', 'source', 'from', 'subject', 'start')
    if (!trimmed(s)) {
      run.skip('缺少主语')
      continue
    }
    const source = member(element, 'source')
    run.add({
      s,
      p: trimmed(member(element, 'p', 'predicate', 'rel', 'relation', 'type', 'label')) || DEFAULT_PREDICATE,
      o: end(element, 'o', 'target', 'to', 'object', 'end'),
      lit: end(element, 'lit', 'literal', 'value'),
      weight: member(element, 'weight'),
      source: source && source !== s ? source : 'JSON导入',
    })
  }
  return run.result()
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
