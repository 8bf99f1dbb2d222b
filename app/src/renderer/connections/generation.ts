/**
 * One generation, from its submission to its file, for the bench and for agents alike. Once it is submitted it is paid
 * for, so nothing but the vendor's word ends it: whatever else fails is tried again, with growing pauses.
 */
import { isWebAddress } from '../../shared/addresses'
import {
  ASK_AGAIN,
  type AwaitedResult,
  awaitedIn,
  NOT_MEDIA,
  TASK_GONE,
  type VideoQueryResult,
  type VideoSubmitInput,
} from '../../shared/connections/media'
import { API } from '../common'

const PAUSE_MS = 8000
const LONGEST_PAUSE_MS = 120_000
const DOWNLOADS = 4
/** How often a vendor must deny a task or its result. A new one may take a moment to be known everywhere, and one word costs money. */
const DENIALS = 2
const DENIALS_OF_NEW = 3

export type Ending =
  | { kind: 'made'; path: string; name: string; address: string }
  /** It is made, but can't be downloaded, for good if `isGone`. The address is empty where a browser can't open it. */
  | { kind: 'not-fetched'; message: string; address: string; isGone: boolean }
  /** A request was refused, or answered with something else than a picture or video. */
  | { kind: 'error'; message: string }
  /** The vendor says that nothing comes of the task, or that it has no such task any more. */
  | { kind: 'failed'; message: string }
  | { kind: 'stopped' }

export interface Watcher {
  /** Where its file is to lie. */
  folder: string
  signal?: AbortSignal
  /** Nothing comes of what was owed, and the wish is about to be paid for anew. */
  onLost?(): void
  onSubmitted(awaited: AwaitedResult): void
  onStatus(status: string): void
  onDownload?(): void
}

/** What an earlier run has paid for is asked after first: it may be there by now. */
export async function generate(wish: VideoSubmitInput, watcher: Watcher, owed?: AwaitedResult): Promise<Ending> {
  if (owed) {
    // Whoever enters a new key makes a new connection, and it knows the tasks of the one that was removed.
    for (const modelConfigId of new Set([owed.modelConfigId, wish.modelConfigId ?? ''])) {
      const ending = await fetchResult({ ...owed, modelConfigId }, watcher)
      const isLost = ending.kind === 'failed' || (ending.kind === 'not-fetched' && ending.isGone)
      if (!isLost || watcher.signal?.aborted) return ending
    }
    watcher.onLost?.()
  }
  const submitted = await API.videoModelSubmit(wish)
  if (!submitted.ok) return { kind: 'error', message: submitted.error.message }
  const awaited = awaitedIn(submitted.value)
  watcher.onSubmitted(awaited)
  return fetchResult(awaited, watcher, true)
}

/** It is made, whether or not its file could be had. */
type Made = Extract<Ending, { address: string }>
type Refused = Extract<Ending, { kind: 'error' }>

export async function fetchResult(awaited: AwaitedResult, watcher: Watcher, isNew = false): Promise<Ending> {
  for (let attempt = 1; ; attempt++) {
    // Asked anew each time: addresses expire, and the vendor gives fresh ones.
    const found = 'address' in awaited ? awaited : await follow(awaited, watcher, isNew && attempt === 1)
    if ('kind' in found) return found
    if (watcher.signal?.aborted) return { kind: 'stopped' }
    watcher.onDownload?.()
    const ending = await download(awaited, found.address, watcher.folder)
    if (ending.kind === 'made' || attempt === DOWNLOADS) return ending
    if (ending.kind === 'not-fetched' && ending.isGone && (attempt > 1 || 'address' in awaited)) return ending
    watcher.onStatus('下载失败，稍后再试')
    await pause(PAUSE_MS * 2 ** attempt, watcher.signal)
  }
}

async function download(awaited: AwaitedResult, from: string, folder: string): Promise<Made | Refused> {
  const answer = await API.videoModelDownload({ ...awaited, url: from, targetDir: folder })
  const address = isWebAddress(from) ? from : ''
  if (answer.ok) return { kind: 'made', ...answer.value, address }
  const { message, code } = answer.error
  if (code === NOT_MEDIA) return { kind: 'error', message }
  return { kind: 'not-fetched', message, address, isGone: code === TASK_GONE }
}

type TaskEnd = { address: string } | Exclude<Ending, Made>

/** Asks until the vendor has ended the task, however long its queue is. */
async function follow(
  { modelConfigId, taskId }: Extract<AwaitedResult, { taskId: string }>,
  { signal, onStatus }: Watcher,
  isNew: boolean,
): Promise<TaskEnd> {
  const since = Date.now()
  let failures = 0
  let denials = isNew ? DENIALS_OF_NEW : DENIALS
  if (isNew) await pause(PAUSE_MS, signal)
  while (!signal?.aborted) {
    const answer = await API.videoModelQuery({ modelConfigId, taskId })
    if (signal?.aborted) break
    if (answer.ok) {
      const { status, isEmpty } = answer.value
      const end = endOf(answer.value)
      if (end && !(isEmpty && --denials > 0)) return end
      failures = 0
      onStatus(end ? 'running' : status || '排队中')
    } else {
      const { code, message } = answer.error
      if (code === TASK_GONE && --denials === 0) return { kind: 'failed', message }
      if (code !== TASK_GONE && code !== ASK_AGAIN) return { kind: 'error', message }
      failures++
      onStatus('暂时查询不到，稍后再查')
    }
    await pause(Math.max(PAUSE_MS * 2 ** failures, (Date.now() - since) / 20), signal)
  }
  return { kind: 'stopped' }
}

/** Nothing while the vendor is at work. */
function endOf({ status, error, imageUrl, videoUrl }: VideoQueryResult): TaskEnd | undefined {
  if (status === 'succeeded') return { address: imageUrl || videoUrl }
  return status === 'failed' || status === 'canceled' ? { kind: 'failed', message: error || status } : undefined
}

/** Whoever has paid can always have it. */
export function whereToFetch(awaited: AwaitedResult): string {
  if ('taskId' in awaited) return `可凭任务号到服务商控制台取回结果：${awaited.taskId}`
  return isWebAddress(awaited.address) ? `结果地址：${awaited.address}` : '结果已保留，续接本任务即可取回。'
}

const pause = (ms: number, signal?: AbortSignal): Promise<unknown> =>
  new Promise(resolve => {
    setTimeout(resolve, signal?.aborted ? 0 : Math.min(ms, LONGEST_PAUSE_MS))
    signal?.addEventListener('abort', resolve, { once: true })
  })
