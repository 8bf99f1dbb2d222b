/** Runs one tool for real, as an agent would, and has a model repair it when that goes wrong. */
import type { ModelList } from '../../../shared/connections/chat-models'
import type { ToolDefinition, ToolParam, ToolRunSummary, ToolValues, ToolView } from '../../../shared/tools'
import {
  $,
  API,
  answerOf,
  closeModal,
  forgetEdits,
  html,
  type Markup,
  modalShell,
  onPress,
  openModal,
  setMarkup,
  toast,
  verbatim,
  whileBusy,
  whileReading,
} from '../../common'
import { fieldOf, freshModels, lines, modelOptions, problem, tellLost } from '../parts'
import { pickPath, valuesIn } from './inputs'
import { verdictOf } from './verdict'
import { body, foot, MAX_FIX, outcome, RUN, repairAccount } from './view'

/** The dialog in which the tool is being changed: what stands there is tried, and isn't saved by that. */
interface OpenForm {
  definition: ToolDefinition
  mask: HTMLElement
}

export async function openToolTestModal(id: string, form?: OpenForm, instead?: HTMLElement): Promise<void> {
  const answer = await answerOf(API.toolGet(id), '工具不存在')
  if (!answer.ok || !answer.value) return toast(answer.ok ? '工具不存在' : answer.message, 'error')
  const { name = answer.value.name, params = answer.value.params } = form?.definition ?? {}
  const tool = { ...answer.value, name, params: params as ToolParam[] }
  const title = html`🧪 测试工具：${verbatim(tool.name)}`
  const mask = openModal(modalShell(title, body(tool.params), foot(form !== undefined)), { lg: true, instead })
  new TestBench(mask, tool, form)
}

interface Run {
  params: ToolValues
  result: ToolRunSummary
}

class TestBench {
  private readonly _output: HTMLElement
  /** The repairs that have changed the code. */
  private _fixRound = 0
  private _models: Promise<ModelList | undefined> | undefined
  /** The code goes to no other model than the one that the user has chosen. */
  private _modelId: string | undefined

  constructor(
    private readonly _mask: HTMLElement,
    private readonly _tool: ToolView,
    private _form?: OpenForm,
  ) {
    this._output = $('.tool-output', _mask)
    onPress(_mask, {
      folder: (name, button) => pickPath(button, name),
      file: (name, button) => pickPath(button, name),
      back: () => closeModal(_mask),
      run: () => this._runWithInputs(),
    })
  }

  private async _runWithInputs(): Promise<void> {
    const { values, bad } = valuesIn(this._mask, this._tool)
    if (bad === undefined) await this._run(values)
    else toast(`参数 ${bad} 不是合法 JSON`, 'error')
  }

  /** A run that follows a repair keeps the account of it above itself. */
  private async _run(params: ToolValues, account?: Markup): Promise<void> {
    forgetEdits(this._mask)
    const output = this._output
    const fixRound = account ? this._fixRound : 0
    setMarkup(
      output,
      html`${account}<div class="hint">${lines(account && '正在用同样的参数自动重测…', html`<span class="hint busy">真实执行中，请稍候…</span>`)}</div>`,
    )
    const button = $<HTMLButtonElement>('[data-do=run]', this._mask)
    // Its usual text is not read from it: the run after a repair may begin during another one.
    button.textContent = '运行中…'
    const answer = await whileBusy(button, () =>
      answerOf(API.toolTest({ id: this._tool.id, params, definition: this._form?.definition }), '执行失败'),
    )
    button.textContent = RUN
    if (!answer.ok) return setMarkup(output, problem(answer.message))
    const verdict = verdictOf(answer.value)
    const hasCode = (this._form?.definition ?? this._tool).runtime === 'node'
    setMarkup(output, html`${account}${outcome(answer.value, verdict, fixRound, hasCode)}`)
    output.scrollIntoView({ block: 'nearest' })
    if (verdict.kind === 'success' || !hasCode) return

    const { ok, error, preview = '', logs: stdout = '', stderr = '', ms = 0 } = answer.value
    const run = { params, result: { ok, error, preview, stdout, stderr, ms } }
    const panel = $('.tool-outcome', output)
    $('[data-do=repair]', panel).addEventListener('click', () => this._repair(panel, run))
    await this._offerModels(panel)
    if (account && this._fixRound < MAX_FIX && panel.isConnected) {
      await this._repair(panel, run, `第 ${this._fixRound} 次修复后仍没成功，正在让 AI 再修一次（最多 ${MAX_FIX} 次）…`)
    }
  }

  private async _offerModels(panel: HTMLElement): Promise<void> {
    this._models ??= freshModels()
    const models = (await this._models) ?? { configs: [], activeId: null }
    setMarkup(
      fieldOf(panel, 'model'),
      modelOptions(models, '（没有可用模型：先到「大模型设置」里加一个）', this._modelId),
    )
  }

  /** A repair changes and saves the code that was tried. The form would bring back what it holds. */
  private async _saveForm() {
    if (!this._form) return undefined
    const saved = await answerOf(API.toolSave(this._form.definition), '保存失败')
    if (saved.ok) {
      closeModal(this._form.mask)
      this._form = undefined
      $('[data-do=back]', this._mask).remove()
    }
    return saved
  }

  private async _repair(panel: HTMLElement, run: Run, why?: string): Promise<void> {
    const { id, params } = this._tool
    const modelId = fieldOf(panel, 'model').value
    if (!modelId) return toast('请先选一个大模型（没有的话先到「大模型设置」里加一个）', 'error', 8000)
    this._modelId = modelId
    const tell = (...parts: Parameters<typeof lines>) => {
      // Another run may have taken the panel away while the model thought.
      if (!panel.isConnected) return toast(lines(...parts), 'warn', 8000)
      const message = $('.tool-message', panel)
      setMarkup(message, lines(...parts))
      message.scrollIntoView({ block: 'nearest' })
    }
    tell(why, '🤖 正在把「代码 + 这次的运行结果」交给模型，让它找出问题并改代码…（大约 20~60 秒，别关窗口）')
    const answer = await whileReading($('[data-do=repair]', panel), 'AI 修复中…', async () => {
      const saved = await this._saveForm()
      return saved?.ok === false ? saved : answerOf(API.toolAiRepair({ id, modelId, ...run }), '修复失败')
    })
    if (!answer.ok) return tell(problem(`❌ ${answer.message}`), '可以再点一次，或换个模型试试。')
    const repair = answer.value
    tellLost(repair.lostBy)
    if (!repair.changed) {
      return tell(
        html`🤖 模型看了一遍，认为代码不用改：${verbatim(__i18n.translateRemarks(repair.why))}`,
        '如果结果仍不是你想要的，请点这个工具的【✏️ 编辑】，把期望的结果写清楚，再用「AI 生成」。',
      )
    }
    const round = ++this._fixRound
    // A tool acts for real, so it isn't run again where nobody looks.
    if (!this._mask.isConnected) return toast(`✅ 第 ${round} 次修复完成并已自动保存`, 'success', 6000)
    if (JSON.stringify(repair.params) !== JSON.stringify(params)) {
      toast('AI 顺手调整了参数表，已重新打开测试台，请按新参数再填一次', 'success', 8000)
      return openToolTestModal(id, undefined, this._mask)
    }
    toast(`🤖 AI 已修复工具并保存（第 ${round} 次），正在自动重测`, 'success', 6000)
    await this._run(run.params, repairAccount(repair, round))
  }
}
