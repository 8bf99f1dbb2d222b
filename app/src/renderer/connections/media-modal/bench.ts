/** The bench, on which a connection is tried. A run goes on when its dialog is closed, and still leaves its file. */
import type { VideoModelConfig } from '../../../shared/connections/media'
import {
  $,
  API,
  copyText,
  currentProjectDir,
  html,
  type Markup,
  onPress,
  say,
  setMarkup,
  state,
  toast,
  verbatim,
} from '../../common'
import { generateForBench } from '../bench-results'
import type { Ending } from '../generation'
import { endsAs, TAKES_NO_PICTURE } from '../references'
import { options } from './view'

/**
 * Connects the bench's controls to a generation run and draws its outcome. `wireBench` attaches
 * the listeners once and returns a refresher, to be called after `state.videoModels` has been
 * replaced, since the chosen model is looked up there at the moment it is needed. A press leads to
 * `run`, which checks the fields, hands callbacks for progress to `generateForBench`, and passes
 * the ending through `showEnding` to `resultOf`.
 */
const PICTURE_HINT = html`🖼️ 该模型是<b>生图</b>模型（文生图 / 图生图），生成后返回图片。`
const VIDEO_HINT = html`🎬 该模型是<b>生视频</b>模型（文生视频 / 图生视频），生成后返回视频地址。`

/** Answers what shows the connections there, when they have changed. */
export function wireBench(mask: HTMLElement): () => void {
  const choice = $<HTMLSelectElement>('#vm-gen-model', mask)
  // Undefined while the list is empty or once the chosen connection has been removed, which `run`
  // answers with a warning.
  const chosen = () => state.videoModels.configs.find(({ id }) => id === choice.value)
  const showKind = () => {
    const isPicture = chosen()?.kind === 'image'
    setMarkup($('#vm-gen-hint', mask), isPicture ? PICTURE_HINT : VIDEO_HINT)
    $('#vm-gen', mask).textContent = isPicture ? '🖼️ 生成图片' : '🎬 生成视频'
  }
  choice.addEventListener('change', showKind)
  // The second press of a double click would be paid for too.
  $('#vm-gen', mask).addEventListener('click', ({ detail }) => detail < 2 && void run(mask, chosen()))
  // The keys are the `data-do` values of the buttons drawn below. Wired to the container, because
  // each run replaces what is in it.
  onPress($('#vm-gen-result', mask), {
    browse: address => API.openExternal(address),
    folder: path => API.openPath(path),
    copy: address => copyText(address, '已复制'),
  })
  return () => {
    const { configs, activeId } = state.videoModels
    // The old choice is read before its options are replaced. A first call, or a removed
    // connection, falls back to `activeId`.
    setMarkup(choice, options(configs, chosen()?.id ?? activeId))
    // New options fire no change event, so hint and button have to be set here.
    showKind()
  }
}

async function run(mask: HTMLElement, config: VideoModelConfig | undefined): Promise<void> {
  const [status, result] = [$('#vm-gen-status', mask), $('#vm-gen-result', mask)]
  const [prompt, imageUrl] = ['#vm-prompt', '#vm-img'].map(id => $<HTMLInputElement>(id, mask).value.trim())
  result.replaceChildren()
  if (!config) return toast('请先连接并选择一个模型', 'warn')
  if (!prompt) return toast('请输入描述（提示词）', 'warn')
  // Only an explicit 0 refuses the picture; a model with no stated limits passes.
  if (imageUrl && config.takes?.images === 0) return toast(TAKES_NO_PICTURE, 'warn', 8000)
  status.textContent = '提交任务中…'
  status.classList.add('busy')
  const folder = currentProjectDir()
  const ending = await generateForBench(
    { modelConfigId: config.id, prompt, imageUrl },
    {
      folder,
      // Without a `taskId` the status keeps saying that the task is being submitted.
      onSubmitted: awaited =>
        'taskId' in awaited && setMarkup(status, html`已提交，生成中（${verbatim(awaited.taskId)}）…`),
      onStatus: word => setMarkup(status, html`生成中（${word}）…`),
      onDownload: () => setMarkup(status, html`正在下载到本地…`),
    },
  )
  if (ending.kind !== 'stopped') showEnding(ending, status, result)
  status.classList.remove('busy')
  result.scrollIntoView({ block: 'nearest' })
}

/**
 * `not-fetched` counts as made: only the download failed. An `error` blanks the status, so its
 * message stands in the result alone.
 */
function showEnding(ending: Exclude<Ending, { kind: 'stopped' }>, status: HTMLElement, result: HTMLElement): void {
  const isMade = ending.kind === 'made' || ending.kind === 'not-fetched'
  status.textContent = isMade ? '✅ 生成完成' : ending.kind === 'error' ? '' : '❌ 生成失败'
  setMarkup(result, isMade ? resultOf(ending) : html`<p class="notice bad">❌ ${ending.message}</p>`)
}

function resultOf(ending: Extract<Ending, { address: string }>): Markup {
  // Judged by the file's name, not the model's kind: `a.PNG` is shown, while a result that was not
  // downloaded has no file to show.
  const isPicture = ending.kind === 'made' && endsAs(ending.name, 'image')
  return html`
      ${isPicture && html`<img src="${fileAddress(ending.path)}" alt="${say('生成图片')}">`}
      ${ending.address && addressRow(ending.address, isPicture)}
      ${ending.kind === 'made' ? fileRow(ending) : html`<p class="hint bad">⚠️ 下载失败：${ending.message}</p>`}`
}

const addressRow = (url: string, isPicture: boolean) => html`
  <p class="hint path">${isPicture ? '图片地址：' : '地址：'}${verbatim(url)}</p>
  <div class="row" data-id="${url}">
    <button type="button" class="btn small main" data-do="browse">在浏览器打开</button>
    <button type="button" class="btn small" data-do="copy">复制地址</button>
  </div>`

/** The file's ending is the vendor's choice, and could be a program's: its folder is opened. */
const fileRow = ({ path, name }: { path: string; name: string }) => html`
  <div class="row">
    <span class="hint good path grow">📂 已下载到本地：${verbatim(path)}</span>
    <button type="button" class="btn small" data-do="folder" data-id="${path.slice(0, -name.length - 1)}">打开文件夹</button>
  </div>`

function fileAddress(path: string): string {
  const encoded = path
    .split(/[\\/]/)
    .map(encodeURIComponent)
    .join('/')
    .replace(/^(\w)%3A/, '/$1:')
  return `file:${encoded.startsWith('//') ? '' : '//'}${encoded}`
}
