/** Where a text goes on with a new page. Markdown has no sign for that, so models write it as web pages do. */
const NEW_PAGE =
  /<(div|p)\s(?:[^<>]*[\s;"'])?(?:page-)?break-(?:before|after)\s{0,9}:\s{0,9}(?:always|page)\b[^<>]*>(?:\s{0,9}<\/\1>)?/gi

export const NEW_PAGE_MARK = '<div style="page-break-before: always"></div>'

export const beginsNewPage = (line: string): boolean => line.replace(NEW_PAGE, '').trim() === '' && line.trim() !== ''

export const withNewPagesAs = (mark: string, line: string): string =>
  line.includes('<') ? line.replace(NEW_PAGE, mark) : line
