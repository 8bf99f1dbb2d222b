/**
 * Below the canvas: the inputs of a run, its trace, and the offer of a repair. Each opening makes new elements, so the
 * late answer of an earlier run lands where nobody sees it.
 */
import { $ } from '../../../drawing/dom'
import { elementOf, html, type Markup, setMarkup, verbatim } from '../../../drawing/html'
import type { FlowChange, FlowInput, FlowRepairResult } from '../../../shared/flows/runs'
import { answerOf } from '../../common/answers'
import { API } from '../../common/api'
import { whileBusy } from '../../common/busy'
import { button } from '../../common/controls'
import { answerOrReason, type Choice, choiceField, said, tellEdited } from '../parts'
import { inputFields, inputsOf, showRun, typedInputs } from '../running'
import { resultHtml } from '../trace'
import type { Draft } from './draft'

/**
 * Planner questions reach the user through `notices`. With an empty list the area explains the
 * trial run instead, so it is never blank before the first run.
 */
export const firstWords = (notices: readonly string[]): Markup =>
  notices.length === 0
    ? html`<div class="hint">点「🧪 试跑一次」会真的执行这条编排，每一步的参数与结果都会显示在这里</div>`
    : html`
      <div class="notice stack">
        <b>✨ AI 已按你的描述生成编排，这几处请你确认一下：</b>
        <ol>${notices.map(notice => html`<li>${notice}</li>`)}</ol>
        <div>在画布上改好以后点「✅ 就这样执行」；如果都没问题，直接点它也跑。</div>
      </div>`

const AFTER_SUCCESS = html`
  <div class="hint">跑通了就可以「📦 封装成技能」（在工具列表 → 工具编排里点这个按钮），到「技能项」里交给 Agent 用。</div>`

/**
 * A model without a name is listed by its id. With no models the only choice has the value '',
 * which `_bindRepair` takes as no model and answers with a hint instead of a request.
 */
function modelOptions({ models }: Draft): Markup {
  const choices = models?.configs.map(({ id, name }): Choice => [id, name || id]) ?? []
  const none = said(['', '（还没配模型：请先到「🔌 大模型设置」加一个）'])
  return choiceField('model', models?.activeId ?? '', choices.length > 0 ? choices : none)
}

const repairBlockHtml = (draft: Draft): Markup => html`
    <div class="flow-repair" data-passing>
      <div class="hint"><b>跑不通？</b>可以让 AI 看失败原因、自己把编排改对再重跑（改完会直接存成这份编排，最多试 2 轮）：</div>
      <div class="row">
        ${modelOptions(draft)}
        ${button('repair', '🩹 AI 修复测试')}
        <span class="hint grow" role="status"></span>
      </div>
    </div>`

const CHANGE_WORD = { added: '新增了', changed: '改动了', relinked: '改了后续走向：', removed: '去掉了' }

/**
 * An empty list gives false, which the success branch of `_showRepair` can put straight into its
 * template. The failure branch checks the length first, as it would otherwise append an empty div.
 */
const changesHtml = (changes: readonly FlowChange[]): Markup | false =>
  changes.length > 0 &&
  html`
    <div class="notice stack">
      <b>AI 修复时动过这些步骤，请核对：</b>
      <ul>${changes.map(
        ({ what, label, tool }) =>
          html`<li>${CHANGE_WORD[what]}「${verbatim(label)}」${tool && html`，现在调用「${verbatim(tool)}」`}</li>`,
      )}</ul>
    </div>`

/** Answers whether the user agrees that steps which send or change something run once more. */
async function agreesToRepeat(id: string): Promise<boolean> {
  const steps = await answerOf(API.flowActingSteps(id), '')
  if (!steps.ok || steps.value.length === 0) return true
  // The label is followed by the tool's name only where the two differ: a step "Send" with the
  // tool "mail" reads "Send（mail）", while a step "mail" with the tool "mail" reads "mail".
  const question = html`
    <div>修复时会把整条编排重新跑 1 到 3 遍。下面这些步骤会发送或改动东西，每一遍都会再做一次：</div>
    <ul>${steps.value.map(({ label, toolName }) => html`<li>· ${verbatim(label === toolName ? label : `${label}（${toolName}）`)}</li>`)}</ul>
    <div>不想重复的，先在画布上勾选「暂时禁用这一步」，保存后再修复。</div>`
  return window.confirmBox(question, '继续修复')
}

/**
 * `_takeRepaired` asks this only while the graph on the canvas differs from the saved one.
 * Declining leaves the canvas as it is, though the repaired flow is already stored.
 */
const givesUpChanges = () =>
  window.confirmBox(
    'AI 改过的编排已经存好，而画布上还有你没保存的改动。换成 AI 改过的，放弃这些改动？',
    '换成 AI 改过的',
  )

/** With `auto`, a flow that needs no inputs runs at once. */
export async function openRunPanel(area: HTMLElement, draft: Draft, drawAll: () => void, auto: boolean): Promise<void> {
  // The inputs are awaited before the panel is built, so the area keeps its former content until
  // they are known.
  const inputs = await inputsOf(draft.id)
  const panel = new RunPanel(area, inputs, draft, drawAll)
  if (auto && inputs.length === 0) await panel.doRun()
}

const panelView = (inputs: readonly FlowInput[]): Markup => html`
  <div class="hint">这条编排真的要用的输入（填好点「执行」；不填就按编排里的默认值跑）：</div>
  <div class="row">
    ${inputs.length > 0 ? inputFields(inputs, '填值') : html`<span class="hint">不需要用户输入（参数都由编排内部决定）。</span>`}
    ${button('run', '▶ 执行', 'main')}
  </div>
  <div class="stack flow-output"></div>`

/**
 * One opening of the run area. `doRun` runs the flow and, on failure, adds the repair offer to the
 * output; a repair then reloads the shared draft and redraws the canvas through `_drawAll`.
 */
class RunPanel {
  private readonly _start: HTMLButtonElement
  private readonly _output: HTMLElement

  constructor(
    private readonly _area: HTMLElement,
    inputs: readonly FlowInput[],
    private readonly _draft: Draft,
    private readonly _drawAll: () => void,
  ) {
    // The markup has to be in place first, because the button and the output are looked up in it.
    setMarkup(_area, panelView(inputs))
    this._start = $('[data-do=run]', _area)
    this._output = $('.flow-output', _area)
    this._start.addEventListener('click', () => this.doRun())
  }

  async doRun(): Promise<void> {
    // The values are read once per run and handed on to the repair, so the repair repeats the run
    // that failed even if the fields are edited afterwards.
    const inputs = typedInputs(this._area)
    window.forgetEdits(this._area)
    const waiting = '正在真执行，请稍候…（有 AI 节点时可能要几十秒）'
    const [start, output] = [this._start, this._output]
    // Without a result neither the hint nor the repair offer is added.
    const result = await showRun({ id: this._draft.id, inputs }, { start, output, waiting })
    if (result?.ok) output.append(elementOf(AFTER_SUCCESS))
    else if (result) this._bindRepair(inputs)
    // This comes after the hint or the offer is appended, because scrolling stops at the end of
    // the content and the added height gives it room.
    this._showVerdict()
  }

  /** The area is low, and the verdict is what is looked for. The row of inputs stays in sight above it. */
  private _showVerdict(): void {
    const [area, output] = [this._area, this._output]
    // With the output at 500 and the area at 300, 151 is added to the scroll position, which
    // leaves the output 49 pixels below the top of the area. A detached output has no position to
    // measure.
    if (output.isConnected) area.scrollTop += output.getBoundingClientRect().top - area.getBoundingClientRect().top - 49
  }

  private _bindRepair(lastInputs: Record<string, string>): void {
    const offer = this._output.appendChild(elementOf(repairBlockHtml(this._draft)))
    const repair = $<HTMLButtonElement>('[data-do=repair]', offer)
    // The text goes in as a text node, so markup in a message from the model is shown and not
    // interpreted.
    const tell = (text: string) => $('[role=status]', offer).replaceChildren(text)
    repair.addEventListener('click', async () => {
      const { id } = this._draft
      const modelId = $<HTMLSelectElement>('select', offer).value
      if (!modelId) return tell('请先到「🔌 大模型设置」里配一个模型')
      if (!(await agreesToRepeat(id))) return
      tell('AI 正在看失败原因并改编排…（要 30 秒到 1 分钟）')
      const answer = await whileBusy(repair, () =>
        answerOrReason(API.flowAiRepair({ id, inputs: lastInputs, modelId, round: 0 })),
      )
      if (!answer.ok) return tell(`修复没成功：${answer.message}`)
      // The order matters: the user is told of edited skills and the canvas is brought up to date
      // even if a newer run has replaced this offer. Only the display of the result depends on the
      // offer still being there.
      tellEdited(answer.value.editedSkills)
      await this._takeRepaired()
      if (offer.isConnected) this._showRepair(answer.value, tell)
    })
  }

  /** Also after another run has taken the area: the next save would undo a repair that the canvas doesn't show. */
  private async _takeRepaired(): Promise<void> {
    const draft = this._draft
    const stored = await answerOf(API.flowGet(draft.id), '')
    // Checked after the wait, since the dialog may have been closed meanwhile and there would be
    // no canvas to update.
    if (!stored.ok || !stored.value || !this._area.isConnected) return
    if (draft.graph !== draft.saved && !(await givesUpChanges())) return
    draft.load(stored.value)
    // Taken after `load`, so the repaired graph counts as saved and closing doesn't ask about
    // unsaved changes.
    draft.saved = draft.graph
    this._drawAll()
  }

  private _showRepair(repair: FlowRepairResult, tell: (text: string) => void): void {
    const { ok, note, result, history = [], changes } = repair
    const output = this._output
    if (ok) {
      window.toast(`✅ ${note || 'AI 已修好并跑通'}`, 'success', 6000)
      // This replaces the whole output, the failed trace and the repair offer included. An empty
      // summary would leave the verdict without words, hence the fallback.
      setMarkup(output, html`${changesHtml(changes)}${resultHtml({ ...result, summary: result.summary || '跑通了' })}`)
      this._showVerdict()
      return
    }
    // The status line sits inside the offer, so here the output is only appended to. The offer
    // stays and the repair can be tried again.
    tell(note || 'AI 改了但还没跑通，需要你手动看一下')
    if (changes.length > 0) output.append(elementOf(html`<div>${changesHtml(changes)}</div>`))
    // Only the last two entries are shown: of a, b and c the user sees "b；c".
    if (history.length > 0)
      output.append(elementOf(html`<div class="hint">修复记录：${history.slice(-2).join('；')}</div>`))
  }
}
