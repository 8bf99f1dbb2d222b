/** A model's names, types and tables of parameters, which are seldom quite what it was asked for. */
import { compileFunction } from 'node:vm'
import { fieldsOf, isRecord, listIn } from '../../../shared/json'
import { exportsRun, type ToolParam } from '../../../shared/tools'
import { choiceIn, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords, type JsonObject, type ObjectReply, readObject } from '../../../system/model-replies'
import { inOwnKeys, type Translations } from '../../../system/own-keys'
import { asText, errorText, escapeRegExp, trimmed } from '../../../system/util'
import { withoutFence } from '../../documents/answered-text'
import { normalizeType } from '../outside-params'

const TRANSLATED: Translations = {
  name: '名称 名字 工具名 工具名称 参数名',
  desc: '说明 描述 工具说明 参数说明',
  params: '参数 参数表 参数列表',
  type: '类型 参数类型',
  required: '必填 是否必填',
  default: '默认 默认值',
  code: '代码 源码 完整源码',
  method: '方法 请求方法',
  url: 'address endpoint 地址 接口地址',
  headers: '请求头',
  note: '备注 提示',
  why: '修改说明 修改原因',
  rootCause: '根本原因 出错原因',
}

/** What a model has answered for a tool: the last of several versions. */
export function toolIn(answer: string, isMeant: (tool: JsonObject) => boolean): ObjectReply {
  const own = (tool: JsonObject | null) => tool && inOwnKeys(tool, TRANSLATED, ['default', 'headers'])
  const { object, cut } = readObject(answer, tool => isMeant(inOwnKeys(tool, TRANSLATED)))
  return { object: own(object), cut: own(cut) }
}

/** In doubt it is a text, which takes everything. */
export const normType = normalizeType

export function normParamName(raw: unknown, index: number): string {
  const given = trimmed(raw)
  const name = (/[a-z][A-Z]/.test(given) ? given : given.toLowerCase()).replace(/[\W_]+/g, '_').replace(/^_|_$/g, '')
  return (/^[A-Za-z]/.test(name) ? name : `param${index + 1}`).slice(0, 40)
}

/** Its message is for the model, which is asked once more, and for the user. */
export class UselessAnswer extends Error {}

/** Some models write code as a list of its lines, in a fence, or behind their JSON. */
export function codeIn(value: unknown, answer: string): string {
  const written = Array.isArray(value) ? value.map(asText).join('\n') : typeof value === 'string' ? value : ''
  const fenced = answer.split(/^```.*$/m).filter((text, index) => index % 2 === 1 && !/^\s*[{[]/.test(text))
  const code = withoutFence(written, false)
  return [code, ...fenced].find(exportsRun) ?? code
}

/** The entries of a table that may also be a single entry, a list of names, a map of them or a JSON schema. */
function entriesIn(given: unknown): Record<string, unknown>[] {
  if (Array.isArray(given)) return given.map(entry => (typeof entry === 'string' ? { name: entry } : fieldsOf(entry)))
  const table = fieldsOf(given)
  if (typeof (table.name ?? table.param) === 'string') return [table]
  const needed = listIn(table.required)
  return Object.entries(fieldsOf(table.properties ?? table)).map(([name, entry]) =>
    isRecord(entry) ? { required: needed.includes(name), ...entry, name } : { name, desc: entry },
  )
}

const NEEDED: Words<'yes' | 'no'> = {
  yes: `${YES_OR_NO.yes}|必填|必须|required`,
  no: `${YES_OR_NO.no}|选填|可选|非必填|optional|0`,
}

/** In doubt the parameter is demanded, and the user sees it ticked. */
const isYes = (value: unknown): boolean => Boolean(value) && choiceIn(value, NEEDED) !== 'no'

/** A model's table of parameters. `more` says what else an entry gets, or gets instead. */
export function readParams(
  given: unknown,
  more: (entry: Record<string, unknown>, name: string) => Partial<ToolParam>,
): ToolParam[] {
  const params = entriesIn(given)
    .slice(0, 30)
    .map((entry, index): ToolParam => {
      const name = normParamName(entry.name || entry.param, index)
      const desc = inWords(entry.desc || entry.description).slice(0, 120)
      return { name, type: normType(entry.type), required: isYes(entry.required), desc, ...more(entry, name) }
    })
  return params.filter(({ name }, index) => params.findIndex(other => other.name === name) === index)
}

/** The same for all ways to write a name. */
export const paramKey = (name: string): string => name.toLowerCase().replace(/[_.-]/g, '')

/** `run` may call its first parameter otherwise, or take it apart at once. */
const FIRST_PARAM = /(?:\bfunction run|\brun ?[=:] ?(?:async )?(?:function ?)?) ?\( ?([A-Za-z_$][\w$]*)/
const TAKEN_APART = /\brun ?(?:[=:] ?(?:async )?(?:function ?)?)?\( ?\{([^{}]*)\}/

/** The names that code reads from what `run` is handed. */
export function collectParamRefs(source: string): string[] {
  const code = source.replace(/(?<!:)\/\/.*|\/\*[\s\S]*?(?:\*\/|$)/g, '').replace(/\s+/g, ' ')
  const given = escapeRegExp(FIRST_PARAM.exec(code)?.[1] ?? 'params')
  const found = (before: string, behind = '') =>
    [...code.matchAll(new RegExp(`${before}(?<![\\w$.])${given}(?![\\w$])${behind}`, 'g'))].map(([, name = '']) => name)
  const destructured = [TAKEN_APART.exec(code)?.[1] ?? '', ...found('(?:const|let|var) ?\\{([^{}]*)\\} ?= ?')]
    .flatMap(list => list.split(','))
    .map(entry => entry.split(/[:=]/)[0]!.replace('...', '').trim())
  const names = [
    ...found('', ' ?\\??\\. ?([A-Za-z_$][\\w$]*)'),
    ...found('', ' ?(?:\\?\\.)?\\[ ?[\'"]([A-Za-z_$][\\w$]*)[\'"] ?\\]'),
    ...destructured.filter(name => /^[A-Za-z_$][\w$]*$/.test(name)),
  ]
  return [...new Set(names)]
}

/** Empty for code that compiles. It is never run. */
export function syntaxErrorIn(code: string): string {
  try {
    compileFunction(code)
    return ''
  } catch (error) {
    return errorText(error)
  }
}
