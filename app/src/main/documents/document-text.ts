/** The plain text of the user's documents, read in a thread of its own. */
import { once } from 'node:events'
import type { Worker } from 'node:worker_threads'
import { askWorker, startWorker } from '../../system/workers'

export type DocumentKind = 'docx' | 'workbook' | 'csv' | 'text' | 'pdf-streams'

/** Fails with the reader's own message when the file is broken, locked or something else than it says. */
export const readDocumentText = (kind: DocumentKind, path: string): Promise<string> =>
  askWorker('document-text', { kind, path })

/** Sheets come as lines of CSV: all of them, each below its name, or the first one alone. */
type WholeTextKind = 'docx' | 'text' | 'sheets' | 'first-sheet'

/** For what is indexed or imported, where no end may be missing. Fails like `readDocumentText`. */
export const readWholeText = (kind: WholeTextKind, path: string): Promise<string> =>
  askWorker('document-text', { kind, path, isWhole: true })

/** All the text that a PDF holds as text; little or none for a scan. */
export const readPdfText = (path: string): Promise<string> => askWorker('pdf-text', path)

/** Reads many Word files whole, one after the other, in one thread. A broken one has no text. */
export class WordFileReader {
  private _worker: Worker | undefined

  async read(path: string): Promise<string> {
    this._worker ??= startWorker('document-text', { kind: 'docx-series' })
    this._worker.postMessage(path)
    try {
      return (await once(this._worker, 'message'))[0]
    } catch (error) {
      // The file has ended the thread; the next one gets another.
      this._worker = undefined
      throw error
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this._worker?.terminate()
  }
}
