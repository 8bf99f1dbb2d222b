/*
 * Runs searches from the question to the finished hits and checks order, scores and fields. Nearly
 * all tests write a few documents to a folder, start the application's knowledge bases on it and
 * ask through them; the one about a changed base calls `buildIndex` and `searchBases` itself.
 * Vectors come from a test server, whose `script` can replace them to set words and vectors
 * against each other. Tests that need vectors wait for `vectorsAre('ready')` before they ask, and
 * others switch vectors off so that words alone decide.
 */
import { rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { serve, unitVectorOf } from '../../../../test/support/embeddings-server'
import { documentBase, piecesOf, vectorsAre, writeFiles } from '../../../../test/support/knowledge-bases'
import { buildIndex, type Changes } from './indexing/building'
import { searchBases } from './search'

const IDS = ['kb_default']

/**
 * Words in lower case, and each pair of neighbouring Chinese characters: "塔吊安全" gives 塔吊, 吊安 and
 * 安全. Whatever stands between the characters is dropped first, so pairs also reach across a comma.
 */
function plainTokens(text: string): string[] {
  const chinese = text.replace(/[^\u4e00-\u9fff]/g, '')
  const pairs = [...chinese.slice(1)].map((character, place) => chinese[place] + character)
  return [...(text.toLowerCase().match(/\w+/g) ?? []), ...pairs]
}

/** Every chunk against every token of the query. */
function plainScan(texts: string[], query: string, isHybrid: boolean) {
  const chunks = texts.map(plainTokens)
  const average = chunks.flat().length / chunks.length
  const sets = chunks.map(tokens => new Set(tokens))
  // The same BM25 as in `Scorer`, with its constants written out: 2.5 is K1 + 1, and 0.25 is 1 -
  // B. A token that the query repeats is added again each time.
  const raw = chunks.map(tokens =>
    plainTokens(query).reduce((sum, token) => {
      const df = sets.filter(other => other.has(token)).length
      const tf = tokens.filter(other => other === token).length
      const idf = Math.log(1 + (chunks.length - df + 0.5) / (df + 0.5))
      return sum + (idf * tf * 2.5) / (tf + 1.5 * (0.25 + (0.75 * tokens.length) / average))
    }, 0),
  )
  // Hits carry four decimals. The score is rounded only after sorting, or close texts could change
  // places.
  const round = (value: number) => Math.round(value * 1e4) / 1e4
  const asked = unitVectorOf(query)
  return texts
    .map((text, chunk) => {
      // No division by the lengths, so this is a cosine only for vectors of length 1.
      const cosine = unitVectorOf(text).reduce((sum, number, place) => sum + number * asked[place]!, 0)
      // Where no text has a word of the query the highest is 0, and dividing by it would give NaN.
      const kw = raw[chunk]! / (Math.max(...raw) || 1)
      // Stretches 0.3 to 1 over 0 to 1: a cosine of 0.65 becomes 0.5, and with the best words the
      // score is 0.7 * 0.5 + 0.3 = 0.65.
      const part = Math.min(1, Math.max(0, (cosine - 0.3) / 0.7))
      const scoreType = isHybrid && part >= kw ? '向量相似度' : '关键词相关度'
      const score = isHybrid ? 0.7 * part + 0.3 * kw : kw
      return { text, score, scoreType, kwScore: round(raw[chunk]!), vecScore: isHybrid ? round(cosine) : null }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(hit => ({ ...hit, score: round(hit.score) }))
}

test('hits and scores are those of a plain scan, in both modes, and after a restart', async () => {
  // "constructor" and "__proto__" are also names that plain objects inherit, so an index that
  // looked words up in such an object would find what no text has.
  const words = ['塔吊', '安全', '混凝土', ' constructor ', ' __proto__ ', '。', ' Crane7 ', '验收']
  let seed = 1
  // Draws the same numbers in every run, so a failure can be repeated. The product stays far below
  // 2 ** 53 and is exact; a seed of 0 would stay 0.
  const draw = (count: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % count
  }
  // Two of three are single characters out of 900, the rest come from the list.
  const word = () => (draw(3) ? String.fromCharCode(0x4e00 + draw(900)) : words[draw(words.length)])
  const documents = Array.from({ length: 41 }, () => Array.from({ length: 3 + draw(400) }, word).join(''))
  // An empty document, and a copy of the first: equal scores must keep the order of the texts.
  documents.push('', documents[0]!)
  // Names from 10 to 52 all have two digits, so they sort as the numbers do and the files keep the
  // order of `documents`.
  const { start } = await documentBase(Object.fromEntries(documents.map((text, place) => [`${place + 10}.md`, text])))
  const texts = documents.flatMap(piecesOf).map(({ text }) => text)
  // The second instance works on the same folder after the first has built its index there, which
  // is the restart.
  for (const kb of [start(), start()]) {
    await kb.restoreOrBuild()
    for (const isHybrid of [true, false]) {
      kb.setVectorEnabled(isHybrid)
      await vectorsAre(isHybrid ? 'ready' : 'off', kb)
      for (const query of [
        'constructor',
        '__proto__',
        'toString',
        '塔吊安全，塔吊 CRANE7',
        '。。',
        texts[0]!.slice(0, 60),
      ]) {
        const expected = plainScan(texts, query, isHybrid)
        expect(await kb.searchMany(query, IDS, 100)).toMatchObject(expected)
        expect(await kb.searchMany(query, IDS)).toMatchObject(expected.slice(0, 5))
      }
    }
  }
})

test('hits bring the section above them, and several bases share one list', async () => {
  const { start, folder } = await documentBase({
    'a.md': '# 总则\n甲\n## 塔吊\n限载',
    'b.md': '# 总则\n乙\n### 电梯\n',
  })
  const kb = start()
  kb.setVectorEnabled(false)
  // The other file has a heading of that name too.
  const parent = { heading: '总则', path: ['总则'], text: '# 总则\n甲' }
  expect(await kb.searchPreviewMany('限载', IDS)).toMatchObject([
    { file: 'a.md', headingPath: ['总则', '塔吊'], parent },
  ])
  // 总则 heads both files and counts once, so each of the three levels has one section.
  const hierarchy = { sections: { 1: 1, 2: 1, 3: 1 }, totalSections: 3, minLevel: 1, topTitles: ['总则'] }
  expect(kb.getConfig().kbs[0]!.hierarchy).toEqual(hierarchy)

  const root = writeFiles(join(folder, 'more'), { 'c.md': '# 总则\n安全生产\n'.repeat(4) })
  const { id } = (await kb.create({ name: '乙库', root, topK: 3, parentExpand: false })).kbs[1]!
  await kb.update(IDS[0]!, { topK: 1 })
  const hits = await kb.searchMany('总则', [id, ...IDS])
  // The list ends at the larger `topK`, 3: one hit from the default base, which may give one, and
  // two from the other. A parent would show in place of the name, so this also checks that there
  // is none.
  expect(hits.map(({ kbName, parent }) => parent ?? kbName)).toEqual(['默认知识库', '乙库', '乙库'])
})

test('an article is found by its number, also where the vectors find another text nearer', async () => {
  const { start, endpoint } = await documentBase({
    '安全法.txt': [...'一二三四五六七八九'].map(number => `第${number}条　${'应当履行'.repeat(90)}`).join('\n'),
    '便条.txt': '午饭',
  })
  const pointsTo = (place: number) => Array.from({ length: 64 }, (_, at) => Number(at === place))
  // The note and the question get the same vector, the articles one at right angles to it:
  // likeness 1 against 0.
  endpoint.script = (items, texts) =>
    items.map((item, at) => ({ ...item, embedding: pointsTo(texts[at]!.includes('应当') ? 1 : 0) }))
  const kb = start()
  await kb.restoreOrBuild()
  await vectorsAre('ready', kb)
  // With the weights for a number the article gets 0.7 for its words and the note 0.3 for its
  // vector. The usual weights would turn that round.
  const [first] = await kb.searchMany('安全法7条', IDS)
  expect(first).toMatchObject({ mode: 'hybrid', text: expect.stringContaining('第七条') })
})

test('in a letter, the machine that it is about counts for each of its sentences', async () => {
  const machines = ['KM-310', 'KM-320', 'KM-310S', 'GT-80', 'GT-310', 'XR-320', 'ZL-16']
  // Apart from the size, the manuals say the same, so only the name can tell which one is meant.
  const rules = (size: number) => `供电为三相电，空气开关不小于 ${size} 安。\n## 皮带\n皮带的张紧力为 ${size} 牛。`
  const manuals = machines.map((name, place) => [`${name}.md`, `# ${name}\n## 电源\n${rules(place + 11)}`])
  const office = '客户来信写明厂房搬迁的，由行政部联系电工，随信附上配电图。'
  const { start, endpoint } = await documentBase({ ...Object.fromEntries(manuals), '制度.md': office })
  // Whatever is asked, the vectors find the first manual nearest.
  const meaningOf = (text: string) => unitVectorOf(/不小于 1[2-7] 安/.test(text) ? '远' : '近')
  endpoint.script = (items, texts) => items.map((item, at) => ({ ...item, embedding: [...meaningOf(texts[at]!)] }))
  const kb = start()
  await kb.restoreOrBuild()
  await vectorsAre('ready', kb)
  const letter = (name: string) =>
    `您好！我们厂三年前买了一台 ${name}，一直很好用，感谢贵公司的支持。皮带的张紧力上周刚调过，皮带很好，张紧力正常。下个月厂房要搬迁，电工正在画配电图，催得很急。\n` +
    '请问需要多大的空气开关？\n如果能随信附上图纸就更好了，我们会转交给行政部。盼复，祝工作顺利！王建国，电话 0512-6688 2301'
  for (const [place, name] of machines.entries()) {
    // For example KM-310, KM310 and km 310.
    for (const written of [name, name.replace('-', ''), name.replace('-', ' ').toLowerCase()]) {
      const [first] = await kb.searchMany(letter(written), IDS, 1)
      expect(first!.text, written).toContain(`空气开关不小于 ${place + 11} 安`)
    }
  }
})

test('a remote service answers in place of the index, unless it fails', async () => {
  const { start, root } = await documentBase({ 'a.md': '塔吊' })
  // The server reads this variable at each request, so a new value changes the next reply.
  let answer: [number, string] = [200, JSON.stringify([{ file: join(root, '远.md'), text: '远', score: 9 }])]
  const asked: unknown[] = []
  using remote = await serve(({ url }) => {
    asked.push(url)
    return answer
  })
  const kb = start({ remoteSearchUrl: ` ${remote.address}// ` })
  kb.setVectorEnabled(false)
  // No base is chosen, so the service isn't asked either: `asked` below has no entry for it.
  expect(await kb.searchMany('塔吊', ['other'])).toEqual([])
  expect(await kb.searchPreviewMany('a&b', IDS)).toMatchObject([{ file: '远.md', score: 9, kbName: '默认知识库' }])
  // Of the requests before, only the last goes out, in front of the question.
  await kb.search('保修', IDS, 1, ['塔吊', '水泥'])
  expect(asked).toEqual(['/search?q=a%26b&topK=5', `/search?q=${encodeURIComponent('塔吊 保修')}&topK=1`])
  answer = [200, JSON.stringify([{ headingPath: '总则', parent: {} }, { parent: { path: '甲', text: 1 } }])]
  expect(await kb.searchMany('塔吊', IDS)).toMatchObject([
    { text: '', headingPath: ['总则'], parent: null },
    { headingPath: [], parent: { path: ['甲'], text: '1' } },
  ])
  // An empty list is an answer too and doesn't lead back to the index, which would have found 塔吊.
  answer = [200, '[]']
  expect(await kb.searchMany('塔吊', IDS)).toEqual([])
  // An error status, JSON that is no list, and text that is no JSON.
  for (answer of [
    [500, '[]'],
    [200, '{}'],
    [200, '<html>'],
  ] as (typeof answer)[]) {
    expect(await kb.searchMany('塔吊', IDS)).toMatchObject([{ text: '塔吊' }])
  }
})

test('until a large base has its new index, what has changed answers beside the old one', async () => {
  const others = Object.fromEntries(Array.from({ length: 9 }, (_, file) => [`${file}.md`, `第 ${file} 号仓库存放钢筋`]))
  const { root, store } = await documentBase({
    ...others,
    '价格.txt': '水泥单价 400 元',
    '作废.txt': '水泥单价 300 元',
  })
  const order = { root, model: 'm', kind: 'look', triedAgain: [] } as const
  const { found } = await buildIndex(store, order, () => {})
  if (typeof found === 'string') throw new Error(found)
  writeFiles(root, { '价格.txt': '水泥单价 455.5 元', '新增.txt': '水泥单价含税' })
  rmSync(join(root, '作废.txt'))

  const told: Changes[] = []
  const tell = (news: string | { changes: Changes }) => void (typeof news === 'object' && told.push(news.changes))
  await buildIndex(store, { ...order, listed: found.listed }, tell)
  const [changes] = told
  const base = { root, isReachable: true, parentExpand: false, count: 5 }
  // The changes name files relative to the root, while `searchBases` compares whole paths.
  const outdated = new Set(changes!.outdated.map(file => join(root, file)))
  // Only the old index has outdated files. The new one holds 价格.txt under the same path, and its
  // text has to show.
  const bases = [
    { ...base, index: found.index, outdated },
    { ...base, index: changes!.index },
  ]
  const textsFor = async (query: string) =>
    (await searchBases(bases, query, async () => []))(5, new Set()).map(({ hit }) => hit().text)
  // Neither 400 nor 300 comes up: the changed and the deleted file are both passed over in the old
  // index.
  expect((await textsFor('水泥单价')).sort()).toEqual(['水泥单价 455.5 元', '水泥单价含税'])
  expect(await textsFor('钢筋')).toHaveLength(5)
})

test('a question that names no machine is meant of the one that was asked about before, unless it names another', async () => {
  const machines = ['KM-310', 'KM-320', '海豚', '白鹤']
  const manual = (name: string) => `# ${name} 压装机\n\n## 保修\n保修期自开机起算。\n\n## 滤芯\n滤芯每三个月更换。`
  const { start } = await documentBase(Object.fromEntries(machines.map(name => [`${name}.md`, manual(name)])))
  const kb = start()
  await kb.restoreOrBuild()
  const first = async (query: string, ...before: string[]) =>
    (await kb.search(query, IDS, 1, before)).hits.map(({ file, heading }) => `${basename(file, '.md')} ${heading}`)
  for (const name of machines) {
    expect(await first('保修期多长？', `${name} 滤芯怎么换？`)).toEqual([`${name} 保修`])
    // The request in between names no machine, so the one before it decides, though it counts a
    // quarter.
    expect(await first('保修期多长？', '滤芯呢？', `${name} 好用吗？`)).toEqual([`${name} 保修`])
    for (const other of machines.filter(each => each !== name)) {
      expect(await first('保修期多长？', `${name} 滤芯怎么换？`, `${other} 滤芯怎么换？`)).toEqual([`${name} 保修`])
    }
    expect(await first('那 KM-320 的滤芯呢？', `${name} 滤芯怎么换？`)).toEqual([expect.stringMatching(/^KM-320 /)])
  }
})

test('of a few passages, a model reads all, the likeliest first', async () => {
  const rules = ['公务用车维修费用超过2000元的，须报镇长审批。', '印章由党政办保管。', '年休假须提前申请。']
  const { start } = await documentBase(Object.fromEntries(rules.map((text, place) => [`${place}.md`, text])))
  const kb = start()
  kb.setVectorEnabled(false)
  await kb.restoreOrBuild()
  const textsOf = ({ hits }: Awaited<ReturnType<typeof kb.search>>) => hits.map(({ text }) => text)
  // No words match, so all scores are 0 and the passages keep the order of their files.
  expect(textsOf(await kb.search('修车花了两千五，要谁批', IDS))).toEqual(rules)
  expect(textsOf(await kb.search('印章谁保管', IDS))).toEqual([rules[1], rules[0], rules[2]])
  // Three passages are more than the count of 1, so this is an ordinary search for the best.
  expect(textsOf(await kb.search('印章谁保管', IDS, 1))).toEqual([rules[1]])
  // This way of asking doesn't take in passages that score 0.
  expect(await kb.searchMany('修车花了两千五，要谁批', IDS)).toEqual([])
})
