/** A library of pictures, and a service that searches it. */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'
import { serve } from './external'
import { scratchDir } from './scratch'

/** A grey picture. Tests tell one from another by its width. */
export function writePicture(file: string, width: number): string {
  const HEIGHT = 4
  // PNG stores its integers as four bytes, highest first, so the hex is padded to eight digits:
  // 300 becomes 0000012c.
  const number = (value: number) => Buffer.from(value.toString(16).padStart(8, '0'), 'hex')
  const chunk = (type: string, ...data: Buffer[]) => {
    // The checksum covers the type and the data, but the length counts the data alone, hence the 4
    // taken off for the type's letters.
    const content = Buffer.concat([Buffer.from(type), ...data])
    return Buffer.concat([number(content.length - 4), content, number(crc32(content))])
  }
  // Each row starts with its filter type, 0 for unfiltered, and then has one grey byte per pixel.
  const row = Buffer.concat([Buffer.of(0), Buffer.alloc(width, 160)])
  const png = [
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', number(width), number(HEIGHT), Buffer.of(8, 0, 0, 0, 0)),
    chunk('IDAT', deflateSync(Buffer.concat(Array(HEIGHT).fill(row)))),
    chunk('IEND'),
  ]
  writeFileSync(file, Buffer.concat(png))
  return file
}

/** Knows a picture of the given width for each word. */
export async function pictureService(widths: Record<string, number>) {
  const library = scratchDir()
  for (const [word, width] of Object.entries(widths)) writePicture(join(library, `${word}.png`), width)
  const asked: string[] = []
  const baseUrl = await serve((request, response) => {
    // The request carries only a path, which `URL` can't parse without some base.
    const word = new URL(request.url!, 'http://here').searchParams.get('q')
    if (word) asked.push(word)
    const path = join(library, `${word}.png`)
    // A word without a picture gets an empty list, not an error.
    response.end(JSON.stringify({ images: existsSync(path) ? [{ path, similarity: 87.5 }] : [] }))
  })
  return { baseUrl, library, asked }
}
