/**
 * The run of an agent that makes pictures or videos. The page drives it, and tells the runner how it goes, so that it is a
 * task like any other. The runner keeps what the vendor has been paid for, until the file is here: the page after a
 * reload, the next start and the next round go on from there.
 */
import type { AwaitedResult } from '../../../shared/connections/media'
import type { TaskStep } from '../../../shared/tasks'
import type { VideoTaskPatch, VideoTaskStart } from '../../../shared/tasks/media'
import { API, currentProjectDir, html, type Markup, speak, startOrAsk, state, toast, verbatim } from '../../common'
import { type Ending, fetchResult, generate, type Watcher, whereToFetch } from '../../connections/generation'
import { refreshTaskList } from '../panel'
import type { NoticeEntry } from '../records'
import { replayEvents } from './intake'
import { taskLive } from './live-model'
import { chatPush } from './log'
import { markTaskRunning } from './running'
import { chatKey, scheduleChatFlush } from './view'

type Patch = Omit<VideoTaskPatch, 'taskId' | 'stepIndex'>
type Show = (text: string) => void

/** A run as the runner knows it. */
interface Registered {
  folder: string
  signal: AbortSignal
  /** The same after a reload, so that nothing is submitted twice. */
  order: string
  /** What an earlier round has paid for. */
  owed?: AwaitedResult
  patch(patch: Patch): void
  release(): void
}

export const kindTextOf = (kind: string | undefined) => (kind === 'image' ? '生图' : '生视频')

/** The run's one line in the chat, whose text is replaced as it goes on. */
export function showLine(key: string, text: string, meta: Markup) {
  const line = chatPush<NoticeEntry>(key, { kind: 'system', text, working: true, meta })
  return {
    show(text: string) {
      line.text = text
      scheduleChatFlush(key)
    },
    /** A line of its own below. */
    add: (text: string) => void chatPush<NoticeEntry>(key, { kind: 'system', text, meta }),
    end() {
      line.working = false
      scheduleChatFlush(key)
      if (key === chatKey()) speak(line.text)
    },
  }
}

/** Nothing when the runner refuses it: what is paid for would have no place. */
export async function register(
  start: VideoTaskStart,
  line: ReturnType<typeof showLine>,
  key: string,
): Promise<Registered | undefined> {
  const answer = await startOrAsk(known => API.taskVideoStart({ ...start, ...known }))
  if (!answer.ok) {
    const text = `任务提交失败：${answer.error.message}`
    line.show(text)
    line.end()
    toast(text, 'error', 6000)
    return undefined
  }
  const { id, stepIndex, projectDir, steps } = answer.value
  void refreshTaskList()
  return { ...attach(id, stepIndex, projectDir, key), owed: steps[stepIndex]?.awaited }
}

function attach(taskId: string, stepIndex: number, projectDir: string, key = taskId): Registered {
  const stop = new AbortController()
  Object.assign(taskLive(taskId), { ended: false, toldIn: key })
  markTaskRunning(taskId)
  replayEvents(taskId)
  return {
    folder: projectDir || currentProjectDir(),
    signal: stop.signal,
    order: `${taskId}/${stepIndex}`,
    patch: (patch: Patch) => void API.taskVideoUpdate({ taskId, stepIndex, ...patch }),
    release: API.on('task', event => event.taskId === taskId && event.taskStopping && stop.abort()),
  }
}

const HOW_TO_FETCH = '用「🔄 续接修改」会先取回这份已付费的结果；另发新任务则会重新提交并计费'

type Work = (watcher: Watcher) => Promise<Ending>

export async function carryOut(run: Registered, kindText: string, line: ReturnType<typeof showLine>, work: Work) {
  try {
    const isOwed = await follow(run, kindText, line.show, work)
    if (isOwed) line.add(HOW_TO_FETCH)
  } catch (error) {
    const { message } = error as Error
    const output = `❌ 生成异常：${message}`
    line.show(output)
    run.patch({ status: 'failed', error: message, output })
  } finally {
    line.end()
    run.release()
  }
}

/** Answers whether the vendor still owes what it has been paid for. */
async function follow(
  { folder, signal, owed, patch }: Registered,
  kindText: string,
  show: Show,
  work: Work,
): Promise<boolean> {
  let awaited = owed
  patch({ progress: owed ? '正在取回已提交的结果…' : '提交生成任务…' })
  const ending = await work({
    folder,
    signal,
    onLost() {
      awaited = undefined
      patch({ awaited: null, progress: '提交生成任务…' })
    },
    onSubmitted(submitted) {
      awaited = submitted
      patch({ awaited, output: whereToFetch(awaited) })
    },
    onStatus(status) {
      show(`⏳ ${kindText}生成中（${status}）…`)
      patch({ progress: `${kindText}生成中（${status}）…` })
    },
    onDownload: () => patch({ progress: '正在下载到本地…' }),
  })
  const isEarlier = awaited !== undefined && awaited === owed
  const { text, last, isOwed } = outcomeOf(ending, { kindText, awaited, isEarlier })
  show(text)
  if (last) patch({ output: text, ...last })
  return isOwed
}

interface Outcome {
  text: string
  /** For the runner, which knows of a stop already. */
  last?: Patch
  isOwed: boolean
}

interface Pursued {
  kindText: string
  awaited: AwaitedResult | undefined
  /** An earlier round has submitted it. */
  isEarlier: boolean
}

function outcomeOf(ending: Ending, { kindText, awaited, isEarlier }: Pursued): Outcome {
  const where = awaited ? whereToFetch(awaited) : ''
  switch (ending.kind) {
    case 'stopped':
      return { text: `⏹ ${kindText}已停止。${where}`, isOwed: awaited !== undefined }
    case 'error': {
      const message = [ending.message, where].filter(Boolean).join('\n')
      const last: Patch = { status: 'failed', error: message, output: message }
      return { text: `❌ ${message}`, last, isOwed: awaited !== undefined }
    }
    // The result stays awaited: it may be there all the same, at an address or a path that the user has yet to mend.
    case 'failed': {
      const output = `${kindText}失败：${ending.message}`
      return { text: `❌ ${output}`, last: { status: 'failed', error: ending.message, output }, isOwed: false }
    }
    case 'not-fetched': {
      const { address, message, isGone } = ending
      const text = address
        ? `✅ ${kindText}完成：${address}（下载失败：${message}，可到服务商控制台下载）`
        : `✅ ${kindText}完成，但未能保存到本地：${message}\n${where}`
      return { text, last: { status: 'done' }, isOwed: !isGone }
    }
    case 'made': {
      const { path, address } = ending
      const news = isEarlier ? '\n这是上一轮提交的结果，本次没有重新提交；需要按新的描述生成时，请再次续接。' : ''
      const text = `✅ ${kindText}完成，已下载到本地：${path}${news}`
      return { text, last: { status: 'done', resultPath: path, resultUrl: address }, isOwed: false }
    }
  }
}

/** At the page's start: vendors have gone on with what the page before it was waiting for. */
export function resumeMediaRuns(): void {
  for (const { id, mode, status } of state.tasks) if (mode === 'video' && status === 'running') void resume(id)
}

async function resume(taskId: string): Promise<void> {
  const answer = await API.taskGet(taskId)
  if (!answer.ok) return
  const { steps, attachments, projectDir } = answer.value
  const stepIndex = steps.findLastIndex(({ status }) => status === 'running')
  const step: TaskStep | undefined = steps[stepIndex]
  if (!step?.kind) return
  const kindText = kindTextOf(step.kind)
  const line = showLine(taskId, `⏳ ${kindText}生成中…`, html`${kindText} Agent · ${verbatim(step.agentName)}`)
  const run = attach(taskId, stepIndex, projectDir)
  const references = (kind: string) => attachments.filter(file => file.kind === kind).map(({ path }) => path)
  const wish = {
    modelConfigId: step.modelConfigId ?? undefined,
    prompt: step.input,
    images: references('image'),
    videos: references('video'),
    order: run.order,
  }
  const { awaited } = step
  // Without one its submission is still under way, and is joined.
  await carryOut(run, kindText, line, watcher => (awaited ? fetchResult(awaited, watcher) : generate(wish, watcher)))
}
