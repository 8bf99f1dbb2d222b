/**
 * The body of a generation's request. Reference files travel inside its JSON, and may be 80 MiB each: a short marker
 * stands for each in the text, and the file is streamed into its place while the body is sent.
 */
import { createReadStream } from 'node:fs'
import { basename, extname } from 'node:path'
import { isWebAddress } from '../../../shared/addresses'
import type { GenerationParams, MediaKind } from '../../../shared/connections/media'
import { statOf } from '../../../system/lenient-files'
import { asText, trimmed, uuid } from '../../../system/util'
import { MAX_REFERENCE_BYTES } from './limits'

/**
 * The empty extension is the fallback for whatever isn't listed: a video named .mp4, or without an
 * extension, becomes video/mp4. Keys are lower case, as the lookup lowers the path's extension.
 */
const MEDIA_TYPES: Record<MediaKind, Record<string, string>> = {
  video: { '': 'video/mp4', '.mov': 'video/quicktime', '.webm': 'video/webm' },
  image: { '': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp', '.bmp': 'image/bmp' },
}

/**
 * The length is in bytes and is known before any file is read. The pieces must add up to it
 * exactly, and can be gone through once, since they come from a generator.
 */
export interface Body {
  length: number
  pieces: AsyncIterable<string>
}

interface ReferenceFile {
  path: string
  size: number
}

/**
 * Marker and file numbers belong to one instance, so bodyOf has to be called on the same one whose
 * add made the addresses. Elsewhere the markers would stay in the text.
 */
export class References {
  private readonly _marker = uuid()
  private readonly _files: ReferenceFile[] = []

  /** Each as an address that a vendor takes. */
  async add(references: readonly string[], kind: MediaKind): Promise<string[]> {
    const addresses: string[] = []
    for (const reference of references) addresses.push(await this._mediaRef(reference, kind))
    return addresses
  }

  /** The document with the files in the places of their markers. */
  bodyOf(document: unknown): Body {
    // Splitting by a pattern with a group keeps the captured numbers, so odd indexes are files:
    // two references give text, 0, text, 1, text.
    const parts = JSON.stringify(document)
      .split(new RegExp(`${this._marker}#(\\d+)#`))
      .map((part, index) => (index % 2 ? this._files[Number(part)] : undefined) ?? part)
    // Text is counted in bytes, as a Chinese character takes more than one. Base64 turns each
    // started group of 3 bytes into 4 characters: a file of 10 bytes takes 16.
    const lengths = parts.map(part =>
      typeof part === 'string' ? Buffer.byteLength(part) : 4 * Math.ceil(part.size / 3),
    )
    async function* pieces() {
      for (const part of parts) yield* typeof part === 'string' ? [part] : base64Of(part)
    }
    return { length: lengths.reduce((sum, length) => sum + length), pieces: pieces() }
  }

  private async _mediaRef(path: string, kind: MediaKind): Promise<string> {
    if (isWebAddress(path) || /^data:/i.test(path)) return path
    const status = await statOf(path)
    if (!status?.isFile()) throw new Error(`参考文件无效：${path}（请上传本地文件，或填写公网 http/https 地址）`)
    if (status.size > MAX_REFERENCE_BYTES) {
      throw new Error(`参考文件过大（${(status.size / 2 ** 20).toFixed(1)}MB，超过 80MB 上限）：${basename(path)}`)
    }
    const type = MEDIA_TYPES[kind][extname(path).toLowerCase()] ?? MEDIA_TYPES[kind]['']
    // push returns the new count, so the first file gets number 0.
    return `data:${type};base64,${this._marker}#${this._files.push({ path, size: status.size }) - 1}#`
  }
}

async function* base64Of({ path, size }: ReferenceFile): AsyncIterable<string> {
  let rest: Buffer = Buffer.alloc(0)
  let read = 0
  // A full chunk is a multiple of 3 bytes and leaves no rest. A shorter one may: 10 bytes yield 12
  // characters and carry 1 byte over, since padding may stand only at the very end.
  for await (const chunk of createReadStream(path, { highWaterMark: 3 * 2 ** 16 })) {
    read += chunk.length
    // A file that has grown stops here, before bytes beyond the promised length go out, and the
    // check below throws.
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

export interface Wish extends GenerationParams {
  model: string
  prompt: string
  images: string[]
  videos: string[]
}

/** What stands for each placeholder of a template, as JSON. */
export function placeholderValues(wish: Wish): Record<string, string> {
  const { model, prompt, images, videos, duration = 5, extra } = wish
  const [imageUrl = ''] = images
  // From data:image/jpeg;base64,QUJD come image/jpeg and QUJD. A web address doesn't match, so
  // imageBase64 stays empty and imageB64 falls back to the address. For a local file the marker is
  // captured, and bodyOf can still replace it.
  const [, imageMime = 'image/png', imageBase64 = ''] = /^data:([^;,]*)[^,]*,(.*)$/is.exec(imageUrl) ?? []
  const values = {
    model,
    prompt,
    aspect: asText(wish.aspect) || '16:9',
    size: asText(wish.size) || '1280*720',
    durationNum: Number(duration) || 5,
    durationStr: asText(duration),
    n: Number(wish.n) || 1,
    imageUrl,
    imageB64: imageBase64 || imageUrl,
    imageBase64,
    imageMime,
    images,
    videos,
    content: [
      ...images.map(url => ({ type: 'image_url', image_url: { url } })),
      ...videos.map(url => ({ type: 'video_url', video_url: { url } })),
      { type: 'text', text: prompt },
    ],
  }
  // Strings get their quotes here. A typed extra is passed on unparsed, as it should be JSON
  // already, and a blank one becomes an empty object.
  return {
    ...Object.fromEntries(Object.entries(values).map(([name, value]) => [name, JSON.stringify(value)])),
    extra: extra && typeof extra === 'object' ? JSON.stringify(extra) : trimmed(extra) || '{}',
  }
}
