/**
 * The command-line tool through which agents query and write the bases: one command, one answer in JSON. It is copied
 * out of the application together with `tavrin-core.js`, and needs nothing else but Node.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { KB_OPTIONS, parseTavrinArguments } from '../../../shared/knowledge/tavrin-arguments'
import * as core from './tavrin-core'

/** Agents' scripts are started with a standard input that stays open and silent. */
const SILENT_INPUT_MS = 3000
/**
 * Stands in for a missing `--limit` in brief answers only; the JSON answer hands the missing limit
 * on to the core.
 */
const MOST_NEIGHBORS = 2000

const { command, positionals, given } = parseTavrinArguments(process.argv.slice(2))
const [first, second] = positionals
/** For a model, which pays for each character and reads no JSON. Scripts leave it out. */
const isBrief = given('brief') !== undefined
const [depth, limit] = [given('depth'), given('limit')]
const keyword = given('q', 'query') ?? first
const entity = given('entity', 'name') ?? first

/**
 * `run` looks a command up here once, so the switches need only the names on the right: `related`
 * becomes `neighbors`, and `fly` stays as it is. In a Map, a word such as `constructor` finds
 * nothing, whereas a plain object would answer with an inherited member.
 */
const SHORT_FOR = new Map(
  Object.entries({
    '': 'help',
    '-h': 'help',
    kbs: 'list',
    new: 'create',
    delete: 'remove',
    entities: 'search',
    entity: 'detail',
    neighbour: 'neighbors',
    related: 'neighbors',
    'add-triple': 'add',
    'entity-upsert': 'upsert',
  }),
)

/**
 * Serves the help and the error message alone. The switches below decide what runs, so a new
 * command needs its case there too.
 */
const COMMANDS = 'list create search triples detail neighbors path add upsert merge import export stats graph'.split(
  ' ',
)

const HELP = {
  usage: `tavrin-cli.js <${[...COMMANDS, 'remove', 'rename'].join('|')}> [参数]`,
  examples: [
    'list',
    'create --name 项目A关系库 --desc 人员与设备',
    'search --kb 项目A关系库 --q 塔吊',
    'add --kb 项目A关系库 --s 张三 --p 负责 --o 塔吊1号',
    'neighbors --kb 项目A关系库 --entity 张三 --depth 2',
    'path --kb 项目A关系库 --from 张三 --to 3号楼',
    'import --kb 项目A关系库 --file D:\\资料\\关系.csv',
    'stats --kb 项目A关系库',
  ],
}

function dataRoot(): string {
  const applicationData = process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  const usual = join(applicationData, 'quor-vane-agent', 'tavrin', 'store')
  // The first that is there wins: `--data`, `root.json`, `TAVRIN_ROOT`, then the usual folder. An
  // empty `root` or variable is passed over by `||`.
  return given('data') ?? (rootBeside() || process.env.TAVRIN_ROOT || usual)
}

/**
 * Looks beside the script, not in the working folder, so that a copy finds its data wherever it is
 * started. A file that is missing or isn't valid JSON counts as no answer.
 */
function rootBeside(): string | undefined {
  try {
    return JSON.parse(readFileSync(join(__dirname, 'root.json'), 'utf8')).root
  } catch {
    return undefined
  }
}

/**
 * Goes from what needs least to what needs most: help, then commands on the whole collection, then
 * those on one base, where writing comes before reading. Failures are thrown and become the answer
 * at the end of the file.
 */
async function run(): Promise<object | string> {
  const store = new core.Tavrin(dataRoot())
  const { root } = store
  const name = SHORT_FOR.get(command) ?? command
  const reference = given(...KB_OPTIONS)
  const desc = given('desc')
  if (name === 'help') return { root, ...HELP }
  await store.ensureIndex()
  switch (name) {
    case 'list':
      return { root, kbs: store.list() }
    case 'overview':
      return { root, kbs: store.overview() }
    case 'create':
      return { kb: await store.create({ name: given('name') ?? first, desc }) }
    case 'rename':
      return { kb: await store.rename(reference ?? first, { name: given('name') ?? second, desc }) }
    case 'remove':
      return store.remove(reference ?? first)
  }
  // From here on a base is required, which is checked before the command's name: `fly` alone is
  // asked for `--kb`, and only `fly --kb 工地` is called unknown.
  if (!reference) throw new Error('请用 --kb 指定知识库（可先用 list 查看）')
  // The result isn't used. A base that can't be opened should fail here, before time is spent on
  // waiting for the standard input.
  if (name === 'import') store.open(reference)
  const change = await changeOf(name)
  if (change) return (await store.change(reference, change)).result
  const kb = store.open(reference)
  // Commands without a brief form, such as `stats`, give undefined there and are answered in JSON
  // despite `--brief`.
  return (isBrief && briefly(name, kb)) || query(name, kb)
}

/** What the command does to a base, if it is one that writes. Input is read first: the base is locked meanwhile. */
async function changeOf(name: string): Promise<((kb: core.TavrinKb) => object) | undefined> {
  switch (name) {
    case 'add':
      return kb =>
        kb.addTriple({
          s: given('s', 'subject'),
          p: given('p', 'predicate', 'rel'),
          o: given('o', 'object'),
          lit: given('lit', 'value'),
          weight: given('weight'),
          source: given('source'),
          note: given('note'),
        })
    case 'upsert': {
      const input = { type: given('type'), aliases: given('aliases'), desc: given('desc') }
      return kb => kb.upsertEntity({ name: given('name', 'entity') ?? first, ...input })
    }
    case 'merge':
      return kb => kb.mergeEntities(given('src', 'from') ?? first, given('dst', 'to') ?? second)
    case 'import': {
      const file = given('file')
      // A file goes before `--text`, and the standard input is read only if neither is given.
      const text = file ? textOfFile(file) : (given('text') ?? (await standardInput()))
      // With a file, its name decides on the format and `--format` is ignored; that option counts
      // for text and standard input.
      return kb => core.importAuto(kb, text, file ? core.formatOfFile(file) : given('format'))
    }
  }
  return undefined
}

/** All that is found, where no limit is given. Nothing for what isn't a list of relations or entities. */
function briefly(name: string, kb: core.TavrinKb): string | undefined {
  // A `--skip` that is missing or no number becomes 0, since `Number` gives NaN for it.
  const brief = (found: core.Found) => core.briefText(kb.name, found, Number(given('skip')) || 0)
  switch (name) {
    case 'search':
      return brief({ entities: core.searchEntities(kb, keyword, { type: given('type'), limit, isWhole: true }) })
    case 'triples':
      return brief({ relations: core.inGroups(core.searchTriples(kb, keyword, { limit, isWhole: true })) })
    case 'detail': {
      const found = core.entityDetail(kb, entity)
      return brief({ entities: [found.entity], relations: core.inGroups([...found.out, ...found.in]) })
    }
    case 'neighbors': {
      // The limit is passed in because the two kinds of answer differ in what they do without one.
      const { start, nodes, links } = neighbors(kb, limit ?? MOST_NEIGHBORS)
      return brief({ entities: [start, ...nodes].filter(core.isDescribed), relations: core.inGroups(links) })
    }
    case 'path': {
      const { message, path: relations } = path(kb)
      return message ?? brief({ relations })
    }
  }
  return undefined
}

function neighbors(kb: core.TavrinKb, most: unknown) {
  // Without `--pred` this stays undefined, so no list is handed on. `无，管` gives two predicates, as
  // the full-width comma separates too.
  const predicates = given('pred')?.split(core.LIST_SEPARATOR)
  return core.neighbors(kb, entity, { depth, direction: given('dir', 'direction'), predicates, limit: most })
}

const path = (kb: core.TavrinKb) =>
  core.shortestPath(kb, given('from', 'a') ?? first, given('to', 'b') ?? second, { maxDepth: given('max', 'depth') })

async function query(name: string, kb: core.TavrinKb): Promise<object> {
  // `count` is the number of rows returned, after any limit, and not of all that match.
  const listing = (rows: object[]) => ({ kb: kb.summary(), count: rows.length, rows })
  switch (name) {
    case 'search':
      return listing(core.searchEntities(kb, keyword, { type: given('type'), limit }))
    case 'triples':
      return listing(core.searchTriples(kb, keyword, { limit }))
    case 'detail':
      return core.entityDetail(kb, entity)
    case 'neighbors':
      return neighbors(kb, limit)
    case 'path':
      return path(kb)
    case 'export': {
      const [format, out] = [given('format') || 'csv', given('out')]
      // With `--out` the core gets an absolute path, resolved from the working folder; without it
      // the whole export travels inside the JSON answer.
      return out ? core.exportFile(kb, format, resolve(out)) : { format, text: core.exportText(kb, format) }
    }
    case 'stats':
      return core.stats(kb)
    case 'graph':
      return core.graph(kb, { focus: given('focus'), depth, limit })
  }
  // Reached by each name that no switch has taken. The message repeats the command as it was
  // parsed, not the name looked up for it.
  throw new Error(`未知命令「${command}」，可用：${COMMANDS.join('/')}`)
}

function textOfFile(file: string): string {
  // The ending is tested before the file is read, so a workbook gets the advice below even if the
  // path doesn't exist.
  if (!/\.xlsx?$/i.test(file)) return core.decodeText(readFileSync(resolve(file)))
  throw new Error('当前命令行环境没有 xlsx 解析模块：请把 Excel 另存为 CSV 后再导入（软件界面里可直接选 .xlsx 导入）')
}

/** Once something has come, it is read to its end, however long that takes. */
async function standardInput(): Promise<string> {
  // Blocks are joined before decoding, because a character of several bytes may be split between
  // two of them.
  const blocks: Buffer[] = []
  // Destroying the input ends the loop below, with an error or without. No block has come by then,
  // so the text is empty and the request for `--file` or `--text` follows.
  const silence = setTimeout(() => process.stdin.destroy(), SILENT_INPUT_MS)
  try {
    for await (const block of process.stdin) {
      clearTimeout(silence)
      blocks.push(block)
    }
  } catch {
    // An input that can't be read has ended.
  }
  // An input that closes without a block leaves the timer running, which would keep the process
  // alive for the rest of the three seconds.
  clearTimeout(silence)
  const text = core.decodeText(Buffer.concat(blocks))
  if (!text.trim()) throw new Error('请用 --file 指定文件，或 --text 传入内容')
  return text
}

/** The process ends by itself: ending it here would cut off what a pipe hasn't taken yet. */
function answer(ok: boolean, members: object | string): void {
  process.exitCode = ok ? 0 : 1
  try {
    if (typeof members === 'string') return void process.stdout.write(`${members}\n`)
    process.stdout.write(`${JSON.stringify({ ok, ...members }, null, isBrief ? 0 : 2)}\n`)
  } catch (error) {
    // The code was set to 0 before the answer was turned into text, which can fail, for instance
    // when the text is too long for a string.
    process.exitCode = 1
    process.stdout.write(`{"ok":false,"error":"输出失败:${core.errorText(error)}"}\n`)
  }
}

// Whatever `run` throws, from a missing option to an unreadable file, ends here as `ok: false`
// with exit code 1.
run().then(
  members => answer(true, members),
  error => answer(false, { error: core.errorText(error) }),
)
