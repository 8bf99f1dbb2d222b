/** Where a text goes on with a new page. Markdown has no sign for that, so models write it as web pages do. */
const TAG = /<(div|p)\s[^<>]{1,200}>(?:\s{0,9}<\/\1>)?/gi
const BREAKS = /\bbreak-(?:before|after)\s{0,9}:\s{0,9}(?:always|page)\b/i

export const NEW_PAGE_MARK = '<div style="page-break-before: always"></div>'

export const withoutNewPages = (line: string): string =>
  line.includes('<') ? line.replace(TAG, tag => (BREAKS.test(tag) ? '' : tag)) : line

export const beginsNewPage = (line: string): boolean => line.trim() !== '' && withoutNewPages(line).trim() === ''
