/**
 * A Word file has its indices in one of two ways: raised and lowered by Word, or typed as "³" and "₂". Models always write
 * the second. Where Word does it, new ones are set like their neighbours; a sign that somebody has typed there stays one.
 */

const SIGNS = /[²³¹⁰-ⁿ]+|[₀-₎]+/g
const TEXTS = /<w:t(?: [^<>]*)?>([^<]*)<\/w:t>/g
const SET_BY_WORD = /(?:super|sub)script"\/>(?:<w:[^<>]*\/>){0,3}<\/w:rPr><w:t(?: [^<>]*)?>[^<]{0,9}\d/
/** What Word wants behind it. */
const BEHIND = /<w:(?:rtl|cs|em|lang|eastAsianLayout|specVanish|oMath|rPrChange)\b|<\/w:rPr>$/

/** `own` is the body from before. */
export function withSetIndices(body: string, own: string): string {
  if (!SET_BY_WORD.test(own)) return body
  const typed = new Set(Array.from(own.matchAll(SIGNS)).join(''))
  return body.replace(TEXTS, (whole, text: string, at: number) => {
    if (text.search(SIGNS) < 0) return whole
    const look = lookAt(body, at)
    const written = text.replace(SIGNS, signs => {
      if (Array.from(signs).every(sign => typed.has(sign))) return signs
      const place = signs >= '₀' ? 'sub' : 'super'
      const plain = signs.normalize('NFKC').replaceAll('−', '-')
      return `</w:t></w:r><w:r>${withPlace(look, place)}<w:t>${plain}</w:t></w:r><w:r>${look}<w:t xml:space="preserve">`
    })
    return written === text ? whole : `<w:t xml:space="preserve">${written}</w:t>`
  })
}

function lookAt(body: string, at: number): string {
  const run = Math.max(body.lastIndexOf('<w:r>', at), body.lastIndexOf('<w:r ', at))
  const start = body.indexOf('>', run) + 1
  return body.startsWith('<w:rPr>', start) ? body.slice(start, body.indexOf('</w:rPr>', start) + '</w:rPr>'.length) : ''
}

function withPlace(look: string, place: string): string {
  const own = look.replace(/<w:vertAlign\b[^<>]*>/, '') || '<w:rPr></w:rPr>'
  const end = own.search(BEHIND)
  return `${own.slice(0, end)}<w:vertAlign w:val="${place}script"/>${own.slice(end)}`
}
