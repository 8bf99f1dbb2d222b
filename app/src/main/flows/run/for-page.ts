/** A run's result as it is sent to the page. */
import { beginningOf, type FlowRunResult, type FlowTraceStep, SHOWN_CHARS } from '../../../shared/flows/runs'

const WHOLE_CHARS = 500_000

const VALUES_OF_STEP = ['params', 'result', 'wrote', 'output', 'left', 'right'] as const

/** More than a page can draw at once, or a person look through. */
const MOST_STEPS = 500

/** Of a long run, what went wrong, and how it began and ended. */
function shownOf(trace: FlowTraceStep[]): FlowTraceStep[] {
  if (trace.length <= MOST_STEPS) return trace
  const numbered = trace.map((step, index) => ({ ...step, number: index + 1 }))
  const odd = numbered.filter(({ ok, error, warn }) => ok === false || error || warn)
  const shown = new Set([...odd.slice(0, 300), ...numbered.slice(0, 100), ...numbered.slice(-100)])
  return numbered.filter(step => shown.has(step))
}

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
  const trace = shownOf(run.trace).map(step => ({
    ...step,
    ...Object.fromEntries(VALUES_OF_STEP.filter(name => name in step).map(name => [name, fitted(step[name])])),
  }))
  return { ...run, result, vars, trace, steps: run.trace.length }
}
