/**
 * Skills that arrive as zip files. Nothing is ever written outside the folder that an archive is unpacked into.
 */
import { createWriteStream, existsSync } from 'node:fs'
import { cp, mkdir, readdir } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import * as yauzl from 'yauzl'
import { isInside } from '../util'
import { SKILL_FILE } from './folders'

const UTF8_NAME = 0x800
const FILE_TYPE = 0o170000
const LINK = 0o120000

export async function extractZip(file: string, folder: string): Promise<void> {
  // Names are decoded here, since most archives made on a Chinese Windows hold them in its own encoding.
  const archive = await yauzl.openPromise(file, { decodeStrings: false })
  const links: { path: string; target: string }[] = []
  for await (const entry of archive.eachEntry()) {
    const name = decodeName(entry)
    if (yauzl.validateFileName(name) !== null) throw new Error(`压缩包内的路径指向目标文件夹之外：${name}`)
    const path = join(folder, name)
    if (name.endsWith('/')) {
      await mkdir(path, { recursive: true })
      continue
    }
    const content = await archive.openReadStreamPromise(entry)
    if (isLink(entry)) {
      links.push({ path, target: await text(content) })
      continue
    }
    await mkdir(dirname(path), { recursive: true })
    await pipeline(content, createWriteStream(path))
  }
  await resolveLinks(folder, links)
}

/** A link becomes a copy of what it points to: Windows lets few users make links. */
async function resolveLinks(folder: string, links: { path: string; target: string }[]): Promise<void> {
  for (const { path, target } of links) {
    const source = resolve(dirname(path), target)
    if (!isInside(folder, source)) {
      throw new Error(`压缩包内的链接指向目标文件夹之外：${relative(folder, path)} → ${target}`)
    }
    if (existsSync(source) && !isInside(source, path)) await cp(source, path, { recursive: true })
  }
}

const isLink = ({ externalFileAttributes }: yauzl.Entry): boolean =>
  ((externalFileAttributes >>> 16) & FILE_TYPE) === LINK

function decodeName({ fileNameRaw, generalPurposeBitFlag }: yauzl.Entry): string {
  return decode(fileNameRaw, (generalPurposeBitFlag & UTF8_NAME) !== 0).replaceAll('\\', '/')
}

function decode(name: Buffer, isUtf8: boolean): string {
  if (isUtf8) return name.toString('utf8')
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(name)
  } catch {
    return new TextDecoder('gb18030').decode(name)
  }
}

/** The folder nearest to the top that holds a skill. */
export async function findSkillRoot(folder: string): Promise<string> {
  const queue = [folder]
  for (const next of queue) {
    if (existsSync(join(next, SKILL_FILE))) return next
    const entries = await readdir(next, { withFileTypes: true }).catch(() => [])
    queue.push(...entries.filter(entry => entry.isDirectory()).map(entry => join(next, entry.name)))
  }
  throw new Error(`压缩包内未找到 ${SKILL_FILE}`)
}
