/** Somebody ends the application while it works: what that would stop, and whether it may. */
import { isActive } from '../../shared/teams'
import type { MessageBox } from '../../shell/contract'
import type { Log } from '../../system/common'
import { errorText } from '../../system/util'
import type { Services } from '../services'
import { isUnfinished } from '../tasks/records'

type Working = Pick<Services, 'run' | 'teams' | 'flows' | 'skillDev' | 'tavrinExtract'>

/** A line for each kind of work that is under way. */
function runningWork({ run, teams, flows, skillDev, tavrinExtract }: Working): string[] {
  const counts = {
    // A generation of pictures or videos is a task too. Those of a team are its round's.
    正在执行的任务: run.tasks.filter(task => isUnfinished(task) && !task.teamId).length,
    正在执行的团队任务: [...teams.context.rounds.values()].filter(isActive).length,
    正在执行的工具编排: flows.running().length,
    正在开发的技能: skillDev.list().filter(({ status }) => status === 'running').length,
    正在进行的三元组抽取: Number(tavrinExtract.status().running),
  }
  return Object.entries(counts).flatMap(([what, count]) => (count > 0 ? `${what}：${count}` : []))
}

const boxFor = (work: string[]): MessageBox => ({
  kind: 'warning',
  title: '还有工作没有完成',
  message: '现在退出会结束正在执行的工作',
  detail: `${work.join('\n')}\n已完成的部分会保留，下次启动后可以继续。`,
  buttons: ['继续执行', '结束并退出'],
  defaultButton: 0,
  cancelButton: 0,
})

/** Without anybody who could answer, the application ends as it was told to. */
export async function mayEnd(
  services: Working,
  ask: (box: MessageBox) => Promise<number | undefined>,
  log: Log,
): Promise<boolean> {
  try {
    const work = runningWork(services)
    return work.length === 0 || (await ask(boxFor(work))) !== 0
  } catch (error) {
    log(`[main] 退出前无法询问正在执行的工作：${errorText(error)}`)
    return true
  }
}
