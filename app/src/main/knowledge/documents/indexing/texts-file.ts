/** The texts of a base in one file of the cache: a line of JSON about the folder, and one for each document. */
import { closeSync, openSync, readSync } from 'node:fs'
import { writeWholeFile } from '../../../../system/whole-files'
import { CHUNK_SIZE, type CutText } from './chunking'
import type { FileEntry } from './scanning'

const BLOCK_BYTES = 4 * 1024 * 1024
const LINE_FEED = 10

export interface StoredText extends FileEntry, CutText {
  /** The version of the reader that has made the text. */
  reader: number
  /** It ends the reader each time, so nobody tries again before it has changed. */
  isUnreadable?: boolean
}

export interface TextsHead {
  root: string
  /** The computer that has saved them. */
  machine: string
  /** Others may use these texts too. */
  isOnServer: boolean
  savedAt: number
}

export async function writeTexts(file: string, head: TextsHead, texts: readonly StoredText[]): Promise<void> {
  function* lines() {
    yield Buffer.from(`${JSON.stringify(head)}\n`)
    for (const text of texts) yield Buffer.from(`${JSON.stringify(text)}\n`)
  }
  await writeWholeFile(file, lines())
}

/** Nothing for a file that can't be read. */
export function readHead(file: string): TextsHead | undefined {
  try {
    for (const line of linesOf(file)) return JSON.parse(line)
  } catch {}
  return undefined
}

/** A damaged line costs its own document's text, which is then read anew. */
export function readTexts(file: string): { head: TextsHead; texts: StoredText[] } {
  const lines = linesOf(file)
  const head: TextsHead = JSON.parse(lines.next().value ?? '')
  const texts: StoredText[] = []
  for (const line of lines) {
    try {
      const text: StoredText = JSON.parse(line)
      if (isSound(text)) texts.push(text)
    } catch {}
  }
  return { head, texts }
}

/** No piece is longer than the postings can count. */
function isSound({ rel, text, headings, cuts }: StoredText): boolean {
  if (typeof rel !== 'string' || typeof text !== 'string' || !Array.isArray(headings)) return false
  if (!Array.isArray(cuts) || cuts.length % 2 !== 0) return false
  return cuts.every((place, index) => {
    const start = index % 2 === 0 ? place : cuts[index - 1]!
    return start >= 0 && place >= start && place <= text.length && place - start <= CHUNK_SIZE
  })
}

/** The whole file may be longer than a string can be. */
function* linesOf(file: string): Generator<string> {
  const handle = openSync(file, 'r')
  try {
    let begun: Buffer[] = []
    for (;;) {
      const block = Buffer.allocUnsafe(BLOCK_BYTES)
      const length = readSync(handle, block)
      if (length === 0) break
      let from = 0
      for (let end = block.indexOf(LINE_FEED); end >= 0 && end < length; end = block.indexOf(LINE_FEED, from)) {
        yield Buffer.concat([...begun, block.subarray(from, end)]).toString()
        begun = []
        from = end + 1
      }
      begun.push(block.subarray(from, length))
    }
    const rest = Buffer.concat(begun).toString()
    if (rest) yield rest
  } finally {
    closeSync(handle)
  }
}
