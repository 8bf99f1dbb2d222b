/** Markdown as a Word document, made in a thread of its own. */
import { askWorker } from '../../system/workers'

/** 10.5 pt. */
const USUAL_SIZE = 21

/** The writer makes millions of small objects. With a thread's usual room, half of its time goes to clearing up. */
const ROOM = { maxYoungGenerationSizeMb: 192 }

/** Answers the bytes of a .docx file. `fontSize` is in half-points. */
export const renderDocxFromMd = (markdown: string, { fontSize }: { fontSize?: number } = {}): Promise<Uint8Array> =>
  askWorker('markdown-to-word', { markdown, size: Number(fontSize) || USUAL_SIZE }, ROOM)
