/** Files that services and plug-ins send. */
import { mkdir, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { takeBegunFile } from './begun-files'
import { decodeText } from './encodings'
import { isFileName } from './paths'
import { bilingual } from './user-language'
import { cutWhole, localStamp, percentDecoded } from './util'
import { writeWholeFile } from './whole-files'

interface ReceivedFile {
  path: string
  bytes: number
  type: string
}

/** Where the type's own name is no ending. */
const ENDINGS: Record<string, string> = {
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'application/msword': 'doc',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'audio/mpeg': 'mp3',
  'audio/x-wav': 'wav',
  'text/plain': 'txt',
}

/** "v1.0" has none. */
const ENDING = /\.(?=\d*[a-z])\w{1,5}$/i

const endingOf = (type: string): string =>
  `.${ENDINGS[type] ?? /^(?:image|audio|video|text)\/([a-z0-9]{2,5})$/.exec(type)?.[1] ?? 'bin'}`

/** Not "openxmlformats". */
const TEXT = /^$|^text\/|json|[/+](x-)?(xml|yaml|javascript)$|x-www-form-urlencoded/

/** The file that an answer is, or nothing for a text to read at once. JSON is data, whatever it is called. */
export function fileIn(headers: Headers, address: string): { name: string; type: string } | undefined {
  const type = (headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase()
  const disposition = headers.get('content-disposition') ?? ''
  const isSent = /^\s*attachment/i.test(disposition) || !TEXT.test(type) || type.startsWith('image/')
  return isSent && !type.includes('json') ? { name: nameIn(disposition) || lastWordOf(address), type } : undefined
}

function nameIn(disposition: string): string {
  const encoded = /filename\*\s*=\s*[\w-]*'[^']*'([^;]+)/i.exec(disposition)?.[1]
  const [, quoted, bare = ''] = /filename\s*=\s*(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? []
  // In a header each byte is read as a character.
  return percentDecoded(encoded ?? decodeText(Buffer.from(quoted ?? bare, 'latin1'))).trim()
}

const lastWordOf = (address: string): string => percentDecoded(URL.parse(address)?.pathname.split('/').at(-1) ?? '')

/** Takes no other file's place, and has its name once it is whole. Without a folder it lies among the temporary files. */
export async function saveReceived(
  content: AsyncIterable<Uint8Array> | Uint8Array,
  { name, type }: { name: string; type: string },
  folder?: string,
): Promise<ReceivedFile> {
  // One that all users of the machine share would be the first one's.
  const place = folder || (await mkdtemp(join(tmpdir(), 'oltrane-received-')))
  await mkdir(place, { recursive: true })
  const harmless = cutWhole(name.replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '_').trim(), 120)
  const stem = isFileName(harmless) ? harmless : `${bilingual('文件', 'File')}_${localStamp(new Date(), '_')}`
  const { path, isOver } = await takeBegunFile(join(place, ENDING.test(stem) ? stem : stem + endingOf(type)))
  try {
    await writeWholeFile(path, content)
    return { path, bytes: (await stat(path)).size, type }
  } catch (error) {
    await rm(path, { force: true })
    throw error
  } finally {
    await isOver()
  }
}
