/** A model's answer as a draft for the form, with all that can be found wrong in it without running it. */
import { DESC_MAX, exportsRun, TOOL_NAME_MAX, type ToolDraft, type ToolParam } from '../../../shared/tools'
import { inWords, UNFINISHED_REPLY } from '../../../system/model-replies'
import { errorText, trimmed } from '../../../system/util'
import { validate } from '../validation'
import { WORD_TEXT_PATTERN } from './prompts'
import { codeIn, collectParamRefs, paramKey, readParams, syntaxErrorIn, toolIn, UselessAnswer } from './replies'
import { typedRoute } from './typed-route'

interface Asked extends Pick<ToolDraft, 'name' | 'desc' | 'runtime'> {
  hint: string
}

export function readDraft(answer: string, asked: Asked): ToolDraft {
  const { object: reply, cut } = toolIn(answer, ({ code, params }) => Boolean(code ?? params))
  if (cut) throw new Error(UNFINISHED_REPLY)
  if (!reply) throw new UselessAnswer('模型这次没按格式返回（没找到 JSON），直接重试一次通常就好；连续失败请换一个模型')
  const guessed: string[] = []
  const outsideName = (said: string, name: string): Pick<ToolParam, 'orig'> => {
    const orig = nameIn(asked.hint, said)
    if (!orig) guessed.push(name)
    return orig === name ? {} : { orig: orig ?? said }
  }
  const draft: ToolDraft = {
    name: inWords(reply.name || asked.name).slice(0, TOOL_NAME_MAX),
    desc: inWords(reply.desc || asked.desc).slice(0, DESC_MAX),
    params: readParams(reply.params, (entry, name) => ({
      ...('default' in entry && { default: entry.default }),
      ...(asked.runtime === 'http' && outsideName(trimmed(entry.name || entry.param), name)),
    })),
    code: codeIn(reply.code, answer),
    note: inWords(reply.note).slice(0, 300),
    problems: [],
    renamed: [],
    runtime: asked.runtime,
    raw: answer.slice(0, 4000),
  }
  if (draft.runtime === 'node') reconcile(draft)
  else draft.http = typedRoute(reply, asked.hint, draft.params)
  if (guessed.length > 0) {
    draft.problems.push(`你的要求里没有写接口怎么称呼参数 ${guessed.join('、')}，请按接口说明核对「对方用的名字」`)
  }
  try {
    // What the user hasn't said of an address, the form asks for.
    validate({ ...draft, http: { baseUrl: 'https://placeholder.invalid' } }, { allowNoCode: true })
  } catch (error) {
    draft.problems.push(errorText(error))
  }
  if (draft.runtime === 'node') draft.problems.push(...problemsIn(draft.code))
  return draft
}

/**
 * How the page or the sentence that a model was given writes a parameter's name, and so the service itself. Models write it
 * in small letters, or with other signs between its words.
 */
function nameIn(hint: string, said: string): string | undefined {
  const letters = said.match(/[\p{L}\p{N}]/gu) ?? []
  const written = `(?<![A-Za-z0-9_]-?)\\$?${letters.join('[-_.:[$]?')}\\]?(?!-?[A-Za-z0-9_])`
  const found = letters.length > 0 ? [...hint.matchAll(new RegExp(written, 'gi'))] : []
  // In a table, a query or quotes it stands as a name, and elsewhere it may be a word or a part of an address.
  const asNames = found.filter(({ index }) => /[|?&"'`]\s*$/.test(hint.slice(Math.max(0, index - 9), index)))
  const names = (asNames.length > 0 ? asNames : found).map(([name]) =>
    name.includes('[') ? name : name.replace(']', ''),
  )
  return names.includes(said) ? said : names[0]
}

/** Makes the table say what the code reads. */
function reconcile({ code, params, problems, renamed }: ToolDraft): void {
  const read = collectParamRefs(code)
  if (read.length === 0) return
  const undeclared = () => read.filter(name => !params.some(param => param.name === name))
  const unread = () => params.filter(({ name }) => !read.includes(name))
  for (const param of unread()) {
    const to = undeclared().find(name => paramKey(name) === paramKey(param.name))
    if (!to) continue
    renamed.push({ from: param.name, to })
    param.name = to
  }
  for (const name of undeclared()) {
    const desc = '（代码里用到、但 AI 没在参数表里声明，已自动补上，请补说明）'
    params.push({ name, type: 'string', required: false, desc })
    problems.push(`代码里读取了参数 ${name}，但参数表里没有它，已自动补上（建议补一句说明，并在需要时勾必填）`)
  }
  for (const { name } of unread()) {
    problems.push(`参数「${name}」在代码里没有被读取，填了也不会生效（可删掉，或让 AI 重新生成）`)
  }
}

/** What its model is to look at once more: why a tool can't even begin, or names that few services have. */
export function whyDoubtful(draft: ToolDraft): string {
  if (draft.runtime === 'node') return whyBroken(draft.code)
  const names = draft.params.flatMap(({ orig = '' }) => (/\p{Script=Han}/u.test(orig) ? orig : []))
  return names.length > 0
    ? `参数名「${names.join('、')}」是中文：只有对方接口真的这样命名才照抄，否则写接口自己的参数名`
    : ''
}

function whyBroken(code: string): string {
  if (!exportsRun(code)) return '生成的代码里没有 `module.exports = { run }`，需要人工补一下'
  const syntaxError = syntaxErrorIn(code)
  return syntaxError && `生成的代码有语法错误：${syntaxError}`
}

function problemsIn(code: string): string[] {
  const problems = [whyBroken(code)].filter(Boolean)
  if (/<w:t\[\^>\][*+]>/.test(code)) {
    problems.push(
      `代码取 docx 正文用的正则会把 <w:tab/>、<w:tabs> 这类标记当成文字，用户打开文件会是乱码；应写成 ${WORD_TEXT_PATTERN}`,
    )
  }
  if (code.includes('word/document.xml') && code.includes('pStyle') && !code.includes('styles.xml')) {
    problems.push(
      '代码只看 pStyle 编号、没读 word/styles.xml 认样式名，目录行会被当成章节标题；' +
        '应先解析 styles.xml 把 styleId 映射成 heading 1 / toc 1 之类的样式名，并丢掉 toc 目录行',
    )
  }
  return problems
}
