/**
 * A model at work, on a connection that the platform calls itself. The caller brings texts, functions, a signal and
 * somewhere to report to (`work.ts`); whose work it is doesn't matter here.
 *
 * `plain.ts` gets one answer, `tool-loop.ts` carries out calls round after round. Both ask through `endpoint.ts`, which
 * learns how long a conversation may be, and `step-run.ts`, which sends the requests and goes on after interruptions, for
 * as long as `step-clock.ts` allows. `functions.ts` makes what is offered; `built-in/` saves files and runs scripts.
 *
 * Many chat templates refuse two messages of one side in a row. Whoever adds to a conversation keeps to their order; the
 * tests' provider refuses what such a template would.
 *
 * Texts are composed for the model's context window, which is often configured wrongly or not at all. Providers name it
 * only when they refuse a request; the texts are then composed anew, because a cut would cost whatever stands at their
 * end.
 */
import { runPlainStep } from './plain'
import { runStandaloneStepWithTools } from './tool-loop'
import type { ModelOutcome, ModelWork } from './work'

/** Fails with a `CancelledError` once the signal is aborted. */
export const runModel = (work: ModelWork): Promise<ModelOutcome> =>
  work.functions ? runStandaloneStepWithTools(work, work.functions) : runPlainStep(work)
