/** Triples as lines of a table: CSV and TSV, arrows between two names, and the pair of tables that Neo4j reads. */
import { bilingual } from '../../../../system/user-language'
import { asText } from '../../../../system/util'
import type { TavrinKb } from '../store/base'
import { defaultType, normKey } from '../store/records'
import { recordsOf, type TextRecord } from './delimited'
import { type ImportResult, ImportRun, UNKNOWN_END } from './import-run'

/** Gives the first column that has one of the names, or -1. */
function headerOf(record?: TextRecord): (names: string) => number {
  const cells = record?.fields.map(normKey) ?? []
  return names => cells.findIndex(cell => names.split(' ').includes(cell))
}

function columnsOf(record: TextRecord) {
  const column = headerOf(record)
  const s = column('s subject start source from :start_id start:id 主语 实体 主体 头实体')
  const p = column('p predicate pred rel relation type :type edge 关系 谓词 属性')
  const o = column('o object end target to :end_id end:id 宾语 客体 尾实体')
  if (s < 0 || p < 0 || o < 0) return { width: 3, s: 0, p: 1, o: 2, weight: -1, source: -1, note: -1, kind: -1 }
  const source = column('source src 来源 出处')
  const [weight, note] = [column('weight w 置信 权重'), column('note remark 备注 说明')]
  const { length: width } = record.fields
  return {
    isHeader: true,
    width,
    s,
    p,
    o,
    weight,
    source: source === s ? -1 : source,
    note,
    kind: column(OBJECT_KINDS.join(' ')),
  }
}

export function importDelimited(kb: TavrinKb, text: string, { arrows = false } = {}): ImportResult {
  const records = recordsOf(text)
  const [head] = records
  if (!head) throw new Error('没有可导入的行')
  // Above the heads of a sheet there may be its title.
  const headAt = records.slice(0, 5).findIndex(record => columnsOf(record).isHeader)
  const at = columnsOf(records[headAt] ?? head)
  const isNodeTable = !at.isHeader && [NODE_ID, NODE_NAME, NODE_TYPE].every(names => headerOf(head)(names) >= 0)
  if (isNodeTable) return importNeo4j(kb, text, '')
  const isMadeOfArrows = records.filter(({ fields }) => ARROW.test(fields[0]!)).length > records.length / 2
  const run = new ImportRun(kb)
  const usualSource = bilingual('批量导入', 'Import')
  for (const [index, { fields, raw, isTorn }] of records.entries()) {
    if (index === headAt) continue
    // Blank lines, comments and breaks within quotes aren't counted, so the text tells which line is meant.
    const place = { line: index + 1, raw: raw.slice(0, 120) }
    const arrow =
      arrows && !at.isHeader && (isMadeOfArrows || fields.length < 3) ? arrowIn(raw, run.defaultPredicate) : undefined
    const cell = (column: number) => withoutGuard(fields[column] ?? '')
    const said = arrow ?? [cell(at.s), cell(at.p), cell(at.o)]
    // Spreadsheets fill short rows with empty cells.
    const width = fields.findLastIndex(Boolean) + 1
    if (!arrow && fields.length < 3) run.skip('列数不足 3', place)
    else if (!arrow && isTorn) run.skip('双引号没有成对', place)
    else if (!said.every(Boolean)) run.skip('存在空字段', place)
    else if (!arrow && width > at.width) run.skip(TOO_MANY, place)
    else if (at.weight >= 0 && Number.isNaN(Number(cell(at.weight)))) run.skip('权重不是数字', place)
    else {
      const weight = at.weight < 0 ? 1 : cell(at.weight)
      const source = at.source < 0 ? usualSource : cell(at.source)
      const object = LITERALS.includes(cell(at.kind)) ? { lit: said[2] } : { o: said[2] }
      run.add({ s: said[0], p: said[1], ...object, weight, source, note: cell(at.note) }, place)
    }
  }
  const { added, skippedCount, skipped, entitiesAdded } = run.result()
  return { ok: true, added, skippedCount, skipped, entitiesAdded }
}

const TOO_MANY = '列数过多：内容里有分隔符时，请给它加上双引号'

const ARROW = /-->|->|→|—>|=>/

/**
 * `A -> B`, or `A -关系-> B`. Without a blank before its dash a relation must be a Chinese word: in `JGJ-130 -> B` there
 * is none. A second arrow leaves open what is meant, so such a line says nothing.
 */
function arrowIn(line: string, defaultPredicate: string): string[] | undefined {
  const [left = '', right, ...more] = line.split(ARROW)
  if (right === undefined) return undefined
  if (more.length > 0) return ['']
  const named = left.replace(/(?<![\s—-])[\s—-]+$/, '')
  const relation =
    /^(.*\S)\s*[-—]\s*\[:?([^[\]]+)\]$/.exec(named) ??
    /^(.*\S)\s+[-—]+\s*([^\s—-].*)$/s.exec(named) ??
    /^(.*[^—-])[-—]+(\p{Script=Han}+)$/u.exec(named)
  const [, subject = named, predicate = defaultPredicate] = relation ?? []
  return [subject.trim(), predicate, right.trim()]
}

const NODE_ID = 'id id:id :id nodeid 编号'
const NODE_NAME = 'name label 名称 name:string'
const NODE_TYPE = 'type category 类型 labels :label'

export function importNeo4j(kb: TavrinKb, nodesText: unknown, relationsText: unknown): ImportResult {
  const [nodeHeader, ...nodes] = recordsOf(asText(nodesText))
  const nodeColumn = headerOf(nodeHeader)
  const idAt = Math.max(0, nodeColumn(NODE_ID))
  const nameAt = nodeColumn(NODE_NAME)
  const typeAt = nodeColumn(NODE_TYPE)
  const entities = new Map<string, string>()
  const run = new ImportRun(kb)
  const usualType = defaultType()
  const source = bilingual('Neo4j导入', 'Neo4j import')
  let entitiesAdded = 0
  for (const { fields } of nodes) {
    if (fields.length > nodeHeader!.fields.length) {
      run.skip(TOO_MANY, { row: fields.join(',') })
      continue
    }
    const id = fields[idAt] ?? ''
    const name = fields[nameAt < 0 ? 1 : nameAt] || id
    if (!name) continue
    const type = typeAt < 0 ? usualType : fields[typeAt]
    // Under its own id the entity is found again by the table of relations, which may come later.
    const { entity } = kb.upsertEntity({ id: kb.entityById(id) ? '' : id, name, type })
    if (id) entities.set(id, entity.id)
    entitiesAdded++
  }

  const [header, ...relations] = recordsOf(asText(relationsText))
  const column = headerOf(header)
  const startAt = Math.max(0, column('start start:id :start :start_id from 起点'))
  const endAt = column('end end:id :end :end_id to 终点')
  const predicateAt = column('type type:rel rel 关系 :type')
  const entityOf = (id = '') => entities.get(id) ?? (nodes.length > 0 ? kb.findEntity(id)?.id : id)
  for (const { fields } of relations) {
    const s = entityOf(fields[startAt])
    const o = entityOf(fields[endAt < 0 ? 1 : endAt])
    const place = { row: fields.join(',') }
    if (s && o) run.add({ s, p: fields[predicateAt] || run.defaultPredicate, o, source }, place)
    else run.skip(UNKNOWN_END, place)
  }
  return { ...run.result(), entitiesAdded }
}

/** What a spreadsheet program would calculate when it opens the file. */
const FORMULA = /^'*[=+\-@＝＋－＠]/
const NUMBER = /^[+-]?\d[\d,.]*%?$/

const withGuard = (text: string): string => (FORMULA.test(text) && !NUMBER.test(text) ? `'${text}` : text)
const withoutGuard = (text: string): string => (text.startsWith("'") && FORMULA.test(text) ? text.slice(1) : text)

const quoted = (value: unknown): string => `"${asText(value).replaceAll('"', '""')}"`

const CHINESE_HEAD = '主语,关系,宾语,权重,来源,备注'
const ENGLISH_HEAD = 'subject,predicate,object,weight,source,note'

/** The column, and what it says of an object that is no entity. */
const OBJECT_KINDS = ['宾语类型', 'object_type']
const LITERALS = ['文字值', 'text']

/** Tables without literals keep the six columns that other programs may know. */
export function csvText(kb: TavrinKb): string {
  const hasLiterals = kb.triples.some(({ o }) => !o)
  const [kind, literal] = [OBJECT_KINDS, LITERALS].map(([chinese, english]) => bilingual(chinese, english))
  const rows = kb.triples.map(triple => {
    const { sName, p, o, oText, weight, source, note } = kb.tripleView(triple)
    const [s, predicate, object, ...origin] = [sName, p, oText, source, note].map(text =>
      quoted(withGuard(asText(text))),
    )
    return [s, predicate, object, weight, ...origin, ...(hasLiterals ? [quoted(o ? '' : literal)] : [])].join(',')
  })
  return [bilingual(CHINESE_HEAD, ENGLISH_HEAD) + (hasLiterals ? `,${kind}` : ''), ...rows].join('\n')
}

export const neo4jNodesText = ({ entities }: TavrinKb): string =>
  ['id,name,type', ...entities.map(({ id, name, type }) => `${id},${quoted(name)},${quoted(type)}`)].join('\n')

export const neo4jRelationsText = ({ triples }: TavrinKb): string =>
  ['start,end,type', ...triples.filter(({ o }) => o).map(({ s, p, o }) => `${s},${o},${quoted(p)}`)].join('\n')
