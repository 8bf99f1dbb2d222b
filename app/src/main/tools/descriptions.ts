/** What a model is told about a tool: as a function that it can call, and in its instruction. */
import type { ToolRecord } from '../../shared/tools'
import { LONGEST_DESCRIPTION } from '../model-loop/limits'
import type { FunctionDefinition } from '../model-loop/work'
import { schemaOfParams } from './param-schema'
import { functionNameOf } from './records'

/**
 * Writes the parameters into the description as well as into `parameters`. The name comes from
 * `functionNameOf`, as in `describeForAgent`, so the instruction speaks of a function by the name
 * it is offered under.
 */
export function buildSchema(tool: ToolRecord): FunctionDefinition {
  const { params, returns } = tool
  const lines = params.map(
    ({ name, type, required, desc }) => `・${name}（${type}，${required ? '必填' : '可选'}）：${desc || '—'}`,
  )
  const described = (paramLines: readonly string[]) =>
    [
      `【工具·${tool.name}】${tool.desc}`,
      ...paramLines,
      ...(returns ? [`返回：${returns}`] : []),
      '调用后以真实返回为准，不要编造结果。',
    ].join('\n')
  // Past the limit just the parameter lines are dropped, and not even a heading stays, so that the
  // model isn't told that there are none.
  const whole = described(lines.length > 0 ? ['参数：', ...lines] : ['本工具无参数'])
  // Each parameter has its own description too.
  const description = whole.length <= LONGEST_DESCRIPTION ? whole : described([])
  return { type: 'function', function: { name: functionNameOf(tool), description, parameters: schemaOfParams(tool) } }
}

/**
 * Without tools it is an empty text, so neither the heading nor the rules speak of functions that
 * don't exist.
 */
export function describeForAgent(tools: readonly ToolRecord[] = []): string {
  if (tools.length === 0) return ''
  const rows = tools.map((tool, index) => {
    // A star marks what is required, which the second rule below explains: `order*:string（单号）`. An
    // empty `desc` leaves out its brackets too.
    const params = tool.params.map(
      ({ name, required, type, desc }) => `${name}${required ? '*' : ''}:${type}${desc && `（${desc}）`}`,
    )
    return `${index + 1}) 工具名 ${functionNameOf(tool)}｜「${tool.name}」：${tool.desc}｜参数：${params.join('、') || '无'}`
  })
  return [
    '【本 Agent 绑定的工具（Tool）】下面是已安装的工具，软件会把它们作为可调用的函数提供给你（工具名以 tool_ 开头）：',
    ...rows,
    '规则：①只要任务需要该业务动作，就【真实调用】对应工具，不要只写文字说明，也不要凭空说"已调用/已生成"；' +
      '②参数按上面列出的名字与类型传，必填项（带 * ）不能少，不要自造参数名；' +
      '③以工具返回为准：返回 ok=false 或 error 时，把错误原文告诉用户或换正确参数重试（不要反复重试同一种错误）；' +
      '④工具返回的结果如果包含文件路径，向用户报告真实路径，不要改写或编造路径。',
  ].join('\n')
}
