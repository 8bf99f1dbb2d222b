/** What a file is, by its beginning: its name and its server's word for it may say little. */
import { createReadStream } from 'node:fs'

const SIGNATURES: [type: string, begins: RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/webp', /^RIFF.{4}WEBP/s],
  ['image/gif', /^GIF8/],
  ['video/mp4', /^.{4}ftyp/s],
  ['video/webm', /^\x1aE\xdf\xa3/],
  // What servers send with a 200 in a file's place: a page to sign in on, or an error.
  ['text/html', /^\s*<(!doctype html|html)/i],
  ['application/xml', /^\s*(<\?xml[^>]*>\s*)?<Error>/],
  ['application/json', /^\s*\{\s*"/],
  ['image/svg+xml', /^\s*<(svg|[?!][\s\S]*<svg)\b/i],
  // No picture or video begins without a control character.
  ['text/plain', /^[^\0-\x08\x0e-\x1f]+$/],
]

export const typeOf = (head: Buffer): string | undefined =>
  SIGNATURES.find(([, begins]) => begins.test(head.toString('latin1')))?.[0]

export const isMedia = (type: string | undefined): boolean => !/^(text|application)/.test(type ?? '')

export async function typeOfFile(path: string): Promise<string | undefined> {
  for await (const head of createReadStream(path, { end: 999 })) return typeOf(head as Buffer)
  return undefined
}
