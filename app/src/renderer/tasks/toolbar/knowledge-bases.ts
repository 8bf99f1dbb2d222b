/** Which knowledge bases the next tasks search. */
import { $, $$, closeModal, html, listed, modalShell, openModal, say, state, toast } from '../../common'

const allBases = () => state.kb?.kbs ?? []

export function updateKbToggleLabel(): void {
  const chosen = allBases().filter(({ id }) => state.kbIds.includes(id))
  const button = $('#tb-kb-toggle')
  button.textContent = chosen.length > 0 ? `知识库：${chosen.length} 个` : '知识库：关'
  button.title = listed(chosen.map(({ name }) => name)) || say('点击选择本次要启用的知识库')
}

export function openKbSelectModal() {
  if (allBases().length === 0) return toast('尚未创建知识库，请先到「本地知识库」创建', 'warn')
  const mask = openModal(
    modalShell(
      '选择本次使用的知识库（可单个 / 全开 / 全关）',
      html`${allBases().map(
        ({ id, name, root }) => html`
          <label class="check">
            <input type="checkbox" value="${id}" ${state.kbIds.includes(id) && 'checked'}>
            <span class="grow path" translate="no">📚 ${name} <small class="clamp" title="${root}">${root}</small></span>
          </label>`,
      )}`,
      html`
        <button type="button" class="btn all">全开</button>
        <button type="button" class="btn none">全关</button>
        <button type="button" class="btn main">确定</button>`,
    ),
  )
  const boxes = $$<HTMLInputElement>('input', mask)
  const checkAll = (checked: boolean) => () => {
    for (const box of boxes) box.checked = checked
  }
  $('.all', mask).addEventListener('click', checkAll(true))
  $('.none', mask).addEventListener('click', checkAll(false))
  $('.main', mask).addEventListener('click', () => {
    state.kbIds = boxes.filter(({ checked }) => checked).map(({ value }) => value)
    state.kbEnabled = state.kbIds.length > 0
    closeModal(mask)
    updateKbToggleLabel()
  })
}
