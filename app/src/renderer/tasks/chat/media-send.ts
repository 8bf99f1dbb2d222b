/** A request to an agent that makes pictures or videos: with what its model takes, it becomes a run. */
import type { AgentRecord } from '../../../shared/agents'
import type { ReferenceLimits } from '../../../shared/connections/media'
import type { VideoTaskStart } from '../../../shared/tasks/media'
import { $, API, html, noteSent, state, toast, verbatim } from '../../common'
import { generate } from '../../connections/generation'
import { endsAs, limitsOf, TAKES_NO_PICTURE } from '../../connections/references'
import { renderAttachmentBar } from '../toolbar/files'
import { addChatSystem, chatPush } from './log'
import { carryOut, kindTextOf, register, showLine } from './media-run'
import { chatKey, scrollChatBottom } from './view'

export async function sendVideoGenTask(
  agent: AgentRecord,
  message: string,
  { continueTaskId }: Pick<VideoTaskStart, 'continueTaskId'>,
): Promise<void> {
  // Taken before the first wait, so that all lines of this request go to the chat it was sent
  // from, even if the user opens another one meanwhile.
  const key = chatKey()
  const { attachments } = state
  const attached = attachments.map(({ path, name }) => path || name)
  $<HTMLTextAreaElement>('#chat-input').value = ''
  noteSent()
  // A new array is assigned instead of emptying the old one, because `attachments` still refers to
  // that and is needed to give the files back.
  state.attachments = []
  renderAttachmentBar()
  const limits = await limitsOf(agent)
  if (limits?.images === 0 && attached.some(path => endsAs(path, 'image'))) {
    // The user may have typed or attached something during the wait: newer words are kept over the
    // message, and the returned files are put in front of newer ones.
    $<HTMLTextAreaElement>('#chat-input').value ||= message
    state.attachments = [...attachments, ...state.attachments]
    renderAttachmentBar()
    return toast(TAKES_NO_PICTURE, 'error', 8000)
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
  const start = { message, kind: agent.modelKind, modelConfigId, ...names, images, videos, continueTaskId }
  const run = await register(start, line, key)
  // On a refusal `register` has already written the reason into the line and ended it.
  if (!run) return
  if (run.owed) addChatSystem(key, '🔎 先向服务商查询上一轮提交的任务：有结果就直接取回，没有才重新提交')
  const wish = { modelConfigId, prompt: message, images, videos, order: run.order }
  // What an earlier round is still owed goes along, so `generate` can ask for that result before
  // it submits anything.
  await carryOut(run, kindText, line, watcher => generate(wish, watcher, run.owed))
}

/** Those that the model takes, and how many others there were. */
async function referencesOf(
  attached: string[],
  limits: ReferenceLimits | undefined,
  continueTaskId: VideoTaskStart['continueTaskId'],
) {
  const earlier = continueTaskId ? await API.taskGet(continueTaskId) : undefined
  // The new files come first and duplicates fall out, so when the limits below cut the list, files
  // of the earlier task give way before new ones.
  const paths = [...new Set([...attached, ...(earlier?.ok ? earlier.value.attachments.map(({ path }) => path) : [])])]
  // A model of two pictures begins with one and ends with the other: an earlier one is no end for a new one.
  const isAnew = limits && limits.images <= 2 && attached.some(path => endsAs(path, 'image'))
  // With a limit of 2, one new picture and one earlier picture, only the new one is taken; with a
  // limit of 5 both are.
  const pictures = paths.filter(path => endsAs(path, 'image') && (!isAnew || attached.includes(path)))
  const films = paths.filter(path => endsAs(path, 'video'))
  // Without known limits the end is undefined and `slice` keeps them all.
  const images = pictures.slice(0, limits?.images)
  const videos = films.slice(0, limits?.videos)
  // For example, 4 pictures and 1 film with limits of 3 and 0 give 4 + 1 - 3 - 0 = 2. Earlier
  // pictures set aside above and files of other types aren't counted.
  return { images, videos, unsent: pictures.length + films.length - images.length - videos.length }
}
