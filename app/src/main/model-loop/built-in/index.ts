/**
 * The built-in tools of agents: each takes the context first and never throws.
 *
 * `save-file.ts`, `run-script.ts` (which judges a script, and has `script-run.ts` run it), `http-call.ts` and
 * `local-app.ts` are the tools. `arguments.ts`, `salvage-arguments.ts` and `path-repair.ts` make sense of what a model
 * has sent them, and `child-processes.ts` ends what they have started. `watched-document.ts` spares what others have saved
 * meanwhile.
 */
export { createToolContext, type ToolArguments, type ToolContext } from './context'
export { fuzzyExistingPath } from './path-repair'
export { execRunScript, type ScriptCall, scriptMeant, scriptNames } from './run-script'
export { salvageToolArgs } from './salvage-arguments'
export { execSaveFile, type StepFiles } from './save-file'
export type { ScriptRunResult } from './script-run'
