/** The plain text of the user's documents, read in a thread of its own. */
import { askWorker } from '../../system/workers'

export type DocumentKind = 'docx' | 'workbook' | 'csv' | 'text' | 'pdf-streams'

/** Fails with the reader's own message when the file is broken, locked or something else than it says. */
export const readDocumentText = (kind: DocumentKind, path: string): Promise<string> =>
  askWorker('document-text', { kind, path })

/** Sheets come as lines of CSV: all of them, each below its name, or the first one alone. */
export type WholeTextKind = 'docx' | 'text' | 'sheets' | 'first-sheet'

/** For what is indexed or imported, where no end may be missing. Fails like `readDocumentText`. */
export const readWholeText = (kind: WholeTextKind, path: string): Promise<string> =>
  askWorker('document-text', { kind, path, isWhole: true })

/** All the text that a PDF holds as text; little or none for a scan. */
export const readPdfText = (path: string): Promise<string> => askWorker('pdf-text', path)
