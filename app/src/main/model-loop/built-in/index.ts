/** The built-in tools of agents: each takes the context first and never throws. */
export { createToolContext, type ToolArguments, type ToolContext } from './context'
export { fuzzyExistingPath } from './path-repair'
export { execRunScript, type ScriptCall } from './run-script'
export { salvageToolArgs } from './salvage-arguments'
export { execSaveFile, type SaveFileResult } from './save-file'
export type { ScriptRunResult } from './script-run'
