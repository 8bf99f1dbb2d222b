/** Raised and lowered signs in plain text: 10⁵ must not become 105. */

const SIGNS = '0123456789+-=()n'
const RAISED = new Map(Array.from(SIGNS, (sign, index) => [sign, '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ'[index]!]))
const LOWERED = new Map(Array.from(SIGNS, (sign, index) => [sign, '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙ'[index]!]))

export const raised = (text: string): string => written(text, RAISED, '^')
export const lowered = (text: string): string => written(text, LOWERED, '_')

/**
 * One sign without a counterpart sends the whole text to the plain form, so the two never mix:
 * raised('-12') gives ⁻¹², but raised('2.5') gives ^(2.5). A single sign needs no brackets.
 */
function written(text: string, signs: Map<string, string>, otherwise: string): string {
  if (!text) return ''
  const all = Array.from(text, sign => signs.get(sign))
  if (all.every(sign => sign !== undefined)) return all.join('')
  return text.length > 1 ? `${otherwise}(${text})` : otherwise + text
}
