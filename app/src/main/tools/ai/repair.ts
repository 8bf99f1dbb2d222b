/** A model's answer as the repair of a tool. Code that couldn't run is refused. */
import { isDeepStrictEqual as isEqual } from 'node:util'
import { exportsRun, type ToolParam, type ToolRepair } from '../../../shared/tools'
import { inWords, UNFINISHED_REPLY } from '../../../system/model-replies'
import { trimmed } from '../../../system/util'
import { wholeCode } from '../../documents/left-out-code'
import { lostNames } from '../../skills/syntax'
import { codeIn, collectParamRefs, readParams, syntaxErrorIn, toolIn, UselessAnswer } from './replies'

const withoutBlanks = (code: string): string => code.replace(/\s/g, '')

/** What it leaves out can't be put back. */
function shortened(lost: readonly string[] = []): UselessAnswer {
  const undefinedNames = lost.length > 0 ? `。还在用、却没有定义的有：${lost.join('、')}` : ''
  return new UselessAnswer(
    `模型省略了部分代码，没有采用：code 必须是完整的代码，一行也不能用“其余不变”一类的注释代替${undefinedNames}`,
  )
}

export async function readRepair(
  answer: string,
  old: { code: string; params: ToolParam[] },
): Promise<Omit<ToolRepair, 'model'>> {
  const { object, cut } = toolIn(answer, ({ code }) => Boolean(code))
  const reply: Record<string, unknown> = object ?? { why: '模型直接给了代码（没按 JSON 格式返回）' }
  const code = wholeCode(codeIn(reply.code, answer).trim(), old.code, true)
  if (code === undefined) throw shortened()
  const lost = await lostNames(code, old.code)
  if (lost.length > 0) throw shortened(lost)
  if (!code && cut) throw new Error(UNFINISHED_REPLY)
  if (!code) throw new UselessAnswer('模型这次没给出代码（可能被限流或没按格式返回），请再点一次「AI 修复并重测」')
  if (!exportsRun(code))
    throw new UselessAnswer('模型给的代码里没有 `module.exports = { run }`，没有采用；请再试一次或换个模型')
  const syntaxError = syntaxErrorIn(code)
  if (syntaxError) throw new UselessAnswer(`模型改出来的代码有语法错误（${syntaxError}），没有采用；请再点一次`)
  const params = readParams(reply.params, (entry, name) => {
    const named = (wanted: string) => old.params.find(param => param.name === wanted)
    const stored = named(trimmed(entry.name || entry.param)) ?? named(name)
    // Its spelling is what the code reads, and the rest the model isn't asked for.
    return stored ? { name: stored.name, orig: stored.orig, default: stored.default, options: stored.options } : {}
  })
  const isSameCode = withoutBlanks(code) === withoutBlanks(old.code)
  const table = tableFor(code, params, old.params)
  refuseRenamed(code, params, old)
  return {
    code: isSameCode ? old.code : code,
    why: inWords(reply.why).slice(0, 200) || '已按这次的问题重写了出错的部分',
    rootCause: inWords(reply.rootCause).slice(0, 200),
    params: table,
    changed: !isSameCode || !isEqual(table.map(callOf), old.params.map(callOf)),
  }
}

/** What matters to who calls it. Models put a description in other words each time. */
const callOf = ({ name, type, required }: ToolParam) => ({ name, type, required })

/** The reply's table, as far as the code knows its names. What the code reads can't get another one there alone. */
function tableFor(code: string, given: ToolParam[], old: ToolParam[]): ToolParam[] {
  if (given.length === 0) return old
  const read = collectParamRefs(code)
  const kept = old.flatMap(
    param => given.find(({ name }) => name === param.name) ?? (holds(code, param.name) ? param : []),
  )
  const added = given.filter(({ name }) => read.includes(name) && !old.some(param => param.name === name))
  return [...kept, ...added]
}

const holds = (code: string, name: string): boolean => new RegExp(`\\b${name}\\b`).test(code)

/** The user has filled in the old name, and flows and agents know it. */
function refuseRenamed(code: string, given: ToolParam[], old: { code: string; params: ToolParam[] }): void {
  const read = [...collectParamRefs(code), ...given.map(({ name }) => name)]
  const added = read.find(name => holds(code, name) && !holds(old.code, name))
  const gone = old.params.find(({ name }) => holds(old.code, name) && !holds(code, name))
  if (added && gone) {
    throw new UselessAnswer(
      `模型改的代码不再读取参数「${gone.name}」，改读「${added}」，已经填好的值会用不上，没有采用；请再点一次`,
    )
  }
}
