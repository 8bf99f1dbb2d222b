/** One generation, from its submission to its end, for the bench and for agents alike. */
import type { VideoSubmitInput } from '../../shared/connections/media'
import { API } from '../common'

const POLL_MS = 8000
const MAX_POLLS = 150

export type Ending =
  /** The address may be empty. `isPicture`: whatever kind the connection says it is. */
  | { kind: 'made'; address: string; isPicture: boolean }
  /** A request has failed. */
  | { kind: 'error'; message: string }
  /** The vendor says that the task has failed. */
  | { kind: 'failed'; message: string }
  | { kind: 'stopped'; taskId: string }

interface Watcher {
  signal?: AbortSignal
  onSubmitted?(taskId: string): void
  onStatus(status: string): void
}

export async function generate(wish: VideoSubmitInput, { signal, onSubmitted, onStatus }: Watcher): Promise<Ending> {
  const submitted = await API.videoModelSubmit(wish)
  if (!submitted.ok) return { kind: 'error', message: submitted.error.message }
  if (submitted.value.sync) return made(submitted.value, submitted.value.imageUrl !== '')
  const { taskId } = submitted.value
  onSubmitted?.(taskId)
  for (let poll = 0; poll < MAX_POLLS; poll++) {
    await pause(signal)
    if (signal?.aborted) return { kind: 'stopped', taskId }
    const answer = await API.videoModelQuery({ modelConfigId: wish.modelConfigId, taskId })
    if (signal?.aborted) return { kind: 'stopped', taskId }
    if (!answer.ok) return { kind: 'error', message: `${answer.error.message}\n${whereToFetch(taskId)}` }
    const { status, error } = answer.value
    if (status === 'succeeded') return made(answer.value, false)
    if (status === 'failed' || status === 'canceled') return { kind: 'failed', message: error || status }
    onStatus(status || '排队中')
  }
  return { kind: 'error', message: `等待 20 分钟仍未完成，已放弃查询。${whereToFetch(taskId)}` }
}

/** The vendor goes on, and charges for it. */
export const whereToFetch = (taskId: string): string => `可凭任务号到服务商控制台取回结果：${taskId}`

const made = ({ imageUrl, videoUrl = '' }: { imageUrl: string; videoUrl?: string }, isPicture: boolean): Ending => ({
  kind: 'made',
  address: imageUrl || videoUrl,
  isPicture,
})

const pause = (signal?: AbortSignal): Promise<unknown> =>
  new Promise(resolve => {
    setTimeout(resolve, signal?.aborted ? 0 : POLL_MS)
    signal?.addEventListener('abort', resolve, { once: true })
  })
