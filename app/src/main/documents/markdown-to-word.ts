/** Markdown as a Word document, made in a thread of its own. */
import { askWorker } from '../../system/workers'
import type { WordFileOptions } from './word-writer'

/** 10.5 pt. */
const USUAL_SIZE = 21

interface Options extends Pick<WordFileOptions, 'isOnlyText'> {
  /** In half-points. */
  fontSize?: number
  /** Where the text lies, which names its pictures from there. */
  folder?: string
}

/** Answers the bytes of a .docx file. */
export const renderDocxFromMd = (markdown: string, { fontSize, ...options }: Options = {}): Promise<Uint8Array> =>
  askWorker('markdown-to-word', { markdown, size: Number(fontSize) || USUAL_SIZE, ...options })
