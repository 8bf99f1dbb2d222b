/** The Markdown of which a Word file is made, or by which it is changed, lies beside it. */

export const draftStem = (path: string): string => `${path.replace(/\.docx$/i, '')}.内容`

/** The first draft has no number. */
export const draftPath = (path: string, number: number | '' = ''): string => `${draftStem(path)}${number}.md`
