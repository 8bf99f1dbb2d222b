/*
 * Runs the triple store against real files, from naming and damaged files to merging, searching
 * and walking. Each test gets its own bases from `tripleBases`, which can be seeded with lines of
 * subject, predicate and object. Changes go through `tavrin`, and the results are read back
 * through it, through `said()` or from the disk. Three tests write files directly, as another
 * program might, so the store has to notice this by itself.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tripleBases } from '../../../../../test/support/triples'

test('bases are found by id or name, and a name is given once', async () => {
  const { tavrin, kb } = await tripleBases()
  const other = await tavrin.create({ name: 'Site  A' })
  // Names are compared trimmed, in lower case and with runs of blanks as one, so this equals `Site
  // A`.
  await expect(tavrin.create({ name: ' site a' })).rejects.toThrow('已存在同名知识库「site a」')
  // The new name is the id of another base. Ids are looked up before names, so the next line still
  // finds the other one.
  await tavrin.rename('SITE A', { name: kb.id })
  expect(tavrin.stats(kb.id).kb.name).toBe('工地')
  expect(await tavrin.remove(other.id)).toEqual({ removed: true, name: kb.id })
  expect(existsSync(other.file)).toBe(false)
  expect(() => tavrin.stats(other.id)).toThrow(`未找到知识库「${other.id}」`)
  expect(tavrin.boundKbs([other.id, ' ', kb.id])).toEqual([
    { id: kb.id, name: '工地', desc: '', entities: 0, triples: 0 },
  ])
})

test('a damaged index loses no base, and is set aside', async () => {
  const { tavrin } = await tripleBases()
  const index = join(tavrin.rootDir(), 'index.json')
  // Cut off in the middle, the text is no longer JSON, and the bases have to be found from their
  // own files.
  const half = readFileSync(index, 'utf8').slice(0, 40)
  writeFileSync(index, half)
  expect((await tavrin.list()).kbs).toMatchObject([{ name: '工地' }])
  // Listing only reads. The first change sets the damaged index aside and writes a whole one.
  await tavrin.create({ name: '新库' })
  expect(JSON.parse(readFileSync(index, 'utf8')).kbs).toMatchObject([{ name: '工地' }, { name: '新库' }])
  const aside = readdirSync(tavrin.rootDir()).find(name => name.includes('unreadable'))!
  expect(readFileSync(join(tavrin.rootDir(), aside), 'utf8')).toBe(half)
})

test('an id that leads out of the folder is no base', async () => {
  const { tavrin, kb } = await tripleBases()
  const outside = join(tavrin.rootDir(), '../x.json')
  // The second file lies in the folder, but the id inside it is no plain file name, so it doesn't
  // count as a base.
  for (const file of [outside, kb.file]) writeFileSync(file, JSON.stringify({ id: '../x', name: '外' }))
  writeFileSync(join(tavrin.rootDir(), 'index.json'), JSON.stringify({ kbs: [{ id: '../x' }, { id: kb.id }] }))
  expect((await tavrin.list()).kbs).toEqual([])
  // The first id is refused before its file is touched, the second when its content is read.
  for (const id of ['../x', kb.id]) await expect(tavrin.remove(id)).rejects.toThrow('知识库文件缺失')
  expect(existsSync(outside)).toBe(true)
})

test('a list parses only the bases that have changed', async () => {
  const { tavrin, kb } = await tripleBases('甲,管,乙')
  // `using` takes the spy off again at the end of the test.
  using parse = vi.spyOn(JSON, 'parse')
  tavrin.boundKbs([kb.id])
  // The index may be parsed; only texts with `entities` in them come from a base.
  expect(parse.mock.calls.filter(([text]) => text.includes('"entities"'))).toEqual([])
  // The lists are left out on purpose: they are filled in as empty, hence 0 triples below.
  writeFileSync(kb.file, JSON.stringify({ id: kb.id, name: '别人改的' }))
  expect(tavrin.boundKbs([kb.id])).toMatchObject([{ name: '别人改的', triples: 0 }])
})

test('triples that say the same are one, also after a merge', async () => {
  const { tavrin, kb, said } = await tripleBases('张工,Leads,塔吊\n张三,leads,塔吊\n张工,认识,张工')
  // The predicate matches whatever its case, and with an object the literal isn't compared. The
  // stored triple keeps its spelling and weight and gains the note.
  const again = await tavrin.addTriple(kb.id, { s: '张工', p: 'LEADS', o: '塔吊', lit: '多余', weight: 0, note: '注' })
  expect(again).toMatchObject({ created: false, triple: { p: 'Leads', weight: 1, lit: '', note: '注' } })
  await tavrin.upsertEntity(kb.id, { name: '张工', aliases: '老张，小张;老张', props: { 电话: 1 }, desc: '工长' })
  // The alias leads to 张工. The 3 are ends, not triples: one in `Leads` and two in 认识, which joins
  // 张工 to itself.
  expect(await tavrin.mergeEntities(kb.id, '小张', '张三')).toMatchObject({ src: '张工', triplesRepointed: 3 })
  expect(said()).toEqual(['张三|Leads|塔吊', '张三|认识|张三'])
  const merged = { aliases: ['张工', '老张', '小张'], props: { 电话: '1' }, desc: '工长', degree: 3 }
  expect(tavrin.entityDetail(kb.id, '老张').entity).toMatchObject(merged)
  // Both triples go, yet the 2 predicates stay listed, as the base keeps every one that was used.
  expect(await tavrin.removeEntity(kb.id, '张三')).toMatchObject({ triplesRemoved: 2, kb: { predicates: 2 } })
})

test('what is cleared in an edited entity is gone, and a wrong merge can be put right', async () => {
  const { tavrin, kb, said } = await tripleBases('王工,管,塔吊\n王伟,管,泵')
  await tavrin.upsertEntity(kb.id, { name: '王工', type: '人', aliases: ['老王'], props: { 电话: 1 }, desc: '工长' })
  await tavrin.mergeEntities(kb.id, '王伟', '王工')
  const { id } = tavrin.entityDetail(kb.id, '王伟').entity
  // With an id the entity is replaced field by field, so the alias 王伟 left by the merge goes.
  // Otherwise the update below would lead 王伟 back to 王工.
  await tavrin.upsertEntity(kb.id, { id, name: '王工', type: '', aliases: '老王', props: {}, desc: '' })
  expect(tavrin.entityDetail(kb.id, id).entity).toMatchObject({ type: '概念', aliases: ['老王'], props: {}, desc: '' })
  const [, wrong] = tavrin.triples(kb.id).rows
  await tavrin.updateTriple(kb.id, wrong!.id, { s: '王伟' })
  expect(said()).toEqual(['王工|管|塔吊', '王伟|管|泵'])
  // Without an id, blank fields leave what is stored alone.
  await tavrin.upsertEntity(kb.id, { name: '王工', aliases: '', desc: '' })
  expect(tavrin.entityDetail(kb.id, id).entity.aliases).toEqual(['老王'])
})

test('a second source is added to the first, once', async () => {
  const { tavrin, kb } = await tripleBases()
  for (const source of ['甲.docx', '乙.docx', '甲.docx', '乙.docx；甲.docx', '']) {
    await tavrin.addTriple(kb.id, { s: '甲', p: '管', o: '乙', source })
  }
  expect(tavrin.triples(kb.id).rows).toMatchObject([{ source: '甲.docx；乙.docx' }])
})

test('a triple never loses both its object and its literal', async () => {
  const { tavrin, kb, said } = await tripleBases()
  const { triple } = await tavrin.addTriple(kb.id, { subject: '板', predicate: '厚', value: '120', weight: -2 })
  expect(triple.weight).toBe(1)
  // The refused change must leave nothing behind: the predicate is still 厚 at the end.
  await expect(tavrin.updateTriple(kb.id, triple.id, { p: '宽', lit: ' ' })).rejects.toThrow('至少填写一个')
  await tavrin.updateTriple(kb.id, triple.id, { o: '梁', lit: '' })
  // Clearing both at once on a triple with an object leaves the object in place.
  await tavrin.updateTriple(kb.id, triple.id, { o: '', lit: '' })
  expect(said()).toEqual(['板|厚|梁'])
})

test('searches rank by the kind of match, then by degree and Chinese order', async () => {
  const { tavrin, kb } = await tripleBases('大塔吊,靠近,塔吊乙\n塔吊甲,靠近,塔吊')
  await tavrin.upsertEntity(kb.id, { name: '起重机', aliases: ['塔吊车'] })
  const names = (limit: number) => tavrin.entities(kb.id, { q: '塔吊', limit }).rows.map(({ name }) => name)
  // The scores are 101, 81, 81, 61 and 55: the kind of match plus the degree. 甲 precedes 乙 by
  // Chinese collation, though not by character code.
  expect(names(0)).toEqual(['塔吊', '塔吊甲', '塔吊乙', '大塔吊', '起重机'])
  // The cut falls between two equal scores, so both must be compared by name before one is
  // dropped.
  expect(names(2)).toEqual(['塔吊', '塔吊甲'])
  // The keyword spans subject and predicate, and its two blanks count as one.
  expect(tavrin.triples(kb.id, { q: '甲  靠近' }).rows).toMatchObject([{ sName: '塔吊甲' }])
})

test('walks, paths and figures', async () => {
  const { tavrin, kb } = await tripleBases('A,p,B\nC,q,B\nC,p,D')
  await tavrin.addTriple(kb.id, { s: 'A', p: '高', lit: '3' })
  const walk = (options: object) =>
    tavrin.neighbors(kb.id, 'a', options).links.map(({ sName, oName, depth }) => sName + oName + depth)
  // Each label gives the triple's own direction and the depth, so `AB2` is the first triple seen
  // again from B.
  expect(walk({ depth: 2 })).toEqual(['AB1', 'AB2', 'CB2'])
  // Depth 9 is cut to 4, and B has no outgoing edge.
  expect(walk({ depth: 9, direction: 'out' })).toEqual(['AB1'])
  expect(walk({ depth: 2, predicates: ['P'] })).toEqual(['AB1', 'AB2'])
  // `AB1` and the node B make 2, which is not yet over the limit; `AB2` makes 3 and ends the walk.
  expect(walk({ depth: 4, limit: 2 })).toEqual(['AB1', 'AB2'])
  expect(tavrin.path(kb.id, 'D', 'A').nodes.map(({ name }) => name)).toEqual(['D', 'C', 'B', 'A'])
  expect(tavrin.path(kb.id, 'A', 'A')).toMatchObject({ found: true, hops: 0 })
  // D is 3 hops from A, one more than allowed.
  expect(tavrin.path(kb.id, 'A', 'D', { maxDepth: 2 }).message).toBe('在 2 跳内未找到「A」到「D」的路径')
  expect(tavrin.graph(kb.id)).toMatchObject({ total: 4, links: { length: 3 } })
  // The literal triple counts as the fourth: 4 / 6 for the density and 2 * 4 / 4 for the degree.
  expect(tavrin.stats(kb.id)).toMatchObject({ literalTriples: 1, density: 0.6667, avgDegree: 2 })
  expect((await tavrin.overview()).kbs[0]!.topPredicates).toEqual(['p(2)', 'q(1)', '高(1)'])
})
