/** What a step is told, after a skill's own text, about the tools that it must call. */
import type { FlowParamBinding, ToolNode } from '../../../shared/flows'
import { textOrJson } from '../../../shared/json'
import type { ToolView } from '../../../shared/tools'
import { placeOf } from '../skill-text'
import { CHINESE } from '../skill-words'

/**
 * Words a skill's tool nodes as an ordered list of calls with fixed rules after it. Nodes without
 * a usable tool are dropped first, yet the full row goes along to each line, because step numbers
 * and references to earlier steps are both places in that row.
 */
function sourceText(input: FlowParamBinding, nodes: ToolNode[]): string {
  if (input.from === 'const') return `固定值「${textOrJson(input.value)}」`
  if (input.from === 'input') return `用户提供（${input.inputName || input.param}）`
  if (input.from === 'node') return CHINESE.result(placeOf(nodes, input.nodeId), input.path)
  return input.from === 'file' ? `文件路径「${input.path}」` : '?'
}

function stepLine(node: ToolNode, tool: ToolView, nodes: ToolNode[]): string {
  const params = node.inputs.map(input => `${input.param}=${sourceText(input, nodes)}`).join('；')
  const parts = [
    `调用工具 ${tool.name}（函数名 ${tool.fnName}）`,
    params ? `参数：${params}` : '无参数',
    ...node.store.vars.map(variable => `结果${CHINESE.stored(variable)}`),
    node.onError === 'continue' ? '这一步失败可以跳过继续' : '这一步失败必须停下来',
  ]
  // With the second of three tools gone, the lines are numbered 1 and 3, and a reference to step 3
  // still fits. The node is found by identity, so it must come from `nodes` itself.
  return `- 第${nodes.indexOf(node) + 1}步 · ${node.label || tool.name}：${parts.join('；')}。`
}

/** A node whose tool is gone or disabled leaves a gap in the numbers. Empty when none is left. */
export function instructionFor(nodes: ToolNode[], getTool: (id: string) => ToolView | null): string {
  const steps = nodes.flatMap(node => {
    const tool = getTool(node.toolId)
    return tool?.enabled ? { node, tool } : []
  })
  if (steps.length === 0) return ''
  // Only the first remaining step is asked for a variable; if it stores none, the rule goes
  // without an example.
  const example = steps[0]!.node.store.vars[0]?.name
  const rules = [
    '① 按顺序执行，下一步要用上一步结果时，用上一步真实返回的字段值；',
    '② 工具报错就把错误原文告诉用户并停下，绝不编造结果继续；',
    '③ 技能说明里若还有手写接口地址，只要上面已经覆盖了同样的动作，就以工具节点为准，不要再去手写 HTTP 调用或自己写脚本重做一遍；',
    `④ 变量${example ? `（如 ${example}）` : ''}只在本技能这一轮内有效。`,
  ]
  return [
    '【本技能要求的工具调用顺序（平台已配置，优先于技能说明里手写接口的老写法）】',
    '这个技能已把关键动作登记成平台工具。请**真实调用**下面的工具完成对应步骤，它们会真读文件、真访问接口、真返回结果：',
    ...steps.map(({ node, tool }) => stepLine(node, tool, nodes)),
    `规则：${rules.join('')}`,
  ].join('\n')
}
