/** A run's result as it is sent to the page. */
import { beginningOf, type FlowRunResult, SHOWN_CHARS } from '../../../shared/flows/runs'

const WHOLE_CHARS = 500_000

const VALUES_OF_STEP = ['params', 'result', 'wrote', 'output', 'left', 'right'] as const

/**
 * Hundreds of rounds with big results would hold up both sides on their way to the page. Values travel whole as long as
 * there is room; of the others only as much as the page shows.
 */
export function forPage(run: FlowRunResult): FlowRunResult {
  if (!run.trace) return run
  const room = { chars: WHOLE_CHARS }
  const fitted = (value: unknown) => beginningOf(value, room.chars > SHOWN_CHARS ? room : { chars: SHOWN_CHARS })
  const result = fitted(run.result)
  const vars = Object.fromEntries(Object.entries(run.vars ?? {}).map(([name, value]) => [name, fitted(value)]))
  const trace = run.trace.map(step => ({
    ...step,
    ...Object.fromEntries(VALUES_OF_STEP.filter(name => name in step).map(name => [name, fitted(step[name])])),
  }))
  return { ...run, result, vars, trace }
}
