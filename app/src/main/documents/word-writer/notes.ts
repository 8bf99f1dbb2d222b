/**
 * Footnotes. Texts have them as Markdown does: "[^1]" in a sentence, and a paragraph "[^1]: 见第4页。" that says what stands at
 * the foot of the page.
 */
const RAISED = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>'

/** What Word draws above the notes. */
export const linesAboveNotes = (item: string): string =>
  ['separator', 'continuationSeparator']
    .map((line, at) => `<w:${item} w:type="${line}" w:id="${at - 1}"><w:p><w:r><w:${line}/></w:r></w:p></w:${item}>`)
    .join('')

/** Puts the mark in the place of its label, with the look of the others; nothing where the body has no such label. */
export function withMark(body: string, label: string, item: string, id: number): string | undefined {
  // A picture's description may hold the same.
  const isText = (place: number) => /^<w:t[ >]/.test(body.slice(body.lastIndexOf('<', place), place))
  let at = body.indexOf(label)
  while (at >= 0 && !isText(at)) at = body.indexOf(label, at + 1)
  if (at < 0) return undefined
  const lookAt = (place: number) => {
    const run = body.slice(Math.max(body.lastIndexOf('<w:r>', place), body.lastIndexOf('<w:r ', place)), place)
    return run.includes('<w:rPr>') ? run.slice(run.indexOf('<w:rPr>'), run.indexOf('</w:rPr>') + '</w:rPr>'.length) : ''
  }
  const other = body.indexOf(`<w:${item}Reference `)
  const mark = `<w:r>${other < 0 ? RAISED : lookAt(other)}<w:${item}Reference w:id="${id}"/></w:r>`
  return `${body.slice(0, at)}</w:t></w:r>${mark}<w:r>${lookAt(at)}<w:t xml:space="preserve">${body.slice(at + label.length)}`
}

/** Of a paragraph with its words. `number` is the run that shows its number in another note. */
export function noteXml(item: string, id: number, paragraph: string, number = ''): string {
  const at = paragraph.startsWith('<w:p><w:pPr>') ? paragraph.indexOf('</w:pPr>') + '</w:pPr>'.length : '<w:p>'.length
  const own = number || `<w:r>${RAISED}<w:${item}Ref/></w:r>`
  return `<w:${item} w:id="${id}">${paragraph.slice(0, at)}${own}${paragraph.slice(at)}</w:${item}>`
}

const HEAD = /^<w:p>(?:<w:pPr>.*?<\/w:pPr>)?/s
const LABEL = /<w:t xml:space="preserve">(\[\^[^\s<>[\]]{1,30}\]):/

/** The body without the paragraphs that say what the notes are, and these as notes. */
export function footnotesIn(content: readonly string[]): { body: string[]; notes: string } {
  const labels = content.map(xml => {
    const [all = '', label = ''] = LABEL.exec(xml) ?? []
    const isFirst = all !== '' && xml.indexOf('<w:t ') === xml.indexOf(all)
    return isFirst && content.some(other => other !== xml && other.includes(label)) ? label : ''
  })
  let notes = ''
  let id = 0
  const body = content.flatMap((xml, at) => {
    if (labels[at]) return []
    let marked = xml
    for (const [place, label] of labels.entries()) {
      const noted = label && withMark(marked, label, 'footnote', id + 1)
      if (!noted) continue
      marked = noted
      id++
      const said = content[place]!.replace(HEAD, '<w:p><w:pPr><w:pStyle w:val="FootnoteText"/></w:pPr>')
      notes += noteXml('footnote', id, said.replace(`${label}:`, '').replace(/<w:sz(?:Cs)?\b[^<>]*\/>/g, ''))
    }
    return marked
  })
  return { body, notes }
}
