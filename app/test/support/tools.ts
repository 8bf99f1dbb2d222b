/** The registry of tools over records in memory and a folder of the test. */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { ToolsService } from '../../src/main/tools'
import type { ToolDefinition } from '../../src/shared/tools'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

/**
 * For tests that need no stored tools or folders of their own; each call starts with fresh
 * records.
 */
export const emptyRegistry = (): ToolsService =>
  new ToolsService({
    ...memoryCommon(),
    getUserDataDir: () => '/none',
    getDisabledSkillsDir: () => '/none',
    getSettings: () => ({}),
    log: () => {},
  })

/** A script whose `run(params, ctx)` has this body. */
export const scriptOf = (body: string): string =>
  `async function run(params, ctx) {\n${body}\n}\nmodule.exports = { run }`

export function toolRegistry() {
  const folder = scratchDir()
  const common = memoryCommon()
  // Another registry on the same records and folder, to see what outlasts a restart. Only the
  // first is disposed of when the test finishes, so a test disposes of further ones itself.
  const restart = () =>
    new ToolsService({
      ...common,
      getUserDataDir: () => folder,
      // A home away from the user data folder, with a space in its path.
      getSettings: () => ({ dshHome: join(folder, 'moved home') }),
      getDisabledSkillsDir: () => join(folder, 'skills-disabled'),
      log: () => {},
    })
  const tools = restart()
  onTestFinished(() => tools.dispose())
  // The definition comes last, so its own name and description replace the defaults.
  const add = (definition: ToolDefinition) => tools.install({ name: '工具', desc: '说明', ...definition })
  return {
    tools,
    folder,
    common,
    restart,
    add,
    // A `code` within the definition would replace the script made from `body`.
    addScript: (body: string, definition?: ToolDefinition) => add({ code: scriptOf(body), ...definition }),
  }
}
