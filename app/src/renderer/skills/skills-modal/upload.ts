/** Uploading one skill, or many at once. Their health reports come by themselves. */
import type { IpcResult } from '../../../shared/ipc-result'
import { NAME_CLASH, type SkillBatchResult } from '../../../shared/skills'
import {
  $,
  API,
  closeModal,
  confirmBox,
  fileName,
  html,
  modalShell,
  numbered,
  openModal,
  toast,
  verbatim,
  whileReading,
} from '../../common'
import { setSkills } from './list'

/**
 * A refused pick is toasted here and gives an empty list, so callers have one case to check before
 * they stop. Empty paths are dropped.
 */
async function chosenPaths(picking: Promise<IpcResult<string[]>>): Promise<string[]> {
  const answer = await picking
  if (!answer.ok) toast(answer.error.message || '选择失败', 'error', 5000)
  return answer.ok ? answer.value.filter(Boolean) : []
}

export async function uploadSkill(): Promise<void> {
  const title = '选择技能：可直接选 .zip 压缩包，或选 SKILL.md 文件，或选整个技能文件夹（推荐）'
  const files = await chosenPaths(API.pickSkillSource({ title }))
  if (files.length === 0) return
  // The first attempt goes without `overwrite`, so that a skill of the same name is replaced only
  // after the user has agreed.
  const answer = await API.skillUpload({ files })
  if (answer.ok) {
    setSkills(answer.value)
    return toast('技能上传成功', 'success')
  }
  const message = answer.error.message || '技能上传失败'
  // `NAME_CLASH` alone leads to the question; any other failure ends with its message.
  return answer.error.code === NAME_CLASH ? offerOverwrite(files, message) : toast(message, 'error', 6000)
}

/**
 * Sends the same files a second time, now with `overwrite`, if the user agrees. `clash` is the
 * message of the first attempt: it opens the question, and is shown as a warning if the user
 * declines.
 */
async function offerOverwrite(files: string[], clash: string): Promise<void> {
  // The skill that is in the way may be one that the list doesn't show yet.
  const listed = await API.skillList()
  // If the list can't be read, the question is asked all the same.
  if (listed.ok) setSkills(listed.value)
  const question = '是否【覆盖安装】？旧版本会自动备份到本机备份目录（技能目录旁的 skills-backup），需要时可还原。'
  if (!(await confirmBox(`${clash}\n\n${question}`))) return toast(clash, 'warn', 9000)
  const answer = await API.skillUpload({ files, overwrite: true })
  if (!answer.ok) return toast(answer.error.message || '覆盖安装失败', 'error', 9000)
  setSkills(answer.value)
  toast('已覆盖安装（旧版本已自动备份，可恢复）', 'success', 6000)
}

/**
 * Nothing is uploaded until the confirmation is pressed. A name clash raises no question here; the
 * checkbox decides beforehand for all files.
 */
export async function uploadBatch(): Promise<void> {
  const title = '批量选择技能：可多选 .zip 压缩包、SKILL.md 文件或整个技能文件夹'
  const files = await chosenPaths(API.pickSkillSources({ title }))
  if (files.length === 0) return
  const foot = html`<button type="button" class="btn main">确认批量上传</button>`
  const mask = openModal(modalShell('确认批量上传', confirmation(files), foot))
  const button = $<HTMLButtonElement>('.main', mask)
  button.addEventListener('click', async () => {
    // Read at the time of the press, before the wait, during which the dialog may be closed.
    const overwrite = $<HTMLInputElement>('[name=overwrite]', mask).checked
    const answer = await whileReading(button, '批量上传中…', () => API.skillBatchUpload({ files, overwrite }))
    if (!answer.ok) {
      closeModal(mask)
      return toast(answer.error.message || '批量上传失败', 'error', 6000)
    }
    // Comes before the check for a closed dialog, since the skills that were installed belong in
    // the list either way.
    setSkills(answer.value.registry)
    // Who has closed it meanwhile does something else.
    if (!mask.isConnected) return toast(counts(answer.value), 'info', 6000)
    const done = html`<button type="button" class="btn main" data-close>完成</button>`
    openModal(modalShell('批量上传结果', outcome(answer.value), done), { instead: mask })
  })
}

const confirmation = (files: string[]) => html`
  <p>将一次性上传 ${files.length} 个技能：</p>
  <div class="list scrolling notice" tabindex="0" translate="no">${files.map(
    (file, index) =>
      html`<div><b class="path">${index + 1}.&nbsp;📄&nbsp;${fileName(file)}</b><div class="faint">${file}</div></div>`,
  )}</div>
  <label class="check"><input type="checkbox" name="overwrite">覆盖安装同名技能（旧版自动备份到 skills-backup）</label>
  <p class="hint">存在同名技能且未勾选覆盖时，该技能会跳过并计入「失败」。</p>`

const counts = ({ installed, failed }: SkillBatchResult): string => numbered('skills.batch', installed, failed)

/**
 * An error is shown for a failed skill only, whereas a notice can also accompany one that
 * succeeded.
 */
const outcome = (batch: SkillBatchResult) => html`
  <p>${counts(batch)}</p>
  <div class="list">
    ${batch.results.length === 0 && html`<div class="empty">（无结果）</div>`}
    ${batch.results.map(
      ({ name, ok, error, notice }) => html`
        <div class="hint ${ok ? 'good' : 'bad'}">${ok ? '✅' : '❌'} ${verbatim(name)}${!ok && error && `：${error}`}</div>
        ${notice && html`<div class="hint warn">⚠️ ${notice}</div>`}`,
    )}
  </div>`
