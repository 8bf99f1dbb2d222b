/*
 * Turns task requests into calls of the run service, and the export into one of the export
 * service. Starting a task first awaits a check of its folders, and reading a task or asking about
 * it first awaits lookAt. A request without its argument either goes on with empty values or,
 * where a step is confirmed or a main file attached, fails at once.
 */
import type { StartTaskParams, TaskRecord } from '../../shared/tasks'
import type { VideoTaskPatch, VideoTaskStart } from '../../shared/tasks/media'
import type { Services } from '../services'
import type { ProgressRequest } from '../tasks/progress'

export interface Termination {
  taskId: string
  terminated: boolean
}

/**
 * Stands as the default value of a parameter, so it runs only when the argument is undefined. The
 * caller then gets this message instead of a type error from the destructuring. Since it never
 * returns, it fits a parameter of any type.
 */
function noTask(): never {
  throw new Error('任务不存在')
}

export const taskRequests = ({ run, exportService }: Pick<Services, 'run' | 'exportService'>) => ({
  async taskStart(params: StartTaskParams = { message: '' }): Promise<TaskRecord> {
    // Has to come before the start: when the folders are refused, this rejects and no task comes
    // into being.
    await run.requireFolders(params)
    return run.stored(run.startTask(params))
  },
  async taskVideoStart(params: VideoTaskStart = {}) {
    await run.requireFolders(params)
    return run.stored(run.startVideoTask(params))
  },
  // The patch goes along whole, its taskId included. Without a patch the id is empty, and the run
  // service decides what that means.
  taskVideoUpdate: (patch: VideoTaskPatch = { taskId: '' }) => run.updateVideoTask(patch.taskId, patch),
  taskStop: (taskId: string) => run.stopTask(taskId),
  taskConfirmStep: ({ taskId, action }: { taskId: string; action: string } = noTask()) =>
    run.confirmStep(taskId, action),
  taskAttachMainFile: ({ taskId, filePath }: { taskId: string; filePath: string } = noTask()) =>
    run.attachMainFile(taskId, filePath),
  taskList: () => run.listTasks(),
  async taskGet(taskId: string) {
    // Awaited first, so that getTask reads the record after lookAt has finished with it.
    await run.lookAt(taskId)
    return run.getTask(taskId)
  },
  taskDelete: (taskId: string) => run.deleteTask(taskId),
  async taskAsk(asked: ProgressRequest = {}) {
    await run.lookAt(asked.taskId)
    return run.askTask(asked)
  },
  taskAskStop: (askId: string) => run.askStop(askId),
  exportDocx: (taskId: string) => exportService.exportTask(taskId),

  /** Takes one record or two values. */
  taskSetTerminate: (task: string | Termination = '', terminated = false) =>
    typeof task === 'string' ? run.setTerminate(task, terminated) : run.setTerminate(task.taskId, task.terminated),
})
