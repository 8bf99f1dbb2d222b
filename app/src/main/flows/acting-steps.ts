/** Which steps of a flow send or change something, so that nobody runs them again without knowing. */
import type { FlowNode } from '../../shared/flows'
import type { ActingStep } from '../../shared/flows/runs'
import type { ToolView } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { scriptSends, toolActs } from '../model-loop/outside-calls'

/**
 * A search of the text and not of its meaning, so a call inside a comment counts too. `\b` keeps
 * `confirm(` from passing as `rm(`.
 */
const CHANGES_FILES =
  /\b(?:unlink|rm|rmdir|rename|truncate|writeFile|appendFile|copyFile|cp|createWriteStream)(?:Sync)?\s*\(/

export const acts = (tool: ToolView): boolean =>
  toolActs(tool) ||
  (tool.entryPath !== '' && (scriptSends(tool.entryPath) || CHANGES_FILES.test(textInFile(tool.entryPath))))

export const actingSteps = (nodes: readonly FlowNode[], findTool: (id: string) => ToolView | null): ActingStep[] =>
  nodes.flatMap(node => {
    // Steps that are switched off, and those whose tool isn't found, are left out without asking
    // `acts`.
    const tool = node.kind === 'tool' && !node.disabled ? findTool(node.toolId) : null
    return tool && acts(tool) ? { label: node.label, toolId: tool.id, toolName: tool.name } : []
  })
