/** The Markdown of which a Word file is made, and that by which a step changes it, lie beside it. */
import { bilingual } from '../../system/user-language'

export const draftStem = (path: string): string => path.replace(/\.docx$/i, '') + bilingual('.内容', '.content')

/** The first draft has no number. */
export const draftPath = (path: string, number: number | '' = ''): string => `${draftStem(path)}${number}.md`

/** Only until the step ends, and never in the place of a draft. */
export const changesPath = (path: string): string => `${path.replace(/\.docx$/i, '')}.改动.md`

/** Also one from before the language was changed. */
export const WORD_DRAFT = /\.(?:内容|content)\d*\.md$/i
