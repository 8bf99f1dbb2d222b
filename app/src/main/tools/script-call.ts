/**
 * A script tool runs in a process of its own, on the platform's Node. The runner (`assets/tool-runner.js`) loads its
 * code there and prints the outcome as a marked line; all other lines are the tool's log.
 */
import { existsSync, readFileSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { type Refusal, refusalIn, reportedFailure } from '../../shared/refusals'
import type { ToolInvokeResult, ToolRecord, ToolValues } from '../../shared/tools'
import type { Log } from '../../system/common'
import { exactJson } from '../../system/exact-json'
import { assetsDir, backendHome } from '../../system/folders'
import { textInFile } from '../../system/lenient-files'
import { watchScript } from '../../system/orphans'
import { runProcess } from '../../system/processes'
import { findPython } from '../../system/python'
import { asText, errorText } from '../../system/util'
import { replaceFile } from '../../system/whole-files'
import { unopenableSince } from '../documents/unopenable-files'
import { toolActs } from '../model-loop/outside-calls'
import { beginningOf, cut, failure, type InvokeContext, STOPPED, secondsOf } from './call'
import { timeoutOf } from './validation'

const RESULT_MARK = '__TOOL_RESULT__'
const RUNNER = '_runner.js'
const BETWEEN_STARTS_MS = 10
const MAX_STDOUT_CHARS = 2 * 1024 * 1024
const MAX_STDERR_CHARS = 512 * 1024

/** With a longer variable in its environment, no process starts on Windows. */
const MAX_VARIABLE_CHARS = 30_000

const TOO_BIG = '工具的输出超过 2 MB，结果没有采用：请让它把内容写成文件，用 path 字段返回文件路径'

export interface ScriptSurroundings {
  toolsRoot: string
  userDataDir: string
  settings: { dshHome?: string }
  disabledSkillsDir: string
  log: Log
}

export async function callScript(
  tool: ToolRecord,
  params: ToolValues,
  context: InvokeContext,
  around: ScriptSurroundings,
): Promise<ToolInvokeResult> {
  const entry = join(around.toolsRoot, tool.id, tool.entry)
  if (!existsSync(entry)) return failure(`工具的代码文件不存在：${entry}`)
  await turnToStart()
  layRunner(around)
  const text = JSON.stringify(params)
  const start = Date.now()
  const run = async (handed: NodeJS.ProcessEnv) => {
    const outcome = await runEntry(tool, entry, handed, context, around)
    const { workDir, filesDir } = context
    const file = outcome.success && (await unopenableSince(start, workDir, filesDir, entry, params, outcome.result))
    return file ? { ...outcome, ...failure(`工具已经运行，但写出的文件不能用：${file.reason}`, file) } : outcome
  }
  if (text.length <= MAX_VARIABLE_CHARS) return run({ TOOL_PARAMS: text, TOOL_PARAMS_FILE: undefined })
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-tool-'))
  try {
    const file = join(folder, 'params.json')
    await writeFile(file, text)
    return await run({ TOOL_PARAMS: undefined, TOOL_PARAMS_FILE: file })
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

let nextTurn = Promise.resolve()

/** Starting a process holds the event loop, and the longer the more others are starting: so they take turns. */
function turnToStart(): Promise<void> {
  const turn = nextTurn
  // The pause begins after the start, or a slow one would use it up.
  nextTurn = turn.then(() => nextRound()).then(() => wait(BETWEEN_STARTS_MS))
  return turn
}

function layRunner({ toolsRoot, log }: ScriptSurroundings): void {
  const lay = (name: string, text: string) => {
    if (textInFile(join(toolsRoot, name)) !== text) replaceFile(join(toolsRoot, name), text)
  }
  try {
    lay(RUNNER, readFileSync(join(assetsDir(), 'tool-runner.js'), 'utf8'))
    // Without it, a package file somewhere above the user's data could turn every tool into an ES module.
    lay('package.json', '{ "type": "commonjs" }\n')
  } catch (error) {
    log(`写执行壳失败：${errorText(error)}`)
  }
}

async function runEntry(
  tool: ToolRecord,
  entry: string,
  handed: NodeJS.ProcessEnv,
  { workDir, taskId, signal }: InvokeContext,
  { toolsRoot, userDataDir, settings, disabledSkillsDir }: ScriptSurroundings,
): Promise<ToolInvokeResult> {
  const timeoutMs = timeoutOf(tool)
  let output = { stdout: () => '', stderr: () => '' }
  let hasStarted = false
  try {
    const noted = watchScript(userDataDir)
    const { code, timedOut, aborted } = await runProcess(process.execPath, [join(toolsRoot, RUNNER), entry], {
      cwd: join(toolsRoot, tool.id),
      env: {
        ...process.env,
        ...handed,
        TOOL_CTX: JSON.stringify({
          workDir: workDir ?? '',
          taskId: taskId ?? '',
          toolId: tool.id,
          toolName: tool.name,
        }),
        ...noted.env,
        DSH_HOME: backendHome(settings),
        PYTHON: findPython(),
        SKILLS_DISABLED_DIR: disabledSkillsDir,
      },
      timeoutMs,
      signal,
      // It would keep the end of the output, and here the beginning counts.
      maxOutputBytes: 1,
      onStart(child) {
        hasStarted = true
        noted.onStart(child)
        if (!child.stdout || !child.stderr) return
        output = {
          stdout: beginningOf(child.stdout, MAX_STDOUT_CHARS),
          stderr: beginningOf(child.stderr, MAX_STDERR_CHARS),
        }
      },
    })
    const ending = { exitCode: code, stdout: cut(output.stdout()), stderr: cut(output.stderr()) }
    if (timedOut) return failure(`工具执行超时（${secondsOf(timeoutMs)} 秒）已终止`, ending)
    if (aborted) return failure(STOPPED, ending)
    const outcome = outcomeIn(output.stdout(), code, ending.stderr)
    return outcome.success ? { ...outcome, refusal: refusalOf(tool, entry, outcome.result) } : outcome
  } catch (error) {
    return failure(`${hasStarted ? '工具进程启动失败' : '启动工具进程失败'}：${errorText(error)}`)
  }
}

/** A script says with `ok` whether it has done its work, whatever else it answers. */
function refusalOf(tool: ToolRecord, entryPath: string, result: unknown): Refusal | undefined {
  const reason = reportedFailure(result)
  const isActing = toolActs({ ...tool, entryPath }, () => undefined)
  return refusalIn(result, isActing) ?? (reason ? { reason, isPartial: false } : undefined)
}

interface Printed {
  ok?: boolean
  result?: unknown
  error?: unknown
  stack?: string
}

function outcomeIn(output: string, exitCode: number | null, stderr: string): ToolInvokeResult {
  const lines = output.split(/\r?\n/)
  const log = lines.filter(line => !line.includes(RESULT_MARK)).join('\n')
  const ending = { exitCode, stdout: cut(log.trim()), stderr }
  // The tool may print the mark too, but the runner prints later.
  for (const line of lines.filter(each => each.includes(RESULT_MARK)).reverse()) {
    const printed = exactJson(line.slice(line.indexOf(RESULT_MARK) + RESULT_MARK.length)) as Printed | undefined
    if (!printed) continue
    if (printed.ok !== false) return { success: true, result: printed.result ?? null, ...ending }
    return failure(asText(printed.error || '工具执行失败'), { stack: printed.stack ?? '', ...ending })
  }
  if (output.length >= MAX_STDOUT_CHARS) return failure(TOO_BIG, ending)
  return failure(`工具没有返回结果（退出码 ${exitCode}）${stderr && `：${stderr.slice(0, 600)}`}`, ending)
}
