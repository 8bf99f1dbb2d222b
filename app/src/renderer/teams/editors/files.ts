/** Rules and memory, typed or read from a file. */
import type { FormOf } from '../../../shared/form'
import type { PmInput } from '../../../shared/teams'
import { $, API, apiPickFile, fillIn, html, type Markup, say, toast, verbatim } from '../../common'
import { controlOf } from './fields'

/**
 * The name box is read-only because wireRules sets it from the file that was read. The path never
 * appears in this markup.
 */
export const rulesFileRow = (name: string | undefined, placeholder: string, choose: string): Markup => html`
  <div class="with-button">
    <input name="rulesFile" readonly value="${name ?? ''}" placeholder="${say(placeholder)}" aria-label="${say(choose)}">
    <button type="button" class="btn choose-rules">${choose}</button>
    <button type="button" class="btn forget-rules">移除</button>
  </div>`

interface RulesPicker {
  title: string
  filter: string
  /**
   * Called once a file has been read and its text is in the box, so not after a cancelled pick or
   * a failed read.
   */
  onRead?(name: string): void
}

/** The box wins over the file: its path is sent only while the box holds its text unchanged. */
export function wireRules(
  mask: HTMLElement,
  { title, filter, onRead }: RulesPicker,
): () => FormOf<Pick<PmInput, 'roleRules' | 'roleRulesFile'>> {
  const box = controlOf<HTMLTextAreaElement>(mask, 'roleRules')
  const name = controlOf(mask, 'rulesFile')
  // Starts without a path, so a file name stored earlier goes back with path '' until a file is
  // picked in this dialog.
  let read = { path: '', text: '' }
  $('.choose-rules', mask).addEventListener('click', async () => {
    const path = await apiPickFile(title, [{ name: filter, extensions: ['md', 'markdown', 'txt'] }])
    // A cancelled pick leaves the text, the name and the remembered path as they were.
    if (!path) return
    const answer = await API.teamReadRulesFile(path)
    if (!answer.ok) return toast(answer.error.message, 'error')
    fillIn(box, answer.value.text)
    name.value = answer.value.name
    // As the box has it, which knows one kind of line end.
    read = { path, text: box.value }
    onRead?.(name.value)
  })
  // Clears the name alone. The rules text stays in the box, and with no name roleRulesFile is sent
  // as undefined.
  $('.forget-rules', mask).addEventListener('click', () => fillIn(name, ''))
  // Compares at the time of the call. After reading a file with text "A", the path goes along;
  // with "AB" in the box it is sent as ''; back at "A" it goes along again.
  return () => ({
    roleRules: box.value.trim(),
    roleRulesFile: name.value ? { name: name.value, path: box.value === read.text ? read.path : '' } : undefined,
  })
}

export const memoryButton = (): Markup =>
  html`<button type="button" class="btn add-memory">📄 上传记忆文件 (md/docx/doc)</button>`

export function wireMemory(mask: HTMLElement, { tellsSuccess = false } = {}): () => string {
  const box = controlOf<HTMLTextAreaElement>(mask, 'memory')
  $('.add-memory', mask).addEventListener('click', async () => {
    const filter = { name: '记忆文件', extensions: ['md', 'markdown', 'txt', 'docx', 'doc'] }
    const path = await apiPickFile('选择记忆文件（MD/DOCX/DOC）', [filter])
    if (!path) return
    const answer = await API.teamReadMemoryFile(path)
    if (!answer.ok) return toast(answer.error.message, 'error', 5000)
    // Appends to what is typed instead of replacing it. A box with "a" and a blank line after it,
    // plus a file with "b", gives two lines, a and b; an empty box gives just "b", since filter
    // drops the empty part and with it the line break.
    fillIn(box, [box.value.trim(), answer.value.text].filter(Boolean).join('\n'))
    if (tellsSuccess) toast(html`已读取记忆文件：${verbatim(answer.value.name)}`, 'success')
  })
  return () => box.value
}
