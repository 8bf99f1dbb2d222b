/**
 * One round of a task, from its first step to its end. A step that fails or is stopped ends the round; what it has done
 * by then is kept.
 */

import { basename } from 'node:path'
import type { AgentRecord } from '../../shared/agents'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { fileFingerprint, isSameVersion } from '../../system/file-version'
import { samePath } from '../../system/paths'
import { requireAnswer } from '../../system/silent-disks'
import { ownTurn } from '../../system/turns'
import { errorText } from '../../system/util'
import { cleanupHeadlessWord, killActiveScripts } from '../model-loop/built-in/child-processes'
import { CANCELLED_MESSAGE, CancelledError } from '../model-loop/cancelled'
import { probeServices } from './bindings/http-probe'
import { isCancelledStepError, STOPPED_BY_USER } from './cancellation'
import type { RunContext } from './context'
import { toolEventsOf } from './events'
import { workInSaves } from './files/changed-documents'
import { earlierFiles, isResultFile } from './files/earlier-files'
import { guardedFilesNotes } from './files/guarded-files'
import { KeptFiles } from './files/kept-files'
import { settleLeftFiles } from './files/left-files'
import { taskWorkDir } from './files/output-folders'
import { workplaceOf } from './files/placing'
import { changedFiles, snapshotDir } from './files/round-artifacts'
import { reportStrayMedia } from './files/round-deliverables'
import { findMade, lastMadeOf, newestOf, oldOriginals, originOf, takeAttachments } from './files/versions'
import { asideOf, isLessWanted } from './files/what-is-meant'
import { runLocalCommand } from './local-commands'
import { checkMainFileAfterStep } from './main-document'
import { unansweredCallsNotes } from './outside-calls'
import { missingModelText } from './plan-checks'
import { connectionOf, type StepPlan } from './plans'
import type { LiveStep, LiveTask } from './records'
import { resumePoint } from './resume-point'
import { isCurrent, isOver, type Round, wishOf } from './round'
import { addNotes, answerOf } from './step-notes'
import type { BackendSteps } from './steps/backend-steps'
import { runModelStep } from './steps/model-step'
import { removeWholeTexts } from './texts/attached-texts'
import type { ModelStep } from './texts/step-texts'
import { noTokens, sumUp } from './totals'
import { endUnfinished } from './unfinished-steps'

/** However long a step takes, no more than this much of it is lost when the application is killed. */
const HEARTBEAT_MS = 30_000

export interface Runner {
  context: RunContext
  backendSteps: Pick<BackendSteps, 'callable' | 'run'>
  /**
   * Doesn't tell when the record is stored. Where the next action depends on that, saveNow is
   * awaited instead.
   */
  saveSoon(task: LiveTask): void
  saveNow(task: LiveTask): Promise<void>
}

/**
 * What is known of a round before prepareRound adds its folder, the snapshot and the kept files.
 * The task is one object shared by all its rounds, so the number is what tells an old round from
 * the current one.
 */
export type RoundRequest = Pick<Round, 'task' | 'number' | 'params' | 'options' | 'plans'>

/**
 * Errors of the preparation and of the steps end here as the task's status, and endRound runs in
 * every case, also for a round that was over before it began.
 */
export async function runRound(runner: Runner, request: RoundRequest): Promise<void> {
  try {
    // It may have been stopped while the round before it was still ending.
    if (!isOver(request)) await runToEnd(runner, await prepareRound(runner, request))
  } catch (error) {
    // A round that is over keeps the status it has, so a late error can't turn a stop into a
    // failure.
    if (!isOver(request)) Object.assign(request.task, { status: 'failed', error: errorText(error) })
  }
  await endRound(runner, request)
}

/**
 * The closing work runs after a throw as well, and the error goes on to runRound only after that.
 * Should the closing work throw itself, its error takes the place of the first.
 */
async function runToEnd(runner: Runner, round: Round): Promise<void> {
  try {
    if (!(await runLocalCommand(runner, round))) await runSteps(runner, round)
  } finally {
    // When the context is ending, the steps keep their lists of kept files, which the next start
    // needs to find them.
    if (!runner.context.isEnding) await endKeeping(round)
    await removeWholeTexts(runner.context, round)
    await recordArtifacts(runner.context, round)
    await reportStrayMedia(runner.context, round)
  }
}

/**
 * An error in here fails the round before it has a step. The order matters: the project folder has
 * to answer before it is read, and files left from earlier are settled before the snapshot, so
 * that this isn't taken for work of the new round.
 */
async function prepareRound({ context, saveNow }: Runner, request: RoundRequest): Promise<Round> {
  const { task, plans } = request
  await ownTurn()
  await probeServices(context, task.id, plans)
  await requireAnswer(task.projectDir)
  const outDir = taskWorkDir(context.deps, task)
  await settleLeftFiles(context, task)
  // Stays the same for the whole round: followVersions and recordArtifacts both compare the folder
  // with this state.
  const before = await snapshotDir(outDir)
  // The list goes to the newest step, so the callback must not run before runStep has pushed one;
  // in a continued task it would otherwise land on a step of an earlier round. The promise it
  // returns lets its caller wait until the list is stored.
  const kept = new KeptFiles(outDir, [], files => {
    task.steps.at(-1)!._keptFiles = files
    return saveNow(task)
  })
  await takeAttachments(task, earlierFiles(task, before))
  followMainFile(context, task)
  return { ...request, attachments: [], outDir, before, kept, startedAt: Date.now() }
}

/**
 * Runs the plans one after the other, each on the output of the one before. With three plans and a
 * resume point at position 1, plan 0 is skipped and plan 1 starts with the input that the resume
 * point gives.
 */
async function runSteps(runner: Runner, round: Round): Promise<void> {
  const begin = await resumePoint(round)
  let { input } = begin
  for (const [position, plan] of round.plans.entries()) {
    if (position < begin.position) continue
    // Read anew for each step, since followVersions may have put another file in its place.
    const { mainFile } = round.task
    const before = mainFile && (await fileFingerprint(mainFile.path))
    // The fingerprint takes time in which the user may have stopped the task; no further step is
    // begun then.
    if (isOver(round)) return
    const step = await runStep(runner, round, { position, plan, input, before })
    if (step.status !== 'done') return
    if (before && !step._neededNoModel) {
      // An error of the check doesn't reach runRound. The step has been told as done by now, so
      // failStep marks it and sends a second end for the same index.
      await checkMainFileAfterStep(runner, round, step, before).catch(error =>
        failStep(runner.context, round, step, error),
      )
    }
    input = step.output
  }
}

/** Whatever was made of a document is what the next step and round go on with. */
async function followVersions(context: RunContext, { task, outDir, before }: Round, step: LiveStep): Promise<void> {
  // A team's members work side by side in one folder, and their tasks are no one's conversation.
  if (task.teamId) return
  const files = [...(await snapshotDir(outDir))]
  // New or changed since the round began, not since the last step, so files of earlier steps in
  // this round are among them again.
  const made = files.filter(([key, file]) => !isSameVersion(before.get(key), file) && isResultFile(file.path))
  await findMade(
    task,
    made.map(([, { path }]) => path),
  )
  addNotes(step, ...(await oldOriginals(task, step)))
  followMainFile(context, task)
}

/**
 * Moves the task's main document on to the version that work should continue with, and tells the
 * window only when the path really changes.
 */
function followMainFile({ deps }: RunContext, task: LiveTask): void {
  const { mainFile, attachments } = task
  if (!mainFile) return
  const origin = originOf(task, mainFile.path)
  // One that somebody has chosen for all steps stays the same document, whatever else is made of it.
  const isAttached = mainFile.mode === 'existing' && attachments.some(file => samePath(file.path, origin))
  // An attached document follows the versions made of itself, while a generated one gives way to
  // the newest. The origin is what is compared with the attachments, so this still holds after the
  // path has moved on.
  const path = (isAttached ? lastMadeOf : newestOf)(task, mainFile.path)
  if (samePath(path, mainFile.path)) return
  task.mainFile = { mode: 'existing', name: basename(path), path }
  // The event gets a copy, so its receiver doesn't share the task's own object.
  deps.emit('task', { taskId: task.id, mainFileInfo: { ...task.mainFile } })
}

interface Begun extends Pick<ModelStep, 'position' | 'plan' | 'before'> {
  input: string
}

/**
 * A failure of the model is recorded in the step, not thrown, so the caller has to look at the
 * status of what comes back.
 */
async function runStep(runner: Runner, round: Round, { position, plan, input, before }: Begun): Promise<LiveStep> {
  const { context, saveSoon } = runner
  const { task } = round
  const { agents, emit } = context.deps
  const agent = plan.agentId ? agents.get(plan.agentId) : null
  const connection = connectionOf(context.deps, plan)
  // Thrown before a step exists, so the round fails without one. A plan that names no model goes
  // on with a null connection.
  if (plan.modelConfigId && !connection) throw new Error(missingModelText(plan, round.options.managerName))
  const step = newStep(round, position, plan, agent, connection, input)
  task.steps.push(step)
  saveSoon(task)
  const { agentName, modelLabel } = step
  const stepStart = { agentName, modelLabel, round: round.number, localIndex: position + 1 }
  // stepIndex counts through the whole task, localIndex from 1 within the round. The first step of
  // round 2, after two steps in round 1, has index 2 and local index 1.
  emit('task', { taskId: task.id, stepIndex: step.index, stepStart })

  // The timer is unreferenced, so it doesn't keep the process alive by itself.
  const heartbeat = setInterval(saveSoon, HEARTBEAT_MS, task).unref()
  // Turns every outcome into a value. A model step that returns normally after the user cancelled
  // it still counts as cancelled, and a rejection with null or undefined gets an error of its own,
  // or it would pass for success below.
  const failure = await runModelStep(runner, { round, step, position, plan, agent, connection, before }).then(
    () => (step._cancelledByUser ? new CancelledError() : undefined),
    (error: unknown) => error ?? new Error('未知错误'),
  )
  clearInterval(heartbeat)
  // Before the files are settled, so that a script left running doesn't go on writing while they
  // are compared.
  killActiveScripts(context, task.id)
  if (step._insertsPictures) cleanupHeadlessWord(context, task.id)
  // The status has to be set before settleFiles, which reads it to decide whether a change was
  // meant. The end is told last, when the notes have been added.
  if (failure) markFailed(round, step, failure)
  else Object.assign(step, { status: 'done', endedAt: Date.now() })
  await settleFiles(context, round, step, connection)
  await followVersions(context, round, step)
  tellEnd(context, round, step)
  saveSoon(task)
  return step
}

async function endKeeping({ kept, task, number }: Round): Promise<void> {
  // Only after this is it known which files are stuck. The lists of this round's steps are
  // cleared, and those of earlier rounds stay.
  await kept.end()
  const steps = task.steps.filter(({ round }) => round === number)
  for (const step of steps) delete step._keptFiles
  // The next round tries again.
  if (kept.stuck.length > 0) Object.assign(steps.at(-1)!, { _keptFiles: kept.stuck })
}

/** Whatever becomes of this, the step has ended as it has. */
async function settleFiles(
  context: RunContext,
  round: Round,
  step: LiveStep,
  connection: ModelConfig | null,
): Promise<void> {
  if (context.isEnding) return
  const { kept, task } = round
  const isForeign = toolEventsOf(step).some(({ data }) => data?.changedByOthers)
  // Set only if a tool event reports a change by others and the task has a main document.
  const foreign = (isForeign && task.mainFile?.path) || ''
  if (foreign) {
    const theirs = (await kept.theirsOfStep()).join('、')
    addNotes(step, { kind: 'changed-by-others', path: foreign, before: kept.copyOf(foreign), theirs })
  }
  // A failed write doesn't fail the step: it becomes a note that names the files and the reason.
  const savedNotes = await workInSaves(workplaceOf(context, round), step).catch(error => {
    context.log(`[run] 文档改动未能写入：${errorText(error)}`)
    return [{ kind: 'not-written' as const, paths: step.savedFiles ?? [], reason: errorText(error) }]
  })
  addNotes(step, ...savedNotes)
  const wish = wishOf(round)
  const asked = { context, place: { wish }, step, connection }
  // Whoever has no tools has named each change, or was asked about it already.
  const isMeant = async () =>
    step.status === 'done' && (step.isTextOnly === true || (await isLessWanted(asideOf(asked), answerOf(step))))
  // After a single agent the user may take its change back.
  const isLooked = round.plans.length === 1 && step.status === 'done' && task.mainFile !== null
  // isMeant is passed as a function, so the question is put only if settle calls it. A step that
  // isn't done answers no without asking, and a text-only step answers yes. If settling fails,
  // that is logged and adds no notes.
  const notes = await kept.settle(step, { foreign, wish, isLooked, isLessWanted: isMeant }).catch(error => {
    context.log(`[run] 改动前备份整理失败：${errorText(error)}`)
    return []
  })
  // They are the next step's. Should the application be killed before it, the next start removes them.
  step._keptFiles = kept.files
  addNotes(step, ...notes, ...(await guardedFilesNotes(step)), ...unansweredCallsNotes(step))
}

function newStep(
  { task, number }: Round,
  position: number,
  plan: StepPlan,
  agent: AgentRecord | null,
  connection: ModelConfig | null,
  input: string,
): LiveStep {
  // The memory is taken out, so it isn't stored with each step. The fields after the spread win
  // over those of the plan.
  const { memory, ...bindings } = plan
  return {
    ...bindings,
    index: task.steps.length,
    round: number,
    position,
    agentName: agent?.name || plan.agentName,
    modelConfigId: connection?.id ?? null,
    modelLabel: connection ? `${connection.name}（${connection.model}）` : '默认模型',
    sessionId: null,
    input,
    output: '',
    notes: [],
    error: '',
    status: 'running',
    events: [],
    tokens: noTokens(),
    kbHits: [],
    startedAt: Date.now(),
    endedAt: null,
  }
}

/**
 * For a step whose end runStep has told already.
 */
function failStep(context: RunContext, round: Round, step: LiveStep, error: unknown): void {
  markFailed(round, step, error)
  tellEnd(context, round, step)
}

/**
 * A stopped step gets the fixed text for cancelling, a failed one the text of its error. The task
 * takes over the same status, but only while this round is the current one, so an old round can't
 * end a newer one.
 */
function markFailed(round: Round, step: LiveStep, error: unknown): void {
  const status = isCancelledStepError(error, step) ? 'stopped' : 'failed'
  const message = status === 'stopped' ? CANCELLED_MESSAGE : errorText(error)
  endUnfinished(step, status, message)
  if (isCurrent(round)) Object.assign(round.task, { status, error: message, endedAt: step.endedAt })
}

function tellEnd({ deps }: RunContext, { task }: Round, { index, status, output, error }: LiveStep): void {
  if (status === 'running') return
  const stepEnd = status === 'done' ? { status, output } : { status, error }
  deps.emit('task', { taskId: task.id, stepIndex: index, stepEnd })
}

async function recordArtifacts({ dirClaims }: RunContext, round: Round): Promise<void> {
  const { task, outDir, before, startedAt } = round
  // The list may be shorter than the total. With 120 changed files of which 100 are listed, the
  // count of unlisted files grows by 20, and it adds up over the rounds.
  const { files, total } = await changedFiles(dirClaims, outDir, before, { taskId: task.id, roundStartMs: startedAt })
  // Also when there are none: a round that was killed has no entry.
  task.artifactsByRound = { ...task.artifactsByRound, [round.number]: files }
  if (total > files.length) task.unlistedFiles = (task.unlistedFiles ?? 0) + total - files.length
}

/** Settles the task, unless the user has continued it by now. Stored first: no kill takes back an end that was told. */
async function endRound({ context, saveNow }: Runner, request: RoundRequest): Promise<void> {
  const { task } = request
  if (!isCurrent(request)) return
  sumUp(task)
  // A running task is stored as still running, with the number of the round it has completed. A
  // failed or stopped one gets its end time anew, now that the closing work is over.
  if (task.status === 'running') task._completedRound = request.number
  else task.endedAt = Date.now()
  await saveNow(task)

  // Checked again, because the user may have continued the task during the save. A stop in that
  // time shows as stopping and becomes stopped below, not done. RunningRounds saves the final
  // status once this returns.
  if (!isCurrent(request)) return
  if (task.status === 'running') task.status = 'done'
  if (task.status === 'stopping') Object.assign(task, { status: 'stopped', error: STOPPED_BY_USER })
  task.endedAt ??= Date.now()
  const { id, status, error } = task
  context.deps.emit('task', { taskId: id, taskEnd: { status, error } })
}
