/** Where a chain of steps goes on whose last round didn't come to its end. What was done by then isn't done again. */

import { isWordFileThere } from '../documents/file-kinds'
import type { StepPlan } from './plans'
import type { LiveStep } from './records'
import type { Round } from './round'

interface ResumePoint {
  position: number
  /** What the step before has answered; the request where there is none. */
  input: string
}

type Chain = Pick<Round, 'task' | 'number' | 'plans' | 'params'>

export async function resumePoint({ task, number, plans, params }: Chain): Promise<ResumePoint> {
  const start = { position: 0, input: params.message }
  const last = task.steps.filter(({ round }) => round === number - 1)
  const final = last.at(-1)
  if (plans.length < 2 || !final) return start
  const positions = last.map(({ position }, index) => position ?? index)
  // Another chain has nothing to go on with, nor has one whose document is still to be made.
  if (!last.every((step, index) => isOf(step, plans[positions[index]!]))) return start
  if (task.mainFile?.mode === 'generate' && !(await isWordFileThere(task.mainFile.path))) return start

  const position = positions.at(-1)! + (final.status === 'done' && !final.isRejected ? 1 : 0)
  const before = task.steps.findLast(
    (step, index) =>
      step.status === 'done' && placeOf(task.steps, index) === position - 1 && isOf(step, plans[position - 1]),
  )
  return position < plans.length && before ? { position, input: before.output } : start
}

const isOf = (step: LiveStep, plan: StepPlan | undefined): boolean =>
  plan !== undefined && step.agentId === plan.agentId && step.agentName === plan.agentName

function placeOf(steps: readonly LiveStep[], index: number): number {
  const { position, round } = steps[index]!
  return position ?? steps.slice(0, index).filter(step => step.round === round).length
}
