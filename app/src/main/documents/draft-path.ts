/** The Markdown of which a Word file is made, and that by which a step changes it, lie beside it. */

export const draftStem = (path: string): string => `${path.replace(/\.docx$/i, '')}.内容`

/** The first draft has no number. */
export const draftPath = (path: string, number: number | '' = ''): string => `${draftStem(path)}${number}.md`

/** Only until the step ends, and never in the place of a draft. */
export const changesPath = (path: string): string => `${path.replace(/\.docx$/i, '')}.改动.md`
