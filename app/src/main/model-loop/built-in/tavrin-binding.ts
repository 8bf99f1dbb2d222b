/**
 * The command-line tool of the triple knowledge bases reaches every base of the machine. Calls of an agent are kept to
 * the bases that are bound to it.
 */
import { resolve } from 'node:path'
import { KB_OPTIONS, parseTavrinArguments, type ToolOption } from '../../../shared/knowledge/tavrin-arguments'
import { isInside } from '../../../system/real-paths'
import type { ToolContext } from './context'

type BindingAnswer =
  | { block: true; message: string }
  /** The arguments to use, and what the model is told about their change. */
  | { block: false; argsList: string[]; note: string }

interface TavrinCall {
  script: string
  argsList: string[]
  /** Where the script runs. */
  cwd: string | undefined
  /** Missing where nothing is bound by rule. */
  boundTvKbIds: readonly string[] | null | undefined
}

/** The tool's commands, by what they would reach. Any other, such as help, reaches no base. */
const LISTING = ['list', 'kbs', 'overview']
const MANAGING = ['create', 'new', 'remove', 'delete', 'rename']
const WORKING =
  'search entities triples detail entity neighbors neighbour related path add add-triple upsert entity-upsert merge import export stats graph'.split(
    ' ',
  )

export const isTripleTool = (script: string): boolean => /tavrin-cli\.js["'\s]*$/i.test(script)

export function tvKbArgGuard({ deps }: Pick<ToolContext, 'deps'>, call: TavrinCall): BindingAnswer {
  const { script, argsList, boundTvKbIds } = call
  const unchanged = { block: false as const, argsList, note: '' }
  if (!isTripleTool(script) || !boundTvKbIds) return unchanged
  const ids = boundTvKbIds.map(String).filter(Boolean)
  const [firstId] = ids
  if (!firstId) return { block: true, message: NOTHING_BOUND }

  const rows = boundRows(deps, ids)
  const allowed = rows.length > 0 ? rows.map(({ id, name }) => `「${name}」(${id})`).join('、') : ids.join('、')
  const { command, options, given: option } = parseTavrinArguments(argsList)
  if (LISTING.includes(command)) {
    const note = `（说明：本 Agent 只允许使用已绑定的三元组知识库 ${allowed}；列库命令已自动改为查看该绑定库的统计，其它库不得查询或引用）`
    return { block: false, argsList: ['stats', '--kb', firstId], note }
  }
  if (MANAGING.includes(command)) {
    const example = `args = ["search","--kb","${firstId}","--q","<关键词>"]`
    const message = `本 Agent 只允许使用已绑定的三元组知识库 ${allowed}，不允许新建/删除/改名知识库。请改为在绑定库内检索：${example}`
    return { block: true, message }
  }
  if (!WORKING.includes(command)) return unchanged
  // These are the other ways to a base: another data folder, and its file as the source or target of a command.
  const root = deps.tavrin?.rootDir() ?? ''
  const isStoreFile = (path?: string) => Boolean(path && isInside(root, resolve(call.cwd ?? '', path)))
  if (option('data') !== undefined || isStoreFile(option('file')) || isStoreFile(option('out'))) {
    const message = `本 Agent 只允许使用已绑定的三元组知识库 ${allowed}：不得使用 --data，--file 与 --out 也不得指向知识库的数据目录。`
    return { block: true, message }
  }

  return keptToBound({ ids, rows, allowed }, argsList, options)
}

interface Bound {
  ids: string[]
  rows: { id: string; name: string }[]
  /** All of them, as the model reads it. */
  allowed: string
}

/** The call with a bound base for whatever it names. Where several are bound, the model has to say which. */
function keptToBound({ ids, rows, allowed }: Bound, argsList: string[], options: readonly ToolOption[]): BindingAnswer {
  const named = options.filter(({ name }) => KB_OPTIONS.includes(name))
  const last = named.at(-1)
  const given = last && !last.isFlag ? last.value.trim() : ''
  const wanted = plain(given)
  const match = ids.find(id => plain(id) === wanted) ?? rows.find(({ name }) => plain(name) === wanted)?.id
  if (given && match !== undefined) {
    const isExact = named.length === 1 && plain(match) === wanted
    return { block: false, argsList: isExact ? argsList : bindTo(match, argsList, options), note: '' }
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
  return { block: false, argsList: bindTo(ids[0]!, argsList, options), note }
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
function bindTo(id: string, args: readonly string[], options: readonly ToolOption[]): string[] {
  const named = options.filter(({ name }) => KB_OPTIONS.includes(name))
  if (named.length === 0) return [...args, '--kb', id]
  return args.flatMap((argument, index) => {
    const option = named.find(({ from, to }) => index >= from && index < to)
    if (!option) return [argument]
    // An option without a value would take whatever followed the gap, and the next word might become the command.
    const stays = option === named.at(-1) || options.some(({ isFlag, to }) => isFlag && to === option.from)
    if (!stays || index > option.from) return []
    return argument.includes('=') ? [`--kb=${id}`] : ['--kb', id]
  })
}
