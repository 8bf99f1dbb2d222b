/*
 * Runs the knowledge base service against folders and cache files on disk and an embeddings
 * endpoint from the test support. `documentBase` writes the documents and gives `start`; each
 * `start()` makes another service over the same folder, which plays a restart or a second copy at
 * work. The endpoint notes the texts it is asked for in `endpoint.texts`, so a test empties that
 * array and counts again to see what was paid for, and `endpoint.script` decides its answers.
 * Vectors and some saves finish after `restoreOrBuild` has resolved, so tests poll for them.
 */
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { unitVectorOf } from '../../../../test/support/embeddings-server'
import { documentBase, vectorsAre, writeFiles } from '../../../../test/support/knowledge-bases'
import { memoryCommon } from '../../../../test/support/memory-common'
import { scratchDir } from '../../../../test/support/scratch'
import { writeDocx, writeWordXml } from '../../../../test/support/word'
import { thisComputer } from '../../../system/this-computer'
import type { KbService } from '.'
import { KbIndexStore } from './indexing/cache'
import { stampOf } from './indexing/stamps'
import { readTexts, writeTexts } from './indexing/texts-file'
import { VectorsFile } from './indexing/vectors-file'

const ID = 'kb_default'
type Base = Awaited<ReturnType<typeof documentBase>>

/**
 * Each file gives two chunks, one for each heading, so `numbered(99)` makes 198 texts. No two are
 * alike: the headings differ in their word and, between files, in their number.
 */
const numbered = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, file) => [`${file}.md`, `# 章${file}\n## 节${file * 7}`]))

/**
 * `restoreOrBuild` may resolve before the vectors are there, so this also waits for their state
 * and returns the status of that moment.
 */
async function ready(kb: KbService) {
  await kb.restoreOrBuild()
  return vectorsAre('ready', kb)
}

/** Each row on disk is its own text's, and so is each in memory. */
async function expectOwnVectors({ store, root }: Base, kb: KbService, leftOut = '') {
  const [file] = store.textFiles(root)
  // `cuts` holds pairs of start and end, so only even places begin a text: [0, 9, 7, 14] gives
  // `slice(0, 9)` and `slice(7, 14)`, which may overlap.
  const texts = readTexts(file!).texts.flatMap(({ text, cuts }) =>
    cuts.flatMap((start, place) => (place % 2 === 0 ? text.slice(start, cuts[place + 1]) : [])),
  )
  // `leftOut` is a text that the endpoint gave no vector for. On disk it is expected to have the
  // vector of an empty text, and in a search a score of 0.
  const vectorOf = (text: string) => unitVectorOf(text === leftOut ? '' : text)
  const stored = new Map<string, Float32Array>()
  using vectors = VectorsFile.open(store.vectorsPath(root, 'm'))
  // `slice` copies the numbers, so the map keeps its own whatever `read` does with the array
  // afterwards.
  vectors!.read(({ stamp, numbers }) => void stored.set(stamp, numbers.slice()))
  for (const text of texts) if (text.trim()) expect(stored.get(stampOf(text))).toEqual(vectorOf(text))
  // A dozen searches are enough here, as the loop above has compared every text on disk that isn't
  // blank. The limit of 500 keeps the wanted hit from being cut off by better ones.
  for (const text of texts.slice(0, 12)) {
    const hits = await kb.searchMany(text, [ID], 500)
    expect(hits.find(hit => hit.text === text)?.vecScore).toBe(text === leftOut ? 0 : 1)
  }
}

test('only what has changed is read and encoded again', async () => {
  const base = await documentBase({ ...numbered(99), 'same.txt': '原来' })
  const { start, root, endpoint, store } = base
  utimesSync(join(root, 'same.txt'), 1000, 1000)
  expect((await ready(start())).cache).toMatchObject({ hit: false, read: 100 })
  // Whoever opened it would find another text.
  writeFiles(root, { 'same.txt': '后来' })
  // The new text has as many bytes as the old one and gets the same time again, so size and time
  // can't tell them apart. That `read` is 0 below, and that 原来 is still found later, shows that
  // the file wasn't opened.
  utimesSync(join(root, 'same.txt'), 1000, 1000)
  endpoint.texts.length = 0
  const kb = start()
  await kb.restoreOrBuild()
  expect(kb.getConfig().kbs[0]).toMatchObject({ cache: { hit: true, read: 0 }, vector: { ready: true } })
  expect(endpoint.texts).toEqual([])

  writeFiles(root, { '1.md': '全新的一段' })
  const next = start()
  expect((await ready(next)).cache).toMatchObject({ reused: 99, read: 1 })
  expect(endpoint.texts).toEqual(['全新的一段'])
  await expectOwnVectors(base, next)
  expect(await next.searchMany('原来', [ID], 1)).toMatchObject([{ text: '原来' }])
  expect(readFileSync(store.textFiles(root)[0]!, 'utf8')).not.toContain('sk-secret')

  // The vectors in memory belong to the former model, so this search has to make do with keywords
  // until a start has fetched new ones.
  endpoint.settings.vectorModel = 'another'
  expect(await next.searchMany('原来', [ID])).toMatchObject([{ mode: 'keyword' }])
  endpoint.texts.length = 0
  expect((await ready(start())).vector.model).toBe('another')
  // All texts are asked for again under the new model: 98 untouched files with two each, one in
  // `1.md` and one in `same.txt`, 196 + 1 + 1 = 198.
  expect(endpoint.texts).toHaveLength(198)
})

test('documents that no reader has room for or gets a text from are named, and the others are searched', async () => {
  const { start, root } = await documentBase({ '通知.md': '周三停水', '断.DOCX': 'PK', '空.docx': '', '价格.xlsx': '' })
  // 260 MiB of blanks in the document's XML, which is to be reported as too large and not to stop
  // the other files.
  writeWordXml(join(root, '附件.docx'), ' '.repeat(260 * 2 ** 20))
  const kb = start()
  await kb.restoreOrBuild()
  // Each pattern ends with `$` right after one name, so a second file in the same note would fail
  // it. The empty `空.docx` therefore appears in none of them.
  expect(kb.getConfig().kbs[0]!.notes).toEqual([
    expect.stringMatching(/无法读取：附件.docx$/),
    expect.stringMatching(/没有可检索的文字.*：断.DOCX$/),
    expect.stringMatching(/格式不能检索.*：价格.xlsx$/),
  ])
  expect(await kb.searchMany('停水', [ID])).toMatchObject([{ text: '周三停水' }])
  // One that gives no text may have been open in Word. The other would take the machine's memory again.
  expect(await kb.rebuild(ID)).toMatchObject({ cache: { read: 1, reused: 3 }, notes: { length: 3 } })
})

test('no text gets the vector of another, when items are reversed or dropped and a rebuild comes between', async () => {
  const base = await documentBase(numbered(4))
  const kb = base.start()
  const { promise: rebuilt, resolve } = Promise.withResolvers<void>()
  // Holds the answer back until the rebuild is over, then gives the items in reverse and without
  // the one for `# 章1`. They can be assigned only by the index they carry, not by their place. A
  // request with a single text is answered in full.
  base.endpoint.script = async (items, texts) => {
    await rebuilt
    return items.filter((_, place) => texts.length === 1 || texts[place] !== '# 章1\n').reverse()
  }
  await kb.restoreOrBuild()
  // The endpoint notes texts before it answers, so from here on the request is surely under way
  // and the rename falls in between.
  await expect.poll(() => base.endpoint.texts).toHaveLength(8)
  // As many chunks as before, each in another row.
  renameSync(join(base.root, '0.md'), join(base.root, '9.md'))
  await kb.rebuild(ID)
  resolve()
  await vectorsAre('ready', kb)
  // Still 8: the rebuild has asked for nothing a second time, though the rows have moved while the
  // answer was due.
  expect(base.endpoint.texts).toHaveLength(8)
  await expectOwnVectors(base, kb, '# 章1\n')
})

test('vectors that can’t be kept aren’t paid for, and the reason is told', async () => {
  const { start, store, root, endpoint } = await documentBase(numbered(2))
  // A folder where the vectors' file should be makes saving it impossible. The test then expects
  // that no text at all was sent.
  mkdirSync(store.vectorsPath(root, 'm'), { recursive: true })
  const kb = start()
  await kb.restoreOrBuild()
  expect((await vectorsAre('failed', kb)).vector.error).toContain('无法保存')
  expect(endpoint.texts).toEqual([])
})

test('a cut record and cut vectors are made whole again, also by two at once, and paid for once', async () => {
  const base = await documentBase(numbered(5))
  const { start, store, root, endpoint } = base
  await ready(start())
  for (const file of [store.textFiles(root)[0]!, store.vectorsPath(root, 'm')]) {
    // Takes 256 bytes off the end, as much as the 64 four-byte numbers of one vector. For the
    // vectors that spoils one row, so one text is paid for again, by both services together. For
    // the record of texts it costs nothing, as the vectors are still on disk.
    truncateSync(file, statSync(file).size - 64 * 4)
    endpoint.texts.length = 0
    const both = [start(), start()]
    await Promise.all(both.map(ready))
    expect(endpoint.texts).toHaveLength(file.endsWith('.vectors') ? 1 : 0)
    for (const kb of both) await expectOwnVectors(base, kb)
    // Just the record and the vectors: neither service may leave a lock or a temporary file
    // behind.
    expect(readdirSync(store.cacheDir)).toHaveLength(2)
  }
})

test('a foreign lock holds up the save alone', async () => {
  const { start, store, root } = await documentBase(numbered(2))
  // `load` tells where the record will be, also while nothing is there yet.
  const file = store.load(root, []).file
  mkdirSync(store.cacheDir)
  writeFileSync(`${file}.lock`, '1')
  const slow = start()
  // Not awaited yet, since it is to end only after the lock is removed below. Until then the
  // search must find 节7 while no record is on disk.
  const building = slow.rebuildAll(ID)
  expect(await slow.searchMany('7', [ID])).toHaveLength(1)
  expect(existsSync(file)).toBe(false)
  rmSync(`${file}.lock`)
  await building
  expect(existsSync(file)).toBe(true)
})

test('a save that a kill has cut off doesn’t hold up the next, which clears it away', async () => {
  const { start, store, root } = await documentBase(numbered(2))
  // `spawnSync` returns after the process has ended, which gives the number of a process that no
  // longer runs. Lock and half-written file both carry it, as if that process had been killed
  // while saving.
  const { pid } = spawnSync(process.execPath, ['-v'])
  const file = store.load(root, []).file
  const half = `${file}.${pid}.1790000000000.tmp`
  mkdirSync(store.cacheDir)
  writeFileSync(`${file}.lock`, `${pid}@${thisComputer()}`)
  writeFileSync(half, '{')
  await start().restoreOrBuild()
  await expect.poll(() => existsSync(file)).toBe(true)
  expect(existsSync(half)).toBe(false)
})

test('a start says that it is indexing when the cache does not do, and only then', async () => {
  const { start } = await documentBase(numbered(500))
  const first = start()
  const building = first.restoreOrBuild()
  // Gives the event loop a turn after each look, so that the work can proceed. 500 files keep it
  // busy long enough for the state to be seen.
  while (!first.getConfig().kbs[0]!.indexing) await setImmediate()
  await building
  expect((await vectorsAre('ready', first)).indexing).toBe(false)

  const next = start()
  const restoring = next.restoreOrBuild()
  // Joins the restore that is still running, so the status is taken while `restoring` has not been
  // awaited.
  await next.warm(ID)
  expect(next.getConfig().kbs[0]).toMatchObject({ indexing: false, cache: { hit: true } })
  await restoring
})

test('a folder that is away keeps its cache, and a file that could not be read is tried again', async () => {
  const { start, root, folder, endpoint } = await documentBase(numbered(1))
  const file = writeDocx(join(root, 'locked.docx'), ['限载八吨'])
  const content = readFileSync(file)
  // Writes content of equal length with a fixed time, so the file looks unchanged from outside. If
  // it is read again, it's because the last reading failed and not because size or time differ.
  const replace = (bytes: Buffer) => {
    writeFileSync(file, bytes)
    utimesSync(file, 1000, 1000)
  }
  replace(Buffer.alloc(content.length))
  await ready(start())
  renameSync(root, join(folder, 'away'))
  endpoint.texts.length = 0
  const kb = start()
  // With the folder away the base has no chunks and tells why. The cache must outlive this
  // rebuild, or `warm` could not report a hit once the folder is back.
  expect(await kb.rebuild(ID)).toMatchObject({ chunkCount: 0, lastError: expect.stringContaining('找不到') })
  expect((await kb.search('塔吊', [ID])).notes).toEqual([expect.stringContaining('找不到')])
  renameSync(join(folder, 'away'), root)
  expect(await kb.warm(ID)).toMatchObject({ chunkCount: 2, cache: { hit: true }, vector: { ready: true } })
  replace(content)
  expect(await kb.rebuildAll(ID)).toMatchObject({ chunkCount: 3, cache: { read: 1 } })
  await vectorsAre('ready', kb)
  // The two headings had their vectors all along, so only the text of the Word file is paid for.
  expect(endpoint.texts).toEqual(['限载八吨\n\n'])
})

test('endpoints that take few texts, are busy or refuse one of them still give all the others their vectors', async () => {
  const base = await documentBase({ ...numbered(50), 'b.txt': ' \n', 'long.txt': `违禁${'长'.repeat(300)}` })
  const { start, endpoint, store, root } = base
  let requests = 0
  // The order of the checks counts: the third request is turned away as busy whatever it holds,
  // then size is checked before content. A refused batch thus says nothing about which text is to
  // blame, and the good ones have to be found by asking with fewer.
  endpoint.script = (items, texts) => {
    if (++requests === 3) return [429, '{"error":{"message":"Too many requests"}}']
    if (texts.length > 10) return [400, 'batch size is invalid, it should not be larger than 10.']
    if (texts.some(text => !text.trim())) return [400, 'input must not be blank']
    return texts.some(text => text.includes('违禁')) ? [400, 'data_inspection_failed'] : items
  }
  const kb = start()
  await ready(kb)
  // 101 texts in tens, and those that were refused.
  expect(requests).toBeLessThan(25)
  // `long.txt` has 302 characters and makes one chunk, so its whole content is the text left out.
  // The blank `b.txt` is skipped by `expectOwnVectors`.
  await expectOwnVectors(base, kb, readFileSync(join(root, 'long.txt'), 'utf8'))
  expect(store.textFiles(root)).toHaveLength(1)
})

test('what is finished is kept through a failure', async () => {
  const { start, endpoint } = await documentBase(numbered(300))
  let isBroken = false
  // Once more than 400 texts have been asked for, `||=` keeps the endpoint broken for each later
  // request too.
  endpoint.script = (items, texts) => {
    isBroken ||= endpoint.texts.length > 400
    return isBroken ? [402, '余额不足'] : items.slice(0, texts.length)
  }
  const kb = start()
  await kb.restoreOrBuild()
  expect((await vectorsAre('failed', kb)).vector.error).toBe('向量接口 HTTP 402：余额不足（账户余额不足）')
  endpoint.script = items => items
  const paid = endpoint.texts.length
  // With 64 texts to a request, six answers make 384 and the seventh request, at 448, fails. Of
  // the 600 texts 216 then remain, below the limit of 264. Starting from nothing would take 600.
  await ready(start())
  // The request that failed is made again.
  expect(endpoint.texts.length - paid).toBeLessThan(600 - 400 + 64)
})

test('each answer of an endpoint is stored when it comes: a quit before the next one loses nothing', async () => {
  const { start, endpoint, store, root } = await documentBase(numbered(200))
  const asked = Promise.withResolvers<void>()
  // Answers the first 64 texts. The next request resolves `asked` and gets a promise that never
  // settles, so the service waits for good and whatever is on disk was stored before.
  endpoint.script = items => {
    if (endpoint.texts.length <= 64) return items
    asked.resolve()
    return new Promise(() => {})
  }
  await start().restoreOrBuild()
  await asked.promise
  // Opens the file anew for each count, as another process would. While there is none to open, the
  // count stays 0.
  const stored = () => {
    let count = 0
    using vectors = VectorsFile.open(store.vectorsPath(root, 'm'))
    vectors?.read(() => void count++)
    return count
  }
  await expect.poll(stored).toBe(64)
})

/** As earlier versions have written them. */
function writeOldCache({ store, root }: Base, texts: Record<string, string[]>) {
  // The chunks of all files stand in one list, and each file notes where its own begin: for one
  // chunk in `w.docx` and two in `法.txt` the starts are 0 and 1.
  const files = Object.entries(texts).map(([rel, own], place, all) => {
    const { size, mtimeMs } = statSync(join(root, rel))
    const start = all.slice(0, place).flatMap(([, before]) => before).length
    return { rel, size, mtimeMs: Math.round(mtimeMs), start, count: own.length }
  })
  const chunks = Object.values(texts).flatMap(own => {
    // Each chunk repeats the last two characters of the one before. 第一条 甲方付款。 runs from 0 to 9, so
    // 款。乙方交货。 starts at 7 and ends at 14. Texts passed in must overlap in just this way, or the
    // places won't fit the document.
    let end = 0
    return own.map(t => {
      const s = Math.max(0, end - 2)
      end = s + t.length
      return { s, t, tf: { '"{': 1 }, n: 1, lv: 0, h: '', p: [] }
    })
  })
  const head = { version: 2, root, savedAt: 1, fingerprint: '', chunkSize: 500, overlap: 80, files, chunks }
  const vectorMeta = { model: 'm', dim: 64, mtimes: {}, doneAt: 1, count: chunks.length }
  const { record, vectors } = store.oldPaths(root)
  mkdirSync(store.cacheDir)
  writeFileSync(record, JSON.stringify({ ...head, vectorMeta }))
  // Bare numbers in the order of the chunks, 256 bytes each, with nothing to say which text they
  // belong to. Taking the whole `buffer` needs a vector that doesn't share it with others.
  writeFileSync(vectors, Buffer.concat(chunks.map(({ t }) => new Uint8Array(unitVectorOf(t).buffer))))
}

test('an earlier version’s cache is taken over with its cuts and vectors, and stays', async () => {
  const base = await documentBase({ '法.txt': '第一条 甲方付款。乙方交货。' })
  const { start, endpoint, store, root } = base
  writeDocx(join(root, 'w.docx'), ['养护十四天'])
  // What the reader of that time has made of the Word file.
  writeOldCache(base, { 'w.docx': ['养护'], '法.txt': ['第一条 甲方付款。', '款。乙方交货。'] })
  const kb = start()
  await ready(kb)
  expect(await kb.searchMany('交货', [ID], 1)).toMatchObject([
    { text: '款。乙方交货。', lead: '第一条 …', mode: 'hybrid' },
  ])
  // Size and time of the Word file match the old record, yet its text must be replaced by what is
  // read from it today. That happens in the background, hence the poll.
  await expect.poll(() => kb.searchMany('养护十四天', [ID], 1)).toMatchObject([{ text: '养护十四天\n\n' }])
  await vectorsAre('ready', kb)
  // The length sets the chunks apart from the queries, which are sent to the endpoint too: 养护十四天
  // has 5 characters, its chunk 7 with the line breaks. The chunks taken over have 9 and 7, so
  // they would show up here if they were paid for again.
  expect(endpoint.texts.filter(text => text.length > 6)).toEqual(['养护十四天\n\n'])
  await expectOwnVectors(base, kb)
  expect(existsSync(store.oldPaths(root).record)).toBe(true)
})

test('a search answers from what is there', async () => {
  const { start, root, endpoint } = await documentBase({ ...numbered(3), '价格.txt': '水泥单价 400 元' })
  const kb = start()
  await ready(kb)
  const found = async () => (await kb.searchMany('水泥单价', [ID], 1)).map(({ text, mode }) => `${mode} ${text}`)
  expect(await found()).toEqual(['hybrid 水泥单价 400 元'])
  writeFiles(root, { '价格.txt': '水泥单价 455.5 元' })
  // Nobody calls for a rebuild: the searches themselves have to bring the change in, and the first
  // may still answer with the old price.
  await expect.poll(found).toEqual(['hybrid 水泥单价 455.5 元'])
  // One for each of the three files, so the edit has not sent their headings again.
  expect(endpoint.texts.filter(text => text.includes('章'))).toHaveLength(3)
  rmSync(join(root, '价格.txt'))
  await expect.poll(found).toEqual([])
})

test('a folder that goes away while it is read is completed when it is back', async () => {
  const { start, root, folder } = await documentBase(numbered(3000))
  const kb = start()
  kb.setVectorEnabled(false)
  const building = kb.rebuild(ID)
  // Renaming before the reading has begun would only test a missing folder. The 3000 files leave
  // time to take it away in the middle.
  while (!kb.getConfig().kbs[0]!.indexing) await setImmediate()
  renameSync(root, join(folder, 'away'))
  await building
  renameSync(join(folder, 'away'), root)
  const next = start()
  await next.restoreOrBuild()
  // Two chunks for each of the 3000 files, and no note about unread ones: the broken run must not
  // pass for a complete one.
  expect(next.getConfig().kbs[0]).toMatchObject({ chunkCount: 6000, notes: [] })
})

test('a deleted base takes along what any cache folder holds of it, and leaves what is others’', async () => {
  const { start, store, root, folder } = await documentBase(numbered(1))
  const [shared, before, moved] = ['shared', 'before', 'moved'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  writeFiles(before, { 'a.md': '以前' })
  writeFiles(moved, { 'a.md': '现在' })
  const own = { ownCacheDir: store.cacheDir }
  const first = start(own)
  await first.restoreOrBuild()
  // The default base comes first in the list, so the new one is at place 1.
  const { id } = (await first.create({ name: '甲', root: before })).kbs[1]!
  const inShared = { ...own, cacheDir: shared }
  // From here on records go to the shared folder, while those of the first service stay in its
  // own. The base then moves from `before` to `moved`, so its traces are spread over two cache
  // folders and two roots.
  const second = start(inShared)
  await second.restoreOrBuild()
  await second.update(id, { root: moved })
  // Two records of colleagues: their own folder, and one on a server that this base has too.
  const foreign = { root: '/theirs', machine: 'elsewhere', isOnServer: false, savedAt: 1 }
  const onServer = { root: moved, machine: hostname(), isOnServer: true, savedAt: 1 }
  await writeTexts(join(shared, '0123456789abcdef.texts.jsonl'), foreign, [])
  // Named after this base's own record with `-1` added, so `textFiles(moved)` lists it as well. It
  // is the one left for `moved` after the removal.
  const serverFile = new KbIndexStore(shared).textFiles(moved)[0]!.replace('.texts', '-1.texts')
  await writeTexts(serverFile, onServer, [])
  await start(inShared).remove(id)
  const left = (cacheDir: string) =>
    [before, moved, root].map(each => new KbIndexStore(cacheDir).textFiles(each).length)
  expect(left(store.cacheDir)).toEqual([0, 0, 1])
  expect(left(shared)).toEqual([0, 1, 1])
  expect(existsSync(join(shared, '0123456789abcdef.texts.jsonl'))).toBe(true)
})

test('a base that is deleted after the cache folder was changed back leaves nothing there', async () => {
  const { start, store, folder } = await documentBase(numbered(1))
  const meanwhile = join(folder, 'for a while')
  writeFiles(join(folder, 'docs'), { 'a.md': '工资' })
  const own = { ownCacheDir: store.cacheDir }
  const { id } = (await start(own).create({ name: '甲', root: join(folder, 'docs') })).kbs[1]!
  // Leaves a record in `meanwhile`. The service that removes the base is started without that
  // folder, so the removal must reach a cache that is no longer set.
  await start({ ...own, cacheDir: meanwhile }).restoreOrBuild()
  const left = () => new KbIndexStore(meanwhile).textFiles(join(folder, 'docs')).length
  expect(left()).toBe(1)
  await start(own).remove(id)
  expect(left()).toBe(0)
})

test('a colleague’s other folder under the same path keeps its texts, and a former one of ours goes', async () => {
  const { start, store, root, folder } = await documentBase({ 'a.md': '塔吊', 'b.md': '电梯' })
  const theirs = { root, machine: 'elsewhere', isOnServer: false, savedAt: 1 }
  const file = store.load(root, []).file
  // Takes the very file name that our record would get, so ours has to go to another one.
  await writeTexts(file, theirs, [
    { rel: 'c.md', size: 1, mtimeMs: 1, text: '别人的', headings: [], cuts: [0, 3], reader: 1 },
  ])
  await start().restoreOrBuild()
  const [ours] = store.textFiles(root).filter(other => other !== file)
  expect(readTexts(ours!).texts.map(({ rel }) => rel)).toEqual(['a.md', 'b.md'])
  // Another folder now stands under the same path. Our record of the former one has to give way to
  // the new texts, while the foreign one stays, which again makes two.
  renameSync(root, join(folder, 'before'))
  writeFiles(root, { 'x.md': '消防', 'y.md': '通风' })
  await start().restoreOrBuild()
  expect(
    store
      .textFiles(root)
      .map(other =>
        readTexts(other)
          .texts.map(({ text }) => text)
          .join(),
      )
      .sort(),
  ).toEqual(['消防,通风', '别人的'].sort())
})

test('computers with the same name and the same path for different folders keep each other’s texts and vectors', async () => {
  const { start, store, root, folder, endpoint } = await documentBase(numbered(1200))
  // Registered before the first change, so that a failing test doesn't leave its environment to
  // the next.
  onTestFinished(() => void vi.unstubAllEnvs())
  const [theirs, ours] = [scratchDir(), scratchDir()]
  // Only the data folder changes. Host name and path stay the same, so they can't tell the two
  // computers apart.
  const sitDown = (computer: string) => vi.stubEnv('XDG_DATA_HOME', computer)
  const shared = { ownCacheDir: join(folder, 'own') }
  sitDown(theirs)
  await ready(start(shared))
  // As earlier versions have noted whose it is.
  const [file] = store.textFiles(root)
  await writeTexts(file!, { root, machine: hostname(), isOnServer: false, savedAt: 1 }, readTexts(file!).texts)
  await ready(start(shared))

  renameSync(root, join(folder, 'theirs'))
  writeFiles(root, { 'x.txt': '消防' })
  sitDown(ours)
  // The second computer has settings of its own. Its default base needs another root, because a
  // base for a folder that is already in the list is refused.
  const kb = start({ ...shared, ...memoryCommon(), defaultRoot: join(folder, 'default') })
  const { id } = (await kb.create({ name: '消防', root })).kbs[1]!
  await expect.poll(() => kb.getConfig().kbs[1]!.vector).toMatchObject({ state: 'ready' })
  expect(store.textFiles(root)).toHaveLength(2)
  await kb.remove(id)
  expect(store.textFiles(root)).toEqual([file])

  rmSync(root, { recursive: true })
  renameSync(join(folder, 'theirs'), root)
  sitDown(theirs)
  endpoint.texts.length = 0
  expect(await ready(start(shared))).toMatchObject({ cache: { hit: true } })
  expect(endpoint.texts).toEqual([])
})

test('a file of which only the beginning is indexed says so', async () => {
  // The sentence takes 21 bytes in front of 4 MiB of filler, so the file is just over the limit
  // and what is searched for lies in the indexed part.
  const { start } = await documentBase({ 'log.txt': `塔吊限载八吨。${'x'.repeat(4 * 1024 * 1024)}` })
  const kb = start()
  kb.setVectorEnabled(false)
  await kb.restoreOrBuild()
  expect(kb.getConfig().kbs[0]!.notes).toEqual([expect.stringContaining('只索引了开头 4 MB：log.txt')])
  expect((await kb.search('塔吊限载', [ID])).notes).toEqual([expect.stringContaining('「log.txt」')])
})

test('documents on a drive that is away answer as they were, also after a restart, and the answer says so', async () => {
  const { start, folder } = await documentBase({ 'a.md': '塔吊限载' })
  const drive = join(folder, 'drive')
  const documents = writeFiles(join(drive, 'documents'), { 'b.md': '混凝土养护' })
  const { id } = (await start().create({ name: '乙', root: documents })).kbs[1]!
  await ready(start())
  // Moves the parent of the base's folder as well, as when a whole drive is gone. The service
  // started next has only the cache to answer from.
  renameSync(drive, join(folder, 'away'))
  const kb = start()
  const { hits, notes } = await kb.search('养护', [ID, id], 1)
  expect(hits).toMatchObject([{ text: '混凝土养护' }])
  expect(notes).toEqual([expect.stringContaining('「乙」：')])
  renameSync(join(folder, 'away'), drive)
  await expect.poll(async () => (await kb.search('养护', [id], 1)).notes).toEqual([])
})

// Only an administrator can become somebody else for a moment.
test.skipIf(process.getuid?.() !== 0)('nobody is shown what only others may read', async () => {
  const { start, root, folder } = await documentBase({ '工资.txt': '工资八千', '制度.txt': '工资按月发放' })
  const kb = start()
  kb.setVectorEnabled(false)
  await kb.restoreOrBuild()
  const found = async () => (await kb.searchPreviewMany('工资', [ID], 1)).map(({ file }) => file)
  // The other user must be able to pass through both folders, so that only the mode of the one
  // file keeps its text from him.
  for (const path of [folder, root]) chmodSync(path, 0o755)
  chmodSync(join(root, '工资.txt'), 0o600)
  expect(await found()).toEqual(['工资.txt'])
  process.seteuid!(65_534)
  // The rights come back in `finally`, before anything is compared, so that a failure can't leave
  // the process without them. With room for one hit, the hidden file must not use up the place of
  // the next.
  const shown = await found().finally(() => process.seteuid!(0))
  expect(shown).toEqual(['制度.txt'])
  rmSync(join(root, '工资.txt'))
  // A file that is gone is still shown from the index in this first search, unlike one that is
  // there but can't be read.
  expect(await found()).toEqual(['工资.txt'])
})

test('too many chunks, a wrong dimension or a refusal leave the keywords', async () => {
  const { start, endpoint, logged } = await documentBase(numbered(1))
  // Checks for each cause that the keyword search still works, then returns the reason given for
  // the missing vectors.
  const reasonOf = async (kb: KbService) => {
    expect(await kb.searchMany('0', [ID], 1)).toMatchObject([{ mode: 'keyword' }])
    return (await vectorsAre('failed', kb)).vector.error
  }
  expect(await reasonOf(start({ maxVectorChunks: 1 }))).toContain('切块数 2 超过向量检索上限 1')
  endpoint.script = items => items.map(({ index }) => ({ index, embedding: [1] }))
  expect(await reasonOf(start())).toContain('向量维度不一致')
  // One item without an index for two texts: nothing tells which of them it belongs to.
  endpoint.script = items => [{ embedding: items[1]!.embedding }]
  expect(await reasonOf(start())).toContain('无法与文本对应')
  endpoint.script = () => [401, 'bad key sk-secret']
  expect(await reasonOf(start())).toBe('向量接口 HTTP 401：bad key ******（密钥无效或未填写）')
  expect(logged.join()).not.toContain('sk-secret')
  expect(endpoint.last).toMatchObject({ url: '/v1/embeddings', headers: { authorization: 'Bearer sk-secret' } })
  // Local servers take any word for a key.
  endpoint.settings.vectorApiKey = 'e'
  // The key is now a single letter that also occurs in this message, which must still come through
  // whole and not be masked.
  endpoint.script = () => [404, 'model not loaded']
  expect(await reasonOf(start())).toBe('向量接口 HTTP 404：model not loaded（接口地址或向量模型名有误）')
})

test('the list refuses what is wrong without keeping any of it, and always has a base', async () => {
  const { start, root, folder, store, common } = await documentBase(numbered(1))
  const kb = start()
  kb.setVectorEnabled(false)
  const other = writeFiles(join(folder, 'other'), { 'a.txt': '甲乙' })
  // The blanks around the name and a `topK` of 80 are accepted but put right: the fresh start
  // below reads 乙 and 50.
  const { id } = (await kb.create({ name: ' 乙 ', root: other, topK: 80 })).kbs[1]!
  // Functions, so that each request starts only when its turn comes. Two of the updates pair a
  // valid new name with a bad folder, and the name must not be kept either.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => kb.create({ root }), '请填写知识库名称'],
    [() => kb.create({ name: '丙' }), '请选择知识库目录'],
    [() => kb.create({ name: '丙', root }), '请勿重复创建'],
    [() => kb.create({ name: '丙', root: join(root, '0.md') }), '必须是文件夹'],
    [() => kb.update(id, { name: '丙', topK: 1, root }), '该目录已作为其它知识库存在'],
    [() => kb.update(id, { name: '丙', root: join(root, 'no') }), '目录不存在：'],
    [() => kb.previewRoot(join(root, 'no')), '请核对路径'],
    [() => kb.remove('no'), '该知识库不存在'],
  ]
  for (const [request, message] of refusals) await expect(request()).rejects.toThrow(message)
  await kb.remove(ID)
  expect(start().getConfig()).toMatchObject({ vectorEnabled: false, kbs: [{ id, name: '乙', topK: 50 }] })
  expect((await kb.update(id, { name: '丁' })).kbs).toMatchObject([{ name: '丁', cache: { hit: true } }])
  // Removing the last base brings the default one back, under its former id and root.
  expect((await kb.remove(id)).kbs).toMatchObject([{ id: ID, root }])
  expect(readdirSync(store.cacheDir)).toEqual([])

  // A record with nothing but a root, under another scope. The running service must turn to it at
  // once, make one base of it and have vectors enabled, though they were switched off in the scope
  // before.
  common.records.set('kb:earlier', JSON.stringify({ root: other }))
  common.scope = 'earlier'
  expect(kb.getConfig()).toMatchObject({ vectorEnabled: true, kbs: [{ id: ID, root: other }] })
})
