/** Triples as lines of a table: CSV and TSV, arrows between two names, and the pair of tables that Neo4j reads. */
import { asText } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { DEFAULT_TYPE, normKey } from '../store/records'
import { DEFAULT_PREDICATE, type ImportResult, ImportRun } from './import-run'

const SEPARATOR = /[,\t，]/

export function parseCsvLine(line: string): string[] {
  if (!line.includes('"')) return line.split(SEPARATOR).map(field => field.trim())
  const fields = ['']
  for (const [piece, quoted] of line.matchAll(/"((?:[^"]|"")*)"?|[,\t，]|[^",\t，]+/g)) {
    if (quoted === undefined && SEPARATOR.test(piece)) fields.push('')
    else fields[fields.length - 1] += quoted?.replaceAll('""', '"') ?? piece
  }
  return fields.map(field => field.trim())
}

const linesOf = (text: unknown): string[] =>
  asText(text)
    .split(/\r?\n/)
    .filter(line => line.trim())

/** Gives the first column that has one of the names, or -1. */
function headerOf(line = ''): (names: string) => number {
  const cells = parseCsvLine(line).map(normKey)
  return names => cells.findIndex(cell => names.split(' ').includes(cell))
}

function columnsOf(firstLine: string) {
  const column = headerOf(firstLine)
  const s = column('s subject start source from 主语 实体 主体 头实体')
  const p = column('p predicate pred rel relation type edge 关系 谓词 属性')
  const o = column('o object end target to 宾语 客体 尾实体')
  if (s < 0 || p < 0 || o < 0) return { hasHeader: false, s: 0, p: 1, o: 2, weight: -1, source: -1, note: -1 }
  const source = column('source src 来源 出处')
  const [weight, note] = [column('weight w 置信 权重'), column('note remark 备注 说明')]
  return { hasHeader: true, s, p, o, weight, source: source === s ? -1 : source, note }
}

export function importDelimited(kb: TavrinKb, text: string, { arrows = false } = {}): ImportResult {
  const lines = linesOf(text).filter(line => !line.trimStart().startsWith('#'))
  const [head] = lines
  if (head === undefined) throw new Error('没有可导入的行')
  const at = columnsOf(head)
  const run = new ImportRun(kb)
  for (const [index, line] of lines.entries()) {
    if (at.hasHeader && index === 0) continue
    const place = { line: index + 1 }
    const fields = parseCsvLine(line)
    const said = fields.length >= 3 ? [fields[at.s], fields[at.p], fields[at.o]] : arrows && arrowIn(line.trim())
    if (!said) run.skip('列数不足 3', place)
    else if (!said.every(Boolean)) run.skip('存在空字段', place)
    else {
      const weight = at.weight < 0 ? 1 : fields[at.weight]
      const source = at.source < 0 ? '批量导入' : fields[at.source]
      run.add({ s: said[0], p: said[1], o: said[2], weight, source, note: at.note < 0 ? '' : fields[at.note] }, place)
    }
  }
  const { added, skippedCount, skipped, entitiesAdded } = run.result()
  return { ok: true, added, skippedCount, skipped, entitiesAdded }
}

/** `A -> B`, or `A -关系-> B`. A relation wants the blank before its dash: in `JGJ-130 -> B` there is none. */
function arrowIn(line: string): string[] | undefined {
  const [, left, right] = /^(.+?)(?:->|-->|→|—>|=>)\s*(.+)$/.exec(line) ?? []
  if (!left || !right) return undefined
  const [, subject, relation] = /^(.*\S)\s+[-—]+([^\s—-](?:.*[^\s—-])?)[-—]*$/.exec(left) ?? []
  if (subject && relation) return [subject, relation, right]
  return [left.trim().replace(/[-—]$/, '').trim(), DEFAULT_PREDICATE, right]
}

export function importNeo4j(kb: TavrinKb, nodesText: unknown, relationsText: unknown): ImportResult {
  const [nodeHeader, ...nodes] = linesOf(nodesText)
  const nodeColumn = headerOf(nodeHeader)
  const idAt = Math.max(0, nodeColumn('id id:id nodeid 编号'))
  const nameAt = nodeColumn('name label 名称 name:string')
  const typeAt = nodeColumn('type category 类型 labels :label')
  const names = new Map<string, string>()
  let entitiesAdded = 0
  for (const cells of nodes.map(parseCsvLine)) {
    const name = cells[nameAt < 0 ? 1 : nameAt] || cells[idAt]
    if (!name) continue
    const { entity } = kb.upsertEntity({ name, type: typeAt < 0 ? DEFAULT_TYPE : cells[typeAt] })
    if (cells[idAt]) names.set(cells[idAt], entity.name)
    entitiesAdded++
  }

  const nameOf = (id = '') => names.get(id) ?? id
  const [header, ...relations] = linesOf(relationsText)
  const column = headerOf(header)
  const startAt = Math.max(0, column('start start:id :start from 起点'))
  const endAt = column('end end:id :end to 终点')
  const predicateAt = column('type type:rel rel 关系 :type')
  const run = new ImportRun(kb)
  for (const cells of relations.map(parseCsvLine)) {
    const s = nameOf(cells[startAt])
    const o = nameOf(cells[endAt < 0 ? 1 : endAt])
    const place = { row: cells.join(',') }
    if (s && o) run.add({ s, p: cells[predicateAt] || DEFAULT_PREDICATE, o, source: 'Neo4j导入' }, place)
    else run.skip('起点或终点无法对应', place)
  }
  return { ...run.result(), entitiesAdded }
}

const quoted = (value: unknown): string => `"${asText(value).replaceAll('"', '""')}"`

export function csvText(kb: TavrinKb): string {
  const rows = kb.triples.map(triple => {
    const { sName, p, oText, weight, source, note } = kb.tripleView(triple)
    return [quoted(sName), quoted(p), quoted(oText), weight, quoted(source), quoted(note)].join(',')
  })
  return ['主语,关系,宾语,权重,来源,备注', ...rows].join('\n')
}

export const neo4jNodesText = ({ entities }: TavrinKb): string =>
  ['id,name,type', ...entities.map(({ id, name, type }) => `${id},${quoted(name)},${quoted(type)}`)].join('\n')

export const neo4jRelationsText = ({ triples }: TavrinKb): string =>
  ['start,end,type', ...triples.filter(({ o }) => o).map(({ s, p, o }) => `${s},${o},${quoted(p)}`)].join('\n')
