/**
 * Local commands: a new request that fits one of the user's rules runs the rule's script as the round's only step, and
 * no model is asked. `matching.ts` finds the rule, `verdict.ts` judges the run.
 */
import type { TaskEvent } from '../../../shared/tasks'
import { errorText } from '../../../system/util'
import { execRunScript, type ScriptRunResult } from '../../model-loop/built-in'
import { stepEvent } from '../../model-loop/step-events'
import { isStopRequested, STOPPED_BY_USER } from '../cancellation'
import type { RunContext } from '../context'
import { diffDir } from '../files/round-artifacts'
import { type LiveStep, type LiveTask, requestsOf } from '../records'
import { isOver, type Round } from '../round'
import { type LocalCommandMatch, matchLocalCommand } from './matching'
import { judgeLocalResult, localErrorText, localOutputText } from './verdict'

interface Runner {
  context: RunContext
  saveSoon(task: LiveTask): void
}

/** Answers whether a rule has taken the round. */
export async function runLocalCommand({ context, saveSoon }: Runner, round: Round): Promise<boolean> {
  const { task, params, options, outDir } = round
  if (params.continueTaskId || options.skipLocalCommands) return false
  const request = options.localCommandText ?? params.message
  const match = await matchLocalCommand(context.deps.getSettings().localCommands ?? [], request, outDir)
  if (!match || isOver(round)) return false

  const step = localStep(round, match)
  task.steps.push(step)
  task.localExec = structuredClone(step.localExec)
  saveSoon(task)
  await runLocalStep(context, round, step, match)
  saveSoon(task)
  return true
}

async function runLocalStep(context: RunContext, round: Round, step: LiveStep, match: LocalCommandMatch) {
  const { task, outDir, before, startedAt } = round
  const { rule, args } = match
  const emit = (event: Partial<TaskEvent>) =>
    context.deps.emit('task', { taskId: task.id, stepIndex: step.index, ...event })
  const push = (type: string, data: object) => context.pushStepEvent(step, task, stepEvent(type, data))

  const { agentName, modelLabel } = step
  const localExec = { ruleName: rule.name, zeroToken: true } as const
  emit({ stepStart: { agentName, modelLabel, round: round.number, localIndex: 1, localExec } })
  push('ev/meta', { text: `命中本地直呼规则「${rule.name}」：本步由软件直接执行本机脚本，未调用任何模型（0 token）。` })
  push('tool/call', { name: 'run_script', arguments: JSON.stringify({ script: rule.script, args, cwd: outDir }) })

  const result = await runScript(context, round, match)
  const files = await diffDir(context.dirClaims, outDir, before, { taskId: task.id, roundStartMs: startedAt })
  const { ok, note, warning } = judgeLocalResult(result, files)
  const said = ok ? (result.stdout ?? '') + note : (result.stderr || result.message) + warning
  push('tool/result', { name: 'run_script', ok, output: said.slice(-4000) })

  const isStopped = isStopRequested(task, step)
  step.endedAt = Date.now()
  step.output = localOutputText(match, result, isStopped ? '（本地脚本已被用户停止）' : note || warning, files)
  if (ok && !isStopped) {
    step.status = 'done'
    return emit({ stepEnd: { status: 'done', output: step.output } })
  }
  const end = isStopped
    ? ({ status: 'stopped', error: STOPPED_BY_USER } as const)
    : ({ status: 'failed', error: localErrorText(match, result, warning) } as const)
  Object.assign(step, end)
  if (!isStopped) Object.assign(task, end)
  emit({ stepEnd: end })
}

const runScript = (context: RunContext, { task, outDir }: Round, { rule, args }: LocalCommandMatch) =>
  execRunScript(context, {
    args: { script: rule.script, args, cwd: outDir, timeoutMs: rule.timeoutMs },
    workDir: outDir,
    taskId: task.id,
    boundTvKbIds: [],
    taskText: requestsOf(task),
    viaLocalCommand: true,
  }).catch((error): ScriptRunResult => {
    const stderr = errorText(error)
    return { success: false, message: `本地脚本执行异常：${stderr}`, exitCode: -1, stdout: '', stderr }
  })

const localStep = ({ task, number, params }: Round, { rule, args }: LocalCommandMatch): LiveStep => ({
  index: task.steps.length,
  round: number,
  agentId: null,
  agentName: '本地直呼（未调用模型）',
  modelConfigId: null,
  modelLabel: '本地直呼 · 0 token',
  skillIds: [],
  pluginIds: [],
  toolIds: [],
  pluginPath: '',
  pluginId: '',
  sessionId: null,
  input: params.message,
  output: '',
  status: 'running',
  error: '',
  events: [],
  tokens: { input: 0, output: 0, total: 0, estimated: false },
  kbHits: [],
  localExec: { ruleId: rule.id, ruleName: rule.name, script: rule.script, args, zeroToken: true },
  startedAt: Date.now(),
  endedAt: null,
})
