/** The arguments of a skill's script, as a flow words them: one line with quotes and placeholders. */
import { textOrJson } from '../../shared/json'
import { exactJson } from '../../system/exact-json'
import { fillTpl, type TemplateContext, wholeVar } from './templates'

const WORD = /(?<!\S)([^\s"'=]+=)?(?:"([^"]*)"|'([^']*)')(?!\S)|(?:\{\{[^{}]*\}\}|\S)+/g

const wordsIn = (line: string): string[] =>
  [...line.matchAll(WORD)].map(([whole, name = '', double, single]) => {
    const quoted = double ?? single
    return quoted === undefined ? whole : name + quoted
  })

/** Filled word by word: a path with a blank in it stays one argument. Models also write the words as a list in JSON. */
export function filledArguments(line: string, data: TemplateContext): unknown {
  const list = exactJson(line)
  const words = Array.isArray(list) ? list.map(textOrJson) : wordsIn(line)
  if (words.length === 1 && wholeVar(words[0]!)) return oneOrLine(fillTpl(words[0], data))
  return words.flatMap(word => [fillTpl(word, data)].flat().map(textOrJson))
}

/** A text that comes from elsewhere is one argument, unless it names options. */
export const oneOrLine = (value: unknown): unknown =>
  typeof value === 'string' && value.trim() !== '' && !/(^|\s)--?[a-z]/i.test(value) ? [value] : value
