/** The plain text of the user's documents, read in a thread of its own. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'

export type DocumentKind = 'docx' | 'workbook' | 'csv' | 'text' | 'pdf-streams'

/** Fails with the reader's own message when the file is broken, locked or something else than it says. */
export function readDocumentText(kind: DocumentKind, path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(workerFile(), { workerData: { kind, path }, execArgv: NO_MODULE_WARNING })
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('读取过程意外结束')))
  })
}

/** Tests run the source itself, which doesn't say what kind of module it is. */
const NO_MODULE_WARNING = ['--disable-warning=MODULE_TYPELESS_PACKAGE_JSON']

const workerFile = (): string => {
  const built = join(__dirname, 'document-text.worker.js')
  return existsSync(built) ? built : join(__dirname, 'document-text.worker.ts')
}
