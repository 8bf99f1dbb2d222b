/** The chat-model dialog: fills in, tests, saves, chooses and removes connections to chat models. */

import type { ModelConfig, ModelInput, ModelList } from '../../../shared/connections/chat-models'
import type { FormOf } from '../../../shared/form'
import type { IpcResult } from '../../../shared/ipc-result'
import {
  $,
  API,
  bracketed,
  choiceBox,
  confirmBox,
  confirmRemoval,
  forgetEdits,
  hasEdits,
  html,
  mayDiscard,
  modalShell,
  modelOf,
  noteSent,
  onSubmit,
  openModal,
  pressed,
  redraw,
  say,
  state,
  toast,
  verbatim,
  wasJustSent,
  whileBusy,
} from '../../common'
import { renderToolbarSelects } from '../../tasks/toolbar'
import { presetsFor } from './presets'
import { body, rows } from './view'

/** The stored connections, together with those of the backend. Answers the list that is now in the page's state. */
export async function loadModels(): Promise<ModelList> {
  // The backend is asked first. If that fails, the stored list has to do, and if that fails too,
  // the page gets an empty list with nothing active, so the state is set in every case.
  const synced = await API.modelSyncHarness()
  const answer = synced.ok ? synced : await API.modelList()
  show(answer.ok ? answer.value : { configs: [], activeId: null })
  return state.models
}

/** While the dialog is open. A sync that fails leaves its list as it is. */
async function syncModels(): Promise<void> {
  const answer = await API.modelSyncHarness()
  if (answer.ok) show(answer.value)
}

/**
 * Reads the list without a sync, so it needn't wait for the backend. A failure leaves the shown
 * list alone.
 */
async function refreshModels(): Promise<void> {
  const answer = await API.modelList()
  if (answer.ok) show(answer.value)
}

/** Renews the page's list, and with it everything that shows it. */
function show(models: ModelList): void {
  state.models = models
  renderToolbarSelects()
  // There only while the dialog is open. Just the rows are redrawn, so whatever is being typed
  // into the form beside them stays.
  const list = $('#saved-models')
  if (list) redraw(list, rows(models))
}

export function openModelsModal(): void {
  const isClient = state.edition === 'client'
  const title = isClient ? '大模型设置（客户版）' : '大模型设置'
  // Opens with the list the page already has. The sync below replaces the rows when it is
  // answered, so a slow backend doesn't delay the dialog.
  const mask = openModal(modalShell(title, body(isClient, state.models)), { lg: true })
  new ModelForm(mask, isClient)
  void syncModels()
}

/**
 * Both the label of the button and the answer that `_store` compares with.
 */
const RENEW = '更新密钥'

/**
 * The keys must match the `name` attributes in the view, as the cast in the constructor checks
 * nothing. `preset` is a select, of which only what it shares with an input may be used.
 */
type Fields = Record<
  'name' | 'kind' | 'preset' | 'provider' | 'model' | 'baseURL' | 'apiKey' | 'contextWindow',
  HTMLInputElement
>

/**
 * The form of one open dialog. Testing and saving both take the input through `_entered`, store it
 * through `_store` and end in `_startAfresh`.
 */
class ModelForm {
  private readonly _form: HTMLFormElement
  private readonly _fields: Fields
  private readonly _result: HTMLElement
  /**
   * Undefined for a new connection. It goes along with the input as its id, and so decides whether
   * a save changes a connection or adds one.
   */
  private _editedId: string | undefined
  private _isByKeyboard = false

  constructor(
    mask: HTMLElement,
    private readonly _isClient: boolean,
  ) {
    this._form = $<HTMLFormElement>('form', mask)
    this._fields = this._form.elements as unknown as Fields
    this._result = $('.result', mask)

    // Either event comes before the `change` it leads to, so `_choosePreset` knows how the choice
    // was made.
    for (const type of ['keydown', 'pointerdown']) {
      this._fields.preset.addEventListener(type, () => {
        this._isByKeyboard = type === 'keydown'
      })
    }
    this._fields.preset.addEventListener('change', () => this._choosePreset())
    $('.reset', mask).addEventListener('click', () => this._reset())
    const test = $<HTMLButtonElement>('.test', mask)
    test.addEventListener('click', () => whileBusy(test, () => this._test()))
    onSubmit(this._form, () => this._save())
    // Listens on the list rather than on its rows, which `show` redraws.
    $('#saved-models', mask).addEventListener('click', event => this._onRow(event))
  }

  private _choosePreset(): void {
    const preset = presetsFor(this._isClient).find(({ key }) => key === this._fields.preset.value)
    if (!preset) return
    // `_fill` also drops the edited id, so a preset picked during an edit starts a new connection.
    // It resets the placeholder too, which is why that is set afterwards.
    this._fill({ ...preset, name: say(preset.name), contextWindow: preset.contextWindow ?? 0 })
    this._fields.apiKey.placeholder = __i18n.t(preset.standalone ? 'models.key.ph' : 'models.key.optional.ph')
    // From the keyboard every preset on the way to the wanted one is a choice.
    if (!this._isByKeyboard) this._fields.apiKey.focus()
  }

  private async _edit(config: ModelConfig): Promise<void> {
    if (!(await mayDiscard(this._form))) return
    this._fill(config)
    forgetEdits(this._form)
    this._fields.preset.value = ''
    // Only after `_fill`, which clears the id and the placeholder. The stored key isn't put into
    // the field; the placeholder says that it is kept.
    this._editedId = config.id
    if (config.apiKey) this._fields.apiKey.placeholder = __i18n.t('models.key.kept.ph')
    this._fields.name.focus()
  }

  private _reset(): void {
    this._fill({ name: '', provider: '', model: '', baseURL: '', standalone: true, contextWindow: 0 })
    this._fields.preset.value = ''
    forgetEdits(this._form)
    this._showResult('')
  }

  /** A new connection, until an edited one says otherwise. */
  private _fill(config: Pick<ModelConfig, 'name' | 'provider' | 'model' | 'baseURL' | 'standalone' | 'contextWindow'>) {
    const { name, kind, provider, model, baseURL, apiKey, contextWindow } = this._fields
    this._editedId = undefined
    name.value = config.name
    // The client edition has standalone connections only: a routed one filled in there becomes
    // standalone.
    kind.value = config.standalone || this._isClient ? 'standalone' : 'routed'
    provider.value = config.provider
    model.value = config.model
    baseURL.value = config.baseURL
    // Zero stands for no entry and shows as an empty field, which `_entered` reads back as 0.
    contextWindow.value = config.contextWindow ? String(config.contextWindow) : ''
    apiKey.value = ''
    apiKey.placeholder = __i18n.t('models.key.ph')
  }

  /**
   * A standalone connection without a provider is named after its host: an address at
   * `localhost:8080` gives `localhost`. Half an address can't be parsed and gives nothing, so the
   * callers then find the provider missing.
   */
  private _entered() {
    const { name, kind, provider, model, baseURL, apiKey, contextWindow } = this._fields
    const standalone = kind.value === 'standalone'
    const address = baseURL.value.trim()
    // Its address says whose it is. The backend knows others by their provider.
    const host = standalone && URL.canParse(address) ? new URL(address).hostname : ''
    return {
      id: this._editedId,
      standalone,
      name: name.value.trim(),
      provider: provider.value.trim() || host,
      model: model.value.trim(),
      baseURL: address,
      apiKey: apiKey.value.trim(),
      contextWindow: Number(contextWindow.value) || 0,
    } satisfies FormOf<ModelInput, 'api'>
  }

  /** A connection that works is saved at once. */
  private async _test(): Promise<void> {
    // Taken once, before any waiting: what gets saved is what was tested, even if somebody types
    // meanwhile.
    const input = this._entered()
    const { name, provider, model } = input
    if (!provider || !model) return toast(provider ? '请填写模型名称' : '请填写供应商与模型名称', 'error')
    this._showResult('测试中…', 'busy')
    const tested = await API.modelTest(input)
    // Either the call itself failed or the model's test did. Each keeps its reason in another
    // place.
    if (!tested.ok || !tested.value.ok) {
      const reason = tested.ok ? !tested.value.ok && tested.value.error : tested.error.message
      return this._showResult(`连接失败：${reason || '未知错误'}`, 'bad')
    }
    // Without a name, provider `p` and model `m` are saved as `p（m）`.
    const saved = await this._store({ ...input, name: name || provider + bracketed(model) })
    if (!saved) return this._showResult('连接成功，没有保存', 'good')
    // Handed on as entered, without the name made up above, because `_startAfresh` compares it
    // with the form.
    if (saved.ok) return this._startAfresh(saved.value, '✅ 测试成功，模型已自动保存，可在手动模式/Agent 中选用', input)
    this._showResult(`连接成功！但自动保存失败：${saved.error.message}（可手动点击保存配置）`, 'good')
  }

  private async _save(): Promise<void> {
    const entered = this._entered()
    const { provider, model } = entered
    // A name is required only of routed connections. The second of two quick Enters finds the form
    // just emptied and gets no complaint.
    if (!provider || !model || !(entered.name || entered.standalone)) {
      return wasJustSent() ? undefined : toast('请填写配置名称、供应商、模型名称', 'error')
    }
    const input = { ...entered, name: entered.name || provider + bracketed(model) }
    if (input.standalone && !input.baseURL) return toast('独立直连模型请填写接口地址（baseURL）', 'error')
    const answer = await this._store(input)
    if (!answer) return
    if (!answer.ok) return toast(answer.error.message, 'error')
    // A new connection has no id yet, so only an edited one can be reported as active.
    const isActive = input.id && input.id === answer.value.activeId
    this._startAfresh(answer.value, `配置已保存${isActive ? '并激活' : ''}`, input)
  }

  /** Nothing when the user would rather leave the key that is there. */
  private async _store(input: ModelInput): Promise<IpcResult<ModelList> | undefined> {
    // Finds a connection whose key the new one conflicts with. If the question can't be answered,
    // the input is saved as if there were none.
    const answer = await API.modelOtherKey(input)
    const other = answer.ok ? answer.value : null
    if (!other) return API.modelSave(input)
    const name = verbatim(other.name)
    if (!input.standalone) {
      const question = html`平台后台为每个供应商只保存一个密钥，「${name}」正在使用它。用新的密钥替换？`
      return (await confirmBox(question, '替换密钥')) ? API.modelSave(input) : undefined
    }
    const question = html`「${name}」已连接同一地址的同一模型，但密钥不同。要更新它的密钥，还是另存为第二个连接？`
    const choice = await choiceBox(question, [RENEW, '另存为新连接'])
    if (choice === undefined) return undefined
    // Renewing saves under the id and name of the connection found, so no second one is added.
    // Otherwise the input is stored as it is.
    return API.modelSave(
      choice === RENEW
        ? { ...input, id: other.id, name: other.name, contextWindow: input.contextWindow || undefined }
        : input,
    )
  }

  private async _onRow(event: Event): Promise<void> {
    const { action, id } = pressed(event)
    const config = modelOf(id)
    if (!config) return
    if (action === 'edit') return this._edit(config)
    // A press on a row that is neither edit nor remove chooses it.
    if (!action) return this._change(() => API.modelSetActive(config.id), '已切换激活模型')
    if (await confirmRemoval('确定删除该模型配置？', config.id)) await this._change(() => API.modelRemove(config.id))
  }

  private async _change(ask: () => Promise<IpcResult<ModelList>>, success = ''): Promise<void> {
    // Sent before the refresh, which is meant to find the choice already stored.
    const asked = ask()
    // The choice is stored at once; telling the backend may take a minute.
    void refreshModels()
    const answer = await asked
    if (answer.ok) {
      this._show(answer.value, success)
      // The answer may be late, so a form that somebody has begun to fill in since is left alone.
      if (!hasEdits(this._form)) this._reset()
    } else {
      toast(answer.error.message, 'error')
      // Part of it may have been done.
      void refreshModels()
    }
  }

  /** Empties the form, unless somebody has gone on typing since the input was taken from it, and shows what it has made. */
  private _startAfresh(models: ModelList, success: string, input: ModelInput): void {
    this._show(models, success)
    // Comparing as JSON works because both sides come from `_entered` and so have their keys in
    // the same order.
    if (JSON.stringify(this._entered()) !== JSON.stringify(input)) return
    this._reset()
    noteSent()
    // The latest `updatedAt` comes first: of 10, 30 and 20 it is 30. Sorting a copy leaves the
    // order of the shown list as it is.
    const [newest] = models.configs.toSorted((a, b) => b.updatedAt - a.updatedAt)
    $(`#saved-models [data-id="${newest?.id}"]`)?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  }

  /**
   * Shows the answer at once, then lets a sync bring in what the backend knows.
   */
  private _show(models: ModelList, success: string): void {
    if (success) toast(success, 'success')
    show(models)
    void syncModels()
  }

  private _showResult(text: string, color = ''): void {
    // Set as text, since a reason may quote what a server sent. The class is written anew each
    // time, so no earlier color remains.
    this._result.textContent = text
    this._result.className = `hint result ${color}`
  }
}
