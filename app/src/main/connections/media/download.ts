/** Brings a result to the disk. It has cost money, so it replaces no file, and half of it never passes for the whole. */
import { createWriteStream } from 'node:fs'
import { mkdir, rm, stat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isWebAddress } from '../../../shared/addresses'
import { NOT_MEDIA, TASK_GONE } from '../../../shared/connections/media'
import { decodeText } from '../../../system/encodings'
import { takeFreeFilePath } from '../../../system/free-names'
import { isFileName } from '../../../system/paths'
import { userFolder } from '../../../system/user-folders'
import { bilingual, folderIn } from '../../../system/user-language'
import { errorText, readBeginning, uuid } from '../../../system/util'
import { takePlaceOf } from '../../../system/whole-files'
import { isMedia, typeOfFile } from './file-types'
import { DOWNLOAD_IDLE_MS, MAX_REDIRECTS } from './limits'
import { send } from './vendor-request'

/**
 * Consulted only when the address yields no usable file name; a type that is missing here falls
 * through to `.mp4` or `.png` in `nameFor`.
 */
const ENDINGS: Record<string, string> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
}

/** The temporary files, each for as long as it is there. */
interface UnderWay {
  /**
   * `write` adds a path before the file exists and deletes it after the file is removed, so
   * whoever holds the set can clear up at any moment in between.
   */
  add(file: string): unknown
  delete(file: string): unknown
}

/**
 * The address is checked and the folder made before the first request, so a bad address or an
 * unwritable folder costs no download. The `url` handed back is the one asked for, not the one
 * that redirects led to.
 */
export async function download(url: string, targetDir: string, headers: Record<string, string>, underWay: UnderWay) {
  if (!isWebAddress(url) || !URL.canParse(url)) throw new Error('下载地址无效（仅支持 http/https）')
  const folder = await folderFor(targetDir)
  const response = await follow(new URL(url), headers)
  return { ...(await write(response, folder, url, response.headers['content-type'], underWay)), url }
}

/** For a result that came without an address. */
export async function writeResult(bytes: Buffer, type: string, targetDir: string, underWay: UnderWay) {
  // The buffer is wrapped in an array because `pipeline` iterates over its source and should get
  // one chunk. With an empty address, `nameFor` makes up a name from the type.
  return write([bytes], await folderFor(targetDir), '', type, underWay)
}

async function folderFor(targetDir: string): Promise<string> {
  const folder = targetDir || folderIn(userFolder('downloads'), 'quor-vane生成', 'quor-vane generated')
  await mkdir(folder, { recursive: true }).catch(error => {
    throw new Error(`保存目录无法创建：${errorText(error)}`)
  })
  return folder
}

async function write(
  content: IncomingMessage | Buffer[],
  folder: string,
  url: string,
  declared: string | undefined,
  underWay: UnderWay,
) {
  // The uuid keeps two downloads of the same name apart while both are being written.
  const unfinished = join(folder, `.${uuid()}.part`)
  underWay.add(unfinished)
  try {
    await pipeline(content, createWriteStream(unfinished))
    // A type of `undefined` counts as media, so an unknown format is kept. An empty file also has
    // no type and passes that check, which is why its size is looked at next.
    const type = await typeOfFile(unfinished)
    if (!isMedia(type)) throw notMedia(`该地址返回的是网页或报错信息，不是图片或视频${said(unfinished, type)}`)
    if (!(await stat(unfinished)).size) throw notMedia('服务商给出的图片或视频是空的')
    // What the bytes show comes before what the server declared: `application/octet-stream` with
    // an `ftyp` beginning becomes `.mp4`.
    const path = await giveName(unfinished, join(folder, nameFor(url, type ?? declared)))
    return { path, name: basename(path) }
  } finally {
    // Runs after success too, where `force` lets it pass if the file has already been moved.
    await rm(unfinished, { force: true })
    underWay.delete(unfinished)
  }
}

const notMedia = (message: string) => Object.assign(new Error(message), { code: NOT_MEDIA })

/**
 * Only plain text is quoted in the message; of a web page or JSON the user would see mere markup.
 */
const said = (path: string, type: string | undefined): string =>
  type === 'text/plain' ? `：${decodeText(readBeginning(path, 300), true).trim()}` : ''

async function follow(url: URL, headers: Record<string, string>, redirects = 0): Promise<IncomingMessage> {
  const response = await send(url.href, { headers, idleMs: DOWNLOAD_IDLE_MS, whenIdle: '下载超时' })
  const {
    statusCode: status = 0,
    headers: { location },
  } = response
  // Even a 206 is refused, since it carries only a part of the file.
  if (status === 200) return response
  // The body of a redirect or an error is never read, so its connection is closed before going on.
  response.destroy()
  if (status < 300 || status > 399 || !location) {
    const error = new Error(`下载失败（HTTP ${status}）`)
    throw [403, 404, 410].includes(status) ? Object.assign(error, { code: TASK_GONE }) : error
  }
  // With a limit of 5, the sixth redirect in a row throws, after six requests.
  if (redirects === MAX_REDIRECTS) throw new Error('重定向次数过多')
  const next = new URL(location, url)
  // Headers are dropped once the origin changes, and the recursion passes on the emptied set, so a
  // chain that returns to the first origin doesn't get them back.
  return follow(next, next.origin === url.origin ? headers : {}, redirects + 1)
}

function nameFor(url: string, contentType = ''): string {
  // Percent escapes aren't decoded: `/a/..%2Fx.mp4` gives `..%2Fx.mp4`, a single name without a
  // separator.
  const name = (URL.parse(url)?.pathname ?? '').replace(/^.*\//, '').replace(/[\\:*?"<>|]/g, '_')
  // A number may have to go into it.
  if (isFileName(`${name}_000`) && isFileName(name) && /\.[a-z0-9]{2,5}$/i.test(name)) return name
  // `Image/PNG; charset=x` is cut at the semicolon and lowered to `image/png`, which gives `.png`.
  const ending = ENDINGS[contentType.split(';')[0]!.trim().toLowerCase()]
  return `${bilingual('生成', 'Generated')}-${Date.now()}${ending ?? (/\.mp4(\?|$)/i.test(url) ? '.mp4' : '.png')}`
}

async function giveName(unfinished: string, wanted: string): Promise<string> {
  const path = await takeFreeFilePath(wanted)
  try {
    await takePlaceOf(path, unfinished)
    return path
  } catch (error) {
    // Nothing may stay under a finished name when the move fails.
    await rm(path, { force: true })
    throw error
  }
}
