/** The form of a new connection, which a vendor's preset fills. */
import {
  type AdapterTemplate,
  type GenerationParams,
  kindInName,
  type MediaKind,
  type VendorPreset,
  type VideoModelInput,
  type VideoModelList,
} from '../../../shared/connections/media'
import type { FormOf } from '../../../shared/form'
import {
  $,
  API,
  briefly,
  forgetEdits,
  html,
  onPress,
  onSubmit,
  say,
  setMarkup,
  toast,
  verbatim,
  whileBusy,
} from '../../common'

/**
 * Fills the form from the chosen provider's preset and gathers its fields into the input for
 * testing and saving. The DOM holds the values, found by their `name` attributes; the one thing
 * remembered beside them is which parameters were last filled in. The constructor only wires
 * events, so `applyProvider` must be called once before the form is of use. Choosing, typing or
 * taking a model all end in `_suitModel`, and `_test` and `_save` both start from `_input`.
 */
const TEXTS = [
  'auth',
  'createUrl',
  'createUrlImage',
  'queryUrl',
  'queryUrlImage',
  'body',
  'bodyImage',
  'taskIdPath',
  'statusPath',
  'videoUrlPath',
  'imageUrlPath',
  'errorPath',
] as const
/**
 * What is left of the template's members once the texts and the two exceptions are taken away. A
 * new member of `AdapterTemplate` therefore fails to compile until it is listed in `TEXTS`,
 * `TABLES` or here.
 */
type OtherField = Exclude<keyof AdapterTemplate, (typeof TEXTS)[number] | 'downloadNeedsAuth' | 'testUrl'>
/**
 * Members edited as JSON, with the label that names them when parsing fails.
 */
const TABLES: Record<OtherField, string> = { extraHeaders: '附加请求头', statusMap: '状态映射' }
const PARAMS = ['duration', 'size', 'aspect'] as const

/** The vendor follows from the provider. */
type Unasked = 'id' | 'vendor' | 'providerLabel' | 'createdAt' | 'updatedAt'

export class ConnectionForm {
  /**
   * The parameters last written by `_fillParams`. A field that still equals its entry here counts
   * as untouched.
   */
  private _filledParams: GenerationParams = {}

  constructor(
    private readonly _form: HTMLFormElement,
    private readonly _providers: readonly VendorPreset[],
    private readonly _onSaved: (models: VideoModelList) => void,
  ) {
    // The async wrapper gives `whileBusy` a promise even where the action returns at once.
    const onClick = (selector: string, action: () => unknown) => {
      const button = $<HTMLButtonElement>(selector, _form)
      button.addEventListener('click', () => whileBusy(button, async () => action()))
    }
    // Values set by script fire no change event, so `_fill` never sets these off, and methods that
    // fill in a model call `_suitModel` themselves.
    this._field('provider').addEventListener('change', () => this.applyProvider())
    this._field('preset').addEventListener('change', () => this._chooseModel())
    this._field('model').addEventListener('change', () => this._suitModel())
    onClick('#vm-reset', () => this.applyProvider())
    // Milder than a reset: name, keys, model and base URL stay, while template and parameters
    // return to the preset. The preset choice is emptied so that picking the same model again
    // counts as a change.
    onClick('#vm-restore', () => {
      this._applyTemplate()
      this._fill({ preset: '' })
      toast('已恢复该服务商的默认接口设置', 'success')
    })
    onClick('#vm-test', () => this._test())
    onClick('#vm-fetch', () => this._fetchModels())
    onSubmit(_form, () => this._save())
    onPress(_form, { docs: () => API.openExternal(this._preset.docs), take: id => this._takeModel(id) })
  }

  applyProvider(): void {
    const { id, vendor, baseURL, credential, credentialHint, docs, notes, models, kindDefault } = this._preset
    this._applyTemplate()
    // The secret is emptied even where its field is about to be hidden, since `_input` reads
    // hidden fields too.
    this._fill({ name: '', apiKey: '', secretKey: '', model: '', baseURL, kind: kindDefault })
    const needsSecret = credential === 'ak/sk'
    this._field('secretKey').closest('label')!.hidden = !needsSecret
    this._field('apiKey').placeholder = needsSecret ? say('API Key，或 AccessKey（AK）') : 'API-Key'
    this._field('name').placeholder = say(`如：${briefly(vendor)} 生视频`)
    // `_fetchModels` asks for this one provider only.
    $('#vm-fetch', this._form).hidden = id !== 'ark'
    const link = docs && html` · <button type="button" class="bare link-text" data-do="docs">官方文档</button>`
    setMarkup($('#vm-cred-hint', this._form), html`${credentialHint}${link}`)
    setMarkup($('#vm-notes', this._form), html`${notes.map(note => html`<div>· ${note}</div>`)}`)
    // The models listed for the provider before would not fit this one.
    $('#vm-remote-list', this._form).replaceChildren()
    setMarkup(
      this._field('preset'),
      html`
        <option value="">— 选择预设模型 —</option>
        ${models.map(({ id, label }) => html`<option value="${id}">${label}</option>`)}
        ${models.length === 0 && html`<option disabled>该服务商请直接手填模型 ID</option>`}`,
    )
  }

  private _applyTemplate(): void {
    const { params } = this._preset
    const tpl = this._preset.tpl as Record<string, unknown>
    for (const name of TEXTS) this._field(name).value = String(tpl[name] ?? '')
    for (const name of Object.keys(TABLES)) {
      // An empty table is shown as a blank field, not as `{}`.
      this._field(name).value = Object.keys(tpl[name] ?? {}).length > 0 ? JSON.stringify(tpl[name]) : ''
    }
    // With both the memory and the fields emptied, every parameter counts as untouched, so
    // `_fillParams` overwrites typed ones here too.
    this._filledParams = {}
    for (const name of PARAMS) this._field(name).value = ''
    this._fillParams(params)
    this._field('downloadNeedsAuth').checked = tpl.downloadNeedsAuth === true
  }

  /** What the user has typed stays. */
  private _fillParams(params: GenerationParams): void {
    for (const name of PARAMS) {
      const field = this._field(name)
      // If 5 was filled in and the field still says 5, a new 10 replaces it; if the user made it
      // 8, the 8 stays. A missing parameter counts as an empty field.
      if (field.value === String(this._filledParams[name] ?? '')) field.value = String(params[name] ?? '')
    }
    this._filledParams = params
  }

  /** Kind and parameters follow a model that was typed as they follow a chosen one. */
  private _suitModel(): void {
    const model = this._text('model')
    const kind = kindInName(model)
    // A name that tells no kind leaves the selected one.
    if (kind) this._fill({ kind })
    // The model's own parameters override the provider's; an ID not among the presets gets the
    // provider's alone.
    this._fillParams({ ...this._preset.params, ...this._preset.models.find(({ id }) => id === model)?.params })
  }

  private _chooseModel(): void {
    const model = this._preset.models.find(({ id }) => id === this._text('preset'))
    if (!model) return
    const name = this._text('name') || briefly(say(model.label))
    // The preset's kind is written first, so one that `_suitModel` reads from the name wins.
    this._fill({ model: model.id, kind: model.kind, name })
    this._suitModel()
  }

  private _takeModel(model: string): void {
    const isPicture = kindInName(model) === 'image'
    const name = this._text('name') || say(isPicture ? 'Seedream 生图' : 'Seedance 生视频')
    this._fill({ model, name })
    this._suitModel()
    toast(html`已填入模型 ID：${verbatim(model)}，点「保存」即可`, 'info', 4000)
  }

  private async _fetchModels(): Promise<void> {
    const apiKey = this._text('apiKey')
    if (!apiKey) return toast('请先填写 API-Key', 'warn')
    const list = $('#vm-remote-list', this._form)
    setMarkup(list, html`<span class="hint">拉取中…</span>`)
    const answer = await API.videoModelListRemote({ provider: 'ark', apiKey, baseURL: this._text('baseURL') })
    if (!answer.ok) {
      setMarkup(list, html`<span class="hint bad">${answer.error.message}</span>`)
      return toast(answer.error.message, 'error', 6000)
    }
    const { models } = answer.value
    const buttons = models.map(
      ({ id, kind }) =>
        html`<button type="button" class="btn small" data-do="take" data-id="${id}" translate="no">${kind === 'image' ? '🖼️' : '🎬'} ${id}</button>`,
    )
    setMarkup(list, html`<span class="hint">找到 ${models.length} 个可用模型（点击填入）：</span>${buttons}`)
    list.scrollIntoView({ block: 'nearest' })
  }

  private async _test(): Promise<void> {
    const input = this._input()
    // Without input nothing is sent: `_input` has already told the user why.
    const answer = input && (await API.videoModelTest(input))
    if (answer) toast(answer.ok ? answer.value.msg : answer.error.message, answer.ok ? 'success' : 'error', 8000)
  }

  private async _save(): Promise<void> {
    const input = this._input()
    if (!input) return
    const answer = await API.videoModelSave(input)
    // A refused form keeps its contents, so they can be corrected.
    if (!answer.ok) return toast(answer.error.message, 'error', 8000)
    toast('模型连接已保存', 'success')
    this.applyProvider()
    // Comes after `applyProvider`, which has just rewritten the fields.
    forgetEdits(this._form)
    this._onSaved(answer.value)
  }

  /** Nothing when a table is no JSON, which the user is told. */
  private _input(): FormOf<VideoModelInput, Unasked> | undefined {
    const tpl: Record<string, unknown> = {
      ...this._texts(...TEXTS),
      downloadNeedsAuth: this._field('downloadNeedsAuth').checked,
    }
    for (const [name, label] of Object.entries(TABLES)) {
      try {
        // A blank table is left out of the template, as an empty text is no JSON.
        if (this._text(name)) tpl[name] = JSON.parse(this._text(name))
      } catch {
        toast(`「${label}」不是合法 JSON，请检查括号与引号`, 'error', 6000)
        return undefined
      }
    }
    const connection = this._texts('provider', 'name', 'model', 'apiKey', 'secretKey', 'baseURL')
    const kind = this._text('kind') as MediaKind
    // Parameters go out as the trimmed texts of their fields, `''` when blank.
    return { ...connection, kind, tpl, params: this._texts(...PARAMS) }
  }

  private _texts<Name extends string>(...names: Name[]) {
    return Object.fromEntries(names.map(name => [name, this._text(name)])) as Record<Name, string>
  }

  private get _preset(): VendorPreset {
    // The fallback needs at least one provider in the list.
    return this._providers.find(({ id }) => id === this._text('provider')) ?? this._providers[0]!
  }

  private _fill(values: Record<string, string>): void {
    for (const [name, value] of Object.entries(values)) this._field(name).value = value
  }

  private _text(name: string): string {
    return this._field(name).value.trim()
  }

  /**
   * Selects and text areas are found here as well; the input type stands for the `value` they
   * share.
   */
  private _field(name: string): HTMLInputElement {
    return $(`[name=${name}]`, this._form)
  }
}
