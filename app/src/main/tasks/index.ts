/**
 * The task runner. A request becomes a task with steps, which run one after another while any number of tasks run side
 * by side; whatever happens, what was done by then is kept.
 *
 * `plans.ts` turns a request into steps, `plan-checks.ts` says whether these can be carried out, `starting.ts` makes a
 * record of it, and `step-loop.ts` runs one round. The work lies in folders, and each imports only those on the lines
 * below its own:
 *
 * ```
 * steps/                       have a model work, called by the platform or in a session of an outside agent backend
 * texts/                       what that model gets, within its window: instruction, request, attachments, earlier rounds
 * instruction/                 who it is, what it can use, and which rules bind it
 * main-document/               what several steps do with one document
 * pictures/                    how it gets its pictures
 * local-commands/ bindings/    scripts that take the place of a model; tools, services and skills, here or gone
 * files/ store/                what rounds find, make and may write over; the tasks' records on the disk
 * ```
 *
 * `progress/` and `export/` only read a task. The files beside this one are for all of them: the records, what has
 * happened in a step (`events.ts`, `step-notes.ts`), and what can't be undone (`outside-calls.ts`). Other services follow
 * tasks through `task-events.ts`.
 *
 * A task that is continued gets another round on the same record. The user may do so while the loop of a stopped round
 * is still ending: the new one waits for it (`running-rounds.ts`), and a loop whose round is no longer the task's
 * changes neither status nor result (`round.ts`). A chain that has failed goes on where `resume-point.ts` says, and an
 * answer that broke off from its last word (`unfinished-steps.ts`).
 *
 * A task with a main document waits for the user after each step, and after a single agent where there is a change to take
 * back; it is saved first, because the wait may outlast the application. Models never write the Word file of a new
 * document: they write Markdown, and `documents/` renders it. Whatever is bold or coloured by itself may be a mark of the
 * user's, so our own formatting goes into styles. Steps that collect or insert pictures are judged by the disk, not by
 * their words.
 */

import type { McpToolListing } from '../../shared/connections/external'
import { listOf } from '../../shared/json'
import type { AttachAnswer, StartTaskParams, TaskDetail, TaskEvent, TaskSummary } from '../../shared/tasks'
import type { VideoTaskPatch, VideoTaskStart } from '../../shared/tasks/media'
import { requireAnswer } from '../../system/silent-disks'
import { trimmed, tryEnsureDir } from '../../system/util'
import { killActiveScripts } from '../model-loop/built-in/child-processes'
import { CANCELLED_MESSAGE } from '../model-loop/cancelled'
import { withArrivedSkills } from './bindings/missing-skills'
import { interrupt, STOPPED_BY_USER } from './cancellation'
import { createRunContext, type RunContext } from './context'
import type { RunDependencies } from './dependencies'
import { settleLeftFiles } from './files/left-files'
import { findWork, movedProjectNote } from './files/moved-work'
import { requireOutputFolder } from './files/output-folders'
import { writtenText } from './files/written-texts'
import { attachMainFile } from './main-document/hand-back'
import { listMcpTools } from './mcp-listing'
import { continueMediaTask, createMediaTask, mediaStepStart, patchMediaTask } from './media-tasks'
import { outsideCallsText } from './outside-calls'
import { refuseUnfit, warningsOn } from './plan-checks'
import { connectionOf, resolvePlans } from './plans'
import { ProgressQuestions, type ProgressRequest, refuseQuestion } from './progress'
import { buildProgressContext } from './progress/snapshot'
import { isUnfinished, type LiveTask } from './records'
import type { StartOptions } from './round'
import { RunningRounds } from './running-rounds'
import { continueTask, createTask, noteOrigin, refuseContinuation } from './starting'
import { BackendSteps } from './steps/backend-steps'
import { TaskStores } from './store'
import type { TaskStore } from './store/task-store'
import { findSilentPlaces, taskDetail, taskSummary } from './task-views'
import { sumUp } from './totals'
import { endUnfinished } from './unfinished-steps'

export interface Answer {
  ok: boolean
  message?: string
}

export class RunService {
  private readonly _context: RunContext
  private readonly _backendSteps: BackendSteps
  private readonly _questions: ProgressQuestions
  private readonly _stores: TaskStores
  private readonly _rounds: RunningRounds

  constructor(private readonly _deps: RunDependencies) {
    const context = createRunContext(_deps)
    this._context = context
    this._stores = new TaskStores(
      { ..._deps, log: context.log, isRunning: id => context.runningTaskIds.has(id) },
      store => {
        for (const task of store.tasks) {
          void settleLeftFiles(context, task).then(isSettled => isSettled && store.saveSoon(task))
        }
      },
    )
    _deps.tools.mcpInvoke = (...call) => this._context.mcpClients.call(...call)
    this._backendSteps = new BackendSteps(this._context)
    this._questions = new ProgressQuestions(_deps)
    this._rounds = new RunningRounds({
      context: this._context,
      backendSteps: this._backendSteps,
      saveSoon: task => this._stores.of(task).saveSoon(task),
      saveNow: task => this._save(task),
    })
  }

  /** The current scope's tasks, oldest first. */
  get tasks(): readonly LiveTask[] {
    return this._store.tasks
  }

  /** Whether the disks answer that `startTask` looks at: it can't wait for them beside everything else. */
  async requireFolders({
    continueTaskId,
    outDir,
    attachments,
    mainFile,
    movedTo,
  }: Partial<StartTaskParams>): Promise<void> {
    const named = [this._store.find(continueTaskId ?? '')?.projectDir, outDir, mainFile?.path, movedTo]
    const paths = [...named, ...listOf(attachments).map(({ path }) => path)]
    await Promise.all([requireOutputFolder(this._deps), requireAnswer(...paths)])
  }

  /** Answers the live record at once; the steps run on by themselves. */
  startTask(wanted: StartTaskParams, options: StartOptions = {}): LiveTask {
    const store = this._store
    const params = { ...wanted, message: trimmed(wanted.message) }
    if (!params.message) throw new Error('请输入任务内容')
    const plans = withArrivedSkills(this._deps, resolvePlans(this._deps, params))
    refuseUnfit(this._deps, plans, options.managerName)
    const warnings = warningsOn(this._deps, plans, params)
    const earlier = params.continueTaskId ? store.find(params.continueTaskId) : null
    const knownMainFile = earlier?.mainFile
    const task =
      earlier === null ? this._create(store, params, options) : this._continue(store, earlier, params, options)
    noteOrigin(task, params, options)
    task.modelIds = plans.flatMap(plan => connectionOf(this._deps, plan)?.id ?? [])
    store.saveSoon(task)
    tryEnsureDir(task.projectDir)
    for (const message of warnings) this._deps.emit('warning', { message })
    if (task.mainFile && !knownMainFile) this._emit(task, { mainFileInfo: { ...task.mainFile } })
    this._rounds.start({ task, number: task.round, params, options, plans })
    return task
  }

  /** For a task that the page is about to show as taken: no kill loses it from here on. */
  stored<Task extends Pick<LiveTask, 'id'>>(task: Task): Task {
    this._store.trySave(this._find(task.id))
    return task
  }

  /** Registers a run that the page drives. */
  startVideoTask(params: VideoTaskStart): LiveTask & { stepIndex: number } {
    const store = this._store
    const message = movedProjectNote(this._deps)
    let task = store.find(params.continueTaskId ?? '')
    if (task?.mode === 'video' && !this._rounds.has(task.id)) {
      store.loadDetail(task)
      findWork(task, params)
      continueMediaTask(task, params)
    } else {
      task = createMediaTask(this._deps, params, store.scope)
      store.tasks.push(task)
    }
    tryEnsureDir(task.projectDir)
    if (message) this._deps.emit('warning', { message })
    void store.saveNow(task)
    this._emit(task, mediaStepStart(task, params))
    return { ...task, stepIndex: task.steps.length - 1 }
  }

  updateVideoTask(id: string, patch: VideoTaskPatch): TaskDetail {
    const task = this._find(id)
    this._store.loadDetail(task)
    const news = patchMediaTask(task, patch)
    // How it has ended, and where the result that the vendor charges for is to be had, must outlast a kill.
    if (patch.status || patch.output) this._store.trySave(task)
    else this._store.saveSoon(task)
    for (const event of news) this._emit(task, event)
    return taskDetail(task)
  }

  async stopTask(id: string): Promise<Answer> {
    const task = this._stores.find(id)
    if (task?.status !== 'running') return { ok: false, message: '任务不在运行中' }
    if (this._context.confirmations.answer(id, 'stop')) return { ok: true }
    const { round } = task
    const running = interrupt(this._context, task)
    void this._save(task)
    this._emit(task, { taskStopping: true })
    for (const { sessionId } of running) if (sessionId) await this._backendSteps.cancel(sessionId)
    // The loop may have ended by now, and the user may have continued the task.
    if (task.round !== round) return { ok: true }

    for (const step of running.filter(({ status }) => status === 'running')) {
      endUnfinished(step, 'stopped', step.localExec ? STOPPED_BY_USER : CANCELLED_MESSAGE)
    }
    Object.assign(task, { status: 'stopped', error: STOPPED_BY_USER, endedAt: Date.now() })
    // In one go with its telling: whoever continues the task must have heard of this end first.
    this._stores.of(task).trySave(task)
    this._emit(task, { taskEnd: { status: 'stopped', error: STOPPED_BY_USER } })
    return { ok: true }
  }

  confirmStep(id: string, action: string): Answer {
    const wasWaiting = this._context.confirmations.answer(id, action === 'stop' ? 'stop' : 'continue')
    return wasWaiting ? { ok: true } : { ok: false, message: '该任务当前不在等待确认状态' }
  }

  /** While the task waits for a confirmation, and it goes on waiting. */
  async attachMainFile(id: string, filePath: string): Promise<AttachAnswer> {
    const task = this._store.find(id)
    if (!task) return { ok: false, message: '任务不存在或已结束' }
    return attachMainFile(this._context, task, filePath, () => this._save(task))
  }

  listTasks(): TaskSummary[] {
    const { confirmations } = this._context
    const tasks = this._store.all.map(task => ({
      ...taskSummary(task),
      awaitedCheck: confirmations.checkOf(task.id),
      ...(task.status === 'running' && { projectDir: task.projectDir, mainFilePath: task.mainFile?.path }),
    }))
    return tasks.reverse().sort((one, other) => other.createdAt - one.createdAt)
  }

  /** Finds out which disks of its files don't answer. To be waited for before somebody opens the task or asks about it. */
  async lookAt(id = ''): Promise<void> {
    const task = this._store.find(id)
    if (!task) return
    this._store.loadDetail(task)
    await findSilentPlaces(task)
  }

  getTask(id: string): TaskDetail {
    const task = this._find(id)
    this._store.loadDetail(task)
    return taskDetail(task)
  }

  /** The text that a task's answers have come to with that step. Its model is asked once, and what it says is kept. */
  async writtenText(id: string, index: number): Promise<string> {
    const task = this._find(id)
    this._store.loadDetail(task)
    const step = task.steps.find(each => each.index === index)
    const text = step ? await writtenText(this._context, task, step) : ''
    sumUp(task)
    this._stores.of(task).saveSoon(task)
    return text
  }

  /** What tasks have done that can't be undone, for whoever goes on with their work. `room` is in tokens. */
  outsideCalls(isMeant: (task: LiveTask) => boolean, room: number): string {
    const tasks = this._store.all.filter(isMeant)
    for (const task of tasks) this._store.loadDetail(task)
    return outsideCallsText(
      tasks.flatMap(task => [task, ...task.steps]),
      room,
    )
  }

  deleteTask(id: string): Answer {
    const task = this._store.find(id)
    if (!task) return { ok: false, message: '任务不存在' }
    if (isUnfinished(task)) return { ok: false, message: '任务运行中，无法删除（请先停止）' }
    this._store.remove([task])
    return { ok: true }
  }

  async resetTasks(): Promise<Answer> {
    const store = this._store
    await Promise.all(store.tasks.filter(isUnfinished).map(({ id }) => this.stopTask(id)))
    store.remove(store.all)
    return { ok: true }
  }

  setTerminate(id: string, terminated: boolean): { id: string; terminated: boolean } {
    const task = this._find(id)
    if (isUnfinished(task)) throw new Error('任务正在执行中，结束后才能设置「终止」')
    task.terminated = Boolean(terminated)
    this._store.save(task)
    return { id, terminated: task.terminated }
  }

  /** The answer comes in events. */
  askTask({ taskId = '', question: given, otherVendor = false }: ProgressRequest): { ok: true; askId: string } {
    const question = trimmed(given)
    refuseQuestion(question)
    const task = this._store.find(taskId)
    if (!task) throw new Error('任务不存在（可能已被删除）')
    this._store.loadDetail(task)
    return { ok: true, askId: this._questions.ask(task, question, this.buildProgressContext(task), otherVendor) }
  }

  /** Ends an answer, never its task. */
  askStop(askId: string): Answer {
    return this._questions.stop(askId) ? { ok: true } : { ok: false, message: '该问答已结束' }
  }

  buildProgressContext(task: LiveTask): string {
    const awaitsConfirmation = this._context.confirmations.checkOf(task.id) !== undefined
    return buildProgressContext(task, awaitsConfirmation, isUnfinished(task) ? this._rounds.waitingIn(task) : [])
  }

  mergeFromGuest(): boolean {
    return this._stores.mergeFromGuest()
  }

  /** The backend has ended. Nobody else would tell the steps that wait for it. */
  endBackendSteps(): void {
    this._backendSteps.loseAll()
  }

  /** Saves what is still waiting for it, and answers whether all is on the disk. */
  flushSave(): boolean {
    return this._stores.flush()
  }

  saveAtQuit(): void {
    this._stores.saveAtQuit()
  }

  listMcpTools(pluginId: string): Promise<McpToolListing> {
    return listMcpTools(this._context, pluginId)
  }

  compareMcpTools(pluginId: string, names: readonly string[]): Promise<void> {
    return this._context.mcpClients.compare(pluginId, names)
  }

  closeMcp(pluginId: string): Promise<void> {
    return this._context.mcpClients.close(pluginId)
  }

  disposeMcp(): Promise<void> {
    return this._context.mcpClients.dispose()
  }

  /** Ends what tasks have started. Their loops go on for as long as the process does, and must start nothing more. */
  async dispose(): Promise<void> {
    this._context.isEnding = true
    for (const task of this._stores.close()) {
      if (this._context.runningTaskIds.has(task.id)) interrupt(this._context, task)
    }
    killActiveScripts(this._context)
    await Promise.all([this._backendSteps.dispose(), this._questions.dispose()])
  }

  private _create(store: TaskStore, params: StartTaskParams, options: StartOptions): LiveTask {
    const task = createTask(this._deps, params, store.scope, options)
    store.tasks.push(task)
    return task
  }

  private _continue(
    store: TaskStore,
    task: LiveTask | undefined,
    params: StartTaskParams,
    options: StartOptions,
  ): LiveTask {
    refuseContinuation(task)
    store.loadDetail(task)
    continueTask(this._deps, task, params, options)
    return task
  }

  private _find(id: string): LiveTask {
    const task = this._store.find(id)
    if (!task) throw new Error('任务不存在')
    return task
  }

  private _save(task: LiveTask): Promise<void> {
    return this._stores.of(task).saveNow(task)
  }

  private _emit(task: LiveTask, event: Omit<TaskEvent, 'taskId'>): void {
    this._deps.emit('task', { taskId: task.id, ...event })
  }

  private get _store(): TaskStore {
    return this._stores.current
  }
}
