/**
 * Where a text goes on with a new page, and whether its pages are wider than high. Markdown has no signs for that, so models
 * write both as web pages do.
 */
const TAG = /<(div|p)\s[^<>]{1,200}>(?:\s{0,9}<\/\1>)?/gi
const BREAKS = /\bbreak-(?:before|after)\s{0,9}:\s{0,9}(?:always|page)\b/i
const WIDE = /\bsize\s{0,9}:\s{0,9}(?:a\d\s{1,9})?landscape\b/i

export const NEW_PAGE_MARK = '<div style="page-break-before: always"></div>'
export const WIDE_PAGES_MARK = '<div style="size: landscape"></div>'

export const withoutNewPages = (line: string): string =>
  line.includes('<') ? line.replace(TAG, tag => (BREAKS.test(tag) || WIDE.test(tag) ? '' : tag)) : line

/** Whether a line says nothing else. */
export const isOfPages = (line: string): boolean => line.trim() !== '' && withoutNewPages(line).trim() === ''

export const beginsNewPage = (line: string): boolean => isOfPages(line) && BREAKS.test(line)

/** What stands on a page of its own each, and all of a text without such marks. */
export function pagesIn(text: string): string[] {
  const pages: string[][] = [[]]
  for (const line of text.split('\n')) {
    if (beginsNewPage(line)) pages.push([])
    else pages.at(-1)!.push(line)
  }
  return pages.map(lines => lines.join('\n').trim()).filter(Boolean)
}

export const hasWidePages = (text: string): boolean => (text.match(TAG) ?? []).some(tag => WIDE.test(tag))
