/** Tools made of a skill's scripts: the code that runs any script of any skill, fixed to one of them. */
import {
  fixedScriptIn,
  fixingLine,
  isToolWorthy,
  piecesOf,
  type ScriptToolsResult,
  withoutExtension,
} from '../../../shared/flows/skill-tools'
import { DESC_MAX, TOOL_NAME_MAX, type ToolDefinition, type ToolView } from '../../../shared/tools'
import type { Log } from '../../../system/common'
import { errorText } from '../../../system/util'
import type { ToolsService } from '../../tools'
import { skillScriptRunnerCode } from '../../tools/presets'

/**
 * Only these three members of the service are used here, so a caller can pass any object that has
 * them.
 */
type ScriptTools = Pick<ToolsService, 'list' | 'install' | 'readCode'>

const PARAMS = [
  ['args', '命令行参数，如 --data data\\parsed_data.json --out 报告.docx（不确定就先传 --help；数组也可）'],
  ['cwd', '工作目录，默认＝脚本所在目录（技能脚本一般要在这里找 data\\ 和输出文件）'],
  ['timeoutSec', '超时秒数，默认 600（最长 600）'],
]

/**
 * Filled by the first call of createToolsForScripts and kept from then on. recordFor puts it into
 * the code without a check, so it must run after that, or the tool would begin with the word
 * "undefined".
 */
let runnerCode: string | undefined

/**
 * A leading folder called script or scripts is dropped, and so is the extension, so scripts/run.py
 * and run.js both end in "run". Where nothing is left, the path itself stands in. Names are
 * therefore not unique until freeName has seen them.
 */
function toolNameFor(skillName: string, rel: string): string {
  const path = withoutExtension(rel)
  const pieces = piecesOf(path).filter((piece, index) => index > 0 || !/^scripts?$/i.test(piece))
  return `技能脚本 ${skillName} · ${(pieces.join('-') || path).slice(0, 24)}`.slice(0, TOOL_NAME_MAX).trim()
}

/**
 * The added block keeps the runner's own run and spreads fixed after the params, so a call that
 * names another script still gets the fixed one. Its braces keep the two constants apart from the
 * runner's own names.
 */
const recordFor = (skillName: string, rel: string, name: string): ToolDefinition => ({
  name,
  desc: [
    `真跑技能「${skillName}」自带的脚本 ${rel}（本机真实计算程序，不是模拟）。`,
    '技能名和脚本路径已经固定好，调用时只需要给命令行参数（args）。',
    '不确定该传什么参数时，先传 args="--help" 跑一次看用法。',
  ]
    .join('')
    .slice(0, DESC_MAX),
  runtime: 'node',
  entry: 'main.js',
  code: `${runnerCode}
// 以下由「把技能脚本转成平台工具」生成：技能名和脚本路径已固定。
{
  ${fixingLine(skillName, rel)}
  const { run } = module.exports
  module.exports = { run: async (params, ctx) => run({ ...params, ...fixed }, ctx) }
}
`,
  kind: 'skill',
  source: 'skill-script',
  enabled: true,
  timeoutMs: 600_000,
  returns: '{ ok, exitCode, durationMs, stdout, stderr, files, script, abs, args, cwd }',
  params: PARAMS.map(([param, desc]) => ({ name: param, type: 'string', required: false, desc })),
})

function freeName(wanted: string, taken: ReadonlySet<string>): string {
  let name = wanted
  for (let count = 2; taken.has(name); count++) {
    // The suffix counts towards the limit: " 2" costs two characters and " 10" three, so the
    // wanted name is cut by that much first.
    name = `${wanted.slice(0, TOOL_NAME_MAX - ` ${count}`.length).trim()} ${count}`
  }
  return name
}

/** The script of the skill that a tool always runs. */
function scriptFixedIn(code: string, skillName: string): string | undefined {
  // No fixed script and one of another skill both give undefined.
  const fixed = fixedScriptIn(code)
  return fixed?.skill === skillName ? fixed.script : undefined
}

/**
 * A tool belongs to the skill by what its code says, so one that has been renamed is still found.
 */
export const scriptToolsOf = (tools: ScriptTools, skillName: string): ToolView[] =>
  tools
    .list()
    .filter(({ id, source }) => source === 'skill-script' && scriptFixedIn(tools.readCode(id), skillName) !== undefined)

/** Ids and function names stay, so that whoever is bound to these tools keeps them. So does what the user has edited. */
export function moveScriptTools(tools: ScriptTools, from: string, to: string, log: Log): void {
  for (const tool of scriptToolsOf(tools, from)) {
    const code = tools.readCode(tool.id)
    const rel = scriptFixedIn(code, from)!
    // The tool's own name is left out, or it would count as taken by itself and get a number for
    // nothing. The list is read again in each round, because the rounds before may have changed
    // names.
    const taken = new Set(tools.list().flatMap(({ id, name }) => (id === tool.id ? [] : name)))
    // Only a name that is still exactly the generated one changes. The new line is given as a
    // function because replace would read a $ in a plain replacement text as a pattern.
    const moved = {
      ...tool,
      name: tool.name === toolNameFor(from, rel) ? freeName(toolNameFor(to, rel), taken) : tool.name,
      desc: tool.desc.replace(`「${from}」`, `「${to}」`).slice(0, DESC_MAX),
      code: code.replace(fixingLine(from, rel), () => fixingLine(to, rel)),
    }
    try {
      tools.install(moved, { id: tool.id })
    } catch (error) {
      log(`工具「${tool.name}」仍指向技能「${from}」：${errorText(error)}`)
    }
  }
}

/** Without paths, every script that is worth a tool. */
export function createToolsForScripts(
  tools: ScriptTools,
  skillName: string,
  programs: readonly { rel: string }[],
  paths: readonly string[],
): ScriptToolsResult {
  runnerCode ??= skillScriptRunnerCode()
  const spelt = (path: string) => path.replaceAll('/', '\\')
  // Paths that are asked for skip the isToolWorthy check, so a test script can be converted by
  // naming it. A path that matches no program is passed over without an error.
  const picked = programs.filter(({ rel }) =>
    paths.length > 0 ? paths.some(path => spelt(path) === spelt(rel)) : isToolWorthy(rel),
  )
  const registered = tools.list()
  const taken = new Set(registered.map(({ name }) => name))
  const converted = registered.flatMap(({ id, name, source }) =>
    source === 'skill-script' ? { id, name, code: tools.readCode(id) } : [],
  )
  const result: Omit<ScriptToolsResult, 'ok'> = {
    skillName,
    picked: picked.length,
    created: [],
    updated: [],
    failed: [],
  }
  for (const { rel } of picked) {
    // Where several tools run the same script, the last in the list is updated and the others stay
    // as they are.
    const old = converted.findLast(({ code }) => code.includes(fixingLine(skillName, rel)))
    const record = recordFor(skillName, rel, old?.name ?? freeName(toolNameFor(skillName, rel), taken))
    try {
      const { name, id } = tools.install(record, { id: old?.id })
      // The next script of this same call must see the name, or run.py and scripts/run.py would
      // both ask for it.
      taken.add(name)
      result[old ? 'updated' : 'created'].push({ name, id })
    } catch (error) {
      result.failed.push({ rel, error: errorText(error) })
    }
  }
  return { ok: result.failed.length === 0, ...result }
}
