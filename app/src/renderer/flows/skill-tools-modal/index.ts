/** The tools that one skill must call in order. Above them stand the skill's own scripts, which can become tools. */
import type { ToolNode } from '../../../shared/flows'
import { MAX_NODES, type ScannedUrl } from '../../../shared/flows/skill-tools'
import type { SkillProgramInventory } from '../../../shared/skills'
import type { ToolView } from '../../../shared/tools'
import {
  $,
  type Actions,
  API,
  answerOf,
  button,
  closeModal,
  confirmBox,
  forgetEdits,
  html,
  modalShell,
  noteEdit,
  onPress,
  openModal,
  pressed,
  redraw,
  setMarkup,
  toast,
  verbatim,
  whileBusy,
  whileReading,
} from '../../common'
import { openToolsModal } from '../../tools/tools-modal'
import { unlessMovedOn } from '../parts'
import { convert, convertAll, programsPanel } from './programs'
import { copyAddress, makeTool, scanArea } from './scan'
import { newStep, settle, stepsHtml, takeField } from './steps'

/**
 * Without an inventory the upper panel is left out. The three empty containers are filled later:
 * the note and the steps at each draw, the scan list when a scan has ended.
 */
const body = (inventory?: SkillProgramInventory) => html`
  <div class="hint">这里有两件事，别混了：上半部分是「这个技能自带的程序」（技能目录里的脚本，默认由模型用 run_script 跑；想让某个脚本单独变成正式的平台工具，点它右边「存成工具」）；下半部分才是「工具节点」——把平台工具列表里的工具按顺序挂到这个技能上，让它执行时必须真的调用。技能正文（SKILL.md）一个字都不改。</div>
  ${inventory && programsPanel(inventory)}
  <section class="section">
    <div class="row">
      ${button('scan', '🔍 扫描技能正文里的接口地址')}
      ${button('convert-all', '🔧 把技能脚本转成平台工具')}
      ${button('add', '➕ 添加一个工具节点')}
      ${button('preview', '👀 看执行时会怎么要求模型')}
      ${button('tools', '🔧 去工具列表建工具')}
    </div>
    <div class="skill-tools-note"></div>
    <div class="hint">参数来源四种：用户输入＝现场给值 · 固定值＝写死 · 上一步结果＝取前一工具返回的字段 · 文件路径＝本机文件（鼠标停在下拉项上有详细说明）</div>
    <div class="list skill-scan"></div>
    <div class="list skill-steps"></div>
  </section>`

const foot = () =>
  html`${button('clear', '清空节点', 'danger')}<button type="button" class="btn push" data-close>取消</button>${button('save', '保存工具节点', 'main')}`

const toolsNote = (count: number) =>
  count > 0
    ? html`<div class="hint">下面下拉里的是 <b>平台工具列表</b> 里的工具（共 ${count} 个可用），跟上面「技能自带程序」是两回事：平台工具可以直接挂成工具节点并强制真调用。</div>`
    : html`<div class="hint warn">平台工具列表里现在没有可用工具（没建、或都被停用/未实现）：「添加一个工具节点」会提示你先去 🔧 工具列表建一个；也可以点上面「🔧 把技能脚本转成平台工具」直接拿这个技能的脚本生成。</div>`

const noToolsText = (scripts: number) =>
  scripts > 0
    ? `平台工具列表里没有可用工具（技能自带 ${scripts} 个脚本，但它们不是平台工具）。点上面的「🔧 把技能脚本转成平台工具」就能把它们变成平台工具，再回来挂成节点`
    : '还没有可用的工具：先到「🔧 工具列表」新建或导入一个并启用'

/**
 * Answers undefined when the request failed and an empty list when no tool is enabled and
 * implemented. Reloading relies on that difference.
 */
async function usableTools(): Promise<ToolView[] | undefined> {
  const answer = await answerOf(API.toolList(), '')
  return answer.ok ? answer.value.filter(({ enabled, needsImpl }) => enabled && !needsImpl) : undefined
}

const CLOSE = html`<button type="button" class="btn main" data-close>知道了</button>`

/**
 * Loads the tools, the stored nodes and the scripts at the same time, then opens the dialog over
 * one shared array of nodes. The handlers change that array and draw the form from it again; it
 * reaches the disk side only through `store`.
 */
export async function openSkillToolsModal(skillName: string): Promise<void> {
  // If another dialog has been opened during loading, this one doesn't appear.
  const loaded = await unlessMovedOn(
    Promise.all([
      usableTools(),
      answerOf(API.skillToolsRead(skillName), ''),
      answerOf(API.skillPrograms(skillName), ''),
    ]),
  )
  if (!loaded) return
  // The default stands in for a failed request, so the dialog still opens, with no tools to choose
  // from.
  let [tools = []] = loaded
  // The action handlers and the input listener share this very array, so it must be changed in
  // place and not replaced.
  const nodes: ToolNode[] = loaded[1].ok ? loaded[1].value.nodes : []
  const inventory = loaded[2].ok ? loaded[2].value : undefined
  const programs = inventory?.programs ?? []
  // `reloadTools` draws into `steps`, which is assigned only after this call, so it may run only
  // once the dialog has been opened.
  const mask = openModal(modalShell(html`技能「${verbatim(skillName)}」· 工具节点`, body(inventory), foot()), {
    lg: true,
    onReturn: reloadTools,
  })
  const steps = $('.skill-steps', mask)

  function draw(): void {
    // Must come before the markup is built: the blocks expect one input for each parameter of
    // their tool, in the same order.
    settle(nodes, tools)
    setMarkup($('.skill-tools-note', mask), toolsNote(tools.length))
    redraw(steps, stepsHtml(nodes, tools))
  }

  // Adding, moving and removing steps come through here, to be noted as edits. A reload or a
  // finished clearing calls `draw` alone.
  function drawChanged(): void {
    noteEdit(steps)
    draw()
  }

  async function reloadTools(): Promise<void> {
    // After a failed reload the former list stays. With an empty one, settling would take the
    // chosen tool and its inputs from each step.
    tools = (await usableTools()) ?? tools
    draw()
  }

  onPress(mask, {
    // Names exactly one script; the button for all of them sends an empty list instead.
    convert: (rel, button) => whileBusy(button, () => convert(skillName, [rel], reloadTools)),
    'convert-all': (_, button) => convertAll(skillName, programs, button, reloadTools),
    ...scanActions(skillName, mask, reloadTools),
    ...orderActions(nodes, drawChanged),
    add: () => {
      // The limit is checked before the step is made, so the array doesn't grow past it here.
      if (nodes.length >= MAX_NODES) return toast(`一个技能最多 ${MAX_NODES} 个工具节点`, 'warn')
      if (tools.length === 0) return toast(noToolsText(programs.length), 'warn', 11_000)
      nodes.push(newStep())
      drawChanged()
      // The new block is the last one, and it exists only after the draw.
      steps.lastElementChild?.scrollIntoView({ block: 'nearest' })
    },
    preview: async () => {
      // The instruction is asked for by the skill's name alone, so the nodes on screen must be
      // stored first. If that fails, `store` has already told the user why.
      if (!(await store(skillName, nodes, 8000))) return
      forgetEdits(mask)
      await showInstruction(skillName, mask)
    },
    tools: openToolsModal,
    clear: async () => {
      // The stored nodes go first. When the user declines or the request fails, the form keeps its
      // steps.
      if (!(await clearNodes(skillName))) return
      // Emptied in place, because the move and remove handlers hold the same array.
      nodes.length = 0
      forgetEdits(mask)
      draw()
    },
    save: async (_, button) => {
      // After a failure the dialog stays open with the user's steps still in it.
      if (!(await whileReading(button, '保存中…', () => store(skillName, nodes, 9000)))) return
      toast(`✅ 技能「${skillName}」已保存 ${nodes.length} 个工具节点：执行时会按顺序真实调用`, 'success', 8000)
      closeModal(mask)
    },
  })
  // One listener on the container serves the fields of all blocks, including those that a later
  // draw creates.
  steps.addEventListener('input', event => {
    const field = event.target as HTMLInputElement
    // The id is the one that the surrounding block was given, so it must belong to a node that is
    // still in the array.
    takeField(nodes.find(({ id }) => id === pressed(event).id)!, field)
    // Another tool or source changes which fields a block has, so a select needs a new draw. Typed
    // text changes no other field and only goes into the node.
    if (field.matches('select')) draw()
  })
  draw()
}

/** Looking for addresses in the skill's text, and what can be done with each that was found. */
function scanActions(skillName: string, mask: HTMLElement, reloadTools: () => Promise<void>): Actions {
  // The cards carry an index into this array as their id, so the list and the cards on screen must
  // be replaced together.
  let found: ScannedUrl[] = []
  return {
    scan: async (_, button) => {
      const answer = await whileReading(button, '扫描中…', () => answerOf(API.skillToolsScan(skillName), '扫描失败'))
      // After a failure the list is emptied, and the message below takes the place of the old
      // cards, so no card with an outdated index remains.
      found = answer.ok ? answer.value.found : []
      const area = $('.skill-scan', mask)
      setMarkup(area, answer.ok ? scanArea(found) : html`<div class="hint warn">${answer.message}</div>`)
      area.scrollIntoView({ block: 'nearest' })
      // The toast is only for a scan that worked and found nothing; a failure already stands in
      // the area itself.
      if (!answer.ok || found.length > 0) return
      toast(
        '扫描完成：技能正文里没有 http 接口地址 —— 这个技能不是「接口型」，扫描对它没有作用（不影响使用）',
        'info',
        9000,
      )
    },
    copy: index => copyAddress(found[Number(index)]!),
    'make-tool': (index, button) =>
      whileBusy(button, () => makeTool(skillName, found[Number(index)]!, mask, reloadTools)),
  }
}

function orderActions(nodes: ToolNode[], drawChanged: () => void): Actions {
  const indexOf = (id: string) => nodes.findIndex(node => node.id === id)
  const move = (index: number, by: number) => {
    // The inner `splice` takes the node out before the outer one puts it in. Moving A down in [A,
    // B, C] leaves [B, C], and inserting at 1 gives [B, A, C]. At either end there is no
    // neighbour, so the order stays.
    if (nodes[index + by]) nodes.splice(index + by, 0, ...nodes.splice(index, 1))
    drawChanged()
  }
  return {
    up: id => move(indexOf(id), -1),
    down: id => move(indexOf(id), 1),
    remove: id => {
      // The id must be that of a present node: with an index of -1, `splice` would take the last
      // one.
      nodes.splice(indexOf(id), 1)
      drawChanged()
    },
  }
}

/**
 * Answers whether the nodes were saved, and tells the user itself when they weren't. An empty
 * array passes the check and is sent like any other.
 */
async function store(skillName: string, nodes: ToolNode[], errorMs: number): Promise<boolean> {
  const open = nodes.findIndex(({ toolId }) => !toolId)
  // No request is made while a step has no tool. The first such step is named, counted from 1:
  // index 2 is told as step 3.
  const answer = open < 0 ? await answerOf(API.skillToolsSave({ skillName, nodes }), '保存失败') : undefined
  if (!answer) toast(`第 ${open + 1} 步还没选工具`, 'warn')
  else if (!answer.ok) toast(answer.message, 'error', errorMs)
  return Boolean(answer?.ok)
}

async function showInstruction(skillName: string, from: HTMLElement): Promise<void> {
  const answer = await answerOf(API.skillToolsDescribe(skillName), '')
  // An empty text is treated like a failed request, since there is nothing to show in either case.
  if (!answer.ok || !answer.value.text) return toast('这个技能还没有可用的工具节点（工具被删或未配置）', 'warn', 7000)
  // The dialog may have been closed while the answer was on its way; then nothing opens on top.
  if (!from.isConnected) return
  const text = html`
    <div class="hint">下面这段会附加在技能说明后面（技能正文不改）。已顺手保存当前节点配置。</div>
    <div class="notice skill-instruction" translate="no">${answer.value.text}</div>`
  openModal(modalShell('执行时会这样要求模型', text, CLOSE), { lg: true })
}

/** Answers whether they are gone. */
async function clearNodes(skillName: string): Promise<boolean> {
  // Declining counts as not cleared and gives no toast.
  if (!(await confirmBox('清空这个技能的全部工具节点？（技能正文不动，只是不再额外调用这些工具）'))) return false
  const answer = await answerOf(API.skillToolsClear(skillName), '清空失败')
  toast(answer.ok ? '已清空工具节点' : answer.message, answer.ok ? 'success' : 'error')
  return answer.ok
}
