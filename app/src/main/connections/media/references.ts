/**
 * The reference files of a generation. They travel inside the JSON of its request, and may be 80 MiB each: a short marker
 * stands for each in the text, and the file is streamed into its place while the body is sent.
 */
import { createReadStream } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join } from 'node:path'
import { isWebAddress } from '../../../shared/addresses'
import type { MediaKind } from '../../../shared/connections/media'
import { statOf } from '../../../system/lenient-files'
import { errorText, uuid } from '../../../system/util'
import { download } from './download'
import { typeOfFile } from './file-types'
import { MAX_REFERENCE_BYTES } from './limits'
import type { Body } from './vendor-request'

const MEDIA_TYPES: Record<MediaKind, Record<string, string>> = {
  video: { '': 'video/mp4', '.mov': 'video/quicktime', '.webm': 'video/webm' },
  image: { '': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp', '.bmp': 'image/bmp' },
}

interface ReferenceFile {
  path: string
  size: number
}

export class References {
  private readonly _marker = uuid()
  private readonly _files: ReferenceFile[] = []
  /** Where fetched pictures lie. */
  private _folder: string | undefined

  /** Each as an address that a vendor takes. */
  async add(references: readonly string[], kind: MediaKind): Promise<string[]> {
    const addresses: string[] = []
    for (const reference of references) {
      const isAddress = isWebAddress(reference) || /^data:/i.test(reference)
      addresses.push(isAddress ? reference : await this._addFile(reference, mediaType(reference, kind)))
    }
    return addresses
  }

  /** For vendors that want the picture itself. */
  async addFetched(pictures: readonly string[]): Promise<string[]> {
    const addresses: string[] = []
    for (const picture of pictures) {
      addresses.push(...(isWebAddress(picture) ? [await this._fetch(picture)] : await this.add([picture], 'image')))
    }
    return addresses
  }

  /** The document with the files in the places of their markers. */
  bodyOf(document: unknown): Body {
    const parts = JSON.stringify(document)
      .split(new RegExp(`${this._marker}#(\\d+)#`))
      .map((part, index) => (index % 2 ? this._files[Number(part)] : undefined) ?? part)
    const lengths = parts.map(part =>
      typeof part === 'string' ? Buffer.byteLength(part) : 4 * Math.ceil(part.size / 3),
    )
    async function* pieces() {
      for (const part of parts) yield* typeof part === 'string' ? [part] : base64Of(part)
    }
    return { length: lengths.reduce((sum, length) => sum + length), pieces: pieces() }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    if (this._folder) await rm(this._folder, { recursive: true, force: true })
  }

  private async _fetch(url: string): Promise<string> {
    this._folder ??= await mkdtemp(join(tmpdir(), 'references-'))
    const { path } = await download(url, this._folder, {}, new Set()).catch(error => {
      throw new Error(`参考图下载不了：${errorText(error)}（${url}）`)
    })
    // Its name says little: many an address ends in .php, and servers send WebP under any.
    const type = await typeOfFile(path)
    if (!type?.startsWith('image/')) throw new Error(`参考图地址返回的不是图片：${url}`)
    return this._addFile(path, type)
  }

  private async _addFile(path: string, type: string): Promise<string> {
    const status = await statOf(path)
    if (!status?.isFile()) throw new Error(`参考文件无效：${path}（请上传本地文件，或填写公网 http/https 地址）`)
    if (status.size > MAX_REFERENCE_BYTES) {
      throw new Error(`参考文件过大（${(status.size / 2 ** 20).toFixed(1)}MB，超过 80MB 上限）：${basename(path)}`)
    }
    return `data:${type};base64,${this._marker}#${this._files.push({ path, size: status.size }) - 1}#`
  }
}

const mediaType = (path: string, kind: MediaKind): string =>
  MEDIA_TYPES[kind][extname(path).toLowerCase()] ?? MEDIA_TYPES[kind]['']!

async function* base64Of({ path, size }: ReferenceFile): AsyncIterable<string> {
  let rest: Buffer = Buffer.alloc(0)
  let read = 0
  for await (const chunk of createReadStream(path, { highWaterMark: 3 * 2 ** 16 })) {
    read += chunk.length
    if (read > size) break
    const bytes = rest.length > 0 ? Buffer.concat([rest, chunk]) : (chunk as Buffer)
    const whole = bytes.length - (bytes.length % 3)
    yield bytes.toString('base64', 0, whole)
    rest = bytes.subarray(whole)
  }
  // The length has been promised.
  if (read !== size) throw new Error(`参考文件在发送时被改动：${basename(path)}`)
  yield rest.toString('base64')
}
