/**
 * The two texts that a step's model gets, within its window: the instruction, with what is said of the step's place, and
 * the request with its attachments.
 *
 * What a task has to hand on takes the room that there is. Only knowledge and skills adapt to it beforehand; the rest of
 * the window is shared by the request with its attachments and by what earlier rounds have left.
 */
import { basename } from 'node:path'
import type { AgentRecord } from '../../../shared/agents'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { FileFingerprint } from '../../../shared/tasks'
import { samePath } from '../../../system/paths'
import { withLanguageRule } from '../../../system/user-language'
import { estimateTokens } from '../../../system/util'
import { getContextWindow, truncateToBudget } from '../../model-loop/budget'
import {
  cutAttachmentsNotice,
  missingResultsNotice,
  outOfReachNotice,
  removedResourcesNotice,
  TEXT_ONLY_NOTICE,
} from '../../model-loop/resume'
import { noticeEvent, stepEvent } from '../../model-loop/step-events'
import type { StepTexts } from '../../model-loop/work'
import { namesOf } from '../bindings/removed-resources'
import { hasTools, type StepTools } from '../bindings/step-tools'
import type { RunContext } from '../context'
import { changeableFiles } from '../files/changed-documents'
import { earlierFiles, missingResults } from '../files/earlier-files'
import { isDocx, isWordFileThere } from '../files/word-files'
import { buildInstruction } from '../instruction'
import { buildStepSceneText } from '../instruction/scene-text'
import { changesText, fileOutputRuleText, STABILITY_TEXT, stepBoundaryText } from '../instruction/step-blocks'
import type { ImageDuty } from '../pictures'
import type { StepPlan } from '../plans'
import type { LiveStep } from '../records'
import { isOver, type Round } from '../round'
import { type AttachedText, attachedTexts, storeWhole } from './attached-texts'
import { readAttachments } from './attachments'
import { priorRoundsText } from './prior-rounds'
import { searchedBases } from './searched-bases'
import { wantsFile } from './text-only'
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
  const { round, step, position, plan, agent, connection } = work
  const { task, outDir, before } = round
  const window = await getContextWindow(context, connection)
  const isActing = canAct(work, tools)
  const room = inputRoom(window, isActing)
  const attachments = isActing ? round.attachments : [...round.attachments, ...(await namedTexts(round))]
  const attached = attachedTexts(context, { task, attachments }, isActing, tools.filesAside)
  const files = earlierFiles(task, before)
  const missing = task.round > 1 ? missingResults(task, before) : []
  const priorWithin = (room: number) => priorRoundsText(task, files, room, missing)
  const wholePrior = priorWithin(Number.POSITIVE_INFINITY)
  const request = (!isActing && round.options.textRequest) || round.params.message
  const userPart = (budget: number) => userPartOf(work, request, attached, budget)
  const wanted = [userPart(Number.POSITIVE_INFINITY).wanted, estimateTokens(wholePrior)]
  const built = await buildInstruction(context, {
    agent,
    modelConfig: connection,
    tools,
    input: step.input,
    before: requestsBefore(work),
    ...searchedBases(context.deps.kb, task, agent),
    budget: Math.max(4000, room - Math.min(0.6 * room, sum(wanted))),
    memory: plan.memory,
    mainFile: await mainFileFor(round, position),
    outDir,
    isConfined: duty.scriptPolicy !== null,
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

  const hasFileRules = isActing && !tools.filesAside
  const blocks = await stepBlocks(work, isActing, hasFileRules, duty)
  const fixed = estimateTokens(built.instruction) + estimateTokens(blocks.join('\n\n'))
  const [forUser = 0, forPrior = 0] = fairShares(wanted, Math.floor(Math.max(room - fixed, 0.25 * window)))
  const { text: fullUser, isCut, cut } = userPart(forUser)
  if (isActing) await storeWhole(cut)
  // The user must know what the model hasn't seen, because its answer may not say so.
  for (const omission of [...attachments.map(({ failure }) => failure), isCut ? CUT_NOTE : '']) {
    noteOnce(context, work, omission)
  }
  const lost = missing.filter(({ nowAt }) => nowAt === '').map(({ path }) => basename(path))
  if (lost.length > 0) showOnce(context, work, missingResultsNotice(lost))
  const { removed } = tools
  if (removed.length > 0) showOnce(context, work, removedResourcesNotice(removed.length, namesOf(removed)))
  if (tools.outOfReach?.length) showOnce(context, work, outOfReachNotice(tools.outOfReach))
  if (!isActing && wantsFile(task)) showOnce(context, work, TEXT_ONLY_NOTICE)
  if (cut.length > 0) showOnce(context, work, cutAttachmentsNotice(cut.map(({ name }) => name)))

  const prior = forPrior < estimateTokens(wholePrior) ? priorWithin(forPrior) : wholePrior
  const rest = [...blocks, prior, hasFileRules ? STABILITY_TEXT : ''].filter(text => text !== '').join('\n\n')
  // Its own blocks have no budget. Together with the others they must leave room for an answer.
  const left = Math.floor(0.9 * window) - estimateTokens(fullUser) - estimateTokens(rest)
  return { instruction: withLanguageRule(`${truncateToBudget(built.instruction, left)}\n\n${rest}`.trim()), fullUser }
}

/** A service that words the requests itself says in each what it is about. */
function requestsBefore({ round: { task, number, options }, position }: ModelStep): string[] {
  if (options.userWords !== undefined) return []
  return task.roundMsgs
    .slice(0, position > 0 ? number : number - 1)
    .toReversed()
    .filter(Boolean)
}

const namedTexts = (round: Round) => readAttachments(round.options.namedFiles ?? [], () => isOver(round))

const sum = (sizes: readonly number[]): number => sizes.reduce((all, size) => all + size, 0)

/** What texts may take of a window, in tokens. Functions take room too, and so do the results of calling them. */
const inputRoom = (window: number, isActing: boolean): number =>
  Math.floor(isActing ? Math.max(0.5 * window, 0.72 * window - 2500) : 0.8 * window)

/** Texts are composed anew for a smaller window. */
function noteOnce({ pushStepEvent }: RunContext, { round, step }: ModelStep, text: string): void {
  const isKnown = step.events.some(({ data }) => data?.text === text)
  if (text && !isKnown) pushStepEvent(step, round.task, stepEvent('ev/meta', { text }))
}

/** Among the model's words, where nobody misses it. */
function showOnce({ pushStepEvent }: RunContext, { round, step }: ModelStep, text: string): void {
  const isKnown = step.events.some(({ data }) => data?.chunk?.text === text)
  if (!isKnown) pushStepEvent(step, round.task, noticeEvent(text))
}

const userPartOf = (
  { round, step, position }: ModelStep,
  request: string,
  attachments: readonly AttachedText[],
  budget: number,
) =>
  composeUserPart(
    {
      request,
      cutMiddle: round.options.cutMiddle,
      previousOutput: position > 0 ? step.input : '',
      attachments,
    },
    budget,
  )

/** What is said to a step beside its agent's own instruction. */
async function stepBlocks(
  { round, step, position }: ModelStep,
  isActing: boolean,
  hasFileRules: boolean,
  duty: ImageDuty,
): Promise<string[]> {
  const { task, plans, outDir, before } = round
  const isShared = task.mode === 'workflow' || task.mode === 'multi'
  return [
    isActing || task.teamId ? '' : changesText(changeableFiles({ task, before }).map(path => basename(path))),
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
  const isAttached = task.attachments.some(attachment => samePath(attachment.path, path))
  const isMissing = mode === 'generate' && isDocx(path) && (number === 1 || !(await isWordFileThere(path)))
  return { path, isAttached, mode: isMissing && position === 0 ? ('generate' as const) : ('existing' as const) }
}
