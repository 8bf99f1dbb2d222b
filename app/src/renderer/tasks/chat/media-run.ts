/**
 * A request to an agent that makes pictures or videos. The page drives the run itself, in the chat that was on screen;
 * the runner is told how it goes, so that it is a task like any other. It keeps what the vendor has been paid for, until
 * the file is here: the page after a reload, the next start and the next round go on from there.
 */
import type { AgentRecord } from '../../../shared/agents'
import type { AwaitedResult, ReferenceLimits } from '../../../shared/connections/media'
import type { TaskStep } from '../../../shared/tasks'
import type { VideoTaskPatch, VideoTaskStart } from '../../../shared/tasks/media'
import { $, API, currentProjectDir, html, type Markup, noteSent, state, toast, verbatim } from '../../common'
import { type Ending, fetchResult, generate, type Watcher, whereToFetch } from '../../connections/generation'
import { limitsOf } from '../../connections/reference-limits'
import { refreshTaskList } from '../panel'
import type { NoticeEntry } from '../records'
import { endsAs, renderAttachmentBar } from '../toolbar/files'
import { replayEvents } from './intake'
import { taskLive } from './live-model'
import { addChatSystem, chatPush } from './log'
import { markTaskRunning } from './running'
import { chatKey, scheduleChatFlush, scrollChatBottom } from './view'

type Patch = Omit<VideoTaskPatch, 'taskId' | 'stepIndex'>
type Show = (text: string) => void

/** A run as the runner knows it. */
interface Registered {
  folder: string
  signal: AbortSignal
  /** The same after a reload, so that nothing is submitted twice. */
  order?: string
  /** What an earlier round has paid for. */
  owed?: AwaitedResult
  patch(patch: Patch): void
  release(): void
}

const kindTextOf = (kind: string | undefined) => (kind === 'image' ? '生图' : '生视频')

export async function sendVideoGenTask(
  agent: AgentRecord,
  message: string,
  { continueTaskId }: Pick<VideoTaskStart, 'continueTaskId'>,
): Promise<void> {
  const key = chatKey()
  const { attachments } = state
  const attached = attachments.map(({ path, name }) => path || name)
  $<HTMLTextAreaElement>('#chat-input').value = ''
  noteSent()
  state.attachments = []
  renderAttachmentBar()
  const limits = await limitsOf(agent)
  if (limits?.images === 0 && attached.some(path => endsAs(path, 'image'))) {
    // Its picture matters to the user: without it the result would be paid for in vain.
    $<HTMLTextAreaElement>('#chat-input').value ||= message
    state.attachments = [...attachments, ...state.attachments]
    renderAttachmentBar()
    return toast('未提交：该模型只接收文字。请移除参考图，或换用能图生视频的模型', 'error', 8000)
  }
  const { images, videos, unsent } = await referencesOf(attached, limits, continueTaskId)

  const kindText = kindTextOf(agent.modelKind)
  const meta = `${kindText} Agent`
  if (images.length > 0) chatPush(key, { kind: 'system', text: `🖼️ 已使用 ${images.length} 张参考图`, meta })
  if (videos.length > 0) chatPush(key, { kind: 'system', text: `🎬 已使用 ${videos.length} 段参考视频`, meta })
  if (unsent > 0) chatPush(key, { kind: 'system', text: `ℹ️ 该模型不接收其余 ${unsent} 份素材，未发送`, meta })
  chatPush(key, { kind: 'user', text: message, meta: __i18n.t('chat.me') })
  const line = showLine(key, `⏳ ${kindText}任务已提交，生成中…`, html`${meta} · ${verbatim(agent.name)}`)
  scrollChatBottom()

  const { modelConfigId } = agent
  const names = { modelLabel: agent.name, agentName: agent.name }
  const run = await register({
    message,
    kind: agent.modelKind,
    modelConfigId,
    ...names,
    images,
    videos,
    continueTaskId,
  })
  if (run.owed) addChatSystem(key, '🔎 上一轮已提交并计费：先向服务商取回它的结果，取不到才会重新提交')
  const wish = { modelConfigId, prompt: message, images, videos, order: run.order }
  await carryOut(run, kindText, line, watcher => generate(wish, watcher, run.owed))
}

/** The run's one line in the chat, whose text is replaced as it goes on. */
function showLine(key: string, text: string, meta: Markup) {
  const line = chatPush<NoticeEntry>(key, { kind: 'system', text, working: true, meta })
  return {
    show(text: string) {
      line.text = text
      scheduleChatFlush(key)
    },
    end() {
      line.working = false
      scheduleChatFlush(key)
    },
  }
}

/** Those that the model takes, and how many others there were. */
async function referencesOf(
  attached: string[],
  limits: ReferenceLimits | undefined,
  continueTaskId: VideoTaskStart['continueTaskId'],
) {
  const earlier = continueTaskId ? await API.taskGet(continueTaskId) : undefined
  const paths = [...new Set([...attached, ...(earlier?.ok ? earlier.value.attachments.map(({ path }) => path) : [])])]
  const pictures = paths.filter(path => endsAs(path, 'image'))
  const films = paths.filter(path => endsAs(path, 'video'))
  const images = pictures.slice(0, limits?.images)
  const videos = films.slice(0, limits?.videos)
  return { images, videos, unsent: pictures.length + films.length - images.length - videos.length }
}

/** A run that can't be registered goes on all the same. */
async function register(start: VideoTaskStart): Promise<Registered> {
  const answer = await API.taskVideoStart(start)
  if (!answer.ok) {
    return { folder: currentProjectDir(), signal: new AbortController().signal, patch() {}, release() {} }
  }
  const { id, stepIndex, projectDir, steps } = answer.value
  void refreshTaskList()
  return { ...attach(id, stepIndex, projectDir), owed: steps[stepIndex]?.awaited }
}

function attach(taskId: string, stepIndex: number, projectDir: string): Registered {
  const stop = new AbortController()
  taskLive(taskId).ended = false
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

type Work = (watcher: Watcher) => Promise<Ending>

async function carryOut(run: Registered, kindText: string, line: ReturnType<typeof showLine>, work: Work) {
  try {
    await follow(run, kindText, line.show, work)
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

async function follow({ folder, signal, owed, patch }: Registered, kindText: string, show: Show, work: Work) {
  let awaited = owed
  const end = (text: string, last: Patch) => {
    show(text)
    patch({ output: text, ...last })
  }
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
  const where = awaited ? whereToFetch(awaited) : ''
  switch (ending.kind) {
    case 'stopped':
      return show(`⏹ ${kindText}已停止。${where}`)
    case 'error': {
      const message = [ending.message, where].filter(Boolean).join('\n')
      return end(`❌ ${message}`, { status: 'failed', error: message, output: message })
    }
    case 'failed': {
      const output = `${kindText}失败：${ending.message}`
      return end(`❌ ${output}`, { status: 'failed', error: ending.message, output })
    }
    case 'not-fetched': {
      const text = `✅ ${kindText}完成：${ending.address}（下载失败：${ending.message}，可到服务商控制台下载）`
      return end(text, { status: 'done' })
    }
    case 'made': {
      const { path, address } = ending
      const isOwed = owed !== undefined && awaited === owed
      const news = isOwed ? '（这是上一轮提交的结果，本次没有重新提交；需要按新的描述生成时，请再次续接）' : ''
      end(`✅ ${kindText}完成，已下载到本地：${path}${news}`, { status: 'done', resultPath: path, resultUrl: address })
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
