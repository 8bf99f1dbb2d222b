/** Formulas in one line, as people type them: (a+b)/2, √(x), 10⁵. */

import { lowered, raised } from '../office-file/scripts'
import { childOf, elementsOf, textOf, type XmlElement } from '../office-file/xml'
import { writtenNumber } from './number-formats'
import { settingOf } from './styles'

/**
 * Each part goes through this same function, so formulas are put together from the inside out. A
 * part that is absent gives an empty text.
 */
export function equationText(element: XmlElement | undefined): string {
  if (!element) return ''
  const part = (name: string) => equationText(childOf(element, name))
  // Properties stand in a child named after the element, such as m:fPr in m:f.
  const property = (name: string) => settingOf(childOf(element, `${element.name}Pr`), name)
  switch (element.name) {
    // ℎ is listed apart since Unicode keeps the italic h outside the block of the other letters: 𝑥
    // becomes x, and ℎ becomes h.
    case 'm:t':
      // Letters of formulas have forms of their own, which no search would find.
      return textOf(element).replace(/[\u{1d400}-\u{1d7ff}ℎ]/gu, letter => letter.normalize('NFKC'))
    case 'w:t':
      return textOf(element)
    case 'm:f':
      // Stacked without a line, as in a binomial, so a slash would turn it into a division.
      return property('m:type') === 'noBar'
        ? `(${part('m:num')} ${part('m:den')})`
        : `${bracketed(part('m:num'))}/${bracketed(part('m:den'))}`
    case 'm:sSup':
      return part('m:e') + raised(part('m:sup'))
    case 'm:sSub':
      return part('m:e') + lowered(part('m:sub'))
    case 'm:sSubSup':
      return part('m:e') + lowered(part('m:sub')) + raised(part('m:sup'))
    case 'm:sPre':
      return lowered(part('m:sub')) + raised(part('m:sup')) + part('m:e')
    case 'm:rad':
      return `${raised(part('m:deg'))}√${bracketed(part('m:e'))}`
    case 'm:nary':
      return (property('m:chr') ?? '∫') + lowered(part('m:sub')) + raised(part('m:sup')) + bracketed(part('m:e'))
    case 'm:limLow':
    case 'm:limUpp':
      return `${part('m:e')}(${part('m:lim')})`
    case 'm:func':
      return `${part('m:fName')} ${part('m:e')}`
    case 'm:d':
      return `${property('m:begChr') ?? '('}${all(element, 'm:e').join(property('m:sepChr') ?? '|')}${property('m:endChr') ?? ')'}`
    case 'm:m':
      return `[${all(element, 'm:mr').join('; ')}]`
    case 'm:mr':
    case 'm:eqArr':
      return all(element, 'm:e').join(', ')
    case 'm:oMathPara':
      return all(element, 'm:oMath').join('\n')
    default:
      // Deleted text, the old place of moved text and properties say nothing. Whatever else has no
      // case of its own, such as a run, passes on what its children say.
      return /^(w:del|w:moveFrom|.*Pr)$/.test(element.name) ? '' : elementsOf(element).map(equationText).join('')
  }
}

const all = (element: XmlElement, name: string): string[] =>
  elementsOf(element)
    .filter(child => child.name === name)
    .map(equationText)

/**
 * Brackets keep the meaning on one line: a+b over 2 becomes (a+b)/2, while x, 10 and (a+b) stay as
 * they are. The comparison catches (a)(b), whose outer brackets aren't a pair: its last opening
 * one comes after its first closing one.
 */
const bracketed = (text: string): string =>
  /^([\p{L}\p{N}.]*|\(.*\))$/u.test(text) && text.lastIndexOf('(') <= text.indexOf(')') ? text : `(${text})`

/** An old kind of formula: a field's code, such as `EQ \o\ac(○,3)` for ③. Phonetic guides were made so too. */
export function fieldEquationText(code: string): string {
  const [, formula] = /^\s*eq\s(.*)$/is.exec(code) ?? []
  return formula ? switchesText(formula.replace(/\\\*\s*(hps\d+|jc\d+|"[^"]*")\s*/gi, '')) : ''
}

/** What stands before a bracket. */
const LONGEST_OPTIONS = 200

/** Nobody nests formulas deeper. */
const MOST_LEVELS = 20

/**
 * At the deepest level the formula comes back as it was written, which bounds the recursion.
 */
function switchesText(formula: string, levels = MOST_LEVELS): string {
  if (levels === 0) return formula
  let text = ''
  for (let at = 0; at < formula.length; ) {
    // Takes several switches as one, such as \o\ac( in front of its parts.
    const [options] = /^(?:\\[a-z]+\s*(?:\d+\s*)?)+\(/i.exec(formula.slice(at, at + LONGEST_OPTIONS)) ?? []
    if (!options) {
      // A backslash that begins no switch is dropped, and the sign after it is kept.
      text += formula[at] === '\\' ? (formula[++at] ?? '') : formula[at]
      at++
      continue
    }
    const { parts, end } = partsFrom(formula, at + options.length)
    text += combined(
      options.toLowerCase(),
      parts.map(part => switchesText(part, levels - 1)),
    )
    at = end
  }
  return text.trim()
}

/** Between brackets, separated by commas. */
function partsFrom(formula: string, start: number): { parts: string[]; end: number } {
  const parts = ['']
  // Only commas outside inner brackets separate: in \f(\r(3,x),2) the parts are \r(3,x) and 2.
  let depth = 0
  let at = start
  for (; at < formula.length; at++) {
    const sign = formula[at]!
    if (sign === ')' && depth === 0) break
    if (sign === '(') depth++
    if (sign === ')') depth--
    if (/[,，;]/.test(sign) && depth === 0) parts.push('')
    else parts[parts.length - 1] += sign
  }
  // Past the closing bracket. Where none is found, this lies beyond the formula's end, and the
  // caller's loop stops.
  return { parts, end: at + 1 }
}

function combined(options: string, parts: string[]): string {
  const [first = '', second = ''] = parts
  if (options.startsWith('\\f')) return `${bracketed(first)}/${bracketed(second)}`
  // With two parts the first is the degree. With one it is what stands under the root.
  if (options.startsWith('\\r')) return second ? `${raised(first)}√${bracketed(second)}` : `√${bracketed(first)}`
  if (!options.startsWith('\\o')) return parts.join(options.startsWith('\\s') ? ' ' : '')
  // What is written over each other: a circle and its sign, or the sounds and their character.
  const own = parts.at(-1) ?? ''
  // Any pair but a circle and digits keeps only its last part, so a character loses the sounds
  // above it.
  return /^[○〇]$/.test(first) && /^\d+$/.test(own) ? writtenNumber(Number(own), 'decimalEnclosedCircle') : own
}
