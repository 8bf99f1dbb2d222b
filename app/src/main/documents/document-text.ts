/** The plain text of the user's documents, read in a thread of its own. */
import { once } from 'node:events'
import { readFile, stat } from 'node:fs/promises'
import type { Worker } from 'node:worker_threads'
import { decodeText } from '../../system/encodings'
import { askWorker, startWorker } from '../../system/workers'
import type { PdfText } from './pdf-text'
import { readShared } from './shared-reading'
import { isTooLarge, tooLargeError } from './too-large'
import type { MarkedText, WordText } from './word-file'

/** A Word file also comes as its body alone, without headers, footers and comments. */
export type DocumentKind = 'docx' | 'docx-body' | 'workbook' | 'csv' | 'text' | 'pdf-streams'

/** Fails with the reader's own message when the file is broken, locked or something else than it says. */
export const readDocumentText = (kind: DocumentKind, path: string): Promise<string> => ask({ kind, path })

export const readWordHeadings = (path: string): Promise<string[]> => ask({ kind: 'docx-headings', path })

export const readMarkedText = (path: string): Promise<MarkedText> => ask({ kind: 'docx-marks', path })

/** Sheets come as lines of CSV: all of them, each below its name, or the first one alone. */
type WholeTextKind = 'docx' | 'docx-body' | 'text' | 'sheets' | 'first-sheet' | 'slides'

/** For what is indexed or imported, where no end may be missing. Fails like `readDocumentText`. */
export const readWholeText = (kind: WholeTextKind, path: string): Promise<string> => ask({ kind, path, isWhole: true })

/** All the text that a PDF holds as text; little or none for a scan. */
export const readPdfText = (path: string): Promise<PdfText> =>
  readShared('pdf', path, () => askWorker<PdfText>('pdf-text', path, LIMITS).catch(refuse))

/** Also a small file can hold more than the whole machine has room for, or keep a reader busy for ever. */
const MEMORY = { maxOldGenerationSizeMb: 1536 }
const LIMITS = { ...MEMORY, timeoutMs: 10 * 60_000 }
/** Others wait for their turn. */
export const MOST_TIME_IN_SERIES = 3 * 60_000

/** Decoded in a moment, while a thread takes a hundred times as long to begin. */
const SMALL_TEXT_BYTES = 128 * 1024

const ask = <Answer>(what: { kind: string; path: string; isWhole?: boolean }): Promise<Answer> =>
  readShared(what.isWhole ? `whole ${what.kind}` : what.kind, what.path, async () => {
    if (what.kind === 'text' && (await isSmallFile(what.path))) return decodeText(await readFile(what.path)) as Answer
    return askWorker<Answer>('document-text', what, LIMITS).catch(refuse)
  })

async function isSmallFile(path: string): Promise<boolean> {
  const status = await stat(path)
  return status.isFile() && status.size <= SMALL_TEXT_BYTES
}

function refuse(error: unknown): never {
  throw isTooLarge(error) ? tooLargeError() : error
}

/**
 * The reader that makes the texts of Word files. To be raised when the same file would give another text, so that what
 * was made of the old one can be made anew. Texts that name no reader come from the first.
 */
export const WORD_READER_VERSION = 5

/**
 * Reads many Word files whole, one after the other, in one thread. A broken one has no text. It fails only for those that
 * would take the machine's memory or too much time, and would again.
 */
export class WordFileReader {
  private _worker: Worker | undefined

  async read(path: string): Promise<WordText> {
    this._worker ??= startWorker('document-text', { kind: 'docx-series' }, MEMORY)
    const worker = this._worker
    const patience = new AbortController()
    const timer = setTimeout(() => patience.abort(), MOST_TIME_IN_SERIES)
    let text: WordText | undefined
    try {
      worker.postMessage(path)
      ;[text] = await once(worker, 'message', { signal: patience.signal })
    } catch (error) {
      // The file has ended the thread, or keeps it; the next one gets another.
      this._worker = undefined
      void worker.terminate()
      throw error
    } finally {
      clearTimeout(timer)
    }
    if (!text) throw tooLargeError()
    return text
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this._worker?.terminate()
  }
}
