/** What a flow's skill says, for the models that follow it and for the people who read it. */
import { type FlowCondition, type LoopNode, needsRight, operatorOf } from '../../shared/flows'
import type { FlowInput } from '../../shared/flows/runs'
import { bilingual } from '../../system/user-language'
import { condText } from './conditions'
import { cutTo } from './text'

/**
 * An empty path gives an empty text, so the whole remark disappears; "text" gives "（取 text）".
 */
const takenFrom = (path: string): string => path && `（取 ${path}）`

/**
 * Phrases that hold a number or a name are functions, since the languages put them in different
 * places: "第3步结果的 text" is "text of step 3's result" in English.
 */
export const CHINESE = {
  /** Between the parts of a step, each with what it says after the first. */
  gap: '；',
  comma: '、',
  quoted: (text: string) => `「${text}」`,
  // Without a path the step's whole result is meant.
  result: (step: number, path = '') => `第${step}步结果的 ${path || '整个结果'}`,
  constant: (value: string) => `常量「${value}」`,
  input: (name: string) => `用户输入的「${name}」`,
  file: (path: string) => `文件路径「${path}」`,
  variable: (value: string) => `变量「${value}」`,
  stored: ({ name, path }: { name: string; path: string }) => `存为变量 ${name}${takenFrom(path)}`,
  written: (file: string, path: string) => `结果写入文件 ${file}${takenFrom(path)}`,
  // An empty function name counts as unknown, just like a missing one, and empty params are said
  // outright, so that the model does not look for some.
  call: (label: string, fnName: string | undefined, params: string) =>
    `调用工具「${label}」（函数名 ${fnName || '未知'}）：${params ? `参数 ${params}` : '无参数'}`,
  vars: (items: string) => `组装变量：${items}`,
  branch: (cond: Partial<FlowCondition>) => `判断：${condText(cond)} → 成立走「是」，不成立走「否」`,
  loop({ mode, list, times, cond, collect }: LoopNode) {
    // All three texts are built before mode picks one, so list, times and cond are read even in a
    // loop that has no use for them.
    const what = { for: `逐个处理 ${list}`, times: `重复 ${times} 次`, while: `只要「${condText(cond)}」就继续` }[mode]
    return `循环（${what}${collect ? `，结果收集到 ${collect}` : ''}）：循环体里的步骤按 1 轮一轮地重复执行`
  },
  firstItems: (count: number) => `只处理前 ${count} 项`,
  mostRounds: (count: number) => `最多 ${count} 轮`,
  // The outer braces are plain text: the name 合同 gives {{合同}}, spelt as the placeholder in the
  // prompts is, so that the reader can match the two.
  itemName: (name: string) => `每轮的当前项是 {{${name}}}`,
  indexName: (name: string) => `每轮的序号是 {{${name}}}`,
  model: (prompt: string, variable: string, isJson: boolean) =>
    `调用大模型：${prompt}（结果存为变量 ${variable}${isJson ? '，只输出 JSON' : ''}）`,
  prompt: '提示词',
  system: '系统提示',
  variableText: (name: string) => `变量 ${name}`,
  left: '判断左边',
  right: '比较值',
  textTitle: (step: number, what: string) => `第 ${step} 步的${what}`,
  // Takes a title made by textTitle. The words here and the heading further down must be the same,
  // or the reader could not find the text: for step 2 both say "第 2 步的提示词".
  needsText: (title: string) => `必须用下面「${title}」的全文`,
  unclear: '这一步没有说清：停在这里问用户，不要往下做',
  mayFail: '失败就跳过，继续往下走',
  disabled: '（已禁用，跳过这一步）',
  unreached: '没有连线通到这一步，不要执行',
  goTo: (step: number) => `接着到第 ${step} 步`,
  roundEnds: (loop: number) => `这一轮做完，回到第 ${loop} 步`,
  ends: '到此结束',
  // Both arguments are finished phrases from goTo, roundEnds or ends. goTo(5) and roundEnds(2)
  // together give "「是」接着到第 5 步；「否」这一轮做完，回到第 2 步".
  branches: (yes: string, no: string) => `「是」${yes}；「否」${no}`,
  // The steps arrive already joined, as in "3、4、5"; first is the one that each round begins with.
  loopBody: (steps: string, first: number) => `循环体是第 ${steps} 步，每轮从第 ${first} 步开始`,
  // Completed by a phrase such as goTo(6), which gives "全部轮次做完后接着到第 6 步".
  loopDone: (next: string) => `全部轮次做完后${next}`,
  origin: '本技能由平台的「工具编排」自动生成：按下面顺序【真实调用】对应工具，不要凭想象编结果。',
  inputs: '输入',
  inputLine: ({ label, isOptional }: FlowInput) => label + (isOptional ? '（可不填）' : ''),
  noInputs: '无（全部参数由编排内部决定）',
  steps: '执行顺序',
  texts: '步骤里的全文',
  rules: '规则',
  ruleLines: [
    '必须按上面的顺序执行，上一步的结果要作为下一步的参数时，用上一步真实返回的字段值。',
    '工具调用失败就停下来，把工具返回的错误原文告诉用户，不要自己编一个结果继续往下走。',
    '工具返回里如果有文件路径，向用户报告真实路径，不要改写。',
    '全部步骤跑完后，用一句话汇总每一步的关键结果（数字/路径/状态），不要贴原始 JSON 全文。',
  ],
  roadRule: '步骤里写了接着到第几步的，就到那一步，中间的不做；没写的做下一步。',
}

/**
 * Derived from the Chinese words, so an entry added there does not compile until ENGLISH has it
 * too, with parameters that fit.
 */
export type SkillWords = typeof CHINESE

/**
 * The Record demands a wording for every operator of FlowCondition, so a new one cannot be
 * forgotten here.
 */
const OPERATORS: Record<FlowCondition['op'], string> = {
  '==': 'equals',
  '!=': 'differs from',
  '>': 'is more than',
  '>=': 'is at least',
  '<': 'is less than',
  '<=': 'is at most',
  contains: 'contains',
  notContains: 'lacks',
  isEmpty: 'is empty',
  notEmpty: 'is not empty',
  truthy: 'holds',
  falsy: 'does not hold',
}

/**
 * The English counterpart of condText. The default matters for loops, whose text is built even
 * where they carry no condition.
 */
function conditionIn(condition: Partial<FlowCondition> = {}): string {
  const op = operatorOf(condition.op)
  // Long sides are cut, the left one to 60 characters and the right one to 40, to keep the step on
  // a readable line. A blank left side is named as "(nothing)", so that the sentence does not
  // start with the operator.
  const start = `${cutTo(condition.left, 60) || '(nothing)'} ${OPERATORS[op]}`
  // Operators that compare with nothing end the sentence here, and a right side still stored in
  // the condition is not shown.
  return needsRight(op) ? `${start} ${cutTo(condition.right, 40)}` : start
}

/**
 * The leading blank belongs to the remark, so an empty path leaves no double blank in the
 * sentence.
 */
const taken = (path: string): string => path && ` (its ${path})`

const ENGLISH: SkillWords = {
  gap: '; ',
  comma: ', ',
  quoted: text => `"${text}"`,
  // The path may be undefined here, as the type has it optional; that and an empty text both mean
  // the whole result.
  result: (step, path) => (path ? `${path} of step ${step}'s result` : `the whole result of step ${step}`),
  constant: value => `the fixed value "${value}"`,
  input: name => `the user's input "${name}"`,
  file: path => `the file path "${path}"`,
  variable: value => `the variable "${value}"`,
  stored: ({ name, path }) => `keep the result${taken(path)} as the variable ${name}`,
  written: (file, path) => `write the result${taken(path)} to the file ${file}`,
  call: (label, fnName, params) =>
    `Call the tool "${label}" (function ${fnName || 'unknown'}) ${params ? `with ${params}` : 'without parameters'}`,
  vars: items => `Set variables: ${items}`,
  branch: cond => `Decide: ${conditionIn(cond)} → if so take "yes", otherwise "no"`,
  loop({ mode, list, times, cond, collect }) {
    // As in the Chinese loop, each text is built whatever the mode, so conditionIn has to cope
    // with a missing cond.
    const what = {
      for: `for each item of ${list}`,
      times: `${times} times`,
      while: `as long as "${conditionIn(cond)}"`,
    }[mode]
    return `Loop (${what}${collect ? `, results collected in ${collect}` : ''}): repeat the steps of its body, one round after the other`
  },
  firstItems: count => `only the first ${count} items`,
  mostRounds: count => `at most ${count} rounds`,
  itemName: name => `each round's item is {{${name}}}`,
  indexName: name => `each round's number is {{${name}}}`,
  model: (prompt, variable, isJson) =>
    `Ask the model: ${prompt} (keep the answer as the variable ${variable}${isJson ? '; JSON only' : ''})`,
  prompt: 'prompt',
  system: 'system prompt',
  variableText: name => `variable ${name}`,
  left: 'left side',
  right: 'right side',
  // needsText quotes this title word for word, so the two must go on fitting together.
  textTitle: (step, what) => `Step ${step}: ${what}`,
  needsText: title => `use the whole text under "${title}" below`,
  unclear: 'this step is not clear: stop here and ask the user what is meant',
  mayFail: 'if it fails, skip it and go on',
  disabled: ' (disabled: skip this step)',
  unreached: 'no link leads to this step: do not carry it out',
  goTo: step => `go on with step ${step}`,
  roundEnds: loop => `the round ends here: back to step ${loop}`,
  ends: 'end here',
  branches: (yes, no) => `"yes": ${yes}; "no": ${no}`,
  loopBody: (steps, first) => `its body: ${steps}; each round begins with step ${first}`,
  loopDone: next => `after the last round: ${next}`,
  origin:
    'Made by the platform from a flow. Really call the tools below, in this order, and never make up what they would answer.',
  inputs: 'Inputs',
  inputLine: ({ label, isOptional }) => label + (isOptional ? ' (optional)' : ''),
  noInputs: 'None (the flow itself sets every parameter)',
  steps: 'Steps',
  texts: 'Texts of the steps',
  rules: 'Rules',
  ruleLines: [
    'Keep to the order above. Where a step takes the result of an earlier one, use the value that was really returned.',
    "When a tool fails, stop and give the user the tool's own error message. Never make up a result to go on with.",
    'Where a tool returns the path of a file, tell the user that path as it is.',
    'At the end, sum up the main result of each step (figures, paths, states) in one sentence, without the raw JSON.',
  ],
  roadRule: 'Where a step says which one to go on with, skip those between. Otherwise do the next one.',
}

/**
 * A function and not a constant, so the language is asked for at each call and a change after
 * loading takes effect.
 */
export const skillWords = (): SkillWords => bilingual(CHINESE, ENGLISH)
