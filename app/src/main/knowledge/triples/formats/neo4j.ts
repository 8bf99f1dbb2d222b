/** The pair of tables that Neo4j reads: nodes, and the relations between their ids. */
import { bilingual } from '../../../../system/user-language'
import { asText } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { defaultType } from '../store/records'
import { headerOf, quoted, recordsOf, type TextRecord, TOO_MANY_FIELDS } from './delimited'
import { type ImportResult, ImportRun, UNKNOWN_END } from './import-run'

/**
 * Each constant lists the heads, parted by blanks, that one column may carry.
 */
const NODE_ID = 'id id:id :id nodeid 编号'
const NODE_NAME = 'name label 名称 name:string'
const NODE_TYPE = 'type category 类型 labels :label'

/**
 * Stricter than the import itself, which does without any of these heads: `importDelimited` takes
 * a text for nodes only if all three are there.
 */
export const isNodeTable = (head: TextRecord): boolean =>
  [NODE_ID, NODE_NAME, NODE_TYPE].every(names => headerOf(head)(names) >= 0)

export function importNeo4j(kb: TavrinKb, nodesText: unknown, relationsText: unknown): ImportResult {
  const run = new ImportRun(kb)
  const nodes = recordsOf(asText(nodesText))
  // Nodes go first, because the relations below are resolved through the ids that this step
  // collects.
  const { ids, count: entitiesAdded } = importNodes(kb, nodes, run)
  const [header, ...relations] = recordsOf(asText(relationsText))
  const column = headerOf(header)
  // Without a known head the start is column 0 and the end column 1, so a bare pair of columns
  // still works.
  const startAt = Math.max(0, column('start start:id :start :start_id from 起点'))
  const endAt = column('end end:id :end :end_id to 终点')
  const predicateAt = column('type type:rel rel 关系 :type')
  const source = bilingual('Neo4j导入', 'Neo4j import')
  // With node lines present, an id that neither they nor the base know gives nothing, and the
  // relation is skipped. Without any, the text itself is handed on as the end.
  const entityOf = (id = '') => ids.get(id) ?? (nodes.length > 1 ? kb.findEntity(id)?.id : id)
  for (const { fields } of relations) {
    const s = entityOf(fields[startAt])
    const o = entityOf(fields[endAt < 0 ? 1 : endAt])
    const place = { row: fields.join(',') }
    if (s && o) run.add({ s, p: fields[predicateAt] || run.defaultPredicate, o, source }, place)
    else run.skip(UNKNOWN_END, place)
  }
  return { ...run.result(), entitiesAdded }
}

/** Answers how the ids of the table lead to entities, and how many of its lines are some. */
function importNodes(kb: TavrinKb, [header, ...nodes]: TextRecord[], run: ImportRun) {
  const column = headerOf(header)
  const idAt = Math.max(0, column(NODE_ID))
  const nameAt = column(NODE_NAME)
  const typeAt = column(NODE_TYPE)
  const usualType = defaultType()
  const ids = new Map<string, string>()
  let count = 0
  for (const { fields } of nodes) {
    // Surplus fields mean that a separator has shifted the values, so the line is reported instead
    // of half read.
    if (fields.length > header!.fields.length) {
      run.skip(TOO_MANY_FIELDS, { row: fields.join(',') })
      continue
    }
    const id = fields[idAt] ?? ''
    // With heads `id,title`, the line `7,` has an empty second field, so its name becomes `7`.
    const name = fields[nameAt < 0 ? 1 : nameAt] || id
    if (!name) continue
    const type = typeAt < 0 ? usualType : fields[typeAt]
    // Under its own id the entity is found again by the table of relations, which may come later.
    const { entity } = kb.upsertEntity({ id: kb.entityById(id) ? '' : id, name, type })
    // The entity's own id may differ from the table's, as when it was found by name or the id was
    // taken already.
    if (id) ids.set(id, entity.id)
    count++
  }
  return { ids, count }
}

export const neo4jNodesText = ({ entities }: TavrinKb): string =>
  ['id,name,type', ...entities.map(({ id, name, type }) => `${id},${quoted(name)},${quoted(type)}`)].join('\n')

/**
 * A literal has no node to point to, so triples with an empty `o` are left out.
 */
export const neo4jRelationsText = ({ triples }: TavrinKb): string =>
  ['start,end,type', ...triples.filter(({ o }) => o).map(({ s, p, o }) => `${s},${o},${quoted(p)}`)].join('\n')
