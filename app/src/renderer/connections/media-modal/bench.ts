/** The bench, on which a connection is tried. A run goes on when its dialog is closed, and still leaves its file. */
import type { VideoModelConfig } from '../../../shared/connections/media'
import { $, API, currentProjectDir, elementOf, html, pressed, say, setMarkup, toast, verbatim } from '../../common'
import { type Ending, generate } from '../generation'

const PICTURE_HINT = html`🖼️ 该模型是<b>生图</b>模型（文生图 / 图生图），生成后返回图片。`
const VIDEO_HINT = html`🎬 该模型是<b>生视频</b>模型（文生视频 / 图生视频），生成后返回视频地址。`

export function wireBench(mask: HTMLElement, configs: readonly VideoModelConfig[]): void {
  const choice = $<HTMLSelectElement>('#vm-gen-model', mask)
  const chosen = () => configs.find(({ id }) => id === choice.value)
  const showKind = () => {
    const isPicture = chosen()?.kind === 'image'
    setMarkup($('#vm-gen-hint', mask), isPicture ? PICTURE_HINT : VIDEO_HINT)
    $('#vm-gen', mask).textContent = isPicture ? '🖼️ 生成图片' : '🎬 生成视频'
  }
  showKind()
  choice.addEventListener('change', showKind)
  // The second press of a double click would be paid for too.
  $('#vm-gen', mask).addEventListener('click', ({ detail }) => detail < 2 && void run(mask, chosen()))
  $('#vm-gen-result', mask).addEventListener('click', event => {
    const { action, id: target = '' } = pressed(event)
    if (action === 'browse') void API.openExternal(target)
    if (action === 'folder') void API.openPath(target)
    if (action === 'copy')
      navigator.clipboard.writeText(target).then(
        () => toast('已复制', 'success'),
        () => {},
      )
  })
}

async function run(mask: HTMLElement, config: VideoModelConfig | undefined): Promise<void> {
  const [status, result] = [$('#vm-gen-status', mask), $('#vm-gen-result', mask)]
  const [prompt, imageUrl] = ['#vm-prompt', '#vm-img'].map(id => $<HTMLInputElement>(id, mask).value.trim())
  result.replaceChildren()
  if (!config) return toast('请先连接并选择一个模型', 'warn')
  if (!prompt) return toast('请输入描述（提示词）', 'warn')
  status.textContent = '提交任务中…'
  status.classList.add('busy')
  const ending = await generate(
    { modelConfigId: config.id, prompt, imageUrl },
    {
      onSubmitted: taskId => setMarkup(status, html`已提交，生成中（${verbatim(taskId)}）…`),
      onStatus: state => setMarkup(status, html`生成中（${state}）…`),
    },
  )
  await showEnding(ending, status, result, config)
  status.classList.remove('busy')
  result.scrollIntoView({ block: 'nearest' })
}

async function showEnding(ending: Ending, status: HTMLElement, result: HTMLElement, config: VideoModelConfig) {
  if (ending.kind === 'stopped') return
  status.textContent = { made: '✅ 生成完成', failed: '❌ 生成失败', error: '' }[ending.kind]
  if (ending.kind !== 'made') return setMarkup(result, html`<p class="notice bad">❌ ${ending.message}</p>`)
  if (!ending.address)
    return setMarkup(result, html`<p class="hint">已完成，但未返回结果地址（请到服务商控制台查看）。</p>`)
  await showResult(result, ending.address, ending.isPicture || config.kind === 'image', config.id)
}

async function showResult(result: HTMLElement, url: string, isPicture: boolean, modelConfigId: string): Promise<void> {
  setMarkup(
    result,
    html`
      <p class="hint path">${isPicture ? '图片地址：' : '地址：'}${verbatim(url)}</p>
      <div class="row" data-id="${url}">
        <button type="button" class="btn small main" data-do="browse">在浏览器打开</button>
        <button type="button" class="btn small" data-do="copy">复制地址</button>
      </div>`,
  )
  const answer = await API.videoModelDownload({ url, targetDir: currentProjectDir(), modelConfigId })
  if (!answer.ok) return result.append(elementOf(html`<p class="hint bad">⚠️ 下载失败：${answer.error.message}</p>`))
  const { path, name } = answer.value
  // The file's ending is the vendor's choice, and could be a program's.
  const folder = path.slice(0, -name.length - 1)
  result.append(
    elementOf(html`
      <div class="row">
        <span class="hint good path grow">📂 已下载到本地：${verbatim(path)}</span>
        <button type="button" class="btn small" data-do="folder" data-id="${folder}">打开文件夹</button>
      </div>`),
  )
  if (isPicture) result.prepend(elementOf(html`<img src="${fileAddress(path)}" alt="${say('生成图片')}">`))
}

function fileAddress(path: string): string {
  const encoded = path
    .split(/[\\/]/)
    .map(encodeURIComponent)
    .join('/')
    .replace(/^(\w)%3A/, '/$1:')
  return `file:${encoded.startsWith('//') ? '' : '//'}${encoded}`
}
