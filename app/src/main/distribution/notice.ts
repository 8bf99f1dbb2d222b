/** The makers' official notices. Their service says which are current, so a wrong clock here hides none. */
import { cloudBase, type NoticeCheckResult, type NoticeItem } from '../../shared/distribution'
import { fieldsOf } from '../../shared/json'
import { asText, errorText } from '../../system/util'
import { type CheckOptions, fetchDocument, KeptAnswer, type NewsDependencies } from './news'

const NOTICE_PATH = '/api/v1/app/notice'
const CACHE_MS = 60_000
const MAX_ITEMS = 5
const MAX_TEXT = 2000
const MAX_PICTURE_BYTES = 5 * 1024 * 1024
const PICTURE_MS = 5000

export class NoticeService {
  private readonly _kept = new KeptAnswer<NoticeCheckResult>(CACHE_MS)

  constructor(private readonly _deps: NewsDependencies) {}

  /** Never fails. */
  check(options: CheckOptions = {}): Promise<NoticeCheckResult> {
    const base = cloudBase(this._deps.getServerBase())
    return this._kept.get(base, options, async () => {
      // Undefined stands for no server or no readable answer and gives the source "none", while an
      // empty list from the server still counts as "server". Either result is kept for a minute, a
      // failed one too.
      const items = base ? await this._read(base + NOTICE_PATH) : undefined
      // The page itself reaches nobody.
      await Promise.all((items ?? []).map(async item => Object.assign(item, { picture: await pictureOf(item, base) })))
      return { ok: true, items: items ?? [], fetchedAt: new Date().toISOString(), source: items ? 'server' : 'none' }
    })
  }

  private async _read(address: string): Promise<NoticeItem[] | undefined> {
    try {
      const { status, document } = await fetchDocument(address)
      // Only an answer with a failed status lacks a document, as JSON can't yield undefined. That
      // case is logged with its status, and thrown failures in the catch below.
      if (document !== undefined) return parseNotice(document)
      this._deps.log(`HTTP ${status} ${address}`)
    } catch (error) {
      this._deps.log(`取官方消息失败：${errorText(error)}`)
    }
    return undefined
  }
}

/** As a data address; empty when it can't be had. */
async function pictureOf({ imageUrl }: NoticeItem, base: string): Promise<string> {
  if (!imageUrl) return ''
  try {
    // A path from the root, such as "/a.png", belongs to the server that sent the notice. A full
    // address is used as it stands.
    const address = imageUrl.startsWith('/') ? base + imageUrl : imageUrl
    const answer = await fetch(address, { signal: AbortSignal.timeout(PICTURE_MS) })
    const type = answer.headers.get('content-type') ?? ''
    const chunks: Uint8Array[] = []
    let size = 0
    // Leaving the loop closes the connection.
    for await (const chunk of answer.body ?? []) {
      // The size is added up as the pieces arrive, so a picture above 5 MB is given up midway
      // instead of being held whole. A wrong status or type ends the loop at the first piece.
      size += chunk.length
      if (!answer.ok || !type.startsWith('image/') || size > MAX_PICTURE_BYTES) return ''
      chunks.push(chunk)
    }
    return `data:${type};base64,${Buffer.concat(chunks).toString('base64')}`
  } catch {
    // A timeout or lost connection costs only this picture. If it were thrown, Promise.all in
    // check would reject and take the other notices with it.
    return ''
  }
}

function parseNotice(document: unknown): NoticeItem[] {
  const { items } = fieldsOf(document)
  // Entries that parseOne refuses are dropped before the cut, so they take none of the five
  // places.
  return Array.isArray(items) ? items.flatMap(item => parseOne(item) ?? []).slice(0, MAX_ITEMS) : []
}

function parseOne(raw: unknown): NoticeItem | undefined {
  const fields = fieldsOf(raw)
  const title = beginningOf(fields.title, 200)
  const content = beginningOf(fields.content, MAX_TEXT)
  const image = safeUrl(fields.image)
  const imageUrl = safeUrl(fields.imageUrl) || image
  // One of the three is enough for a notice. A picture alone gets the general title below.
  if (!title && !content && !imageUrl) return undefined
  return {
    id: Number(fields.id) || 0,
    title: title || '官方消息',
    content,
    imageUrl,
    image,
    link: safeUrl(fields.link),
    level: fields.level === 'important' || fields.level === 'promo' ? fields.level : 'info',
    startAt: Number(fields.startAt) || 0,
    endAt: Number(fields.endAt) || 0,
  }
}

/**
 * The cut comes before the trim, so leading blanks count towards the limit and the result may be
 * shorter than it.
 */
const beginningOf = (value: unknown, most: number): string => asText(value).slice(0, most).trim()

function safeUrl(value: unknown): string {
  const address = beginningOf(value, MAX_TEXT)
  // Only http, https and paths from the root pass; anything else, such as "data:" or a bare file
  // name, becomes empty.
  return /^(https?:\/\/|\/)/i.test(address) ? address : ''
}
