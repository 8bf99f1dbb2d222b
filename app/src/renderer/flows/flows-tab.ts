/** The list of flows in the tools dialog, and the box in which a model plans one from a description. */
import type { FlowPlan } from '../../shared/flows/runs'
import {
  $,
  API,
  answerOf,
  confirmRemoval,
  forgetEdits,
  html,
  nameOption,
  onPress,
  setMarkup,
  toast,
  whileBusy,
  whileReading,
} from '../common'
import { setSkills } from '../skills/skills-modal/list'
import { flowRow, NO_FLOWS } from './flow-list'
import { answerOrReason } from './parts'

/** Answers the function that draws the list. */
export function watchFlowsTab(panel: HTMLElement): () => Promise<void> {
  const list = $('.flow-list', panel)
  const showOnly = (text: string) => setMarkup(list, html`<div class="empty">${text}</div>`)

  // Draws the list from scratch. It is also handed to the editor and the planner as their
  // callback, so it can be called long after this tab was opened.
  async function renderFlows(): Promise<void> {
    // A dialog that was closed meanwhile needs neither the requests nor the drawing.
    if (!panel.isConnected) return
    showOnly('正在加载…')
    // Both are asked at once, and the list doesn't depend on the second: if the running flows
    // can't be read, the flows are still shown, just without the running tag and the stop button.
    const [answer, running] = await Promise.all([
      answerOf(API.flowList(), '编排列表加载失败'),
      answerOf(API.flowsRunning(), ''),
    ])
    const isRunning = (id: string) => running.ok && running.value.includes(id)
    if (!answer.ok) showOnly(answer.message)
    else if (answer.value.length === 0) showOnly(NO_FLOWS)
    else setMarkup(list, html`${answer.value.map(flow => flowRow(flow, isRunning(flow.id)))}`)
  }

  onPress(panel, {
    // The empty id stands for a flow that isn't stored yet.
    new: () => window.openFlowEditModal('', renderFlows),
    reload: renderFlows,
    plan: (_, button) => plan($('.flow-planner', panel), button, renderFlows),
    test: id => window.openFlowTestModal(id),
    edit: id => window.openFlowEditModal(id, renderFlows),
    stop: async (id, button) => {
      // The answer isn't looked at, because the list is read anew right after and shows whether
      // the run is still there.
      await whileBusy(button, () => answerOf(API.flowStop(id), ''))
      await renderFlows()
    },
    export: async (id, button) => {
      const answer = await whileReading(button, '封装中…', () => answerOf(API.flowExportSkill({ id }), '封装失败'))
      // A refusal changes nothing, so the list isn't drawn again and the message stays longer than
      // usual.
      if (!answer.ok) return toast(answer.message, 'error', 8000)
      toast(
        `✅ 已封装成技能「${answer.value.skillName}」：到「技能项」里就能看到，把它加给 Agent 即可使用`,
        'success',
        9000,
      )
      // The row gains its skill tag, and the skills known to the page gain the new one. Neither
      // waits for the other.
      await Promise.all([renderFlows(), reloadSkills()])
    },
    remove: async id => {
      // Asked anew, as a run may have started or ended since the list was drawn, and the question
      // has to mention a run that deleting would stop.
      const running = await answerOf(API.flowsRunning(), '')
      const isRunning = running.ok && running.value.includes(id)
      const question = `${isRunning ? '这条编排正在运行，删除会把它停下来。' : ''}删除这条编排？（不影响里面用到的工具本身）`
      const consequence = '技能会留下，但不能再调用这条编排里的工具。'
      if (!(await confirmRemoval(question, id, { consequence, agree: '确定' }))) return
      const answer = await answerOf(API.flowRemove(id), '删除失败')
      if (!answer.ok) return toast(answer.message, 'error')
      toast('已删除', 'success')
      await renderFlows()
    },
  })
  // Not awaited: the picker fills on its own while the caller gets its drawing function at once.
  void fillModels($('select', panel))
  return renderFlows
}

/** The toolbar offers what the page knows. */
async function reloadSkills(): Promise<void> {
  const answer = await answerOf(API.skillList(), '')
  // If the reading fails, the skills already known stay.
  if (answer.ok) setSkills(answer.value)
}

async function fillModels(picker: HTMLElement): Promise<void> {
  // A call that rejects becomes undefined, which tells a failed reading from an empty list of
  // models and picks the matching text below.
  const answer = await API.modelList().catch(() => undefined)
  const { configs = [], activeId = '' } = answer?.ok ? answer.value : {}
  const none = answer ? '（还没配模型：请先到「🔌 大模型设置」）' : '（模型列表读取失败，稍后再试）'
  const options = configs.map(({ id, name }) => nameOption(id, name || id, id === activeId))
  // The placeholder option has an empty value, so `plan` then sends an empty `modelId`.
  setMarkup(picker, options.length > 0 ? html`${options}` : html`<option value="">${none}</option>`)
}

/**
 * Sends the description to the model, stores the flow if every node has its tool, and opens it on
 * the canvas together with what is still to be confirmed.
 */
async function plan(box: HTMLElement, send: HTMLButtonElement, renderFlows: () => unknown): Promise<unknown> {
  const tell = (message: string) => $('[role=status]', box).replaceChildren(message)
  const field = $<HTMLTextAreaElement>('textarea', box)
  const text = field.value.trim()
  // Blanks and line breaks alone count as nothing, and no request is sent.
  if (!text) {
    field.focus()
    return tell('先把要做的事写下来（一句话或按步骤写都行）')
  }
  tell('正在识别工具和逻辑链，并画到画布上…（约 10~40 秒）')
  const modelId = $<HTMLSelectElement>('select', box).value
  const answer = await whileBusy(send, () => answerOrReason(API.flowPlan({ text, modelId })))
  if (!answer.ok) return tell(`生成失败：${answer.message}`)

  const { name, desc, nodes, edges, entryId, missingTools, questions, warnings } = answer.value
  const draft = { name, desc, nodes, edges, entryId }
  // A node without a tool can't be saved: the user picks one on the canvas first.
  const saved = missingTools > 0 ? undefined : await answerOrReason(API.flowSave(draft))
  // `saved` has three states: undefined if saving was skipped, a refusal that ends here, or the
  // stored flow whose id the canvas opens.
  if (saved && !saved.ok) return tell(`生成成功但保存失败：${saved.message}`)
  // An unsaved plan lives only in this answer. With the box gone there is no canvas to open it on
  // and nothing new in the list.
  if (!saved && !box.isConnected) return
  tell('')
  renderFlows()
  forgetEdits(box)
  // Matched tools are listed as a notice but need no confirmation, so they don't count: two
  // questions and one warning give 3.
  const open = questions.length + warnings.length
  toast(
    `✅ 已生成 ${nodes.length} 个节点、${edges.length} 条连线${open > 0 ? `：有 ${open} 处请你确认` : ''}`,
    'success',
    8000,
  )
  // Who has gone elsewhere meanwhile finds the flow in the list.
  if (box.isConnected)
    window.openFlowEditModal(saved?.value.id ?? '', renderFlows, { notice: noticesOf(answer.value), draft })
}

/**
 * The matched tools share one line at the top, which is left out if there are none. Tools a and b
 * with one question give two notices: "识别到的工具：a、b" and the question.
 */
function noticesOf({ matched, questions, warnings }: FlowPlan): string[] {
  const tools = matched.map(({ toolName }) => toolName).join('、')
  return [...(tools ? [`识别到的工具：${tools}`] : []), ...questions, ...warnings]
}
