import { tokenize } from '../../src/main/knowledge/documents/indexing/tokens'

/** Before the first Chinese character; a pair holds how far its two are from there. */
const BEFORE = 0x4dff

/** What keyword search counts in a text, spelled out. */
export const tokenTexts = (text: string): string[] =>
  tokenize(text).map(token =>
    typeof token === 'string' ? token : String.fromCharCode(BEFORE + (token >> 15), BEFORE + (token & 0x7fff)),
  )
