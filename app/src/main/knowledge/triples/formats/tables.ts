/** Triples as lines of a table, CSV and TSV, and as arrows between two names. */
import { bilingual } from '../../../../system/user-language'
import { asText } from '../../../../system/util'
import type { TavrinKb, TripleInput } from '../store/base'
import { headerOf, quoted, recordsOf, type TextRecord, TOO_MANY_FIELDS } from './delimited'
import { type ImportResult, ImportRun } from './import-run'
import { importNeo4j, isNodeTable } from './neo4j'

/** Without heads, the first three columns are the triple's. */
const PLAIN = { isHeader: false, width: 3, s: 0, p: 1, o: 2, weight: -1, source: -1, note: -1, kind: -1 }

type Columns = typeof PLAIN

function columnsOf(record: TextRecord): Columns {
  const column = headerOf(record)
  const s = column('s subject start source from :start_id start:id 主语 实体 主体 头实体')
  const p = column('p predicate pred rel relation type :type edge 关系 谓词 属性')
  const o = column('o object end target to :end_id end:id 宾语 客体 尾实体')
  if (s < 0 || p < 0 || o < 0) return PLAIN
  const source = column('source src 来源 出处')
  return {
    isHeader: true,
    width: record.fields.length,
    s,
    p,
    o,
    weight: column('weight w 置信 权重'),
    source: source === s ? -1 : source,
    note: column('note remark 备注 说明'),
    kind: column(OBJECT_KINDS.join(' ')),
  }
}

/** Where the lines may also be arrows, a header says that they are none. */
export function importDelimited(kb: TavrinKb, text: string, { arrows = false } = {}): ImportResult {
  const records = recordsOf(text)
  const [head] = records
  if (!head) throw new Error('没有可导入的行')
  // Above the heads of a sheet there may be its title.
  const headAt = records.slice(0, 5).findIndex(record => columnsOf(record).isHeader)
  const columns = columnsOf(records[headAt] ?? head)
  if (!columns.isHeader && isNodeTable(head)) return importNeo4j(kb, text, '')
  const isMadeOfArrows = records.filter(({ fields }) => ARROW.test(fields[0]!)).length > records.length / 2
  const mayBeArrow = ({ fields }: TextRecord) => arrows && !columns.isHeader && (isMadeOfArrows || fields.length < 3)
  const run = new ImportRun(kb)
  const usualSource = bilingual('批量导入', 'Import')
  for (const [index, record] of records.entries()) {
    if (index === headAt) continue
    // Blank lines, comments and breaks within quotes aren't counted, so the text tells which line is meant.
    const place = { line: index + 1, raw: record.raw.slice(0, 120) }
    const row = (mayBeArrow(record) && arrowIn(record.raw, run.defaultPredicate)) || rowIn(record, columns)
    if (typeof row === 'string') run.skip(row, place)
    else run.add({ weight: 1, source: usualSource, ...row }, place)
  }
  return run.result()
}

const EMPTY_FIELD = '存在空字段'

/** Or the reason why the record gives no triple. */
function rowIn({ fields, isTorn }: TextRecord, columns: Columns): TripleInput | string {
  const cell = (column: number) => withoutGuard(fields[column] ?? '')
  const [s, p, object, weight] = [cell(columns.s), cell(columns.p), cell(columns.o), cell(columns.weight)]
  if (fields.length < 3) return '列数不足 3'
  if (isTorn) return '双引号没有成对'
  if (!s || !p || !object) return EMPTY_FIELD
  // Spreadsheets fill short rows with empty cells.
  if (fields.findLastIndex(Boolean) >= columns.width) return TOO_MANY_FIELDS
  if (Number.isNaN(Number(weight))) return '权重不是数字'
  return {
    s,
    p,
    ...(LITERALS.includes(cell(columns.kind)) ? { lit: object } : { o: object }),
    ...(columns.weight >= 0 && { weight }),
    ...(columns.source >= 0 && { source: cell(columns.source) }),
    note: cell(columns.note),
  }
}

const ARROW = /-->|->|→|—>|=>/

/**
 * `A -> B`, or `A -关系-> B`. Without a blank before its dash a relation must be a Chinese word: in `JGJ-130 -> B` there
 * is none. A second arrow leaves open what is meant, so such a line says nothing.
 */
function arrowIn(line: string, defaultPredicate: string): TripleInput | string | undefined {
  const [left = '', right, ...more] = line.split(ARROW)
  if (right === undefined) return undefined
  if (more.length > 0) return EMPTY_FIELD
  const named = left.replace(/(?<![\s—-])[\s—-]+$/, '')
  const relation =
    /^(.*\S)\s*[-—]\s*\[:?([^[\]]+)\]$/.exec(named) ??
    /^(.*\S)\s+[-—]+\s*([^\s—-].*)$/s.exec(named) ??
    /^(.*[^—-])[-—]+(\p{Script=Han}+)$/u.exec(named)
  const [, subject = named, p = defaultPredicate] = relation ?? []
  const [s, o] = [subject.trim(), right.trim()]
  return s && o ? { s, p, o } : EMPTY_FIELD
}

/** What a spreadsheet program would calculate when it opens the file. */
const FORMULA = /^'*[=+\-@＝＋－＠]/
const NUMBER = /^[+-]?\d[\d,.]*%?$/

const withGuard = (text: string): string => (FORMULA.test(text) && !NUMBER.test(text) ? `'${text}` : text)
const withoutGuard = (text: string): string => (text.startsWith("'") && FORMULA.test(text) ? text.slice(1) : text)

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
