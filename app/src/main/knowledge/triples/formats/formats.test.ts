/*
 * Sends triples through the service's export and import and compares what arrives with what went
 * in. Each test takes fresh bases from tripleBases, whose said lists a base's triples as
 * "subject|relation|object", with literals in quotes. The cases cover round trips of awkward
 * names, texts written by hand or by other programs, real files on disk, and the paired tables of
 * nodes and relations. Skipped lines are checked along with the triples, so that input cannot get
 * lost unnoticed.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import { Document, Packer, Paragraph } from 'docx'
import { expect, test } from 'vitest'
import { tripleBases } from '../../../../../test/support/triples'

/**
 * Each holds signs that mean something in at least one format: separators, quotes, comment marks,
 * formula starts, escapes, line breaks or the beginnings of Turtle statements.
 */
const ODD = [
  '#3楼',
  "'=1",
  '-5℃',
  '=cmd|"/c calc"!A1',
  '预防感冒，缓解疲劳',
  '规范 #3/甲',
  '"引" <号> [x]',
  'C:\\new\\a',
  '上\r\n下',
  "-厚度(mm).!~*'",
  '@prefix a; b, c .',
  '100%',
]

test.each(['json', 'ttl', 'csv'])('odd names come back from %s', async format => {
  const { tavrin, kb, said } = await tripleBases()
  // Every text serves as subject, relation and literal, as each place may be written by other
  // rules. Twelve texts give the 24 triples expected below.
  await tavrin.addTriples(
    kb.id,
    ODD.flatMap(text => [
      { s: text, p: text, o: ODD[0] },
      { s: text, p: '值', lit: text },
    ]),
  )
  const { text } = tavrin.exportText(kb.id, format)
  await tavrin.create({ name: '副本' })
  // No format is passed, so the exported text must also be recognised by its content.
  expect(await tavrin.importText('副本', { text })).toMatchObject({ added: 2 * ODD.length, skippedCount: 0 })
  expect(said('副本')).toEqual(said())
  if (format !== 'ttl') return
  // A second, independent parser: our own import could accept Turtle that other programs refuse.
  const { Parser } = createRequire(import.meta.url)('n3')
  type Term = { termType: string; value: string }
  // Brings a parsed term into the form of said: a literal gets its quotes, an IRI loses its prefix
  // and its percent signs are decoded.
  const nameOf = ({ termType, value }: Term) =>
    termType === 'Literal' ? `"${value}"` : decodeURIComponent(value.replace(/^urn:tavrin:\w+:/, ''))
  const quads: Record<'subject' | 'predicate' | 'object', Term>[] = new Parser().parse(text)
  expect(quads.map(quad => [quad.subject, quad.predicate, quad.object].map(nameOf).join('|'))).toEqual(said())
})

// Each case has a title, the text, the triples expected in order and the number of skipped lines.
// In "an amount without quotes" both separators fit one line, and the ASCII comma wins because the
// first line contains it. That line then has four fields and the second only one, so both are
// skipped.
test.each([
  ['a header in another order', 'target,relation,source\n乙,管,甲', ['甲|管|乙'], 0],
  ['quotes, comments and short lines', '# 注\n"甲,""一""",管,乙\n丙,丁\n丙,,丁\n丙,管，丁', ['甲,"一"|管|乙'], 3],
  [
    'signs that part no fields',
    '板蓝根,功效,预防感冒，缓解疲劳\n管,直径,3.5"\n#3塔吊,位于,楼',
    ['板蓝根|功效|预防感冒，缓解疲劳', '管|直径|3.5"', '#3塔吊|位于|楼'],
    0,
  ],
  ['an amount without quotes', '水泥,价格,4,250 元\n砂，价格，4', [], 2],
  ['an amount among other commas', '水泥，价格，4,250,000 元', ['水泥|价格|4,250,000 元'], 0],
  [
    'arrows',
    '甲 -负责-> 乙\nJGJ-130 --> 丙\n丁 — 位于 → 戊\n己=>庚, 辛, 壬\n癸-管->甲\n甲 -> 乙 -> 丙',
    ['甲|负责|乙', 'JGJ-130|关联|丙', '丁|位于|戊', '己|关联|庚, 辛, 壬', '癸|管|甲'],
    1,
  ],
  ['a table that holds an arrow', '基础,工序,挖土→垫层\n墙,工序,砌筑', ['基础|工序|挖土→垫层', '墙|工序|砌筑'], 0],
  [
    'links by id and by place',
    '{"nodes":[{"id":0,"name":"甲","aliases":["乙"]},{"id":7,"name":"乙"}],"links":[{"source":0,"target":7},{"subject":"甲","p":"管","object":"乙","source":"纪要"}]}',
    ['甲|关联|乙', '甲|管|乙'],
    0,
  ],
  [
    'edges to an id that no node has',
    '{"nodes":[{"id":"1","label":"甲"},{"id":"2","label":"乙"}],"edges":[{"source":"1","target":"2"},{"source":"2","target":"9"}]}',
    ['甲|关联|乙'],
    1,
  ],
  [
    'a quote that is never closed',
    '"甲,管,乙\n丙,管,"乙"（二号）\n(丁)-[:管]->(戊)',
    ['丙|管|"乙"（二号）', '(丁)|管|(戊)'],
    1,
  ],
  ['a sheet with a title', '关系表,,\n主语,关系,宾语\n甲,管,乙', ['甲|管|乙'], 1],
  ['a table of edges', 'Source,Target,Type,Id,Label\n甲,乙,管,1,x', ['甲|管|乙'], 0],
  ['a table of nodes', 'id,name,type\n1,甲,乙,人\n2,"丙,丁",人', [], 1],
  ['links to places', '{"nodes":[{"name":"甲"},{"name":"乙"}],"links":[{"source":0,"target":1}]}', ['甲|关联|乙'], 0],
  ['links of another program', '{"links":[{"source":"甲","target":"乙"},null,{"s":"甲"}]}', ['甲|关联|乙'], 2],
  ['links between whole nodes', '[{"source":{"id":1},"target":"乙"},{"start":"甲","end":{"id":2}}]', [], 2],
  ['a blank node', '<a> <p> _:b1 . _:b1 <p> <c> . <a> <p> _x:d .', ['a|p|d'], 2],
  [
    'Turtle beyond plain statements',
    '@prefix ex: <http://e/> .\nex:a ex:p ex:b; ex:q ex:c.\nex:a a ex:T . ex:a ex:p "x"@zh .\nex:a ex:p <http://e/o#d>. # 注\nex:a ex:v1.2 "#.".',
    ['a|p|d', 'a|v1.2|"#."'],
    3,
  ],
])('import of %s', async (_what, text, triples, skippedCount) => {
  const { tavrin, kb, said } = await tripleBases()
  expect(await tavrin.importText(kb.id, { text })).toMatchObject({ skippedCount })
  expect(said()).toEqual(triples)
})

test('a refused line can be found in a text with comments and quoted breaks', async () => {
  const { tavrin, kb } = await tripleBases()
  // The line number counts records, not lines of the text. The comment and the blank line are
  // passed over and the quoted break stays inside the first record, so the fifth line of the text
  // is reported as 2.
  expect(await tavrin.importText(kb.id, { text: '# 注\n\n甲,管,"乙\n丙"\n丁,,戊' })).toMatchObject({
    skipped: [{ line: 2, raw: '丁,,戊', reason: '存在空字段' }],
  })
})

function workbook(bookType: 'xls' | 'xlsx'): Buffer {
  // Starts at B2, so the first row and column are empty. The full-width comma must not split the
  // cell, and the 15 digits must not come back rounded or in scientific notation.
  const sheet = utils.sheet_add_aoa(utils.aoa_to_sheet([]), [['甲，一', '编号', 123456789012345]], { origin: 'B2' })
  return write(utils.book_new(sheet), { type: 'buffer', bookType })
}

test.each([
  ['a.csv', () => Buffer.from('bcd72cb9dc2cd2d2', 'hex'), '甲|管|乙'],
  ['a.xls', () => workbook('xls'), '甲，一|编号|123456789012345'],
  ['a.XLSX', () => workbook('xlsx'), '甲，一|编号|123456789012345'],
  [
    'a.docx',
    () => Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('甲，管，乙')] }] })),
    '甲|管|乙',
  ],
  ['long.txt', () => `# ${'长'.repeat(1_100_000)}\n甲,管,乙`, '甲|管|乙'],
])('the file %s is imported', async (name, content, triple) => {
  const { tavrin, kb, folder, said } = await tripleBases()
  // Awaited because the docx content is a promise, while the other contents are there at once.
  writeFileSync(join(folder, name), await content())
  await tavrin.importFile(kb.id, join(folder, name))
  expect(said()).toEqual([triple])
})

test('weights, sources and notes come back, and the tables of Neo4j one after the other', async () => {
  // The source is also the name of an entity, the note contains a line break, and the second row
  // ends before the optional columns.
  const { tavrin, kb, said } = await tripleBases('主语,关系,宾语,权重,来源,备注\n甲,管,乙,2,甲,"一\n二"\n乙,在,丙')
  // Must come back as written, with sign, comma and zeros, and not as the number -1250.
  await tavrin.addTriple(kb.id, { s: '乙', p: '高', lit: '-1,250.00' })
  const rows = (ref: string) =>
    tavrin
      .triples(ref)
      .rows.map(({ sName, p, oText, lit, weight, source, note }) => ({ sName, p, oText, lit, weight, source, note }))
  for (const format of ['csv', 'json']) {
    await tavrin.create({ name: format })
    await tavrin.importText(format, { text: tavrin.exportText(kb.id, format).text })
    expect(rows(format)).toEqual(rows(kb.id))
  }
  await tavrin.create({ name: '双表' })
  const [nodes, relations] = ['nodes', 'rels'].map(format => tavrin.exportText(kb.id, format))
  // The relations name their ends by ids, which this base lacks until the nodes are in. Both are
  // skipped, and no entities named after ids appear. The literal is not among these relations, so
  // only two triples are expected at the end.
  expect(await tavrin.importText('双表', relations!)).toMatchObject({ added: 0, entitiesAdded: 0, skippedCount: 2 })
  await tavrin.importText('双表', nodes!)
  await tavrin.importText('双表', relations!)
  expect(said('双表')).toEqual(['甲|管|乙', '乙|在|丙'])
})

test('tables come back, and a failed import writes nothing', async () => {
  const { tavrin, kb, said } = await tripleBases('主语,关系,宾语,权重,来源\n"甲,一",管,乙,2,纪要')
  const [csv, nodes, relations] = ['', 'nodes', 'neo4j-rels'].map(format => tavrin.exportText(kb.id, format).text)
  // Pins the exact text: the empty format name means CSV, cells of text are quoted even when
  // empty, and the header and the weight are not.
  expect(csv).toBe('主语,关系,宾语,权重,来源,备注\n"甲,一","管","乙",2,"纪要",""')
  await tavrin.create({ name: '副本' })
  // The added row has no start. It must be skipped without holding up the good one before it.
  expect(await tavrin.importNeo4j('副本', nodes!, `${relations}\n,x,y`)).toMatchObject({
    added: 1,
    skipped: [{ row: ',x,y' }],
  })
  expect(said('副本')).toEqual(said())
  // Compares the stored file itself, as the triples alone would not show every change.
  const before = readFileSync(kb.file, 'utf8')
  await expect(tavrin.importText(kb.id, { text: '{"triples":[' })).rejects.toThrow('JSON 解析失败：')
  expect(readFileSync(kb.file, 'utf8')).toBe(before)
})
