import { firstOf, secondOf, tokenize } from '../../src/main/knowledge/documents/indexing/tokens'

/** What keyword search counts in a text, spelled out. */
export function tokenTexts(text: string): string[] {
  const [first, second] = [firstOf, secondOf]
  return tokenize(text).map(token =>
    typeof token === 'string' ? token : String.fromCharCode(first(token), second(token)),
  )
}
