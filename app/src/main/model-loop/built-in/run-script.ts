/**
 * `run_script`: a model, or a command of the user's, runs a script that lies on this machine. What may run, and where it
 * may delete, is decided by the skill gate and the script guard.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename, extname, resolve } from 'node:path'
import { decodeText } from '../../../system/encodings'
import { interpreterOf, SCRIPT_EXTS } from '../../../system/interpreters'
import { isFolder } from '../../../system/lenient-files'
import { isLocalAbsolute } from '../../../system/paths'
import { silenceOf } from '../../../system/silent-disks'
import { scriptWhitelist } from '../../../system/user-language'
import { tryEnsureDir } from '../../../system/util'
import { appendAuditLog, auditLogPath, evaluateScriptPolicy } from '../../guard/script-guard'
import { checkScriptInvocation } from '../../guard/skill-gate'
import { textArgument, textList, withOwnSeparators } from './arguments'
import type { ToolArguments, ToolContext } from './context'
import { pathFixStreakNote, resetPathFixStreak } from './path-fix-streak'
import { fuzzyExistingPath } from './path-repair'
import { orRefusal, Refusal } from './refusal'
import { inLines, runGuarded, type ScriptRunResult } from './script-run'
import { isTripleTool, tvKbArgGuard } from './tavrin-binding'
import type { WatchedDocument } from './watched-document'

const SCRIPT_NAMES = [
  'script',
  'script_path',
  'scriptPath',
  'path',
  'path_to_script',
  'file',
  'file_path',
  'filepath',
  'command',
]
const CWD_NAMES = ['cwd', 'workdir', 'workDir']
const DEFAULT_TIMEOUT_MS = 5 * 60_000
const [MIN_TIMEOUT_MS, MAX_TIMEOUT_MS] = [10_000, 60 * 60_000]

export interface ScriptCall {
  args: ToolArguments
  /** The task's output folder. */
  workDir: string
  taskId: string | null
  /** The triple knowledge bases that the caller may use. */
  boundTvKbIds: readonly string[] | null
  /** What the user has asked of this task. */
  taskText: string
  viaLocalCommand?: boolean
  /** The document that its task works on, if it has one. */
  document?: WatchedDocument | undefined
  /** Then no script begins any more. */
  signal?: AbortSignal | undefined
}

/** What a call will run, also where its path is misspelt. Empty where it names nothing. */
export function scriptMeant(args: ToolArguments): string {
  const script = withOwnSeparators(textArgument(args, SCRIPT_NAMES))
  return isLocalAbsolute(script) && !existsSync(script) ? fuzzyExistingPath(resolve(script)) : script
}

/** Whether a call speaks of a file. */
export const scriptNames = (args: ToolArguments, file: string): boolean =>
  [scriptText(scriptMeant(args)), ...textList(args.args)].some(text => text.includes(basename(file)))

export const execRunScript = (context: ToolContext, call: ScriptCall): Promise<ScriptRunResult> =>
  orRefusal(runScript(context, call, false))

async function runScript(context: ToolContext, call: ScriptCall, isRepaired: boolean): Promise<ScriptRunResult> {
  const { args, workDir, taskId, taskText, document, signal } = call
  const { script, cwd } = await placesIn(call)
  const binding = keepToBases(context, call, { script, cwd })

  const streak = `run_script|${workDir}`
  if (!existsSync(script)) return runMeantScript(context, call, script, streak)
  if (!isRepaired) resetPathFixStreak(context, streak)

  const interpreter = interpreterOf(script)
  if (!interpreter) {
    throw new Refusal(`不支持的脚本类型：${extname(script).toLowerCase()}（仅支持 ${SCRIPT_EXTS.join('/')}）`)
  }
  refuseUnasked(context, call, script)
  const { srcTxt, decision } = judged(context, call, script)
  // A model reads what was found. The user's own commands may go on with the JSON.
  const brief = isTripleTool(script) && !call.viaLocalCommand ? ['--brief'] : []
  return runGuarded(context, {
    script,
    srcTxt,
    command: interpreter(script, [...binding.argsList, ...brief]),
    cwd,
    timeoutMs: timeLimit(args.timeoutMs),
    decision,
    workDir,
    taskId,
    taskText,
    document,
    signal,
    notes: [binding.note, decision.stale ? STALE : ''],
  })
}

/** The script that is named, and the folder to run it in. */
async function placesIn({ args, workDir }: ScriptCall): Promise<{ script: string; cwd: string | undefined }> {
  const given = textArgument(args, SCRIPT_NAMES)
  if (!given) throw new Refusal(NO_SCRIPT)
  const written = withOwnSeparators(given)
  if (!isLocalAbsolute(written)) throw new Refusal(`script 必须是 Windows 绝对路径，收到：${given}`)
  const script = resolve(written)
  const wantedCwd = resolve(workDir, withOwnSeparators(textArgument(args, CWD_NAMES)))
  const silence = await silenceOf([workDir, script, wantedCwd])
  if (silence) throw notRun(script, silence)
  // Files of a script without a folder would go who knows where, and the user may have deleted the one for output.
  return { script, cwd: [wantedCwd, tryEnsureDir(workDir)].find(isFolder) }
}

/** The arguments of a call for triples, kept to the bases that the caller may use. */
function keepToBases(
  context: ToolContext,
  { args, boundTvKbIds }: ScriptCall,
  place: Awaited<ReturnType<typeof placesIn>>,
) {
  const argsList = textList(args.args)
  const binding = tvKbArgGuard(context, { ...place, argsList, boundTvKbIds })
  if (binding.block) throw notRun(place.script, binding.message)
  // Kept on the call, so that repeating it counts as the same call.
  if (binding.argsList !== argsList) args.args = binding.argsList
  return binding
}

/** The path leads nowhere. Perhaps it was only misspelt. */
async function runMeantScript(
  context: ToolContext,
  call: ScriptCall,
  script: string,
  streak: string,
): Promise<ScriptRunResult> {
  const real = fuzzyExistingPath(script)
  if (!real) throw new Refusal(missingScript(script))
  const streakNote = pathFixStreakNote(context, streak)
  const answer = await orRefusal(runScript(context, { ...call, args: { ...call.args, script: real } }, true))
  const note =
    `（路径已自动纠正：模型给的「${script}」在磁盘上不存在，实际按「${real}」执行。` +
    `以后请直接把这条真实路径原样复制使用，不要再增删空格或断行）${streakNote}`
  return { ...answer, message: answer.success ? answer.message + note : `${answer.message}\n${note}` }
}

/** For a script of a skill that works the machine, and that nobody has asked for. */
function refuseUnasked({ deps, log }: ToolContext, call: ScriptCall, script: string): void {
  const { taskText, viaLocalCommand, workDir } = call
  const answer = checkScriptInvocation({ scriptPath: script, taskText, viaLocalCommand })
  if (answer.allow) {
    if (answer.skill) log(`[skill-gate] 放行敏感技能脚本：${basename(script)}（任务文字里有明确的录屏要求）`)
    return
  }
  log(`[skill-gate] 已拦截敏感技能脚本：${basename(script)}（任务未要求录屏）`)
  const reason = 'sensitive-skill-not-requested'
  appendAuditLog(auditLogPath(deps.getUserDataDir), { at: Date.now(), kind: 'skill-gate', script, workDir, reason })
  throw notRun(script, answer.message)
}

/** What the script guard says of a script that may run. */
function judged(context: ToolContext, { workDir }: ScriptCall, script: string) {
  const srcTxt = scriptText(script)
  const skillsRoots = skillRoots(context)
  const whitelist = context.deps.getSettings().scriptWhitelist ?? []
  const decision = evaluateScriptPolicy({ scriptPath: script, srcTxt, workDir, skillsRoots, whitelist })
  if (decision.action === 'reject') throw notRun(script, inLines(decision.message, decision.stale ? STALE : ''))
  return { srcTxt, decision }
}

const skillRoots = ({ deps: { skills } }: ToolContext): string[] =>
  [skills.dshSkillsDir(), skills.systemSkillsDir?.()].flatMap(root => root || [])

/** Empty when it can't be read; the watchdog still judges what it does. */
function scriptText(script: string): string {
  try {
    return decodeText(readFileSync(script))
  } catch {
    return ''
  }
}

function timeLimit(wanted: unknown): number {
  const limit = Number(wanted)
  if (!Number.isFinite(limit) || limit <= 0) return DEFAULT_TIMEOUT_MS
  return Math.min(Math.max(Math.round(limit), MIN_TIMEOUT_MS), MAX_TIMEOUT_MS)
}

const notRun = (script: string, message: string): Refusal =>
  new Refusal(message, { script, exitCode: -1, stdout: '', stderr: '' })

const NO_SCRIPT =
  'script 不能为空：run_script 的正确参数只有 script（本机已存在脚本文件的绝对路径，如 D:\\xxx\\gen.py）、args（可选参数数组）、' +
  'cwd（可选工作目录）。run_script 没有名为 path / command / code / python_code 的参数；若要运行一段 python 代码，' +
  '请先用 save_file 把代码保存为 .py 文件，再用 run_script 执行该文件。请立即按此格式重试，不要用同一种错误格式反复重试。'

const missingScript = (script: string): string =>
  `脚本不存在：${script}（run_script 只能执行本机真实存在的脚本文件；若你是想运行技能脚本，` +
  '请使用【已绑定技能】/技能说明中列出的本机实际路径；若想执行一段命令或代码，请先 save_file 存成 .py/.ps1 再执行）。' +
  '提示：路径中含空格、中文、括号都不影响执行，不要为此改写路径；请先确认脚本是否真的保存成功（save_file 返回的路径才是真实路径）。'

const STALE =
  '（注意：该脚本曾在【脚本安全白名单】中放行，但内容已被修改——指纹不一致，白名单本次不生效；' +
  `若确认改动没问题，请让用户在【${scriptWhitelist()}】里对该条目点「重新确认」。）`
