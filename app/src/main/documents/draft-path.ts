/** The Markdown of which a Word file is made, and that by which a step changes it, lie beside it. */
import { bilingual } from '../../system/user-language'

const MARKS = ['内容', 'draft'] as const

/** In either language. */
export const WORD_DRAFT = new RegExp(`\\.(?:${MARKS.join('|')})\\d*\\.md$`, 'i')

export const draftStem = (path: string): string => `${path.replace(/\.docx$/i, '')}.${bilingual(...MARKS)}`

/** The first draft has no number. */
export const draftPath = (path: string, number: number | '' = ''): string => `${draftStem(path)}${number}.md`

/** Only until the step ends, and never in the place of a draft. */
export const changesPath = (path: string): string => `${path.replace(/\.docx$/i, '')}.改动.md`
