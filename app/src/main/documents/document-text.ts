/** The plain text of the user's documents, read in a thread of its own. */
import { askWorker } from '../../system/workers'

export type DocumentKind = 'docx' | 'workbook' | 'csv' | 'text' | 'pdf-streams'

/** Fails with the reader's own message when the file is broken, locked or something else than it says. */
export const readDocumentText = (kind: DocumentKind, path: string): Promise<string> =>
  askWorker('document-text', { kind, path })
