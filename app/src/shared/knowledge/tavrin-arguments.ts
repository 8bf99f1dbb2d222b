/**
 * The arguments of the triple knowledge bases' command-line tool. The tool reads them here, and so does the guard that
 * keeps an agent to its own bases: where the two understood a line differently, the guard would let the wrong one pass.
 */

export interface ToolOption {
  name: string
  /** "true" for one that stands alone. */
  value: string
  isFlag: boolean
  /** Its place among the arguments. */
  from: number
  to: number
}

interface TavrinArguments {
  command: string
  /** What follows the command and is no option. */
  positionals: string[]
  options: ToolOption[]
  /** The value of the first of these options that is given; of one that is repeated, the last. */
  given(...names: string[]): string | undefined
}

export const KB_OPTIONS = ['kb', 'knowledge', 'k']

export function parseTavrinArguments(args: readonly string[]): TavrinArguments {
  const options: ToolOption[] = []
  const words: string[] = []
  for (let from = 0, word = args[from]; word !== undefined; word = args[from]) {
    const option = word.startsWith('--') ? optionOf(word, args[from + 1], from) : undefined
    if (option) options.push(option)
    else words.push(word)
    from = option ? option.to : from + 1
  }
  const values = new Map(options.map(({ name, value }) => [name, value]))
  const given = (...names: string[]) => names.map(name => values.get(name)).find(value => value !== undefined)
  return { command: (words[0] ?? given('cmd') ?? '').toLowerCase(), positionals: words.slice(1), options, given }
}

function optionOf(word: string, next: string | undefined, from: number): ToolOption {
  const name = word.slice(2)
  const sign = name.indexOf('=')
  if (sign > 0) return { name: name.slice(0, sign), value: name.slice(sign + 1), isFlag: false, from, to: from + 1 }
  const isFlag = next === undefined || next.startsWith('--')
  return { name, value: isFlag ? 'true' : next, isFlag, from, to: from + (isFlag ? 1 : 2) }
}
