/** Files that go with the next tasks, until the user takes them away. */
import { $, apiPickFiles, elementOf, fileName, html, say, state, toast, verbatim } from '../../common'
import { mediaAgent } from '../chat/choice'

export const REFERENCE_ENDINGS = {
  image: ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'],
  video: ['mp4', 'mov', 'webm', 'avi', 'mkv', 'm4v'],
}

export async function addFiles(): Promise<void> {
  const isMedia = mediaAgent() !== undefined
  const paths = isMedia
    ? await apiPickFiles('添加参考素材（可多选图片/视频）：生图=多图融合、生视频=多图/多视频参考', [
        { name: '图片/视频', extensions: Object.values(REFERENCE_ENDINGS).flat() },
      ])
    : await apiPickFiles('添加文件（随请求发送给大模型/知识库）')
  if (paths.length === 0) return
  for (const path of paths) {
    if (!state.attachments.some(file => file.path === path)) state.attachments.push({ name: fileName(path), path })
  }
  renderAttachmentBar()
  if (isMedia) toast('已添加参考素材：发送时会把全部图片/视频作为参考（支持多图生图、多视频生视频）', 'info', 5000)
}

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
        state.attachments = state.attachments.filter(({ path }) => path !== file.path)
        renderAttachmentBar()
      })
      return chip
    }),
  )
}
