/** Word files and workbooks are zip packages of XML, pictures and other files. Only the parts that are asked for are unpacked. */
import { posix } from 'node:path'
import { pipeline } from 'node:stream'
import { createInflateRaw } from 'node:zlib'
import { type Entry, fromBufferPromise, openPromise, type ZipFile } from 'yauzl'
import { tooLargeError } from '../too-large'
import { attributeOf, type XmlElement, XmlReader } from './xml'

const MB = 1024 * 1024
/**
 * Over all parts that are read, so that pictures don't count. The longest documents stay far below it, but a file of
 * some kilobytes can be made to unpack to many gigabytes.
 */
const MAX_UNPACKED = 256 * MB
const PIECE = 256 * 1024
const DEFLATED = 8
/** Nothing is packed to less. A file that says so has its sizes wrong. */
const MOST_TIMES = 1032

export interface Relation {
  /** The last word of its address, such as "header". */
  type: string
  part: string
}

/** A relation as it stands in the file. */
export interface Link {
  /** A whole address. */
  type: string
  /** A part's name, or an address outside the file. */
  target: string
  isExternal: boolean
}

export interface PackedPart {
  bytes: Buffer
  /** How it is packed, and of what. */
  compression: number
  crc: number
  size: number
}

export class OfficePackage {
  private constructor(
    private readonly _zip: ZipFile,
    private readonly _entries: Map<string, Entry>,
    private readonly _unpacked: { bytes: number },
  ) {}

  /** By its path or its content. */
  static async open(file: string | Uint8Array): Promise<OfficePackage> {
    const zip = typeof file === 'string' ? openPromise(file, OPTIONS) : fromBufferPromise(Buffer.from(file), OPTIONS)
    return OfficePackage._over(await zip, { bytes: 0 })
  }

  /** A file that was a part of this one. What it unpacks counts with the rest. */
  async inner(bytes: Buffer): Promise<OfficePackage> {
    return OfficePackage._over(await fromBufferPromise(bytes, OPTIONS), this._unpacked)
  }

  private static async _over(zip: ZipFile, unpacked: { bytes: number }): Promise<OfficePackage> {
    const entries = new Map<string, Entry>()
    for await (const entry of zip.eachEntry()) entries.set(keyOf(nameOf(entry)), entry)
    return new OfficePackage(zip, entries, unpacked)
  }

  has(part: string): boolean {
    return this._entries.has(keyOf(part))
  }

  close(): void {
    this._zip.close()
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.close()
  }

  /** For a reader that unpacks all parts by itself, and believes what the file says of their sizes. */
  refuseTooLarge(): void {
    let bytes = 0
    for (const { uncompressedSize } of this._entries.values()) bytes += uncompressedSize
    if (bytes > MAX_UNPACKED) throw tooLargeError()
  }

  /** Those inside nothing but `containers`, one by one. None where the part is missing. */
  async *elements(part: string | undefined, containers: readonly string[] = []): AsyncGenerator<XmlElement> {
    const reader = new XmlReader(containers)
    let decoder: InstanceType<typeof TextDecoder> | undefined
    for await (const piece of this._pieces(part)) {
      decoder ??= new TextDecoder(encodingOf(piece))
      yield* reader.read(decoder.decode(piece, { stream: true }))
    }
  }

  async root(part: string | undefined): Promise<XmlElement | undefined> {
    for await (const element of this.elements(part)) return element
    return undefined
  }

  async bytesOf(part: string): Promise<Buffer> {
    const pieces: Buffer[] = []
    for await (const piece of this._pieces(part)) pieces.push(piece)
    return Buffer.concat(pieces)
  }

  /** What a part refers to, by id; that of the package itself without a part. Nothing outside the file is among it. */
  async relations(part = ''): Promise<Map<string, Relation>> {
    const relations = new Map<string, Relation>()
    for (const [id, { type, target, isExternal }] of await this.links(part)) {
      if (!isExternal) relations.set(id, { type: type.split('/').at(-1)!, part: target })
    }
    return relations
  }

  /** Where a reader begins: at the `usual` part, unless the file names another. */
  async mainPart(usual: string): Promise<string> {
    const start = [...(await this.relations()).values()].find(({ type }) => type === 'officeDocument')
    return start?.part ?? usual
  }

  async links(part = ''): Promise<Map<string, Link>> {
    const links = new Map<string, Link>()
    for await (const relation of this.elements(relationsPart(part), ['Relationships'])) {
      const target = attributeOf(relation, 'Target')
      if (!target) continue
      const isExternal = attributeOf(relation, 'TargetMode') === 'External'
      const inner = posix.resolve('/', posix.dirname(part), target.replaceAll('\\', '/')).slice(1)
      const entry = this._entries.get(keyOf(inner))
      links.set(attributeOf(relation, 'Id') ?? '', {
        type: attributeOf(relation, 'Type') ?? '',
        target: isExternal ? target : entry ? nameOf(entry) : inner,
        isExternal,
      })
    }
    return links
  }

  /** As the file calls them. */
  partNames(): string[] {
    return [...this._entries.values()].map(nameOf).filter(name => !name.endsWith('/'))
  }

  /** To be copied as it is. What isn't unpacked can't fill the memory. */
  async packed(part: string): Promise<PackedPart> {
    const entry = this._entries.get(keyOf(part))
    if (!entry) throw new Error(`文档不完整：缺少 ${part}`)
    const { compressionMethod: compression, crc32: crc, uncompressedSize: size } = entry
    const content = await this._zip.openReadStreamPromise(
      entry,
      compression === DEFLATED ? { decodeFileData: false } : {},
    )
    const pieces: Buffer[] = []
    for await (const piece of content) pieces.push(piece)
    return { bytes: Buffer.concat(pieces), compression, crc, size }
  }

  /** Tells parts with another content apart, unpacked or not. */
  signOf(part: string): string {
    const { crc32 = 0, uncompressedSize = 0 } = this._entries.get(keyOf(part)) ?? {}
    return `${crc32} ${uncompressedSize}`
  }

  private async *_pieces(part = ''): AsyncGenerator<Buffer> {
    const entry = this._entries.get(keyOf(part))
    if (!entry) return
    const isPacked = entry.compressionMethod === DEFLATED
    const { compressedSize, uncompressedSize } = entry
    const isPossible = uncompressedSize <= MOST_TIMES * compressedSize
    if (isPossible && this._unpacked.bytes + uncompressedSize > MAX_UNPACKED) throw tooLargeError()
    const content = await this._zip.openReadStreamPromise(entry, isPacked ? { decodeFileData: false } : {})
    // In larger pieces than the library's own, which halves the time for a long document.
    for await (const piece of isPacked
      ? pipeline(content, createInflateRaw({ chunkSize: PIECE }), () => {})
      : content) {
      // Counted, because what the file says of its sizes needn't be true.
      this._unpacked.bytes += piece.length
      if (this._unpacked.bytes > MAX_UNPACKED) throw tooLargeError()
      yield piece
    }
  }
}

/** Some programs write other sizes, separators or letters of names than the format demands. */
const OPTIONS = { autoClose: false, decodeStrings: false, validateEntrySizes: false }

const nameOf = (entry: Entry): string => entry.fileNameRaw.toString().replaceAll('\\', '/').replace(/^\//, '')

export const relationsPart = (part: string): string =>
  posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`)

const keyOf = (name: string): string => name.replaceAll('\\', '/').replace(/^\//, '').toLowerCase()

const encodingOf = (beginning: Buffer): string =>
  beginning[0] === 0xff ? 'utf-16le' : beginning[0] === 0xfe ? 'utf-16be' : 'utf-8'
