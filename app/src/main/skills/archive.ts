/**
 * Skills that arrive as zip files. Nothing is ever written outside the folder that an archive is unpacked into.
 */
import { isUtf8 } from 'node:buffer'
import { createWriteStream, existsSync } from 'node:fs'
import { cp, mkdir, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import * as yauzl from 'yauzl'
import { entriesIn } from '../../system/lenient-files'
import { nameKey } from '../../system/paths'
import { isInside } from '../../system/real-paths'
import { SKILL_FILE } from './folders'

const UTF8_NAME = 0x800
/** Systems that an archive may name as its maker, and that write UTF-8: Unix and macOS. */
const UTF8_MAKERS = [3, 19]
const FILE_TYPE = 0o170000
const LINK = 0o120000

const ALWAYS_ALLOWED = 256 * 1024 * 1024
/** Programs and texts shrink to a third or a tenth. What shrinks to less was made to fill a disk. */
const MOST_TIMES = 50

/** What an empty file takes. */
const DISK_BLOCK = 4096

/** What is left for an archive's content. */
interface Room {
  bytes: number
}

interface Link {
  path: string
  source: string
}

export async function extractZip(file: string, folder: string): Promise<void> {
  const archive = await yauzl.openPromise(file, { decodeStrings: false, autoClose: false })
  try {
    const entries: yauzl.Entry[] = []
    const room = { bytes: Math.max(ALWAYS_ALLOWED, MOST_TIMES * archive.fileSize) }
    for await (const entry of archive.eachEntry()) {
      entries.push(entry)
      // While unpacking, no entry may be larger than it says here.
      take(room, entry.uncompressedSize)
    }
    await extractEntries(archive, entries, folder, room)
  } finally {
    archive.close()
  }
}

function take(room: Room, bytes: number): void {
  room.bytes -= bytes
  if (room.bytes < 0) throw new Error('压缩包解压后过大，与其自身大小不符')
}

async function extractEntries(
  archive: yauzl.ZipFile,
  entries: yauzl.Entry[],
  folder: string,
  room: Room,
): Promise<void> {
  const unmarkedNames = new TextDecoder(encodingOf(entries.filter(entry => !isMarkedUtf8(entry))))
  const links: Link[] = []
  for (const entry of entries) {
    const decoded = isMarkedUtf8(entry) ? entry.fileNameRaw.toString() : unmarkedNames.decode(entry.fileNameRaw)
    const name = decoded.replaceAll('\\', '/')
    if (yauzl.validateFileName(name) !== null) throw new Error(`压缩包内的路径指向目标文件夹之外：${name}`)
    if (entry.isEncrypted()) throw new Error('压缩包设有密码')
    const path = join(folder, name)
    if (name.endsWith('/')) {
      await mkdir(path, { recursive: true })
      continue
    }
    const content = await archive.openReadStreamPromise(entry)
    if (isLink(entry)) {
      const target = await text(content)
      const source = resolve(dirname(path), target)
      if (!isInside(folder, source)) {
        throw new Error(`压缩包内的链接指向目标文件夹之外：${relative(folder, path)} → ${target}`)
      }
      links.push({ path, source })
      continue
    }
    await mkdir(dirname(path), { recursive: true })
    await pipeline(content, createWriteStream(path))
  }
  await resolveLinks(links, room)
}

const isMarkedUtf8 = ({ generalPurposeBitFlag }: yauzl.Entry): boolean => (generalPurposeBitFlag & UTF8_NAME) !== 0

const isLink = ({ externalFileAttributes }: yauzl.Entry): boolean =>
  ((externalFileAttributes >>> 16) & FILE_TYPE) === LINK

/**
 * Most archives made on a Chinese Windows hold their names in its own encoding, and don't say so. All names are judged
 * together: some short ones, such as 通知, can pass for two accented letters in UTF-8, and would land in another folder.
 */
function encodingOf(entries: yauzl.Entry[]): string {
  const isPlausible = entries.some(
    ({ versionMadeBy, fileNameRaw }) =>
      UTF8_MAKERS.includes(versionMadeBy >>> 8) || fileNameRaw.some(byte => byte >= 0xe0),
  )
  return isPlausible && entries.every(({ fileNameRaw }) => isUtf8(fileNameRaw)) ? 'utf-8' : 'gb18030'
}

/** A link becomes a copy of what it points to: Windows lets few users make links. */
async function resolveLinks(links: Link[], room: Room): Promise<void> {
  // A few links to folders that hold others would copy without end.
  const filter = async (from: string) => {
    take(room, Math.max(DISK_BLOCK, (await stat(from)).size))
    return true
  }
  const left = new Set(links)
  const settle = async (link: Link) => {
    left.delete(link)
    // What it points to may be, hold, or lie behind another link, whose turn comes first then.
    for (const other of left) {
      if (isWithin(link.source, other.path) || isWithin(other.path, link.source)) await settle(other)
    }
    const { path, source } = link
    if (existsSync(source) && !isWithin(source, path)) await cp(source, path, { recursive: true, filter })
  }
  for (const link of left) await settle(link)
}

/** Of paths that are resolved already, and may be many. */
const isWithin = (folder: string, path: string): boolean => (path + sep).startsWith(folder + sep)

/** All folders that hold a skill, those nearest to the top first. */
export async function findSkillFolders(folder: string): Promise<string[]> {
  const queue = [folder]
  const found: string[] = []
  for (const next of queue) {
    const entries = await entriesIn(next)
    if (entries.some(({ name }) => nameKey(name) === nameKey(SKILL_FILE))) found.push(next)
    queue.push(...entries.filter(entry => entry.isDirectory()).map(entry => join(next, entry.name)))
  }
  return found
}
