/** What a tool gives back, as far as it says so or its code shows it. Nothing runs here. */
import { answerText, mayAnswer } from '../../shared/service-descriptions'
import type { ToolView } from '../../shared/tools'
import { textInFile } from '../../system/lenient-files'
import { truncate } from '../../system/util'

const MOST_CHARS = 300

/** Objects that are returned, or made for a list that is. */
const MADE = /\breturn\s{0,9}(?:\(\s{0,9})?(?=\{)|=>\s?\(\s{0,9}(?=\{)|\.push\(\s{0,9}(?=\{)/g

/** Up to the brace that closes it. Of a long one its beginning says enough. */
function objectAt(code: string, begin: number): string {
  let depth = 0
  for (let end = begin; end < Math.min(code.length, begin + MOST_CHARS); end++) {
    depth += Number(code[end] === '{') - Number(code[end] === '}')
    if (depth === 0) return code.slice(begin, end + 1)
  }
  return code.slice(begin, begin + MOST_CHARS)
}

function objectsIn(code: string): string[] {
  const named = [...code.matchAll(/\breturn ([A-Za-z_$][\w$]{0,40});?\r?$/gm)].map(([, name]) => name!)
  const begun = [...code.matchAll(/\b(?:const|let|var) ([A-Za-z_$][\w$]{0,40}) ?= ?(?=\{)/g)].filter(([, name]) =>
    named.includes(name!),
  )
  const begins = [...code.matchAll(MADE), ...begun].map(({ 0: mark, index }) => index + mark.length)
  const objects = begins.map(begin => objectAt(code, begin).replace(/\s+/g, ' '))
  return [...new Set(objects)].filter(object => !/\b(?:ok|success)\s*:\s*false\b/.test(object))
}

/** The part of a long description that the catalogue leaves out otherwise. */
const RESULT = /(?:返回|输出|得到|returns?\b|gives?\b|outputs?\b).*/is

export function returnsOf({ returns, desc, runtime, entryPath, http }: ToolView): string {
  const said = returns || (runtime === 'http' && http ? answerText(http) : '')
  if (said) return said
  const shown = runtime === 'node' ? objectsIn(textInFile(entryPath)).join(' ') : ''
  return truncate([RESULT.exec(desc)?.[0], shown].filter(Boolean).join(' ').trim(), MOST_CHARS)
}

/**
 * Whether a field may be in its result. Nothing where nobody knows: of a service without a description, and of a script that
 * passes on what somebody else has answered.
 */
export function mayGive({ returns, desc, runtime, entryPath, http }: ToolView, path: string): boolean | undefined {
  if (runtime !== 'node') return runtime === 'http' && http ? mayAnswer(http, path) : undefined
  const fields = path.split(/[.[\]]+/).filter(piece => piece && !/^\d+$/.test(piece))
  const code = textInFile(entryPath)
  const made = objectsIn(code)
  const isPassedOn = made.length === 0 || made.some(object => object.includes('...'))
  return `${returns}\n${desc}\n${code}`.includes(fields[0] ?? '') || (isPassedOn ? undefined : false)
}
