/** The work of one step: its instruction, the request, and the model that answers, directly or through the backend. */
import { type AgentRecord, NO_PROGRAM } from '../../shared/agents'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { samePath } from '../../system/paths'
import { errorText, estimateTokens } from '../../system/util'
import { getContextWindow, maxToolRounds, truncateToBudget } from '../model-loop/budget'
import { stepEvent } from '../model-loop/step-events'
import { NO_COST } from '../model-loop/tokens'
import type { StepTexts } from '../model-loop/work'
import type { BackendSteps } from './backend-steps'
import { verifyClaimedFiles } from './claimed-files'
import type { RunContext } from './context'
import { filesToKeep } from './earlier-files'
import { buildInstruction } from './instruction'
import { buildStepSceneText } from './instruction/scene-text'
import { fileOutputRuleText, NO_TOOLS_TEXT, STABILITY_TEXT, stepBoundaryText } from './instruction/step-blocks'
import { finalizeGeneratedDocxMain } from './main-document/drafts'
import { checkImageDuty, collectWithoutModel, type ImageDuty, prepareImageDuty } from './pictures'
import type { StepPlan } from './plans'
import { type LiveStep, requestsOf } from './records'
import type { Round } from './round'
import { searchedBases } from './searched-bases'
import { runStandaloneStep } from './standalone-step'
import { hasTools, resolveStepTools, type StepTools } from './step-tools'
import { CUT_NOTE, composeUserPart } from './user-part'
import { isDocx, isRealDocx } from './word-files'

interface ModelStep {
  round: Round
  step: LiveStep
  /** The step's place in its round, from 0. */
  position: number
  plan: StepPlan
  agent: AgentRecord | null
  connection: ModelConfig | null
}

interface Runner {
  context: RunContext
  backendSteps: Pick<BackendSteps, 'run'>
}

/** Runs the step and leaves its output on it. Fails when the step hasn't done what it was for. */
export async function runModelStep({ context, backendSteps }: Runner, work: ModelStep): Promise<void> {
  const { round, step, position, plan, agent, connection } = work
  const { task, outDir } = round
  const tools = resolveStepTools(context, { ...plan, tvKbIds: agent?.tvKbIds ?? [] }, requestsOf(task))
  const duty = await prepareImageDuty(context, round, step, position)
  // Without these it could only fail, whatever it has been given.
  if (duty.role || mainFileFor(round, position)?.mode === 'generate') tools.files = true
  if (!connection?.standalone || hasTools(tools)) await round.kept.keep(filesToKeep(round))
  const compose = () => composeTexts(context, work, tools, duty)
  const texts = await compose()

  const report = duty.role === 'collect' && tools.http && (await collectWithoutModel(context, round, step, tools.http))
  if (report) {
    step.tokens = NO_COST
    step.output = report
    step._neededNoModel = true
    return
  }

  const standalone = connection?.standalone === true
  const answer = standalone
    ? runStandaloneStep(context, {
        task,
        step,
        modelConfig: connection,
        ...texts,
        recompose: compose,
        tools,
        workDir: outDir,
        scriptPolicy: duty.scriptPolicy,
      })
    : backendSteps.run({ task, step, connection, instruction: texts.instruction, userPart: texts.fullUser, outDir })
  const output = await answer.catch(explainOverflow)

  step.output = await verifyClaimedFiles(output, { standalone, skillIds: plan.skillIds, workDir: outDir })
  if (position === 0 && task.mainFile?.mode === 'generate') {
    const note = await finalizeGeneratedDocxMain(task.mainFile.path, context.isFileLocked)
    if (note) step.output += `\n\n${note}`
  }
  if (step._roundLimitHit) throw new Error(roundLimitText(maxToolRounds(context.deps.getSettings()), duty))
  await checkImageDuty(round, step, duty)
}

const CONTEXT_OVERFLOW = /context|上下文|window[\s\S]*exceed/i
const OVERFLOW_NOTE =
  '\n（上下文超限：请精简任务输入或减少附件大小；建议把长文档放入本地知识库使用检索解析，' +
  '或在模型设置中选用更大上下文窗口的模型）'

/** Not for the step's own checks: they name its folder, which is called after the request and may hold any word. */
function explainOverflow(error: unknown): never {
  const reason = errorText(error)
  throw CONTEXT_OVERFLOW.test(reason) ? new Error(reason + OVERFLOW_NOTE) : error
}

async function composeTexts(
  context: RunContext,
  work: ModelStep,
  tools: StepTools,
  duty: ImageDuty,
): Promise<StepTexts> {
  const { round, step, position, plan, agent, connection } = work
  const { task, outDir } = round
  const window = await getContextWindow(context, connection)
  const budget = inputBudget(window)
  const fullUser = userText(context, work, Math.floor(0.45 * budget))
  const built = await buildInstruction(context, {
    agent,
    modelConfig: connection,
    tools,
    input: step.input,
    ...searchedBases(context.deps.kb, task, agent),
    budget: Math.max(4000, budget - estimateTokens(fullUser)),
    memory: plan.memory,
    mainFile: mainFileFor(round, position),
    outDir,
  })
  step.kbHits = built.kbHits
  const { kbHits, kbNotes, kbUsed } = built
  // Where something kept it from being searched, nobody should read that a folder holds nothing.
  const kbRoot = kbHits.length > 0 || kbNotes.length === 0 ? built.kbRoot : ''
  step.kbRoot = kbRoot
  if (kbUsed || kbNotes.length > 0) {
    const stepKbHits = kbHits.slice(0, 5)
    context.deps.emit('task', { taskId: task.id, stepIndex: step.index, stepKbHits, kbRoot, kbNotes })
  }
  for (const text of kbNotes) noteOnce(context, work, text)

  // The blocks have no budget of their own. Together with the request they must leave room for an answer.
  const room = Math.floor(0.9 * window) - estimateTokens(fullUser)
  const blocks = [built.instruction, ...(await stepBlocks(work, tools, duty))].filter(text => text !== '')
  return { instruction: truncateToBudget(blocks.join('\n\n'), room), fullUser }
}

/** Texts are composed anew for a smaller window. */
function noteOnce({ pushStepEvent }: RunContext, { round, step }: ModelStep, text: string): void {
  const isKnown = step.events.some(({ data }) => data?.text === text)
  if (text && !isKnown) pushStepEvent(step, round.task, stepEvent('ev/meta', { text }))
}

function userText(context: RunContext, work: ModelStep, budget: number): string {
  const { round, step, position } = work
  const { text, isCut } = composeUserPart(
    {
      request: round.params.message,
      cutMiddle: round.options.cutMiddle,
      previousOutput: position > 0 ? step.input : '',
      attachments: round.attachments.map(({ text }) => text),
    },
    budget,
  )
  // The user must know what the model hasn't seen, because its answer may not say so.
  for (const omission of [...round.attachments.map(({ failure }) => failure), isCut ? CUT_NOTE : '']) {
    noteOnce(context, work, omission)
  }
  return text
}

/** What is said to a step beside its agent's own instruction. */
async function stepBlocks(
  { round, step, position, plan }: ModelStep,
  tools: StepTools,
  duty: ImageDuty,
): Promise<string[]> {
  const { task, plans, outDir, priorRounds } = round
  const isShared = task.mode === 'workflow' || task.mode === 'multi'
  const canAct = hasTools(tools) || !['', NO_PROGRAM].includes(plan.pluginPath)
  return [
    `【文件保存与命名规则（重要，必须严格遵循）】\n${fileOutputRuleText(outDir)}`,
    task.mode === 'workflow' && plans.length > 1
      ? stepBoundaryText(task.workflowName, plans, position, step.agentName)
      : '',
    canAct ? '' : NO_TOOLS_TEXT,
    isShared && step.index > 0 ? await buildStepSceneText(step.index, outDir) : '',
    duty.text,
    priorRounds,
    canAct ? STABILITY_TEXT : '',
  ]
}

const inputBudget = (window: number): number =>
  Math.max(6000, Math.min(Math.floor(0.7 * window) - 8000, Math.floor(0.6 * window)))

/** A document that doesn't exist yet is written by the round's first step; all others work on what is there. */
function mainFileFor({ task, number }: Round, position: number) {
  if (!task.mainFile) return null
  const { mode, path } = task.mainFile
  const isAttached = task.attachments.some(attachment => samePath(attachment.path, path))
  const isMissing = mode === 'generate' && isDocx(path) && (number === 1 || isRealDocx(path) !== true)
  return { path, isAttached, mode: isMissing && position === 0 ? ('generate' as const) : ('existing' as const) }
}

const roundLimitText = (limit: number, { role }: ImageDuty): string =>
  `本步工具调用达到单步上限（${limit} 次），任务未执行完成，已判定失败（不再显示为“完成”）。` +
  (role === 'collect'
    ? '本步为图片处理/归集步骤，要求把检索/收集到的图片真实保存到项目目录，当前仍未完成该产出（请同时检查图片服务/图库是否可用、模型是否真实调用了导出接口）。'
    : '') +
  '中间产物保留在项目目录，可点击「🔄 续接修改」让本步继续完成剩余工作（例如注明“继续把图片归集/导出到项目目录”），' +
  '或把任务拆成更小的步骤分次执行。'
