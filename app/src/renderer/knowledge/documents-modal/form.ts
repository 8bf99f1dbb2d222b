/** The form for a new or a changed base, with a look at what its folder holds. */
import { clampTopK, DEFAULT_TOPK, type KbFolderPreview, type KbInput } from '../../../shared/knowledge/documents'
import {
  $,
  API,
  apiPickFolder,
  elementOf,
  fillIn,
  html,
  mayDiscard,
  namedGroup,
  say,
  setMarkup,
  titled,
  toast,
  whileBusy,
} from '../../common'

/**
 * Draws the form for one knowledge base, checks what was entered and hands it to the caller's
 * save, which alone talks to the backend about the base. The form stays open until save answers
 * true, so a failure loses nothing that was typed. Apart from this, the chosen folder is scanned
 * whenever its field changes, and the result stands in an area of the form. Scans may overlap, so
 * that area remembers which folder it was last asked about.
 */
const FILES_SHOWN = 20

/**
 * Without a base the fields start empty, with the default count and the box ticked. An unset
 * parentExpand counts as on; just an explicit false clears the box.
 */
const formOf = (kb: KbInput | undefined) => html`
  <div class="card" ${namedGroup(kb?.name ?? say('＋ 新建知识库'))}><div class="stack">
    <label class="field"><span>知识库名称</span>
      <input name="name" value="${kb?.name}" placeholder="${say('例如：方案等向量库 / 制度管理知识库')}">
    </label>
    <div class="field"><label for="kb-root">${__i18n.t('kb.folder')}</label>
      <div class="with-button">
        <input id="kb-root" name="root" value="${kb?.root}" placeholder="${say('手动粘贴完整路径，或点击选择')}">
        <button type="button" class="btn pick">选择文件夹</button>
      </div>
    </div>
    <div class="notice stack kb-preview" role="status"></div>
    <label class="field"><span>${titled('召回条数 TOPK（每次检索返回多少条，1~50，默认 5）')}</span>
      <input name="topK" type="number" min="1" max="50" step="1" value="${kb?.topK ?? DEFAULT_TOPK}">
    </label>
    <label class="check">
      <input name="parentExpand" type="checkbox" ${kb?.parentExpand !== false && 'checked'}>
      <span>${titled('父子层级检索（命中子片段自动带出父章节范围，整体→局部喂给大模型）')}</span>
    </label>
    <div class="row form-end">
      <button type="button" class="btn cancel">取消</button>
      <button type="button" class="btn main">${kb ? '保存修改并重建索引' : '创建并建立索引'}</button>
    </div>
  </div></div>`

/** `save` answers whether the form has done its work. */
export async function openKbForm(
  place: HTMLElement,
  kb: KbInput | undefined,
  save: (input: KbInput) => Promise<boolean>,
): Promise<void> {
  // The place may still hold another form with edits. Nothing is replaced unless the user agrees
  // to lose them.
  if (!(await mayDiscard(place))) return
  const form = elementOf(formOf(kb))
  const field = (name: keyof KbInput) => $<HTMLInputElement>(`[name=${name}]`, form)
  const preview = () => kbPreviewList(field('root'), $('.kb-preview', form))
  // A slow save may end after another form has taken this place. Removing the old form then
  // changes nothing, and the place stays visible because it still has a child.
  const close = () => {
    form.remove()
    place.hidden = !place.hasChildNodes()
  }
  field('root').addEventListener('change', preview)
  // An Enter that confirms a word in an input method is part of typing, not a wish to see the
  // folder.
  field('root').addEventListener('keydown', event => {
    if (event.key === 'Enter' && !event.isComposing) void preview()
  })
  $('.pick', form).addEventListener('click', async () => {
    const folder = await apiPickFolder('选择知识库目录')
    // No folder chosen: the field and its preview stay as they were.
    if (!folder) return
    fillIn(field('root'), folder)
    await preview()
  })
  $('.cancel', form).addEventListener('click', async () => {
    if (await mayDiscard(form)) close()
  })
  const saveButton = $<HTMLButtonElement>('.main', form)
  // Leaving the folder's field would bring the preview up, and move the button away from under the press.
  saveButton.addEventListener('mousedown', event => event.preventDefault())
  saveButton.addEventListener('click', async () => {
    // Trimmed before the checks, so a name or path of blanks counts as missing.
    const [name, root] = [field('name').value.trim(), field('root').value.trim()]
    if (!name) return toast('请填写知识库名称', 'error')
    if (!root) return toast('请选择知识库目录', 'error')
    // The limits in the field's markup hold back no typed number, since no form is submitted here.
    // The raw text goes through clampTopK instead.
    const input = { name, root, topK: clampTopK(field('topK').value), parentExpand: field('parentExpand').checked }
    if (await whileBusy(saveButton, () => save(input))) close()
  })
  // The form must be in the page and its place visible before it can take the focus or be scrolled
  // to.
  place.replaceChildren(form)
  place.hidden = false
  field('name').focus()
  form.scrollIntoView({ block: 'nearest' })
}

/**
 * Shows what the folder holds, unless the field has moved on meanwhile.
 */
async function kbPreviewList(field: HTMLInputElement, area: HTMLElement): Promise<void> {
  const folder = field.value.trim()
  // Set before the request, and for an empty field too, so that an answer still under way finds
  // another folder here and is dropped.
  area.dataset.folder = folder
  if (!folder) return area.replaceChildren()
  setMarkup(area, html`<div class="hint busy">正在扫描目录内容…</div>`)
  const failure = (message: string) => html`<div class="hint bad">${message}</div>`
  // A refusal and a rejected call both become a line of text, so the scanning notice never stays
  // behind.
  const shown = await API.kbPreview(folder).then(
    answer => (answer.ok ? previewOf(answer.value) : failure(answer.error.message)),
    error => failure(`预览失败：${error.message}`),
  )
  // If A is asked about and then B, the late answer for A finds B noted here and doesn't overwrite
  // B's preview.
  if (area.dataset.folder === folder) setMarkup(area, shown)
}

const fileLine = (file: string) => html`<div class="clip">📄 ${file}</div>`

/**
 * The notice below the list names the number 20 in its own words, so it has to change together
 * with FILES_SHOWN.
 */
const previewOf = ({ total, byExt, files }: KbFolderPreview) => html`
  <div class="row">
    <span>共发现 <b>${total}</b> 个可索引文件（支持 .docx/.md/.txt/.csv/.json/.html）：</span>
    ${Object.entries(byExt).map(([extension, count]) => html`<span class="tag">${extension} × ${count}</span>`)}
  </div>
  ${files.length > 0 && html`<div class="scrolling" translate="no">${files.slice(0, FILES_SHOWN).map(fileLine)}</div>`}
  ${files.length > FILES_SHOWN && html`<div>…等 ${total} 个文件（此处仅显示前 20 个）</div>`}
  ${files.length === 0 && html`<div class="hint warn">该目录下没有可索引的文本/docx 文件，请确认选择了正确目录</div>`}`
