/** What a model is offered at once. One function beyond what a provider takes has it refuse the whole request. */
import { cutWhole } from '../../system/util'
import { LONGEST_DESCRIPTION, MAX_FUNCTIONS } from './limits'
import type { FunctionDefinition, StepFunction } from './work'

const NAMED = 5

/** `notice` tells the user what stayed out: the last ones, which are plug-ins' tools. */
export function offerOf(functions: readonly StepFunction[]): { tools: FunctionDefinition[]; notice: string } {
  const tools = functions.slice(0, MAX_FUNCTIONS).map(({ definition }) => shortened(definition))
  const left = functions.slice(MAX_FUNCTIONS).map(({ definition }) => definition.function.name)
  const names = left.slice(0, NAMED).join('、') + (left.length > NAMED ? ' 等' : '')
  const notice =
    left.length > 0
      ? `\n（本步共绑定 ${functions.length} 个工具，而模型一次最多接受 ${MAX_FUNCTIONS} 个：有 ${left.length} 个没有提供给它（${names}）。请为这个 Agent 少绑定一些 MCP 插件）\n`
      : ''
  return { tools, notice }
}

const shortened = (definition: FunctionDefinition): FunctionDefinition => {
  const description = cutWhole(definition.function.description, LONGEST_DESCRIPTION)
  return { ...definition, function: { ...definition.function, description } }
}
