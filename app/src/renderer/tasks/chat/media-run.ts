/**
 * A request to an agent that makes pictures or videos. The page drives the run itself, in the chat that was on screen;
 * the runner is told how it goes, so that it is a task like any other.
 */
import type { AgentRecord } from '../../../shared/agents'
import type { VideoTaskPatch, VideoTaskStart } from '../../../shared/connections/media'
import { $, API, currentProjectDir, html, noteSent, state, verbatim } from '../../common'
import { generate, whereToFetch } from '../../connections/generation'
import { refreshTaskList } from '../panel'
import type { NoticeEntry } from '../records'
import { REFERENCE_ENDINGS, renderAttachmentBar } from '../toolbar/files'
import { replayEvents } from './intake'
import { taskLive } from './live-model'
import { chatPush } from './log'
import { markTaskRunning } from './running'
import { chatKey, scheduleChatFlush, scrollChatBottom } from './view'

type Patch = Omit<VideoTaskPatch, 'taskId' | 'stepIndex'>

interface Run {
  agent: AgentRecord
  kindText: string
  folder: string
  signal: AbortSignal
  /** Replaces the text of the run's one line in the chat. */
  show(text: string): void
  patch(patch: Patch): void
}

export async function sendVideoGenTask(
  agent: AgentRecord,
  message: string,
  { continueTaskId }: Pick<VideoTaskStart, 'continueTaskId'>,
): Promise<void> {
  const key = chatKey()
  const attached = state.attachments.map(({ path, name }) => path || name)
  $<HTMLTextAreaElement>('#chat-input').value = ''
  noteSent()
  state.attachments = []
  renderAttachmentBar()
  const { images, videos } = await referencesOf(attached, continueTaskId)

  const kindText = agent.modelKind === 'image' ? '生图' : '生视频'
  const meta = `${kindText} Agent`
  if (images.length > 0) chatPush(key, { kind: 'system', text: `🖼️ 已使用 ${images.length} 张参考图`, meta })
  if (videos.length > 0) chatPush(key, { kind: 'system', text: `🎬 已使用 ${videos.length} 段参考视频`, meta })
  chatPush(key, { kind: 'user', text: message, meta: __i18n.t('chat.me') })
  const text = `⏳ ${kindText}任务已提交，生成中…`
  const line = chatPush<NoticeEntry>(key, {
    kind: 'system',
    text,
    working: true,
    meta: html`${meta} · ${verbatim(agent.name)}`,
  })
  scrollChatBottom()

  const names = { modelLabel: agent.name, agentName: agent.name }
  const { release, ...task } = await register({
    message,
    kind: agent.modelKind,
    ...names,
    images,
    videos,
    continueTaskId,
  })
  const show = (text: string) => {
    line.text = text
    scheduleChatFlush(key)
  }
  try {
    await carryOut({ agent, kindText, show, ...task }, { prompt: message, images, videos })
  } catch (error) {
    const { message } = error as Error
    const output = `❌ 生成异常：${message}`
    show(output)
    task.patch({ status: 'failed', error: message, output })
  } finally {
    line.working = false
    scheduleChatFlush(key)
    release()
  }
}

async function referencesOf(attached: string[], continueTaskId: VideoTaskStart['continueTaskId']) {
  const earlier = continueTaskId ? await API.taskGet(continueTaskId) : undefined
  const paths = [...new Set([...attached, ...(earlier?.ok ? earlier.value.attachments.map(({ path }) => path) : [])])]
  const endingIn = (endings: string[]) =>
    paths.filter(path => endings.some(end => path.toLowerCase().endsWith(`.${end}`)))
  return { images: endingIn(REFERENCE_ENDINGS.image), videos: endingIn(REFERENCE_ENDINGS.video) }
}

/** A run that can't be registered goes on all the same. */
async function register(start: VideoTaskStart) {
  const stop = new AbortController()
  const answer = await API.taskVideoStart(start)
  if (!answer.ok) return { folder: currentProjectDir(), signal: stop.signal, patch() {}, release() {} }
  const { id: taskId, stepIndex, projectDir } = answer.value
  taskLive(taskId).ended = false
  markTaskRunning(taskId)
  replayEvents(taskId)
  void refreshTaskList()
  return {
    folder: projectDir || currentProjectDir(),
    signal: stop.signal,
    patch: (patch: Patch) => void API.taskVideoUpdate({ taskId, stepIndex, ...patch }),
    release: API.on('task', event => event.taskId === taskId && event.taskStopping && stop.abort()),
  }
}

async function carryOut(run: Run, wish: { prompt: string; images: string[]; videos: string[] }): Promise<void> {
  const { kindText, signal, show, patch } = run
  const { modelConfigId } = run.agent
  const end = (text: string, last: Patch) => {
    show(text)
    patch({ output: text, ...last })
  }
  patch({ progress: '提交生成任务…' })
  const onStatus = (status: string) => {
    show(`⏳ ${kindText}生成中（${status}）…`)
    patch({ progress: `${kindText}生成中（${status}）…` })
  }
  // The vendor charges from here on. Should the run be cut, the task's record says where its result is.
  const onSubmitted = (taskId: string) => patch({ output: whereToFetch(taskId) })
  const ending = await generate({ modelConfigId, ...wish }, { signal, onSubmitted, onStatus })
  if (ending.kind === 'stopped') return show(`⏹ ${kindText}已停止。${whereToFetch(ending.taskId)}`)
  if (ending.kind !== 'made') {
    const output = ending.kind === 'failed' ? `${kindText}失败：${ending.message}` : ending.message
    return end(`❌ ${output}`, { status: 'failed', error: ending.message, output })
  }
  const { address: url } = ending
  if (!url) return end(`✅ ${kindText}完成（未返回地址，请到服务商控制台查看）`, { status: 'done' })
  if (signal.aborted) return show(`⏹ ${kindText}已停止。结果地址：${url}`)

  patch({ progress: '正在下载到本地…', output: `结果地址：${url}` })
  const answer = await API.videoModelDownload({ url, targetDir: run.folder, modelConfigId })
  if (!answer.ok) {
    const text = `✅ ${kindText}完成：${url}（下载失败：${answer.error.message}，可到服务商控制台下载）`
    return end(text, { status: 'done', resultUrl: url })
  }
  const { path } = answer.value
  end(`✅ ${kindText}完成，已下载到本地：${path}`, { status: 'done', resultPath: path, resultUrl: url })
}

/** At the page's start: the runs of the page before it have gone with it. */
export function endLostMediaRuns(): void {
  const error = '窗口已重新加载，本次生成已中断。若服务商已受理，可到其控制台取回结果。'
  for (const { id: taskId, mode, status } of state.tasks) {
    if (mode === 'video' && status === 'running') void API.taskVideoUpdate({ taskId, status: 'failed', error })
  }
}
