/** The rule files that are stored with an agent. */
import type { AgentMemoryFile } from '../../../shared/agents'
import {
  $,
  API,
  apiPickFiles,
  fileName,
  html,
  namedGroup,
  numbered,
  redraw,
  say,
  titled,
  toast,
  verbatim,
  whileBusy,
} from '../../common'

const FILTERS = [{ name: '记忆文件', extensions: ['md', 'markdown', 'txt', 'docx', 'doc'] }]

export const memoryFilesField = () => html`
  <div class="binding">
    <span id="label-memory-files">${titled('独立记忆文件（可选，上传一个或多个 md/txt/docx/doc 规则文件，Agent 会记住其内容）')}</span>
    <div class="memory-files options" role="group" aria-labelledby="label-memory-files"></div>
    <div class="row">
      <button type="button" class="btn small upload">📄 上传记忆文件</button>
      <button type="button" class="btn small quiet clear">清空已传文件</button>
    </div>
    <span class="hint">不是必选：不填不影响创建；只有点「上传记忆文件」才弹出文件选择框。</span>
  </div>`

/**
 * The array's identity tells which agent an upload belongs to. Adding and removing single files
 * change the array in place, while the `files` setter puts a new one there.
 */
export class MemoryFiles {
  private readonly _box: HTMLElement
  /** Another list for another agent, so that a file that was still being read doesn't end up there. */
  private _files: AgentMemoryFile[] = []
  /**
   * Settled from the start, so that saving doesn't wait when nothing has been uploaded.
   */
  private _reading: Promise<void> = Promise.resolve()

  constructor(form: HTMLElement) {
    this._box = $('.memory-files', form)
    const upload = $<HTMLButtonElement>('.upload', form)
    upload.addEventListener('click', () => {
      // Hands over the array of this moment. Should the form turn to another agent meanwhile, the
      // upload goes on filling the old array.
      this._reading = whileBusy(upload, () => this._upload(this._files))
      return this._reading
    })
    $('.clear', form).addEventListener('click', () => {
      // Goes through the setter, so files that are still being read are dropped along with the
      // rest.
      this.files = []
    })
    this._box.addEventListener('click', ({ target }) => {
      const row = (target as Element).closest('button')?.parentElement
      if (!row) return
      // Rows are drawn in the order of the files, so the place of a row is the index of its file.
      // Cutting in place lets a running upload keep its array.
      this._files.splice([...this._box.children].indexOf(row), 1)
      this._draw()
    })
    this._draw()
  }

  /**
   * Gives out the live array: files that finish loading later show up in what the caller holds.
   */
  get files(): AgentMemoryFile[] {
    return this._files
  }

  set files(files: readonly AgentMemoryFile[]) {
    this._files = files.map(({ name, text }) => ({ name, text }))
    this._draw()
  }

  /** When every chosen file is in its list. A Word document may take half a minute. */
  get complete(): Promise<void> {
    return this._reading
  }

  private async _upload(files: AgentMemoryFile[]): Promise<void> {
    const paths = await apiPickFiles('选择记忆规则文件（md/txt/docx/doc，可多选）', FILTERS)
    if (paths.length === 0) return
    for (const path of paths) {
      // Compares names and not paths. After `a/rules.md`, a file `b/rules.md` is skipped without
      // being read.
      if (files.some(({ name }) => name === fileName(path))) continue
      const answer = await API.agentReadMemoryFile(path)
      if (answer.ok) files.push(answer.value)
      else toast(`读取失败：${answer.error.message}`, 'error', 5000)
    }
    // The list was replaced while reading, so there is neither a drawing nor a message for it.
    if (files !== this._files) return
    this._draw()
    toast(numbered('agents.files.read', files.length))
  }

  private _draw(): void {
    const rows = this._files.map(
      ({ name }) => html`
        <div class="file" ${namedGroup(name)}>
          <span class="clip grow" title="${name}">📄 ${verbatim(name)}</span>
          <button type="button" class="btn-icon" aria-label="${say('移除')}">✕</button>
        </div>`,
    )
    redraw(this._box, rows.length > 0 ? html`${rows}` : html`<p class="hint">尚未上传记忆文件</p>`)
    // Changes made by code send no input event by themselves. This one bubbles to the form, which
    // then renews the group titles.
    this._box.dispatchEvent(new Event('input', { bubbles: true }))
  }
}
