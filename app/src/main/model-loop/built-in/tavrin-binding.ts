/**
 * The command-line tool of the triple knowledge bases reaches every base of the machine. Calls of an agent are kept to
 * the bases that are bound to it.
 */
import type { ToolContext } from './context'

export type BindingAnswer =
  | { block: true; message: string }
  /** The arguments to use, and what the model is told about their change. */
  | { block: false; argsList: string[]; note: string }

export interface TavrinCall {
  script: string
  argsList: string[]
  /** Missing where nothing is bound by rule. */
  boundTvKbIds: readonly string[] | null | undefined
}

const LISTING = ['list', 'kbs', 'overview']
const MANAGING = ['create', 'new', 'remove', 'delete', 'rename']
const WORKING =
  'search entities triples detail entity neighbors neighbour related path add add-triple upsert entity-upsert merge import export stats graph'.split(
    ' ',
  )
const KB_OPTIONS = ['kb', 'knowledge', 'k']

export function tvKbArgGuard({ deps }: Pick<ToolContext, 'deps'>, call: TavrinCall): BindingAnswer {
  const { script, argsList, boundTvKbIds } = call
  const unchanged = { block: false as const, argsList, note: '' }
  if (!/tavrin-cli\.js["'\s]*$/i.test(script) || !boundTvKbIds) return unchanged
  const ids = boundTvKbIds.map(String).filter(Boolean)
  if (ids.length === 0) return { block: true, message: NOTHING_BOUND }

  const rows = boundRows(deps, ids)
  const allowed = rows.length > 0 ? rows.map(({ id, name }) => `「${name}」(${id})`).join('、') : ids.join('、')
  const { command, options } = parseArguments(argsList)
  if (LISTING.includes(command)) {
    const note = `（说明：本 Agent 只允许使用已绑定的三元组知识库 ${allowed}；列库命令已自动改为查看该绑定库的统计，其它库不得查询或引用）`
    return { block: false, argsList: ['stats', '--kb', ids[0]], note }
  }
  if (MANAGING.includes(command)) {
    const example = `args = ["search","--kb","${ids[0]}","--q","<关键词>"]`
    const message = `本 Agent 只允许使用已绑定的三元组知识库 ${allowed}，不允许新建/删除/改名知识库。请改为在绑定库内检索：${example}`
    return { block: true, message }
  }
  if (!WORKING.includes(command)) return unchanged

  const named = options.filter(({ name }) => KB_OPTIONS.includes(name))
  const given = named.at(-1)?.value.trim() ?? ''
  const wanted = plain(given)
  const match = ids.find(id => plain(id) === wanted) ?? rows.find(({ name }) => plain(name) === wanted)?.id
  if (given && match !== undefined) {
    const isExact = named.length === 1 && plain(match) === wanted
    return { block: false, argsList: isExact ? argsList : bindTo(match, argsList, named), note: '' }
  }
  if (ids.length > 1) {
    const message = given
      ? `「${given}」不是本 Agent 绑定的三元组知识库，已拒绝。本 Agent 只允许使用：${allowed}。请改用其中之一重试。`
      : `请用 --kb 指定本 Agent 绑定的三元组知识库之一：${allowed}；不得使用其它库。`
    return { block: true, message }
  }
  const note = given
    ? `（--kb 已自动纠正：模型给的「${given}」不是本 Agent 绑定的库，实际查询的是 ${allowed}；其它三元组库一律不得查询或引用）`
    : `（已自动补上本 Agent 绑定的知识库：${allowed}）`
  return { block: false, argsList: bindTo(ids[0], argsList, named), note }
}

const NOTHING_BOUND =
  '本 Agent 未绑定任何三元组知识库，不能使用 Tavrin 查询或写入。请直接用用户任务与附件原文完成本步' +
  '（需要依据就查已绑定的文档知识库/附件），不要调用 tavrin-cli，也不要用其它三元组库代替。'

const plain = (name: string): string => name.replace(/\s/g, '').toLowerCase()

function boundRows(deps: ToolContext['deps'], ids: string[]): { id: string; name: string }[] {
  try {
    return deps.tavrin?.boundKbs(ids) ?? []
  } catch {
    return []
  }
}

/** Names the base in the last of the options that do so. The others go: which one counts must not matter. */
function bindTo(id: string, args: readonly string[], named: readonly Option[]): string[] {
  const last = named.at(-1)
  if (!last) return [...args, '--kb', id]
  const binding = args[last.from].includes('=') ? [`--kb=${id}`] : ['--kb', id]
  return args.flatMap((argument, index) => {
    if (index === last.from) return binding
    return named.some(({ from, to }) => index >= from && index < to) ? [] : [argument]
  })
}

interface Option {
  name: string
  value: string
  /** Its place among the arguments. */
  from: number
  to: number
}

/** Reads the arguments as the tool itself does: an option takes the next argument, unless that is an option too. */
function parseArguments(args: readonly string[]): { command: string; options: Option[] } {
  const options: Option[] = []
  const words: string[] = []
  for (let index = 0; index < args.length; index++) {
    const [, name, value] = /^--([^=]*)(?:=([\s\S]*))?$/.exec(args[index]) ?? []
    if (name === undefined) {
      words.push(args[index])
      continue
    }
    const from = index
    const takesNext = value === undefined && index + 1 < args.length && !args[index + 1].startsWith('--')
    if (takesNext) index++
    options.push({ name, value: takesNext ? args[index] : (value ?? ''), from, to: index + 1 })
  }
  const command = words[0] ?? options.findLast(({ name }) => name === 'cmd')?.value ?? ''
  return { command: command.trim().toLowerCase(), options }
}
