/**
 * How a Word file sets words apart within a line: in bold, or with a dot below each character, as tests of Chinese do.
 * Models write stars for both. A look is what stands between the tags of `w:rPr`.
 */
export interface Emphasis {
  isOn(look: string): boolean
  /** In the place that Word wants it in. */
  on(look: string): string
  off(look: string): string
}

const BOLD: Emphasis = {
  isOn: look => /<w:b\/>/.test(look),
  on: look => {
    const [first = ''] = /^(?:<w:rStyle\b[^>]*\/>)?(?:<w:rFonts\b[^>]*\/>)?/.exec(look) ?? []
    return `${first}<w:b/><w:bCs/>${look.slice(first.length).replace(/<w:b(?:Cs)?\b[^<>]*\/>/g, '')}`
  },
  off: look => look.replace(/<w:b(?:Cs)?\/>/g, ''),
}

const DOT = /<w:em w:val="(?!none)[^<>]*\/>/
const DOTS: Emphasis = {
  isOn: look => DOT.test(look),
  on: look =>
    look.replace(DOT, '').replace(/(?=<w:(?:lang|eastAsianLayout|specVanish|oMath)\b|$)/, '<w:em w:val="dot"/>'),
  off: look => look.replace(DOT, ''),
}

/** That of a paragraph. */
export const emphasisIn = (source: string): Emphasis => (DOT.test(source) ? DOTS : BOLD)

/** Whether some of its words differ so from the others. */
export function setsApart(source: string): boolean {
  const texts = source.split(/<w:r(?=[ >])/).filter(run => /<w:t[ >]/.test(run))
  return DOT.test(source) || new Set(texts.map(BOLD.isOn)).size > 1
}

export const isBold = BOLD.isOn
