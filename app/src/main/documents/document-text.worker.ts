/**
 * The plain text of one document. Its libraries work in one go, so a large file would hold up everything else on the
 * main thread.
 */
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { decodeText } from '../../system/encodings'
import { truncate } from '../../system/util'
import { readSlidesText } from './slides-text'
import { isTooLarge } from './too-large'
import { readMarkedText, readWordText } from './word-file'
import { csvOfSheet, readCsv, readWorkbook, textOfSheets } from './workbook'

const { kind, path, isWhole } = workerData as { kind: string; path: string; isWhole?: boolean }

const readers: Record<string, () => unknown> = {
  // Comments are for whoever works on the document, not for what is made of its facts.
  docx: async () => shorten((await readWordText(path, { pages: true, comments: !isWhole, isToChange: !isWhole })).text),
  'docx-body': async () => shorten((await readWordText(path)).text),
  'docx-headings': async () => (await readWordText(path)).headings.map(({ title }) => title),
  'docx-marks': () => readMarkedText(path),
  workbook: workbookText,
  csv: () => {
    const text = decodeText(readFileSync(path))
    // Some programs call a workbook that.
    if (text.includes('\0')) return workbookText()
    return textOfSheets([readCsv(text, MAX_CHARS)]) + (text.length > MAX_CHARS ? CUT_NOTE : '')
  },
  sheets: async () =>
    (await readWorkbook(path)).map(sheet => `【工作表：${sheet.name}】\n${csvOfSheet(sheet)}`).join('\n\n'),
  'first-sheet': async () => {
    const [first] = await readWorkbook(path)
    return first ? csvOfSheet(first) : ''
  },
  slides: () => readSlidesText(path),
  text: () => shorten(decodeText(readFileSync(path))),
  'pdf-streams': readPdfStreams,
}

/** More than models take at once. The main thread would stand still while a much longer text arrives there. */
const MAX_CHARS = 1_000_000
const CUT_NOTE = '\n…（内容过长已截断）'

const shorten = (text: string): string => (isWhole ? text : truncate(text, MAX_CHARS, CUT_NOTE))

/** Twice as much as is wanted, so that the end of it is seen to be missing. */
async function workbookText(): Promise<string> {
  return shorten(textOfSheets(await readWorkbook(path, 2 * MAX_CHARS)))
}

/** What can be read of a PDF without an engine: text between brackets, in streams that aren't compressed. */
function readPdfStreams(): string {
  const content = readFileSync(path).toString('latin1')
  const texts: string[] = []
  const opening = /stream\r?\n/g
  for (let found = opening.exec(content); found; found = opening.exec(content)) {
    const end = content.indexOf('endstream', opening.lastIndex)
    if (end < 0) break
    const text = content
      .slice(opening.lastIndex, end)
      .replace(/\(([^()\\]*)\)/g, '$1')
      .replace(/\\[nr]/g, ' ')
      .replace(/[^\x20-\x7e]/g, '')
    if (text.length > 3) texts.push(text)
    opening.lastIndex = end + 'endstream'.length
  }
  return texts
    .join('\n')
    .replace(/[ \t]+/g, ' ')
    .trim()
}

// A failure ends the thread and so reaches the one who asked. In a series it costs only its own file's text.
const answer = (text: unknown) => parentPort?.postMessage(text)
if (kind === 'docx-series') {
  const read = (file: string) =>
    readWordText(file, { pages: true }).catch(error => (isTooLarge(error) ? undefined : { text: '', headings: [] }))
  parentPort?.on('message', file => void read(file).then(answer))
} else void Promise.resolve().then(readers[kind]).then(answer)
