/** Tasks that run side by side may write into the same files. The user is warned, and decides. */
import type { TaskRecord } from '../../../shared/tasks'
import { html, shortened, state, toast, verbatim } from '../../common'
import { isUnderWay, requestOf, runningTaskIds } from './running'

const WARNING_MS = 12_000

/** New tasks have folders of their own. Continued ones may share theirs, and a document can be chosen for several. */
export function warnOfClashes({ id, mainFile, projectDir }: TaskRecord): void {
  const others = othersAtWork(id)
  const sameFile = mainFile && others.find(other => isSame(mainFile.path, other.mainFilePath))
  const sameFolder = others.find(other => isSame(projectDir, other.projectDir))
  if (sameFile) {
    toast(
      html`⚠️ 提醒：另一个正在运行的任务（${requestStart(sameFile)}）也使用主载体文件「${verbatim(mainFile.name)}」——并行执行可能互相覆盖。建议先等它结束，或改用另一个文件；如需继续，本任务会照常并行执行。`,
      'warn',
      WARNING_MS,
    )
  } else if (sameFolder) {
    toast(
      html`⚠️ 提醒：另一个正在运行的任务（${requestStart(sameFolder)}）使用同一个输出目录——两个任务会往同一文件夹写文件，可能互相影响。建议为其中一个换一个项目/目录；继续执行也可以，软件只会把本任务产出的文件记入本任务。`,
      'warn',
      WARNING_MS,
    )
  }
}

interface Workplace {
  id: string
  projectDir?: string
  mainFilePath?: string
}

/** What this window has begun may not be listed yet; of all others, only the list says where they write. */
function othersAtWork(id: string): Workplace[] {
  const listed = state.tasks.filter(task => isUnderWay(task.id))
  const ids = new Set([...runningTaskIds(), ...listed.map(task => task.id)])
  ids.delete(id)
  return [...ids].map(other => {
    const task = listed.find(task => task.id === other)
    const live = state.tasksLive[other]
    return {
      id: other,
      projectDir: live?.projectDir || task?.projectDir,
      mainFilePath: live?.mainFilePath || task?.mainFilePath,
    }
  })
}

const requestStart = ({ id }: Workplace) => verbatim(shortened(requestOf(id), 20))

const isSame = (one = '', other = ''): boolean => one !== '' && pathKey(one) === pathKey(other)
const pathKey = (path: string) => path.replace(/(?<![\\/])[\\/]+$/, '').toLowerCase()
