/** A node that asks a model: its prompt with the values filled in, and the reply as text or JSON. */
import type { ModelNode } from '../../../shared/flows'
import { beginMark, endMark, handedIn, signFor } from '../../../shared/handed-in'
import { textOrJson } from '../../../shared/json'
import { readValue, UNFINISHED_REPLY } from '../../../system/model-replies'
import { withLanguageRule } from '../../../system/user-language'
import { errorText } from '../../../system/util'
import { documentIn, documentMeant, linesMeant, withoutFence } from '../../documents/answered-text'
import { HOW_TO_PLACE, withoutTags } from '../../documents/markup'
import { type AskAside, hasRefused } from '../../tasks/files/what-is-meant'
import { fillTpl } from '../templates'
import { verdictIn, withoutVerdict } from '../verdicts'
import { becomesWord, storeResult } from './file-store'
import { verdictRequest } from './judgement'
import { addStep, type Failure, fail, keepValue, type RunState } from './state'

/**
 * A limit for the count in run.llmCalls, which a loop over a list sets back before each round. So
 * 260 items may bring 260 questions, while a loop that goes a number of times shares one count and
 * stops at question 41.
 */
const MAX_LLM_CALLS = 40

const DEFAULT_SYSTEM =
  '你是严谨的业务助手。只回答被问到的事，结论要具体、可执行；需要输出 JSON 时只输出 JSON，不要加任何解释或代码块标记。'
const NO_JSON = '模型返回的不是标准 JSON，已按原文保存（可以改流程为「文本」，或让提示词只输出 JSON）'

export async function execLlm(run: RunState, node: ModelNode): Promise<Failure | undefined> {
  const start = Date.now()
  const prompt = textOrJson(fillTpl(node.prompt, run.data))
  let answer: Awaited<ReturnType<typeof answerFor>>
  try {
    answer = await answerFor(run, node, prompt)
  } catch (error) {
    // Nothing has been kept yet at this point, so this function gives no answer to later steps
    // when the question fails.
    return fail(run, node, errorText(error), { ms: Date.now() - start })
  }
  const { value, verdict, warn } = answer
  // Later steps may send it as a message.
  const result = typeof value === 'string' && node.file && becomesWord(node.file.path) ? withoutTags(value) : value
  run.answers.push({ value: result, name: node.outputVar, modelId: node.modelId, prompt, verdict })
  keepValue(run, node.outputVar, result)
  run.data.last = result
  // A model's words are not the user's typing, so the record of what was typed must not go on
  // describing an earlier value.
  run.typed.last = undefined
  run.results.set(node.id, result)
  addStep(run, node, {
    ok: true,
    ms: Date.now() - start,
    model: node.modelId || '默认模型',
    outputVar: node.outputVar,
    prompt: prompt.slice(0, 1200),
    output: typeof result === 'string' ? result.slice(0, 3000) : result,
    result,
    ...(warn && { warn }),
  })
  // The file is made from value, whose placing tags a Word file needs, while variables and later
  // steps have got result without them.
  return storeResult(run, node, value)
}

async function answerFor(run: RunState, node: ModelNode, prompt: string) {
  const request = verdictRequest(run, node)
  const wantsJson = node.format === 'json'
  // An empty sign means that no file text is to be marked. That also holds for a JSON node with a
  // file, whose reply is data.
  const sign = node.file && !wantsJson ? signFor(node.id) : ''
  const reply = await ask(run, node, prompt, [request, sign && fileRequest(sign, node.file!.path)].join('\n'))
  // Where the second question brings no JSON either, parsed stays undefined and the reply goes on
  // as text below, with a warning instead of a failure.
  const parsed = wantsJson ? (readValue(reply) ?? (await askForJson(run, node, reply))) : undefined
  if (parsed?.isCut) throw new Error(UNFINISHED_REPLY)
  if (parsed) return { value: parsed.value, verdict: undefined }
  // These side questions don't go through ask, so they aren't counted in run.llmCalls. One that
  // fails answers an empty text instead of ending the step.
  const aside: AskAside = (system, question) => {
    const user = `【当时的要求】\n${prompt}\n\n${question}`
    const asked = run.ai()!.ask({ modelId: node.modelId, system, user, signal: run.ctx.signal })
    return asked.then(({ text }) => text).catch(() => '')
  }
  // Looked at before the text is taken apart, and skipped where a verdict was requested.
  if (!request && (await hasRefused(aside, reply))) throw new Error(`模型拒绝了这个要求：${reply.slice(0, 200)}`)
  const text = await ownText(request ? withoutVerdict(reply) : reply, sign, aside)
  if (sign && !text) throw new Error(`模型没有写出文件的内容：${reply.slice(0, 200)}`)
  return { value: text, verdict: verdictIn(reply), warn: wantsJson && NO_JSON }
}

/**
 * Files and messages are made of a text, for people who haven't asked this model. A "好的，周五见。" may be what they are to
 * read. So the model is asked which lines are, and where that isn't clear, all of them stay.
 */
async function ownText(answer: string, sign: string, aside: AskAside): Promise<string> {
  // Of several marked parts the last one counts. Without any, or with an empty one, the model is
  // asked which lines are the document.
  const askForLines = (question: string) => aside('你只判断一段回答里哪些是正文。', question)
  // What is to be a file may also be a question back.
  if (sign) return withoutFence(handedIn(answer, sign).at(-1)?.text || (await documentMeant(answer, askForLines)))
  const text = withoutFence(answer)
  // The extra question is saved where documentIn finds nothing to take off.
  return documentIn(text) === text ? text : withoutFence((await linesMeant(text, askForLines)) || text)
}

function fileRequest(sign: string, path: string): string {
  const looks = /\.txt$/i.test(path) ? '不用 Markdown 的符号' : '用 Markdown 排版'
  const placing = becomesWord(path) ? `；${HOW_TO_PLACE}` : ''
  return `软件会把这次的内容存成文件。把它写在两个标记之间，${looks}${placing}：\n${beginMark(sign)}\n文件的全部内容\n${endMark(sign)}`
}

/** Some models draw a table in its place. */
async function askForJson(run: RunState, node: ModelNode, reply: string): Promise<ReturnType<typeof readValue>> {
  const again = `下面的内容要交给程序处理。请原样改写成 JSON，表格的每一行写成一个对象，只输出 JSON：\n\n${reply}`
  // This goes through ask, so it counts towards the limit, but its failure is swallowed: the first
  // reply is still there to be kept.
  const second = await ask(run, node, again, '').catch(() => '')
  return readValue(second)
}

async function ask(run: RunState, node: ModelNode, user: string, request: string): Promise<string> {
  const ai = run.ai()
  if (!ai) throw new Error('AI 推理节点需要大模型：请先到「🔌 大模型设置」里配置一个模型')
  // Counted before asking, so a question that fails counts as well: number 40 is still asked,
  // number 41 throws.
  if (++run.llmCalls > MAX_LLM_CALLS) {
    throw new Error(`这次运行已经问了 ${MAX_LLM_CALLS} 次模型（可能是循环次数太多），已自动停下`)
  }
  if (!user.trim()) throw new Error('AI 推理的提示词是空的（可能是变量没取到值）')
  // A node's own system prompt is used as filled in; the language rule goes with the default one.
  const system = node.system ? textOrJson(fillTpl(node.system, run.data)) : withLanguageRule(DEFAULT_SYSTEM)
  const rules = [system, request.trim()].filter(Boolean).join('\n\n')
  const reply = textOrJson(
    (await ai.ask({ modelId: node.modelId, system: rules, user, signal: run.ctx.signal })).text,
  ).trim()
  if (!reply) throw new Error('模型没有返回内容，请重试或换一个模型')
  return reply
}
