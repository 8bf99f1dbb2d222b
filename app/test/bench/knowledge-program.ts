/** A company's folder of Chinese documents, against SQLite's full-text index and a bare loop over vectors. */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { KbService } from '../../src/main/knowledge/documents'
import { EmbedClient } from '../../src/main/knowledge/documents/embedding'
import { chunksOf, cutText } from '../../src/main/knowledge/documents/indexing/chunking'
import { memoryCommon } from '../support/memory-common'
import { tokenTexts } from '../support/tokens'
import type { Figure } from './figures'
import { CORRESPONDENCES, writeManuals } from './letters'
import { medianTime, timeAndBlock, timeOf } from './measuring'

const CHUNKS = 60_000
/**
 * Sets the length of a file, not an exact count: what `cutText` makes of that length decides. At
 * about 50, the 60,000 chunks take some 1,200 files.
 */
const CHUNKS_IN_A_FILE = 50
const DIM = 512
const IDS = ['kb_default']

/**
 * A linear congruential generator with a fixed seed, so documents, words and questions are the
 * same in every run and figures can be compared. `>>> 0` keeps the state an unsigned 32-bit
 * number, and the result is at least 0 and below 1. The first is 1,043,865,673 / 2 ** 32, about
 * 0.243. Each call of this function starts a sequence of its own from the beginning.
 */
function seededRandom(): () => number {
  let seed = 18
  return () => {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0
    return seed / 2 ** 32
  }
}

/** Draws the first item twice as often as the second, and so on. */
function byZipf(items: string[], random: () => number): () => string {
  let sum = 0
  // Running sums of 1, 1/2, 1/3 and so on. Three items give 1, 1.5 and 1.833, and each item owns
  // the stretch up to its bound.
  const bounds = items.map((_, rank) => (sum += 1 / (rank + 1)))
  return () => {
    const drawn = random() * sum
    let low = 0
    // Binary search for the first bound that isn't below the drawn number. With three items and a
    // random 0.6, 1.1 is drawn: 1.5 is not below it, 1 is, so the second item comes out.
    for (let high = bounds.length - 1; low < high; ) {
      const middle = (low + high) >> 1
      if (bounds[middle]! < drawn) low = middle + 1
      else high = middle
    }
    return items[low]!
  }
}

/** Answers the maker of more such text. */
function writeDocuments(root: string, chunks: number): (length: number) => string {
  const random = seededRandom()
  // 3,500 different characters in steps of five from U+4E00, which ends at U+9257, still among the
  // common Chinese characters.
  const character = byZipf(
    Array.from({ length: 3500 }, (_, place) => String.fromCharCode(0x4e00 + place * 5)),
    random,
  )
  const words = new Set<string>()
  // Words have two to four characters, and squaring the random number favours the short ones:
  // about 58 percent have two. The set drops duplicates, so the loop goes on until 30,000 differ.
  // A word's place in the set then becomes its rank in `byZipf`.
  while (words.size < 30_000) words.add(Array.from({ length: 2 + Math.floor(random() ** 2 * 3) }, character).join(''))
  const word = byZipf([...words], random)
  const text = (length: number) => {
    let made = ''
    // No spaces between words, as in Chinese; a comma follows about every tenth. The last word may
    // be cut off to keep the exact length.
    while (made.length < length) made += word() + (random() < 0.1 ? '，' : '')
    return made.slice(0, length)
  }
  mkdirSync(root)
  for (let file = 0, left = chunks; left > 0; file++) {
    const written = text(80 + 420 * CHUNKS_IN_A_FILE)
    const { cuts } = cutText(written)
    // `cuts` has two entries for a chunk, the second being its end. With 10 chunks left,
    // `cuts[19]` ends the tenth, and the rest of the last file is dropped. In a file with fewer
    // chunks than are left the index is out of range, and `slice` with undefined keeps the whole
    // text.
    writeFileSync(join(root, `${file}.txt`), written.slice(0, cuts[2 * left - 1]))
    left -= cuts.length / 2
  }
  // Queries made with this share the vocabulary and its frequencies with the documents, so they
  // find something without being copied from them.
  return text
}

/** Encodes in no time, so that only our own work is measured. */
class InstantModel extends EmbedClient {
  /**
   * Must stand above `_vectors`, whose initializer already draws from it.
   */
  private readonly _random = seededRandom()
  /**
   * Each component is spread evenly over a width of √(12 / 512), which gives it a variance of
   * 1/512. The squares of 512 of them add up to about 1, so the vectors have nearly unit length,
   * as those of an encoder usually do.
   */
  private readonly _vectors = Array.from({ length: 101 }, () =>
    Float32Array.from({ length: DIM }, () => (this._random() - 0.5) * Math.sqrt(12 / DIM)),
  )

  override warm = async () => ({ model: this.wantedModel(), dim: DIM, backend: '' })
  override embedQuery = async () => this._vectors[0]!
  override embedDocs: EmbedClient['embedDocs'] = async (texts, { onVectors } = {}) => {
    // Gives the event loop a turn for each batch, so that batches don't run on one after another
    // in microtasks and look like one long block.
    await wait(0)
    // The first character picks the vector, so the same text gets the same one each time.
    const vectors = texts.map(text => this._vectors[text.charCodeAt(0) % 101]!)
    onVectors?.(vectors)
    return vectors
  }
}

/**
 * Services started with the same folder share documents and cache. `measureIn` relies on this when
 * it starts a second one to time a restart.
 */
function startService(folder: string, vectorEnabled: boolean): KbService {
  const log = () => {}
  const embed = new InstantModel({ appRoot: folder, getVectorConfig: () => ({}), log })
  const places = { cacheDir: join(folder, 'cache'), defaultRoot: join(folder, 'documents') }
  const kb = new KbService({ ...memoryCommon(), ...places, embed, log })
  kb.setVectorEnabled(vectorEnabled)
  return kb
}

async function measureFts(folder: string, queries: string[]) {
  const file = join(folder, 'fts.db')
  using database = new DatabaseSync(file)
  const build = await timeOf(() => {
    // With `content=''` FTS5 keeps the index but no copy of the text, so the size of the file is
    // that of the index. The single transaction spares a commit for each row, which would
    // otherwise dominate the time.
    database.exec("CREATE VIRTUAL TABLE chunks USING fts5(tokens, content=''); BEGIN")
    const insert = database.prepare('INSERT INTO chunks(tokens) VALUES (?)')
    for (const name of readdirSync(join(folder, 'documents'))) {
      // Reading and cutting the files belongs to the measured time.
      for (const { text } of chunksOf(cutText(readFileSync(join(folder, 'documents', name), 'utf8')), '')) {
        // The spaces are needed because FTS5's default tokenizer takes a run of Chinese characters
        // for one token.
        insert.run(tokenTexts(text).join(' '))
      }
    }
    database.exec('COMMIT')
  })
  const select = database.prepare('SELECT rowid FROM chunks WHERE chunks MATCH ? ORDER BY rank LIMIT 5')
  const times: number[] = []
  // Without OR, FTS5 would demand that a chunk contain every token of the query.
  for (const query of queries) times.push(await medianTime(3, () => select.all(tokenTexts(query).join(' OR '))))
  return { build, times, bytes: statSync(file).size }
}

/**
 * Does the arithmetic of comparing one vector with all chunks and nothing else: 60,000 × 512, or
 * about 31 million multiplications. The hybrid query may take one and a half times as long.
 */
function bareLoop(matrix: Float32Array, vector: Float32Array, products: Float64Array): void {
  for (let row = 0; row < CHUNKS; row++) {
    let sum = 0
    for (let place = 0; place < DIM; place++) sum += matrix[row * DIM + place]! * vector[place]!
    products[row] = sum
  }
}

/**
 * The indexing thread has ended by then, and what it has handed over counts as external. The space that the measurement
 * itself has used goes back to the system at once: later that would hold the event loop while it is watched.
 */
async function memoryHeld(): Promise<number> {
  setFlagsFromString('--expose-gc')
  // The flag exposes `gc` in contexts created after it was set, hence the new one.
  await runInNewContext('gc')({ type: 'major', execution: 'async', flavor: 'last-resort' })
  await wait(100)
  const { heapUsed, external } = process.memoryUsage()
  return heapUsed + external
}

async function inFolder(measure: (folder: string) => Promise<Figure[]>): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  try {
    // The `await` matters: without it `finally` would delete the folder while the measurement is
    // still using it.
    return await measure(folder)
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

const TASK = `你是投标文件编制组的资料员，请根据本公司的资料完成下面的工作，并把结果写成正式的文字。
业主要求在月底前提交初稿，格式按照招标文件第三章的规定执行。请注意语言要准确、简洁，不要编造数据。
QUESTION
所有引用的内容都要注明来源文件的名称。先写一段总体说明，再分条列出要点，每条不超过一百字。
完成以后请把文件保存到项目文件夹，文件名用今天的日期开头。`

/** How often the passage that a question was made from comes first, whichever bases the documents lie in. */
async function measureRecall(folder: string): Promise<Figure[]> {
  const random = seededRandom()
  writeDocuments(join(folder, 'documents'), 3000)
  const names = readdirSync(join(folder, 'documents'))
  const chunks = names.flatMap(name => chunksOf(cutText(readFileSync(join(folder, 'documents', name), 'utf8')), name))
  // A question is four pieces of four characters each from one passage, joined by filler words.
  // The pieces may overlap, and the passage must be longer than four characters.
  const questions = Array.from({ length: 300 }, () => {
    const { text } = chunks[Math.floor(random() * chunks.length)]!
    const piece = () => text.substr(Math.floor(random() * (text.length - 4)), 4)
    return { text, question: `${Array.from({ length: 4 }, piece).join('的')}是什么？` }
  })
  const kb = startService(folder, false)
  await kb.rebuild(IDS[0]!)
  /** The first has half of the documents, the next half of the rest, and so on. */
  const splitInto = async (count: number) => {
    const roots = Array.from({ length: count }, (_, base) => join(folder, `${count}-${base}`))
    for (const root of roots) mkdirSync(root)
    for (const name of names) {
      // Halves the share with each base: a random 0.7 gives -log2(0.3), about 1.74, so base 1. The
      // last base takes the whole tail, which for three makes 1/2, 1/4 and 1/4. `1 - random()` is
      // never 0, so the logarithm stays finite.
      const base = Math.min(count - 1, Math.floor(-Math.log2(1 - random())))
      copyFileSync(join(folder, 'documents', name), join(roots[base]!, name))
    }
    const ids: string[] = []
    // One after another, because the new base is recognized by standing last in the list.
    for (const root of roots) ids.push((await kb.create({ name: root, root })).kbs.at(-1)!.id)
    return ids
  }
  const recall = async (ids: string[], ask = (question: string) => question) => {
    let found = 0
    // A hit counts when its text equals the passage exactly, so the chunks above have to be cut
    // the way the service cuts them.
    for (const { text, question } of questions)
      if ((await kb.searchMany(ask(question), ids, 1))[0]?.text === text) found++
    return (100 * found) / questions.length
  }
  const share = (what: string, value: number, atLeast?: number): Figure => ({ what, value, unit: '%', atLeast })
  // Measured first, as the other aims derive from it: with 96 percent here, splitting may cost one
  // point (95) and the long task five (91).
  const one = await recall(IDS)
  return [
    share('right passage first: one base', one, 90),
    share('right passage first: three bases', await recall(await splitInto(3)), one - 1),
    share('right passage first: ten bases', await recall(await splitInto(10)), one - 1),
    share('right passage first: within a long task', await recall(IDS, ask => TASK.replace('QUESTION', ask)), one - 5),
  ]
}

/** Of each set the worse of two ways to lay out a manual. */
async function measureLetters(folder: string): Promise<Figure[]> {
  const kb = startService(folder, false)
  const figures: Figure[] = []
  for (const [set, correspondence] of Object.entries(CORRESPONDENCES)) {
    // Infinity gives way to the first layout's count; after that the lower one stays. Each figure
    // is taken by itself, so two of them may come from different layouts.
    const found = {
      letter: Number.POSITIVE_INFINITY,
      question: Number.POSITIVE_INFINITY,
      message: Number.POSITIVE_INFINITY,
      first: Number.POSITIVE_INFINITY,
      followUp: Number.POSITIVE_INFINITY,
    }
    for (const layout of ['titles', 'texts'] as const) {
      const root = join(folder, `${set}-${layout}`)
      // 21 machines in four spellings make the 84 inquiries that the units below speak of.
      const inquiries = writeManuals(root, correspondence, layout)
      const { id } = (await kb.create({ name: root, root })).kbs.at(-1)!
      for (const kind of ['letter', 'question', 'message'] as const) {
        let count = 0
        let first = 0
        for (const { [kind]: text, answer } of inquiries) {
          const place = (await kb.searchMany(text, [id], 5)).findIndex(hit => hit.text.includes(answer))
          if (place >= 0) count++
          if (place === 0) first++
        }
        found[kind] = Math.min(found[kind], count)
        if (kind === 'message') found.first = Math.min(found.first, first)
      }
      let count = 0
      for (const { followUp, before, answer } of inquiries) {
        // The follow-up doesn't name the machine. The name can come only from `before`, which asks
        // about another subject.
        const { hits } = await kb.search(followUp, [id], 5, [before])
        if (hits.some(hit => hit.text.includes(answer))) count++
      }
      found.followUp = Math.min(found.followUp, count)
    }
    // 81 of 84 leaves room for three misses. Letters and questions about machines without a number
    // are reported without an aim; short messages and follow-ups have one in every set.
    const aim = set === 'named' ? {} : { atLeast: 81 }
    figures.push({ what: `right passage among five: letters, ${set}`, value: found.letter, unit: 'of 84', ...aim })
    figures.push({ what: `right passage among five: questions, ${set}`, value: found.question, unit: 'of 84', ...aim })
    const messages = { what: `right passage among five: short messages, ${set}`, value: found.message }
    figures.push({ ...messages, unit: 'of 84', atLeast: 81 })
    figures.push({ what: `right passage first: short messages, ${set}`, value: found.first, unit: 'of 84' })
    const followUps = { what: `right passage among five: follow-up questions, ${set}`, value: found.followUp }
    figures.push({ ...followUps, unit: 'of 84', atLeast: 76 })
  }
  return figures
}

async function measureIn(folder: string): Promise<Figure[]> {
  const text = writeDocuments(join(folder, 'documents'), CHUNKS)
  const [short, middle, long] = [text(20), text(300), text(3000)]
  const fts = await measureFts(folder, [short, middle])
  let block = 0
  // Keeps the longest block of whatever passes through here, for the last figure of the list.
  const watched = async (work: () => unknown) => {
    const figures = await timeAndBlock(work)
    block = Math.max(block, figures.block)
    return figures.time
  }
  const searchTime = async (kb: KbService, query: string, mode: string) => {
    const search = async () => {
      // A hybrid search that answers by keywords alone, or finds nothing, would give a flattering
      // time, so it breaks the measurement off.
      if ((await kb.searchMany(query, IDS))[0]?.mode !== mode) throw new Error(`No ${mode} hit`)
    }
    await watched(search)
    return medianTime(7, search)
  }

  // Taken after FTS5 is done and before the service exists, so that the difference is what the
  // service holds.
  const before = await memoryHeld()
  const kb = startService(folder, false)
  const build = await watched(() => kb.rebuild(IDS[0]!))
  // Has to come before the vectors are turned on and before the large arrays for the bare loop are
  // made.
  const held = (await memoryHeld()) - before
  const keyword: number[] = []
  for (const query of [short, middle, long]) keyword.push(await searchTime(kb, query, 'keyword'))
  const pass = await watched(async () => {
    kb.setVectorEnabled(true)
    // Waiting between looks leaves the event loop free for the pass, at the price of up to about
    // 20 ms in the figure. Any other state ends the loop, a failure as well.
    while (['warming', 'building'].includes(kb.getConfig().kbs[0]!.vector.state)) await wait(20)
  })
  // A second service on the same folder, which can use what the first has saved. Its start isn't
  // awaited, so the first search bears the cost of loading.
  const restarted = startService(folder, true)
  const restart = await watched(() => restarted.searchMany(short, IDS))
  const hybrid = await searchTime(restarted, short, 'hybrid')
  const arrays = [new Float32Array(CHUNKS * DIM).fill(0.1), new Float32Array(DIM).fill(0.1)] as const
  const bare = await medianTime(7, () => bareLoop(...arrays, new Float64Array(CHUNKS)))

  // Most limits below are fractions of what FTS5 or the bare loop took in this same run, so they
  // suit slow and fast machines alike. If FTS5 needs 40 ms for 300 characters, the keyword query
  // gets 4 ms, and so does the one of 3,000.
  const ms = (what: string, value: number, atMost?: number): Figure => ({ what, value, unit: 'ms', atMost })
  return [
    { what: 'chunks', value: kb.getConfig().kbs[0]!.chunkCount, unit: '', atLeast: CHUNKS },
    ms('FTS5: build', fts.build),
    ms('FTS5: query of 20 characters', fts.times[0]!),
    ms('FTS5: query of 300 characters', fts.times[1]!),
    { what: 'FTS5: file', value: fts.bytes / 1e6, unit: 'MB' },
    ms('bare dot products', bare),
    ms('keyword query of 20 characters', keyword[0]!, fts.times[0]! / 2),
    ms('keyword query of 300 characters', keyword[1]!, fts.times[1]! / 10),
    ms('keyword query of 3,000 characters', keyword[2]!, fts.times[1]! / 10),
    ms('hybrid query of 20 characters', hybrid, bare * 1.5),
    ms('first build, with the record written', build, fts.build),
    ms('vector pass without encoding, saved', pass),
    ms('restart until the first hit', restart, fts.build / 2),
    { what: 'memory held, without vectors', value: held / 1e6, unit: 'MB', atMost: (2.5 * fts.bytes) / 1e6 },
    ms('longest block of the event loop', block, 50),
  ]
}

async function measure(): Promise<void> {
  const figures = [await inFolder(measureIn), await inFolder(measureRecall), await inFolder(measureLetters)]
  // The parent process parses the whole of standard output as JSON, so nothing else may be printed
  // there.
  console.log(JSON.stringify(figures.flat()))
  // The services aren't shut down, and whatever they keep open could hold the process, while the
  // parent reads until the output ends.
  process.exit()
}

void measure()
