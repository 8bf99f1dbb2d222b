/** The list of the user's tools, from which the other dialogs about them are opened. Its second tab is for flows. */
import type { ToolView } from '../../../shared/tools'
import {
  $,
  API,
  answerOf,
  confirmRemoval,
  modalShell,
  onPress,
  openModal,
  panelOf,
  redrawList,
  toast,
  watchTabs,
} from '../../common'
import { watchFlowsTab } from '../../flows/flows-tab'
import { openToolEditModal } from '../edit-modal'
import { openToolImportModal } from '../import-modal'
import { openToolTestModal } from '../test-bench'
import { openAudit } from './audit'
import { cleanUp, openCheckReport } from './check'
import { body, NO_TOOLS, row } from './view'

export function openToolsModal(): void {
  // `reload` is hoisted, but it reads `panel`, `tools` and `switchOf`, which are set further down.
  // The arrow function puts that off until the dialog is returned to, and the first load waits for
  // the end of this function.
  const mask = openModal(modalShell('🔧 工具（Tool）管理', body()), { lg: true, onReturn: () => reload() })
  const renderFlows = watchFlowsTab(panelOf(mask, 'flows'))
  // The flows are drawn when their tab is chosen, not when the dialog opens.
  watchTabs(mask, tab => tab === 'flows' && renderFlows())
  const panel = panelOf(mask, 'tools')
  // The list as last loaded. A reload that fails leaves both it and the drawn rows as they were,
  // so the two keep matching.
  let tools: ToolView[] = []

  async function reload(): Promise<void> {
    const answer = await answerOf(API.toolList(), '工具列表加载失败')
    if (!answer.ok) return toast(answer.message, 'error', 6000)
    tools = answer.value
    redrawList($('.tool-list', panel), tools.length > 0 ? tools.map(tool => [tool.id, row(tool)]) : [['', NO_TOOLS]])
    // Once a checkbox has been pressed, its `checked` attribute no longer decides what it shows.
    // The property is therefore set after the redraw, for a switch that has stayed in the page.
    for (const { id, enabled } of tools) switchOf(id).checked = enabled
  }

  // The id goes into a selector, so `CSS.escape` keeps a quote or backslash in it from breaking
  // the query.
  const switchOf = (id: string) => $<HTMLInputElement>(`[data-id="${CSS.escape(id)}"] .switch`, panel)

  // The keys match the `data-do` names of the buttons in the view; a new button needs an entry
  // under the same name.
  onPress(panel, {
    new: () => openToolEditModal(''),
    import: () => openToolImportModal(),
    check: (_, button) => openCheckReport(button),
    clean: (_, button) => cleanUp(button, reload),
    reload,
    folder: openFolder,
    audit: () => openAudit(mask),
    test: id => openToolTestModal(id),
    edit: id => openToolEditModal(id),
    switch: id => toggle(id, switchOf(id)),
    // Rows are drawn from `tools`, so the id of a pressed row is expected to be found there.
    remove: id => remove(tools.find(tool => tool.id === id)!, reload),
  })
  void reload()
}

async function openFolder(): Promise<void> {
  const answer = await answerOf(API.toolOpenDir(''), '打开目录失败')
  if (!answer.ok) toast(answer.message, 'error')
}

/**
 * The browser has already flipped the checkbox, so its state is the one wanted. If saving fails,
 * it is set back to the opposite, which is what it showed before the press.
 */
async function toggle(id: string, control: HTMLInputElement): Promise<void> {
  const enabled = control.checked
  const answer = await answerOf(API.toolToggle({ id, enabled }), '启用状态保存失败')
  if (answer.ok) return toast(enabled ? '已启用' : '已禁用')
  control.checked = !enabled
  toast(answer.message, 'error')
}

async function remove({ id, name }: ToolView, reload: () => Promise<void>): Promise<void> {
  const consequence = '删除后 Agent 无法再调用它（实现文件会移到工具目录的回收子目录，需要时可人工找回）。'
  const question = `确定删除工具「${name}」？\n\n${consequence}`
  if (
    !(await confirmRemoval(question, id, {
      consequence: '编排和技能里用到它的步骤会跑不通，需要另选工具。',
      agree: '确定',
    }))
  )
    return
  // The row disappears through the reload, which follows a successful removal; after a failure the
  // list stays untouched.
  const answer = await answerOf(API.toolRemove(id), '删除失败')
  if (!answer.ok) return toast(answer.message, 'error', 6000)
  toast('已删除', 'success')
  await reload()
}
