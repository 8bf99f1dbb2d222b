/** A text is known by its stamp. Equal stamps mean equal texts, which is how no vector gets to another text than its own. */
import { createHash } from 'node:crypto'

export const STAMP_BYTES = 16
/** Of texts that nobody needs a vector for. */
export const BLANK_STAMP = '\0'.repeat(STAMP_BYTES)

export const stampOf = (text: string): string =>
  text.trim() ? createHash('sha1').update(text, 'utf16le').digest().toString('latin1', 0, STAMP_BYTES) : BLANK_STAMP
