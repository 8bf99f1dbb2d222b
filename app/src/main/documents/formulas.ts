/**
 * Formulas that models write in LaTeX, as people type them in a line: (a + b)/2, √(x). They stay words that anybody can
 * change, with the tags of `markup.ts` for what is raised, lowered or in the middle.
 */
import { fencesIn } from './fences'
import { type MarkedLine, markedLines } from './markup'
import { lowered, raised } from './office-file/scripts'

/** Code between backticks is passed over. In doubt a sign stays: prices have dollars too, and clauses brackets. */
const INLINE =
  /(?<!`)(`+)(?!`).{0,999}?(?<!`)\1(?!`)|(?<![\w$\\])(\$\$?)(?![\s{$])((?:\\.|[^\\$]){1,999}?)(?<!\s)\2(?![\w{$])|(?<![\w:\\]|^\s{0,9})\\\(((?:(?!\\\().){1,999}?)\\\)/g
const IS_TEXT = /\p{Script=Han}|[，。；：]| [a-z]{2,} |^\d.*[,;)] /iu
const CALCULATES = /[\\^_=+]|^\s*\p{L}\s*$/u
/** Of a formula in lines of its own. */
const OPENING = /^\s*(?:\$\$|\\\[)/
const CLOSING = /(?:\$\$|\\\])\s*$/

export function markedWithFormulas(markdown: string): MarkedLine[] {
  const lines = markdown.split(/\r?\n/)
  const { code } = fencesIn(lines)
  return markedLines(withTypedFormulas(lines, code), code)
}

const INDEX = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|<(su[bp])>([^<>]*)<\/\2>/gi

/** For a document or a message whose words get their looks from elsewhere: 10⁵, c₁, COD. */
export function withPlainFormulas(markdown: string): string {
  const lines = markdown.split(/\r?\n/)
  const { code } = fencesIn(lines)
  const plain = (text: string): string => {
    const said = text.replace(INDEX, (written: string, ticks?: string, tag?: string, index = '') =>
      ticks ? written : /sup/i.test(tag!) ? power(index) : /^\d+$/.test(index) ? lowered(index) : index,
    )
    // What stands within another index comes first.
    return said === text ? text : plain(said)
  }
  return withTypedFormulas(lines, code)
    .map((line, at) => (code.has(at) ? line : plain(line)))
    .join('\n')
}

/** "4th" needs no sign, "x^(a+b)" does. */
const power = (index: string): string =>
  /^\p{L}{2,}$/u.test(index) ? index : /^\([^()]*\)$/.test(index) && /\p{L}/u.test(index) ? `^${index}` : raised(index)

/** As many lines as before. */
function withTypedFormulas(lines: readonly string[], code: ReadonlySet<number>): readonly string[] {
  if (!lines.some(line => /\$|\\[([]/.test(line))) return lines
  const typed = lines.map((line, at) => (code.has(at) ? line : line.replace(INLINE, inLine)))
  for (let at = 0; at < lines.length; at++) {
    if (code.has(at) || !OPENING.test(lines[at]!)) continue
    let end = at
    while (end < lines.length && !CLOSING.test(end > at ? lines[end]! : lines[at]!.replace(OPENING, ''))) end++
    const [formula = ''] = lines
      .slice(at, end + 1)
      .join('\n')
      .replace(OPENING, '')
      .split(CLOSING)
    if (end === lines.length || !CALCULATES.test(formula) || /\n\s*\n|\$\$|\\[[\]]/.test(formula)) continue
    typed.fill('', at, end + 1)
    typed[at] = `<center>${typedFormula(formula)}</center>`
    at = end
  }
  return typed
}

function inLine(written: string, _ticks?: string, _sign?: string, dollars?: string, brackets = ''): string {
  const formula = dollars ?? (CALCULATES.test(brackets) ? brackets : '')
  return !formula || IS_TEXT.test(formula.replace(/\{[^{}]*\}/g, '')) ? written : typedFormula(formula)
}

const GREEK =
  'alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho varsigma sigma tau upsilon phi chi psi omega'
const SIGNS =
  'times× cdot· div÷ pm± mp∓ le≤ leq≤ ge≥ geq≥ ne≠ neq≠ approx≈ equiv≡ sim~ propto∝ infty∞ sum∑ prod∏ int∫ partial∂ ' +
  'circ° degree° prime′ to→ rightarrow→ leftarrow← Rightarrow⇒ rightleftharpoons⇌ uparrow↑ downarrow↓ ldots… cdots… ' +
  'dots… in∈ varepsilonε varphiφ left right displaystyle limits'
const NAMED = new Map([
  ...GREEK.split(' ').flatMap((name, index): [string, string][] => {
    const sign = String.fromCodePoint(0x3b1 + index)
    return [
      [name, sign],
      [name[0]!.toUpperCase() + name.slice(1), sign.toUpperCase()],
    ]
  }),
  ...SIGNS.split(' ').map((entry): [string, string] => [/^[a-zA-Z]+/.exec(entry)![0], entry.replace(/^[a-zA-Z]+/, '')]),
])

/** What stands over a letter. */
const OVER: Record<string, string> = { bar: '\u0304', overline: '\u0304', hat: '\u0302', vec: '\u20d7', dot: '\u0307' }

function typedFormula(latex: string): string {
  const tokens = latex.match(/\\(?:[a-zA-Z]+|.)|\s+|[^\\]/gsu) ?? []
  return tidy(read(tokens.reverse()))
}

/** LaTeX sets the room between signs by itself, and needs some behind the name of one. */
const tidy = (text: string): string =>
  text
    .replace(/(?<! )([×·÷±≤≥≠≈→=]) /g, '$1')
    .replace(/ +(?= |<su[bp]>)|(?<=Δ) (?=[a-z])/gi, '')
    .trim()

const FRACTION = /^\\[dtc]?frac$/
const FACTOR_ENDS = /(?:[\p{L}\p{N})]|<\/su[bp]>) ?$/u
const FACTOR_BEGINS = /^ ?[\p{L}\p{N}(√∑∏∫]/u

/** Up to the end of the group. The tokens lie with the next one last. */
function read(tokens: string[], end = ''): string {
  let text = ''
  let [fraction, gap] = ['', '']
  while (tokens.length > 0 && tokens.at(-1) !== end) {
    const isFraction = FRACTION.test(tokens.at(-1)!)
    const piece = next(tokens)
    if (fraction && piece === ' ') {
      gap = piece
      continue
    }
    // Beside a factor it needs brackets.
    if (fraction) text += (FACTOR_BEGINS.test(piece) || FACTOR_ENDS.test(text) ? `(${fraction})` : fraction) + gap
    ;[fraction, gap] = [isFraction ? piece : '', '']
    if (!isFraction) text += piece
  }
  tokens.pop()
  return text + (fraction && FACTOR_ENDS.test(text) ? `(${fraction})` : fraction)
}

function next(tokens: string[]): string {
  const token = tokens.pop()!
  const argument = (): string => {
    while (/^\s+$/.test(tokens.at(-1) ?? '')) tokens.pop()
    return tokens.length > 0 ? next(tokens) : ''
  }
  if (token === '{') return read(tokens, '}')
  if (token === '_') return `<sub>${argument().trim()}</sub>`
  if (token === '^') {
    const power = argument().trim()
    return /^[°′]$/.test(power) ? power : `<sup>${power}</sup>`
  }
  if (/^\s+$|^~$/.test(token)) return ' '
  if (token === '&') return ''
  if (!token.startsWith('\\')) return token
  const name = token.slice(1)
  if (name === '\\') return '<br>'
  if (/^[,;: ]$|^q?quad$/.test(name)) return ' '
  if (FRACTION.test(token)) return `${bracketed(argument())}/${bracketed(argument())}`
  if (name === 'sqrt') {
    const root = tokens.at(-1) === '[' ? read(tokens, ']').slice(1) : ''
    return `${root && `<sup>${root}</sup>`}√${bracketed(argument())}`
  }
  if (OVER[name])
    return argument()
      .trim()
      .replace(/^\p{L}/u, `$&${OVER[name]}`)
  // The name of what begins or ends there.
  if (/^(?:begin|end)$/.test(name)) return argument() && ''
  // Of others, what they are given counts, as in \text{…}, or their name, as in \lg x.
  return (
    NAMED.get(name) ?? (tokens.at(-1) === '{' ? argument() : /^[a-z]/i.test(name) ? `${name} ` : name.replace('!', ''))
  )
}

const bracketed = (part: string): string => {
  const text = tidy(part)
  return /^(?:[\p{L}\p{M}\p{N}.%]|<\/?su[bp]>)*$|^\([^()]*\)$/u.test(text) ? text : `(${text})`
}
