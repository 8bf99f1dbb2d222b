/** What a model is told when it plans or repairs a flow. */

import { type FlowNode, type FlowParamBinding, type FlowRecord, OPS } from '../../../shared/flows'
import type { FlowRunResult, FlowTraceStep, ToolCatalogEntry } from '../../../shared/flows/runs'
import { textOrJson } from '../../../shared/json'
import { wantedLanguage, withLanguageRule } from '../../../system/user-language'
import { truncate } from '../../../system/util'
import type { Fields } from '../text'

/**
 * Both the system prompt and `correctionPrompt` quote this, so a first drawing and its correction
 * are held to the same limits on links and conditions.
 */
const ONE_AT_A_TIME =
  '每个出口只连到一步，都要做的步骤前后相接。一个条件只判断一件事，几种情况（如“1万到5万”“高、中、低”）用前后相接的几个条件分支。'

/**
 * Built on each call, so the language that `wantedLanguage` gives at that moment goes into it. The
 * field names in the example are the ones the reply readers look up (`store`, `itemVar`,
 * `outputVar`), so a rename here needs one there. The placeholder 变量名 is also known to
 * `readCondition` as a name copied from this example; another wording here has to be repeated in
 * its `EXAMPLE`.
 */
export const systemPrompt = (): string =>
  withLanguageRule(`你是「Oltrane」平台里的工具编排规划器。用户会用大白话或编号提纲描述一个业务流程，你要把它翻译成一张可以直接运行的编排图。

【只输出一个 JSON 对象】不要解释、不要客套话、不要 markdown 代码块。结构严格如下：
{
  "name": "编排名称（${wantedLanguage()}，不超过 12 个字）",
  "desc": "一句话说明这条编排做什么",
  "nodes": [
    {"key": "n1", "kind": "tool", "label": "动作名", "tool": "工具清单里的 fn 或中文名", "args": {"参数名": "值"}, "store": {"变量名": "结果里的字段路径，留空表示整个结果"}, "onError": "stop|continue"},
    {"key": "n2", "kind": "vars", "label": "动作名", "set": [{"name": "变量名", "value": "内容，可以嵌入 {{其他变量}}"}]},
    {"key": "n3", "kind": "branch", "label": "动作名", "cond": {"left": "{{变量名}}", "op": "==", "right": "比较值"}},
    {"key": "n4", "kind": "loop", "label": "动作名", "mode": "for|times|while", "list": "{{集合变量}}", "itemVar": "item", "indexVar": "index", "times": 3, "collect": "收集每轮结果的变量名", "maxItems": 0, "maxIter": 50, "cond": {"left": "{{变量名}}", "op": "truthy", "right": ""}, "onError": "stop|continue"},
    {"key": "n5", "kind": "llm", "label": "动作名", "system": "角色设定，可留空", "prompt": "让 AI 做什么，可以嵌入 {{变量名}}", "outputVar": "存放回答的变量名", "format": "text|json"}
  ],
  "edges": [{"from": "n1", "to": "n2", "fromPort": "out"}],
  "entry": "第一个节点的 key",
  "inputs": ["用户每次运行前要填写的内容的名称，没有就给空数组"],
  "questions": ["需要用户确认的事，没有就给空数组"]
}

【硬性要求】
1. 只能调用工具清单里的工具，tool 写清单里的 fn（或中文名），绝不编造工具；用户说的工具在清单里对不上时，仍照用户的说法写，并在 questions 里写明「工具库里没有 X」。
2. 出口（fromPort）：工具、变量、AI 节点只有 "out"；条件分支有 "yes" 和 "no"；循环有 "body"（要重复执行的节点）和 "done"（循环结束后的节点）。${ONE_AT_A_TIME}
3. 循环默认处理整份集合，用户只要前几项时写 maxItems（maxIter 只限制 while 循环的轮数）；集合里一项都没有时，循环会自动跳过，不用为此另加判断；各项互不相干时（例如给每个人各写一封信）onError 写 "continue"，一项没做成，其余照做，最后会告诉用户是哪一项；循环不能嵌套；需要两层时，在外层循环里放一个 AI 节点或工具节点来处理内层。
4. 引用：前面节点存的变量写 {{变量名}}；上一步的原始结果写 {{last}}；需要用户填的内容（文件名、模式、路径等）写 {{用户输入名}}，并写进 inputs，它会成为这条编排的输入。清单里的 returns 是工具给出的结果：store 的字段路径和 {{last.字段}} 只能用其中写明的字段，没有写明时把路径留空、存整个结果；条件和后面的步骤只能用确实存过的变量。
5. 参数名必须和工具清单里声明的完全一致；清单里写了 values 的参数只接受其中的值，固定值要从中照抄；format 是 date 的要填 YYYY-MM-DD 这样的日期；用户没给值的必填参数留空，并写进 questions。
6. 通知、回传、把结果返回给前端这类动作，用一个 vars 节点把内容组装成一个变量（例如 结果摘要），不要编造工具。用户要文件时，在给出这份内容的节点（tool、vars、llm 或循环）上加 "file": {"path": "文件名.docx", "contentPath": "结果里的字段路径，留空表示整个结果"}，平台就会写好这个文件：文字存成 .docx 就是 Word 文档，列表存成 .csv 就是 Excel 能打开的表格。
7. 确定不了的参数值写空字符串，绝不编造路径或文件名。
8. 条件的 op 只能是：${OPS.join(' ')}。要按 AI 的回答决定走哪边时用 truthy 或 falsy，平台会让它明确给出是或否；不要用 contains 找“合格”“高”这样的字，“不合格”“不高”里也有它；有几种结果时让它只输出其中一个词，再用 == 比较。要拿 AI 的回答比大小时，让它只输出一个阿拉伯数字。
9. 每个节点都要有 label：用户看得懂的${wantedLanguage()}动作名。
10. 要累积循环每一轮的结果，用循环节点的 collect；不要在循环体里用 vars 节点给同名变量赋值，收集结果会覆盖它。
11. 输出必须是合法 JSON：不要注释，不要多余的逗号。`)

/**
 * The rules on `fn`, `values` and `returns` in the system prompt refer to the entries of this
 * JSON, so the catalog has to go along with the description.
 */
export const planPrompt = (catalog: ToolCatalogEntry[], text: string): string =>
  `【可用的工具清单】
${JSON.stringify(catalog)}

【用户描述的流程】
${text}

按系统提示的 JSON 结构输出这张编排图。`

/**
 * A reply to either prompt that asks for changes may be partial, so a step that is merely absent
 * must not read as deleted. The keys it speaks of are the node ids that `nodeForAi` shows.
 */
const REST_STAYS = '没写进 nodes 的步骤会原样保留；确实要去掉的步骤，把它的 key 写进 "remove": ["key"]。'

/** What a drawing leaves open is corrected in the same form as a flow that fails. */
export const correctionPrompt = (doubts: readonly string[], names: readonly string[]): string =>
  `【图里没说清的地方】
${doubts.join('\n')}

请改正这些地方，只输出要改的步骤和从它们出发的连线，JSON 结构不变，例如：
{"nodes": [{"key": "n3", "cond": {"left": "{{变量名}}", "op": "==", "right": "比较值"}}], "edges": [{"from": "n3", "to": "n4", "fromPort": "yes"}]}
${REST_STAYS}${ONE_AT_A_TIME}
条件的 op 只能是：${OPS.join(' ')}。能用的变量有：${names.join('、')}；运行前由用户填写的，把名称也写进 "inputs": ["名称"]。`

/**
 * The flow goes out in the form in which the model writes one, not as it is stored, so that the
 * reply can be read like a first plan. `history` holds the texts of earlier attempts and ends up
 * at the close of the evidence.
 */
export const repairPrompt = (catalog: ToolCatalogEntry[], flow: FlowRecord, run: FlowRunResult, history: string[]) =>
  `【可用工具清单】
${JSON.stringify(catalog)}

【当前这张编排（要修的就是它）】
${JSON.stringify(flowForAi(flow))}

【试跑失败证据】
${evidence(flow, run, history)}

请输出修正后的完整编排 JSON（结构同一条编排：name/desc/nodes/edges/entry/questions）。只改出错的地方，能跑通就行。
${REST_STAYS}`

/**
 * The way back from `sourceOf`: a binding to the input 文件名 becomes `{{文件名}}`, the text a model
 * would write for it. The default for `path` keeps the word "undefined" out of the text.
 */
export function argumentText({ from, value, inputName, nodeId, path = '' }: FlowParamBinding): string {
  if (from === 'input') return `{{${inputName}}}`
  if (from === 'node') return `[上游${nodeId}.${path}]`
  // What is left is `var` and `const`. A reference that `sourceOf` recognised is stored with its
  // braces, so none are added here.
  return from === 'file' ? `{{${path}}}` : textOrJson(value)
}

/** The fields that are shown as they are stored. */
export const SHOWN_FIELDS = {
  tool: ['toolId'],
  vars: ['set'],
  branch: ['cond'],
  loop: ['mode', 'list', 'times', 'cond', 'itemVar', 'indexVar', 'collect', 'maxItems', 'maxIter'],
  llm: ['system', 'prompt', 'outputVar', 'format'],
}

/**
 * Tool inputs and stored variables are turned into the maps of the prompt's example: a binding of
 * `path` to the input 文件名 gives `args: {path: "{{文件名}}"}`. The blank operator for an unclear node
 * has to be spread after the shown fields, or the stored `cond` would replace it. A field the node
 * lacks, such as `times` on a loop over a list, is undefined and drops out in `JSON.stringify`.
 */
export function nodeForAi(node: FlowNode): Fields {
  const fields: Fields = { ...node }
  return {
    key: node.id,
    kind: node.kind,
    label: node.label,
    ...Object.fromEntries(SHOWN_FIELDS[node.kind].map(name => [name, fields[name]])),
    // Whoever copies it is asked how it compares.
    ...(node.unclear && 'cond' in node && { cond: { ...node.cond, op: '' } }),
    ...(node.kind === 'tool' && {
      args: Object.fromEntries(node.inputs.map(input => [input.param, argumentText(input)])),
      store: Object.fromEntries(node.store.vars.map(({ name, path }) => [name, path])),
    }),
  }
}

/**
 * Renames `entryId` to the `entry` of the prompt's JSON and reduces links to the three fields that
 * a reply has.
 */
const flowForAi = ({ name, desc, entryId, nodes, edges }: FlowRecord) => ({
  name,
  desc,
  entry: entryId,
  nodes: nodes.map(nodeForAi),
  edges: edges.map(({ from, to, fromPort }) => ({ from, to, fromPort })),
})

/**
 * The flow serves just to name steps; the facts come from the run. Errors and history entries are
 * shortened one by one, and without history its heading is left out too.
 */
function evidence({ nodes }: FlowRecord, run: FlowRunResult, history: string[]): string {
  // Undefined for a step that the flow doesn't contain, so callers fall back to the id or to the
  // label kept in the trace.
  const labelOf = (nodeId?: string) => nodes.find(({ id }) => id === nodeId)?.label
  return [
    `结论：${run.summary || '失败'}`,
    `失败步骤：${labelOf(run.failedAt) || run.failedAt || '（未知）'}`,
    `错误：${truncate(run.error, 600) || '未知'}`,
    '',
    '执行留痕（最后 8 步）：',
    ...(run.trace ?? []).slice(-8).flatMap(step => stepLines(step, labelOf(step.nodeId) || step.label)),
    ...(history.length > 0 ? ['', '之前修过但没成功：', ...history.map(text => `- ${truncate(text, 300)}`)] : []),
  ].join('\n')
}

/**
 * Gives one headline and an indented line for each detail that exists, such as `- [tool] 读取表格 失败
 * 120ms` followed by its error.
 */
function stepLines(step: FlowTraceStep, label: string): string[] {
  const { kind, ok, ms, error, params, result, picked, rounds } = step
  // Turned into text before it is cut, so a long object may end in the middle of its JSON.
  const clipped = (value: unknown, max: number) => truncate(textOrJson(value), max)
  // `result` and `rounds` are compared with undefined, not tested for truth: a result of 0, false
  // or an empty text is evidence as well, and so is a loop with 0 rounds.
  const details = [
    error && `错误：${clipped(error, 400)}`,
    params && `传参：${clipped(params, 500)}`,
    result !== undefined && result !== null && `结果：${clipped(result, 500)}`,
    picked &&
      `条件：${step.condText}；左边：${clipped(step.left, 200)}；右边：${clipped(step.right, 200)}；出口：${picked}`,
    rounds !== undefined && `轮数：${rounds}`,
  ]
  // A step counts as failed only where `ok` is false; one without `ok` reads 成功.
  return [
    `- [${kind}] ${label} ${ok === false ? '失败' : '成功'}${ms === undefined ? '' : ` ${ms}ms`}`,
    ...details.flatMap(detail => (detail ? `    ${detail}` : [])),
  ]
}
