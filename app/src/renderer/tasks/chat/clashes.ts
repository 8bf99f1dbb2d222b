/** Tasks that run side by side may write into the same files. The user is warned, and decides. */
import type { StartTaskParams } from '../../../shared/tasks'
import { currentProjectDir, html, shortened, state, toast, verbatim } from '../../common'
import type { TaskLiveModel } from '../records'
import { requestOf, runningTaskIds } from './running'

const WARNING_MS = 12_000

export function warnOfClashes(mainFile: StartTaskParams['mainFile']): void {
  const others = runningTaskIds().flatMap(id => state.tasksLive[id] ?? [])
  const sameFile = mainFile && others.find(other => isSameDocument(mainFile, other))
  if (sameFile) {
    const name = verbatim(mainFile.name ?? '')
    toast(
      html`⚠️ 提醒：另一个正在运行的任务（${requestStart(sameFile)}）也使用主载体文件「${name}」——并行执行可能互相覆盖。建议先等它结束，或改用另一个文件；如需继续，本任务会照常并行执行。`,
      'warn',
      WARNING_MS,
    )
  }
  const folder = folderKey(currentProjectDir())
  const sameFolder = folder && others.find(({ projectDir }) => folderKey(projectDir) === folder)
  if (sameFolder) {
    toast(
      html`⚠️ 提醒：另一个正在运行的任务（${requestStart(sameFolder)}）使用同一个输出目录——两个任务会往同一文件夹写文件，可能互相影响。建议为其中一个换一个项目/目录；继续执行也可以，软件只会把本任务产出的文件记入本任务。`,
      'warn',
      WARNING_MS,
    )
  }
}

const requestStart = ({ id }: TaskLiveModel) => verbatim(shortened(requestOf(id), 20))

const isSameDocument = (
  { mode, name, path }: NonNullable<StartTaskParams['mainFile']>,
  { mainFileName, mainFilePath }: TaskLiveModel,
): boolean => (mode === 'existing' && !!path && path === mainFilePath) || (!!name && name === mainFileName)

const folderKey = (folder: string) => folder.replace(/[\\/]+$/, '').toLowerCase()
