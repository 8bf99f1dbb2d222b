/**
 * The objects of a PDF, found by scanning its bytes: that works for a file whose table of contents is broken too.
 * Everything is Latin-1 text, in which a character is a byte.
 */
import { inflateRawSync, inflateSync } from 'node:zlib'

/** The text of each by its number. */
export type Objects = Map<number, string>

export function scanObjects(file: string): Objects {
  const objects: Objects = new Map()
  for (const { 0: header, 1: number, index } of file.matchAll(/(?<!\d)(\d+)\s+\d+\s+obj(?!\w)/g)) {
    const end = file.indexOf('endobj', index + header.length)
    if (end < 0) break
    objects.set(Number(number), file.slice(index + header.length, end))
  }
  for (const body of [...objects.values()]) expandObjStm(body, objects)
  return objects
}

function expandObjStm(body: string, objects: Objects): void {
  const dictionary = dictOf(body)
  if (!/\/Type\s*\/ObjStm/.test(dictionary)) return
  const count = Number(/\/N\s+(\d+)/.exec(dictionary)?.[1] ?? 0)
  const first = Number(/\/First\s+(\d+)/.exec(dictionary)?.[1] ?? 0)
  const data = streamOf(body) ?? ''
  const pairs = data.slice(0, first).trim().split(/\s+/).map(Number)
  for (let index = 0; index < count; index++) {
    const [number = Number.NaN, offset = Number.NaN, , next = Number.NaN] = pairs.slice(2 * index, 2 * index + 4)
    if (!Number.isFinite(number) || !Number.isFinite(offset)) return
    const end = index < count - 1 && Number.isFinite(next) ? first + next : undefined
    if (!objects.has(number)) objects.set(number, data.slice(first + offset, end))
  }
}

export const dictOf = (body = ''): string => body.split('stream', 1)[0]!.trim()

/** The number of the object that an entry refers to. */
export function referenceIn(dictionary: string, key: string): number | undefined {
  const found = new RegExp(`/${key}\\s+(\\d+)\\s+\\d+\\s+R`).exec(dictionary)
  return found ? Number(found[1]) : undefined
}

/** Nothing where there is no stream, or a broken one. */
export function streamOf(body = ''): string | undefined {
  const keyword = /stream(\r\n|\n|\r)?/.exec(body)
  if (!keyword) return undefined
  const end = body.lastIndexOf('endstream')
  const raw = body.slice(keyword.index + keyword[0].length, end < 0 ? undefined : end)
  const [, ascii, flate] = /\/Filter[\s[]*(\/ASCII85Decode\s*)?(\/FlateDecode)?/i.exec(dictOf(body)) ?? []
  const bytes = ascii ? decodeAscii85(raw) : Buffer.from(raw, 'latin1')
  return flate ? inflate(bytes) : bytes.toString('latin1')
}

/** Some makers leave out the stream's header, or write a wrong one. */
function inflate(bytes: Buffer): string | undefined {
  for (const data of [bytes, bytes.subarray(2)]) {
    for (const unpack of [inflateSync, inflateRawSync]) {
      try {
        return unpack(data).toString('latin1')
      } catch {
        // On to the next way.
      }
    }
  }
  return undefined
}

/** Five signs for four bytes, and `z` for four zeros. */
function decodeAscii85(text: string): Buffer {
  const signs = text
    .replace(/^\s*<~/, '')
    .split('~', 1)[0]!
    .replaceAll('z', '!!!!!')
    .replace(/[^!-u]/g, '')
  const groups = Math.ceil(signs.length / 5)
  const padded = signs.padEnd(groups * 5, 'u')
  const bytes = Buffer.alloc(groups * 4)
  for (let group = 0; group < groups; group++) {
    let value = 0
    for (let index = 0; index < 5; index++) value = value * 85 + padded.charCodeAt(group * 5 + index) - 33
    bytes.writeUInt32BE(value >>> 0, group * 4)
  }
  return bytes.subarray(0, bytes.length - (padded.length - signs.length))
}
