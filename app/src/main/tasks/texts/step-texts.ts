/**
 * The two texts that a step's model gets, within its window: the instruction, with what is said of the step's place, and
 * the request with its attachments.
 *
 * What a task has to hand on takes the room that there is. Only knowledge and skills adapt to it beforehand; the rest of
 * the window is shared by the request with its attachments and by what earlier rounds have left.
 */
import type { AgentRecord } from '../../../shared/agents'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { FileFingerprint } from '../../../shared/tasks'
import { samePath } from '../../../system/paths'
import { withLanguageRule } from '../../../system/user-language'
import { estimateTokens } from '../../../system/util'
import { isDocx, isWordFileThere } from '../../documents/file-kinds'
import { getContextWindow } from '../../model-loop/context-window'
import { truncateToBudget } from '../../model-loop/cut-texts'
import type { StepTexts } from '../../model-loop/work'
import { hasTools, type StepTools } from '../bindings/step-tools'
import type { RunContext } from '../context'
import { earlierFiles, missingResults } from '../files/earlier-files'
import type { KnownDocument } from '../files/known-documents'
import { newestOf, originOf } from '../files/versions'
import { buildInstruction } from '../instruction'
import { buildStepSceneText } from '../instruction/scene-text'
import { changesText, fileOutputRuleText, STABILITY_TEXT, stepBoundaryText } from '../instruction/step-blocks'
import type { ImageDuty } from '../pictures'
import type { StepPlan } from '../plans'
import type { LiveStep } from '../records'
import { isOver, type Round, signOf, wishOf } from '../round'
import { attachedTexts, storeWhole } from './attached-texts'
import { readAttachments } from './attachments'
import { tellKnowledge, tellOmissions } from './notices'
import { priorRoundsText } from './prior-rounds'
import { searchedBases } from './searched-bases'
import { CUT_NOTE, composeUserPart, fairShares } from './user-part'

export interface ModelStep {
  round: Round
  step: LiveStep
  /** The step's place in its round, from 0. */
  position: number
  plan: StepPlan
  agent: AgentRecord | null
  connection: ModelConfig | null
  /** The main document as it was when the step began. */
  before: FileFingerprint | null
  /** What its model can change by its answer, where it has no tools. */
  documents?: readonly KnownDocument[] | undefined
}

/** An outside agent backend gives its steps tools for files and scripts, whatever is bound to them. */
export const canAct = ({ connection }: Pick<ModelStep, 'connection'>, tools: StepTools): boolean =>
  !connection?.standalone || hasTools(tools)

export async function composeTexts(
  context: RunContext,
  work: ModelStep,
  tools: StepTools,
  duty: ImageDuty,
): Promise<StepTexts> {
  const isActing = canAct(work, tools)
  const window = await getContextWindow(context, work.connection)
  const room = inputRoom(window, isActing)
  const { userPart, unread } = await userPartOf(context, work, isActing, tools.filesAside)
  const prior = priorRoundsOf(work)
  const wanted = [composeUserPart(userPart, Number.POSITIVE_INFINITY).wanted, prior.wanted]
  const instructionRoom = Math.max(4000, room - Math.min(0.6 * room, sum(wanted)))
  const built = await instructionFor(context, work, tools, duty, instructionRoom)
  tellKnowledge(context, work, built)

  const hasFileRules = isActing && !tools.filesAside
  const blocks = await stepBlocks(work, isActing, hasFileRules, duty)
  const fixed = estimateTokens(built.instruction) + estimateTokens(blocks.join('\n\n'))
  const [forUser = 0, forPrior = 0] = fairShares(wanted, Math.floor(Math.max(room - fixed, 0.25 * window)))
  const { text: fullUser, isCut, cut } = composeUserPart(userPart, forUser)
  if (isActing) await storeWhole(cut)
  const remarks = [...unread, isCut ? CUT_NOTE : '']
  tellOmissions(context, work, { remarks, missing: prior.missing, tools, cut })

  const parts = [...blocks, prior.within(forPrior), hasFileRules ? STABILITY_TEXT : '']
  const rest = parts.filter(text => text !== '').join('\n\n')
  // Its own blocks have no budget. Together with the others they must leave room for an answer.
  const left = Math.floor(0.9 * window) - estimateTokens(fullUser) - estimateTokens(rest)
  return { instruction: withLanguageRule(`${truncateToBudget(built.instruction, left)}\n\n${rest}`.trim()), fullUser }
}

/** What the user asks of the step, and remarks on attachments that could not be read. */
async function userPartOf(
  context: RunContext,
  { round, step, position, documents = [] }: ModelStep,
  isActing: boolean,
  filesAside: boolean | undefined,
) {
  const { task, params, options } = round
  const isShown = ({ path }: Pick<KnownDocument, 'path'>) => round.attachments.some(file => samePath(file.path, path))
  const others = [...(options.namedFiles ?? []), ...documents].filter(file => !isShown(file))
  const named = isActing ? [] : await readAttachments(others, () => isOver(round))
  const attachments = [...round.attachments, ...named]
  const userPart = {
    request: (!isActing && options.textRequest) || (step._begun ? wishOf(round) : params.message),
    cutMiddle: options.cutMiddle,
    previousOutput: position > 0 ? step.input : '',
    attachments: attachedTexts(context, { task, attachments }, isActing, filesAside),
  }
  return { userPart, unread: attachments.map(({ failure }) => failure) }
}

/** What earlier rounds have left. A text that is gone on with stands in the conversation itself. */
function priorRoundsOf({ round, step: { _begun } }: ModelStep) {
  const { before } = round
  const steps = round.task.steps.map(step => (_begun && step.output.includes(_begun) ? { ...step, output: '' } : step))
  const task = { ...round.task, steps }
  const files = earlierFiles(task, before).filter(path => samePath(newestOf(task, path), path))
  const missing = missingResults(task, before)
  const whole = priorRoundsText(task, files, Number.POSITIVE_INFINITY, missing)
  const wanted = estimateTokens(whole)
  const within = (room: number) => (room < wanted ? priorRoundsText(task, files, room, missing) : whole)
  return { missing, wanted, within }
}

const instructionFor = async (
  context: RunContext,
  work: ModelStep,
  tools: StepTools,
  { scriptPolicy }: ImageDuty,
  budget: number,
) =>
  buildInstruction(context, {
    agent: work.agent,
    modelConfig: work.connection,
    tools,
    input: work.step.input,
    before: requestsBefore(work),
    ...searchedBases(context.deps.kb, work.round.task, work.agent),
    budget,
    memory: work.plan.memory,
    mainFile: await mainFileFor(work.round, work.position),
    outDir: work.round.outDir,
    isConfined: scriptPolicy !== null,
  })

/** A service that words the requests itself says in each what it is about. */
function requestsBefore({ round: { task, number, options }, position }: ModelStep): string[] {
  if (options.userWords !== undefined) return []
  return task.roundMsgs
    .slice(0, position > 0 ? number : number - 1)
    .toReversed()
    .filter(Boolean)
}

const sum = (sizes: readonly number[]): number => sizes.reduce((all, size) => all + size, 0)

/** What texts may take of a window, in tokens. Functions take room too, and so do the results of calling them. */
const inputRoom = (window: number, isActing: boolean): number =>
  Math.floor(isActing ? Math.max(0.5 * window, 0.72 * window - 2500) : 0.8 * window)

/** What is said to a step beside its agent's own instruction. */
async function stepBlocks(
  { round, step, position, documents = [] }: ModelStep,
  isActing: boolean,
  hasFileRules: boolean,
  duty: ImageDuty,
): Promise<string[]> {
  const { task, plans, outDir } = round
  const isShared = task.mode === 'workflow' || task.mode === 'multi'
  return [
    // Of several steps, the last one hands in what the others have found.
    !isActing && !task.teamId && (documents.length > 0 || position === plans.length - 1)
      ? changesText(
          documents.map(({ name }) => name),
          signOf(round, step),
        )
      : '',
    hasFileRules && !duty.scriptPolicy
      ? `【文件保存与命名规则（重要，必须严格遵循）】\n${fileOutputRuleText(outDir)}`
      : '',
    task.mode === 'workflow' && plans.length > 1
      ? stepBoundaryText(task.workflowName, plans, position, step.agentName)
      : '',
    isShared && step.index > 0 ? await buildStepSceneText({ position, outDir, isActing, duty: duty.role }) : '',
    duty.text,
  ].filter(text => text !== '')
}

/** A document that doesn't exist yet is written by the round's first step; all others work on what is there. */
async function mainFileFor({ task, number }: Round, position: number) {
  if (!task.mainFile) return null
  const { mode, path } = task.mainFile
  const isAttached = task.attachments.some(attachment => samePath(attachment.path, originOf(task, path)))
  const isMissing = mode === 'generate' && isDocx(path) && (number === 1 || !(await isWordFileThere(path)))
  return { path, isAttached, mode: isMissing && position === 0 ? ('generate' as const) : ('existing' as const) }
}
