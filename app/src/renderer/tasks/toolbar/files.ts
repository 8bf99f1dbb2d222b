/** Files that go with the next tasks, until the user takes them away. */
import type { ReferenceLimits } from '../../../shared/connections/media'
import { $, apiPickFiles, elementOf, fileName, html, say, state, toast, verbatim } from '../../common'
import { endsAs, limitsOf, MEDIA_ENDINGS } from '../../connections/references'
import { mediaAgent } from '../chat/choice'

/**
 * Without a media agent any file may be added. With one, its limits choose the picker and the
 * closing toast, but they don't cut the list: what is too much is only announced.
 */
export async function addFiles(): Promise<void> {
  const agent = mediaAgent()
  const limits = agent && (await limitsOf(agent))
  // Refuses only when both limits are known to be zero. Unknown limits let the user go on.
  if (limits?.images === 0 && limits.videos === 0) return toast('该模型只接收文字，不能添加参考素材', 'warn')
  const paths = agent ? await pickReferences(limits) : await apiPickFiles('添加文件（随请求发送给大模型/知识库）')
  if (paths.length === 0) return
  for (const path of paths) {
    // The path identifies an attachment. A file picked twice stays once in the list, which removal
    // by path relies on.
    if (!state.attachments.some(file => file.path === path)) state.attachments.push({ name: fileName(path), path })
  }
  renderAttachmentBar()
  if (agent) toast(aboutReferences(limits), 'info', 5000)
}

/**
 * Offers pictures alone where videos are known to be excluded; with unknown limits it offers both.
 */
function pickReferences(limits: ReferenceLimits | undefined): Promise<string[]> {
  const { image, video } = MEDIA_ENDINGS
  if (limits?.videos === 0) return apiPickFiles('添加参考图', [{ name: '图片', extensions: image }])
  const title = '添加参考素材（可多选图片/视频）：生图=多图融合、生视频=多图/多视频参考'
  return apiPickFiles(title, [{ name: '图片/视频', extensions: [...image, ...video] }])
}

function aboutReferences(limits: ReferenceLimits | undefined): string {
  // Counts the pictures of the whole list, also those added earlier. With a limit of 3, two from
  // before and two new ones make 4, and the user is told that the rest won't be sent.
  const counted = state.attachments.filter(({ path }) => endsAs(path, 'image')).length
  if (limits && counted > limits.images) return `该模型每次最多使用 ${limits.images} 张参考图，其余不会发送`
  if (limits?.videos === 0) return '已添加参考图：发送时会作为参考一起提交'
  return '已添加参考素材：发送时会把全部图片/视频作为参考（支持多图生图、多视频生视频）'
}

/**
 * Rebuilds the bar from state.attachments, so call it after each change to that list. An empty
 * list hides the bar.
 */
export function renderAttachmentBar(): void {
  const bar = $('#attachment-bar')
  bar.hidden = state.attachments.length === 0
  bar.replaceChildren(
    ...state.attachments.map(file => {
      const chip = elementOf(html`
        <span class="chip file" title="${file.path}">
          <span class="clip">📎 ${verbatim(file.name)}</span>
          <button type="button" class="btn-icon" aria-label="${say('移除')}">✕</button>
        </span>`)
      $('button', chip).addEventListener('click', () => {
        // Puts a new array in place of the old one and draws again, which also discards this chip
        // and its listener.
        state.attachments = state.attachments.filter(({ path }) => path !== file.path)
        renderAttachmentBar()
      })
      return chip
    }),
  )
}
