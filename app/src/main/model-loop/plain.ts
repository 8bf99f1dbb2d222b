/** A step without tools: one streamed answer, continued by itself when it is interrupted. */
import type { RunContext } from '../tasks/context'
import { getContextWindow } from './budget'
import { Endpoint } from './endpoint'
import type { StandaloneStep } from './index'
import { closingNote } from './resume'
import { StepRun } from './step-run'

export async function runPlainStep(context: RunContext, inputs: StandaloneStep): Promise<string> {
  const run = new StepRun(context, inputs)
  const endpoint = new Endpoint(run, { window: await getContextWindow(context, inputs.modelConfig) })
  for (let answered = false; !answered; ) {
    try {
      await endpoint.ask()
      answered = true
    } catch (error) {
      await run.recover(error, () => timeoutMessage(run))
    }
  }
  run.finish(run.written)
  return run.resumes > 0 ? run.written + closingNote(run.resumes) : run.written
}

const timeoutMessage = ({ resumes, written }: StepRun): string =>
  `请求超时（20 分钟）或已中断：本步已自动续接 ${resumes} 次仍未结束（已生成约 ${written.length} 字），已停止本步。` +
  '已保留已生成部分，可点击「🔄 续接修改」在此基础上继续，或把任务拆成更小的步骤分次执行。'
