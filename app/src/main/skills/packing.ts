/**
 * A folder as one sequence of bytes: for each file the length of its name, the name, the length of its content, the
 * content. Lengths are 32-bit and big-endian; there is nothing before, between or after the files.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { isInside } from '../../system/real-paths'
import { isPartOfSkill } from './folders'

export function packDirToBuffer(dir: string): Buffer {
  const parts: Buffer[] = []
  const pack = (folder: string, prefix: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name)
      if (!isPartOfSkill(dir, path)) continue
      if (entry.isDirectory()) pack(path, `${prefix}${entry.name}/`)
      else for (const part of [Buffer.from(prefix + entry.name), readFileSync(path)]) parts.push(lengthOf(part), part)
    }
  }
  pack(dir, '')
  return Buffer.concat(parts)
}

function lengthOf(part: Buffer): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32BE(part.length)
  return length
}

/** Files before a damaged place are written all the same, so unpack into a fresh folder and discard it on failure. */
export function unpackBufferToDir(packed: Buffer, dir: string): void {
  mkdirSync(dir, { recursive: true })
  let position = 0
  const take = (length: number): Buffer => {
    if (packed.length - position < length) throw damaged()
    position += length
    return packed.subarray(position - length, position)
  }
  while (position < packed.length) {
    const name = take(take(4).readUInt32BE()).toString('utf8')
    const content = take(take(4).readUInt32BE())
    const path = resolve(dir, name)
    if (isAbsolute(name) || path === resolve(dir) || !isInside(dir, path)) throw damaged()
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
}

const damaged = () => new Error('技能封装数据损坏')
