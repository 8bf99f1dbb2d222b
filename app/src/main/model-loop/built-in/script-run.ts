/** Runs a script that may run: watched where that was decided, within its time, ended with its task. */

import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { DocumentAct, GuardRecord } from '../../../shared/guard'
import { printedText } from '../../../system/encodings'
import { fileTrouble } from '../../../system/file-trouble'
import type { Command } from '../../../system/interpreters'
import { watchScript } from '../../../system/orphans'
import { type ProcessResult, runProcess } from '../../../system/processes'
import { errorText } from '../../../system/util'
import { unopenableSince } from '../../documents/unopenable-files'
import {
  appendAuditLog,
  auditLogPath,
  buildGuardEnv,
  changedByOthersText,
  describeGuardRecords,
  ensurePyGuard,
  guardFolderIn,
  isDocumentAct,
  readGuardRecords,
  resetGuardLog,
  type ScriptPolicyDecision,
} from '../../guard/script-guard'
import { cleanupHeadlessWord } from './child-processes'
import type { ToolContext } from './context'
import type { WatchedDocument } from './watched-document'

export interface ScriptRunResult {
  success: boolean
  message: string
  script?: string
  /** -1 when it was refused, didn't start or was ended. */
  exitCode?: number
  stdout?: string
  stderr?: string
  /** It had begun, and somebody has ended it: whatever it had to do may be done. */
  wasEnded?: boolean
  /** How many deletions and moves the watchdog kept the script from, or let it do, and the first files that it left. */
  guard?: { mode: 'block' | 'warn'; skipped: number; allowed: number; left?: string[] }
  /** A file that another program keeps from the script, and what its user can do. */
  path?: string
  reason?: string
  /** The step's document wasn't written, because somebody else has saved it. */
  changedByOthers?: true
}

interface ScriptRun {
  script: string
  srcTxt: string
  command: Command
  cwd: string | undefined
  timeoutMs: number
  decision: Exclude<ScriptPolicyDecision, { action: 'reject' }>
  workDir: string
  taskId: string | null
  /** What the user has asked of this task. */
  taskText: string
  document: WatchedDocument | undefined
  signal: AbortSignal | undefined
  /** Told to the model behind the outcome. */
  notes: string[]
}

const MAX_OUTPUT_CHARS = 20_000
const MAX_OUTPUT_BYTES = 5 * MAX_OUTPUT_CHARS
const MAX_AUDITED = 50
const LEFT_NAMED = 6
const NO_TASK = '__unknown__'
/** Such a script may leave Word running without a window. In doubt it doesn't: Word is the user's, too. */
const AUTOMATES_WORD = /win32com|Word\.Application|Dispatch\s*\(|\.Quit\s*\(/i
/** Other programs write where the watchdog doesn't look. */
const STARTS_PROGRAMS = /\bsubprocess\b|os\.(?:system|popen|startfile|spawn)|comtypes/

export async function runGuarded(context: ToolContext, run: ScriptRun): Promise<ScriptRunResult> {
  const { script, command, cwd, timeoutMs, decision, taskId, signal } = run
  let watch: Watch
  try {
    watch = prepareWatch(context, run)
  } catch (error) {
    if (decision.deletions.length > 0) {
      const message =
        `脚本安全看门狗无法启用（${errorText(error)}）：该脚本含删除/移动操作，为安全起见本次拒绝执行。` +
        '请确认软件的数据目录可写后重试，或改用不含删除/移动的写法。'
      return { success: false, message, script, exitCode: -1, stdout: '', stderr: '' }
    }
    watch = { env: process.env }
  }

  let outcome: ProcessResult | { failure: string }
  const begun: ChildProcess[] = []
  const start = Date.now()
  try {
    const noted = watchScript(context.deps.getUserDataDir())
    outcome = await runProcess(command.program, command.args, {
      cwd,
      env: { ...watch.env, ...noted.env },
      timeoutMs,
      maxOutputBytes: MAX_OUTPUT_BYTES,
      signal,
      onStart(child) {
        begun.push(child)
        noted.onStart(child)
        register(context, taskId ?? NO_TASK, child)
      },
    })
    if (AUTOMATES_WORD.test(run.srcTxt)) cleanupHeadlessWord(context, taskId)
  } catch (error) {
    outcome = { failure: errorText(error) }
  }
  const { report, ...records } = collectRecords(context, run, watch.logFile)
  const wasEnded = begun.length > 0 && 'code' in outcome && outcome.code === null
  const answer = answerOf(outcome, run, report)
  const file = answer.success && (await unopenableSince(start, run.workDir, cwd, command.args))
  const unopenable = file && {
    ...file,
    success: false,
    message: inLines(`${file.reason}。${REAL_FILES}`, answer.message),
  }
  return { ...answer, ...unopenable, ...records, ...(wasEnded && { wasEnded }) }
}

interface Watch {
  env: NodeJS.ProcessEnv
  /** What the watchdog writes down during this run. */
  logFile?: string
}

function prepareWatch({ deps }: ToolContext, run: ScriptRun): Watch {
  const { script: scriptPath, decision, workDir, taskText } = run
  if (decision.action !== 'guard') return { env: process.env }
  const guardDir = ensurePyGuard(guardFolderIn(deps.getUserDataDir()))
  const project = deps.projects?.current()?.dir
  const renamesIn = [workDir, ...(project ? [project] : [])]
  const logFile = join(guardDir, `run-${process.pid}-${Date.now()}-${randomUUID().slice(0, 6)}.jsonl`)
  const { roots, mode } = decision
  const places = { guardDir, roots, renamesIn, taskText, logFile, mode, scriptPath }
  return { env: buildGuardEnv({ ...places, document: run.document?.seen }), logFile }
}

/** For as long as the script itself runs. A service that it has left behind lives on when its task ends. */
function register({ scriptChildren }: ToolContext, owner: string, child: ChildProcess): void {
  const children = scriptChildren.get(owner) ?? new Set()
  scriptChildren.set(owner, children.add(child))
  const remove = () => {
    children.delete(child)
    if (children.size === 0 && scriptChildren.get(owner) === children) scriptChildren.delete(owner)
  }
  child.once('exit', remove)
  child.once('error', remove)
}

/** What the watchdog has written down, for the answer and for the audit log. */
function collectRecords({ deps }: ToolContext, run: ScriptRun, logFile: string | undefined) {
  const { decision, script, srcTxt, workDir, taskId, document } = run
  if (!logFile || decision.action !== 'guard') return { report: '' }
  const written = readGuardRecords<GuardRecord | DocumentAct>(logFile)
  resetGuardLog(logFile)
  const acts = written.filter(isDocumentAct)
  if (!AUTOMATES_WORD.test(srcTxt) && !STARTS_PROGRAMS.test(srcTxt)) document?.watched(acts)
  const kept = acts.find(({ kind }) => kind === 'kept')
  const keptText = kept ? changedByOthersText(kept.target) : ''
  const changedByOthers = kept && ({ changedByOthers: true } as const)
  const records = written.filter(record => !isDocumentAct(record))
  if (records.length === 0) return { report: keptText, ...changedByOthers }
  const { skipped, allowed, text } = describeGuardRecords(records)
  const { mode, roots } = decision
  appendAuditLog(auditLogPath(deps.getUserDataDir), {
    kind: 'run',
    script,
    workDir,
    mode,
    roots,
    skipped: skipped.slice(0, MAX_AUDITED),
    allowed: allowed.slice(0, MAX_AUDITED),
    ownerId: taskId,
  })
  return {
    guard: {
      mode,
      skipped: skipped.length,
      allowed: allowed.length,
      ...(skipped.length > 0 && { left: skipped.slice(0, LEFT_NAMED).map(({ target }) => target) }),
    },
    report: inLines(text, keptText),
    ...changedByOthers,
  }
}

function answerOf(outcome: ProcessResult | { failure: string }, run: ScriptRun, report: string): ScriptRunResult {
  const { script } = run
  if ('failure' in outcome) {
    const message = inLines(`启动脚本失败：${outcome.failure}`, report)
    return { success: false, message, script, exitCode: -1, stdout: '', stderr: outcome.failure }
  }
  const streams = {
    stdout: endOfOutput(outcome.stdout, outcome),
    stderr: inLines(endOfOutput(outcome.stderr, outcome), report).slice(-MAX_OUTPUT_CHARS),
  }
  if (outcome.timedOut) {
    const seconds = Math.round(run.timeoutMs / 1000)
    const ended = `脚本执行超时（${seconds} 秒），已强制结束整棵进程树（含其启动的子进程），防止残留进程拖慢电脑`
    return { success: false, message: inLines(ended, report), script, exitCode: -1, ...streams }
  }
  const exitCode = outcome.code ?? -1
  const success = exitCode === 0
  const ended = success ? '脚本执行成功（退出码 0）' : `脚本执行失败（退出码 ${exitCode}）`
  const denied = success ? undefined : deniedFile(streams.stderr, run)
  const message = inLines(ended, denied?.reason ?? '', ...run.notes, report)
  return { success, message, script, exitCode, ...streams, ...denied }
}

const REAL_FILES =
  '请用 python-docx、openpyxl 这类程序库重新生成它，或者用 save_file：它能把正文存成真正的 .docx，把表格存成 .csv'

/** Python names a file that is open in Excel, but not why nobody may write it. */
const DENIED = /^PermissionError: \[Errno 13\] [^:\n]+: (['"])([^\n]+)\1$/m

function deniedFile(stderr: string, { cwd, workDir }: ScriptRun): { path: string; reason: string } | undefined {
  const [, , printed] = DENIED.exec(stderr) ?? []
  const path = printed && resolve(cwd ?? workDir, printed.replaceAll('\\\\', '\\'))
  const reason = path && existsSync(path) && fileTrouble({ code: 'EACCES', path, name: '', message: '' })
  return path && reason ? { path, reason } : undefined
}

/** The end of the output, where errors and results stand. */
function endOfOutput(bytes: Buffer, { code }: ProcessResult): string {
  // Of a long output the beginning is gone, perhaps in the middle of a character.
  const start = bytes.length < MAX_OUTPUT_BYTES ? 0 : bytes.findIndex(byte => (byte & 0xc0) !== 0x80)
  return printedText(bytes.subarray(Math.max(start, 0)), code === null).slice(-MAX_OUTPUT_CHARS)
}

export const inLines = (...texts: string[]): string => texts.filter(Boolean).join('\n')
