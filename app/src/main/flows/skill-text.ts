/** A flow as a skill: a text that tells a model, step by step, which tools to call. */
import {
  entryOf,
  type FlowNode,
  type FlowParamBinding,
  type FlowRecord,
  type LoopNode,
  maxItemsOf,
  PORTS,
  type Port,
  type ToolNode,
} from '../../shared/flows'
import { bodyOf, exitPassingOver, nextId, reachedFrom } from '../../shared/flows/links'
import { textOrJson } from '../../shared/json'
import { headOf } from '../skills/front-matter'
import { condText } from './conditions'
import { inputNames } from './inputs'

type FunctionNameOf = (toolId: string) => string | undefined

export const slugAscii = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, 30)
    .replace(/-$/, '') || 'flow'

/** Depth first from the entry; what no link reaches comes last. */
function orderNodes(flow: FlowRecord): FlowNode[] {
  const { nodes, edges } = flow
  const order = new Set<FlowNode>()
  function visit(nodeId: string | undefined): void {
    const node = nodes.find(({ id }) => id === nodeId)
    if (!node || order.has(node)) return
    order.add(node)
    const ports = PORTS[node.kind]
    for (const port of ports) {
      visit(edges.find(({ from, fromPort }) => from === nodeId && (ports.length === 1 || fromPort === port))?.to)
    }
  }
  if (edges.length > 0) visit(entryOf(flow))
  return [...new Set([...order, ...nodes])]
}

export const upstreamText = (
  order: readonly FlowNode[],
  { nodeId, path }: { nodeId?: string; path?: string },
): string => `第${order.findIndex(({ id }) => id === nodeId) + 1}步结果的 ${path || '整个结果'}`

const takenFrom = (path: string): string => path && `（取 ${path}）`

export const storedText = ({ name, path }: { name: string; path: string }): string =>
  `存为变量 ${name}${takenFrom(path)}`

function sourceText(input: FlowParamBinding, order: FlowNode[]): string {
  const texts = {
    const: `常量「${textOrJson(input.value)}」`,
    input: `用户输入的「${input.inputName || input.param}」`,
    node: upstreamText(order, input),
    file: `文件路径「${input.path}」`,
    var: `变量「${textOrJson(input.value)}」`,
  }
  return texts[input.from === 'prev' ? 'var' : input.from] ?? '?'
}

function toolLine({ label, toolId, inputs, store }: ToolNode, order: FlowNode[], nameOf: FunctionNameOf): string {
  const params = inputs.map(input => `${input.param}=${sourceText(input, order)}`).join('；')
  return [
    `调用工具「${label}」（函数名 ${nameOf(toolId) || '未知'}）：${params ? `参数 ${params}` : '无参数'}`,
    ...store.vars.map(storedText),
    ...(store.file ? [`结果写入文件 ${store.file.path}${takenFrom(store.file.contentPath)}`] : []),
  ].join('；')
}

function loopLine({ mode, list, times, cond, collect }: LoopNode): string {
  const what = { for: `逐个处理 ${list}`, times: `重复 ${times} 次`, while: `只要「${condText(cond)}」就继续` }[mode]
  return `循环（${what}${collect ? `，结果收集到 ${collect}` : ''}）：循环体里的步骤按 1 轮一轮地重复执行`
}

/** What differs from how loops usually are. */
function loopRemarks(node: LoopNode): (string | false)[] {
  const { mode, itemVar, indexVar, maxIter } = node
  const most = mode === 'for' ? maxItemsOf(node) : 0
  return [
    most > 0 && `只处理前 ${most} 项`,
    mode === 'while' && `最多 ${maxIter} 轮`,
    mode === 'for' && itemVar !== 'item' && `每轮的当前项是 {{${itemVar}}}`,
    indexVar !== 'index' && `每轮的序号是 {{${indexVar}}}`,
  ]
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ')

function stepLine(node: FlowNode, order: FlowNode[], nameOf: FunctionNameOf): string {
  switch (node.kind) {
    case 'tool':
      return toolLine(node, order, nameOf)
    case 'vars': {
      const items = node.set.map(item =>
        item.from === 'node'
          ? `${item.name}=${upstreamText(order, item)}`
          : `${item.name}=「${textOrJson(item.value).slice(0, 60)}」`,
      )
      return `组装变量：${items.join('；')}`
    }
    case 'branch':
      return `判断：${condText(node.cond)} → 成立走「是」，不成立走「否」`
    case 'loop':
      return loopLine(node)
    case 'llm':
      return `调用大模型：${inOneLine(node.prompt).slice(0, 120)}（结果存为变量 ${node.outputVar}${node.format === 'json' ? '，只输出 JSON' : ''}）`
  }
}

/** The texts that a step works with, of which its line may hold only the beginning. */
function textsOf(node: FlowNode): [what: string, text: string][] {
  switch (node.kind) {
    case 'llm':
      return [
        ['提示词', node.prompt],
        ['系统提示', node.system],
      ]
    case 'vars':
      return node.set.map(({ name, from, value }) => [`变量 ${name}`, from === 'node' ? '' : textOrJson(value)])
    case 'branch':
    case 'loop':
      return [
        ['判断左边', node.cond?.left ?? ''],
        ['比较值', node.cond?.right ?? ''],
      ]
    case 'tool':
      return []
  }
}

/** In a fence that no line of the text can end. */
function wholeText(title: string, text: string): string[] {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(longest + 1)
  return ['', `### ${title}`, fence, text, fence]
}

/** Where a run goes on from each step, as far as that isn't the next line. */
function roadsOf(flow: FlowRecord, order: readonly FlowNode[]): string[] {
  const place = (id: string | undefined) => order.findIndex(node => node.id === id) + 1
  const reached = reachedFrom(flow, entryOf(flow))
  return order.map((node, index) => {
    if (!reached.has(node.id)) return '；没有连线通到这一步，不要执行'
    const loop = order.find(each => each.kind === 'loop' && bodyOf(flow, each).includes(node))
    const after = (port: Port) => {
      const next = nextId(flow, node, port)
      if (next && next !== loop?.id) return `接着到第 ${place(next)} 步`
      return loop ? `这一轮做完，回到第 ${place(loop.id)} 步` : '到此结束'
    }
    if (node.kind === 'branch' && !node.disabled) return `；「是」${after('yes')}；「否」${after('no')}`
    if (node.kind === 'loop' && !node.disabled) {
      const body = bodyOf(flow, node).map(({ id }) => place(id))
      const steps = body.toSorted((one, other) => one - other).join('、')
      const first = place(nextId(flow, node, 'body'))
      return `；${steps && `循环体是第 ${steps} 步，每轮从第 ${first} 步开始；`}全部轮次做完后${after('done')}`
    }
    const exit = exitPassingOver(node)
    const next = nextId(flow, node, exit)
    const goesDown = next ? place(next) === index + 2 : !loop && index === order.length - 1
    return goesDown ? '' : `；${after(exit)}`
  })
}

export function skillTextOf(flow: FlowRecord, skillName: string, nameOf: FunctionNameOf): string {
  const order = orderNodes(flow)
  const inputs = inputNames(flow)
  const roads = flow.edges.length > 0 ? roadsOf(flow, order) : []
  const steps = order.map((node, index) => {
    const line = stepLine(node, order, nameOf)
    const cut = textsOf(node).flatMap(([what, text]) =>
      inOneLine(line).includes(inOneLine(text).trim())
        ? []
        : { title: `第 ${index + 1} 步的${what}`, text: text.trim() },
    )
    const remarks = [
      ...(node.kind === 'loop' ? loopRemarks(node) : []),
      ...cut.map(({ title }) => `必须用下面「${title}」的全文`),
      node.onError === 'continue' && '失败就跳过，继续往下走',
    ]
    const told = remarks.flatMap(remark => (remark ? `；${remark}` : [])).join('')
    return {
      line: `${index + 1}. ${line}${told}${roads[index] ?? ''}${node.disabled ? '（已禁用，跳过这一步）' : ''}`,
      cut,
    }
  })
  const cut = steps.flatMap(step => step.cut)
  return [
    ...headOf({ name: skillName, description: (flow.desc || flow.name).slice(0, 300) }),
    '',
    `# ${flow.name}`,
    '',
    flow.desc ? `${flow.desc}\n` : '',
    '> 本技能由平台的「工具编排」自动生成：按下面顺序【真实调用】对应工具，不要凭想象编结果。',
    '',
    '## 输入',
    ...(inputs.length > 0 ? inputs : ['无（全部参数由编排内部决定）']).map(name => `- ${name}`),
    '',
    '## 执行顺序',
    ...steps.map(({ line }) => line),
    '',
    ...(cut.length > 0 ? ['## 步骤里的全文', ...cut.flatMap(({ title, text }) => wholeText(title, text)), ''] : []),
    '## 规则',
    '1. 必须按上面的顺序执行，上一步的结果要作为下一步的参数时，用上一步真实返回的字段值。',
    '2. 工具调用失败就停下来，把工具返回的错误原文告诉用户，不要自己编一个结果继续往下走。',
    '3. 工具返回里如果有文件路径，向用户报告真实路径，不要改写。',
    '4. 全部步骤跑完后，用一句话汇总每一步的关键结果（数字/路径/状态），不要贴原始 JSON 全文。',
    ...(roads.some(Boolean) ? ['5. 步骤里写了接着到第几步的，就到那一步，中间的不做；没写的做下一步。'] : []),
    '',
  ].join('\n')
}
