/** A step without tools: one streamed answer, continued by itself when it is interrupted. */

import { NO_MODEL_TEXT } from '../../shared/connections/chat-models'
import { knownWindow } from './context-window'
import { Endpoint } from './endpoint'
import { StepRun } from './step-run'
import type { ModelOutcome, ModelWork } from './work'

export async function runPlainStep(work: ModelWork): Promise<ModelOutcome> {
  const run = new StepRun(work)
  const endpoint = new Endpoint(run, { window: knownWindow(work, work.modelConfig) })
  // Each round is one request. When it fails, recover either returns, after any pause, and the
  // loop asks again with what is written so far, or it throws, and that error ends the step.
  for (let answered = false; !answered; ) {
    try {
      await endpoint.ask()
      answered = true
    } catch (error) {
      await run.recover(error, () => timeoutMessage(run))
    }
  }
  return run.finish(run.written || NO_MODEL_TEXT)
}

/**
 * Handed over as a function, so the count and length are those at the moment the limit is reached.
 */
const timeoutMessage = ({ reachedLimit, resumes, written }: StepRun): string =>
  `${reachedLimit}：本步已自动续接 ${resumes} 次仍未结束（已生成约 ${written.length} 字），已停止本步。` +
  '已保留已生成部分，可点击「🔄 续接修改」在此基础上继续，或把任务拆成更小的步骤分次执行。'
