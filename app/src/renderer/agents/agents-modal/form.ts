/** The form that makes agents and changes them. */
import { type AgentInput, type AgentRecord, NO_PROGRAM } from '../../../shared/agents'
import type { FormOf } from '../../../shared/form'
import {
  $,
  API,
  apiPickFile,
  fillIn,
  forgetEdits,
  html,
  listed,
  mayDiscard,
  modelOf,
  numbered,
  onSubmit,
  say,
  setMarkup,
  shortened,
  state,
  toast,
  verbatim,
} from '../../common'
import { refreshAgents } from '../refresh'
import { BindingList } from './binding-list'
import { BINDINGS, type BindingField } from './bindings'
import type { Choices, ListName } from './choices'
import { MemoryFiles } from './memory-files'
import { ModelSelect } from './model-select'

/**
 * Milliseconds for which the name field stays outlined once editing has begun.
 */
const OUTLINED_MS = 2200
/** Characters of the rules that fit beside a group's title. */
const MOST_SHOWN = 100

/**
 * `form.elements` finds controls by their `name`, so these keys must match the markup. Two of them
 * are text areas, typed as inputs because they are used in the same way here.
 */
type Fields = Record<'name' | 'icon' | 'description' | 'pluginPath' | 'memoryRules', HTMLInputElement>

/**
 * Plain text lives in the fields, while the model, the bindings and the files live in parts of
 * their own. `_fill` writes an agent into all of them and `_entered` reads it back, so a new
 * property needs a place in both.
 */
export class AgentForm {
  private readonly _form: HTMLFormElement
  private readonly _fields: Fields
  private readonly _model: ModelSelect
  private readonly _bindings: Record<BindingField, BindingList>
  private readonly _memory: MemoryFiles
  /**
   * Undefined while a new agent is being made. It goes along as the `id` of the saved agent, so it
   * decides between adding and changing.
   */
  private _editedId: string | undefined

  constructor(
    mask: HTMLElement,
    choices: Choices,
    private readonly _onSaved: () => void,
  ) {
    this._form = $<HTMLFormElement>('.agent-form', mask)
    this._fields = this._form.elements as unknown as Fields
    this._model = new ModelSelect(this._form, choices)
    this._bindings = {
      skillIds: new BindingList(this._form, 'skillIds', choices),
      kbIds: new BindingList(this._form, 'kbIds', choices),
      tvKbIds: new BindingList(this._form, 'tvKbIds', choices),
      pluginIds: new BindingList(this._form, 'pluginIds', choices),
      toolIds: new BindingList(this._form, 'toolIds', choices),
    }
    this._memory = new MemoryFiles(this._form)

    // One listener serves the whole form, since input events bubble up to it; the file list sends
    // one too whenever it draws. Its first drawing happened before this line, hence the direct
    // call that follows.
    this._form.addEventListener('input', () => this._showChosen())
    this._showChosen()
    // A group at the lower edge would open out of sight.
    this._form.addEventListener('toggle', ({ target }) => showOpened(target as HTMLDetailsElement), true)
    $('.reset', this._form).addEventListener('click', () => this._reset())
    $('.pick-program', this._form).addEventListener('click', () => this._pickProgram())
    onSubmit(this._form, () => this._save())
    // Not awaited, so the form can be used before the folder is known.
    void this._showImportFolder()
    // Its parts have told that they were drawn.
    forgetEdits(this._form)
  }

  /** A list has arrived, or can't be had. */
  draw(list: ListName): void {
    // Both lists feed the one model select, so either of them redraws it.
    if (list === 'models' || list === 'videoModels') this._model.draw()
    for (const [field, binding] of Object.entries(this._bindings)) {
      if (BINDINGS[field as BindingField].list === list) binding.draw()
    }
    this._showChosen()
  }

  /**
   * If the user keeps the unsaved edits, nothing has been touched yet and the form stays as it
   * was.
   */
  async edit(agent: AgentRecord): Promise<void> {
    if (!(await mayDiscard(this._form))) return
    this._fill(agent)
    // Has to follow `_fill`, which clears the id. The other way round, saving would make a second
    // agent instead of changing this one.
    this._editedId = agent.id
    const editing = $('.editing', this._form)
    const shownName = verbatim(shortened(agent.name))
    setMarkup(editing, html`正在编辑 Agent「${shownName}」；要新建请点「重置」`)
    editing.hidden = false
    const { name } = this._fields
    name.scrollIntoView({ block: 'center', behavior: 'smooth' })
    // Focusing would make the browser jump to the field at once and spoil the smooth scrolling.
    name.focus({ preventScroll: true })
    name.classList.add('outlined')
    setTimeout(() => name.classList.remove('outlined'), OUTLINED_MS)
    toast(html`正在编辑 Agent「${shownName}」，修改后点击「保存 Agent」`, 'info', 4000)
  }

  /** Nobody knows where the backend has its data. */
  private async _showImportFolder(): Promise<void> {
    // On failure the line just stays hidden; the general instructions above it still hold.
    const answer = await API.agentImportDir()
    if (!answer.ok) return
    const line = $('.import-folder', this._form)
    setMarkup(line, html`本机的这个文件夹是：${verbatim(answer.value)}`)
    line.hidden = false
  }

  private _reset(): void {
    this._fill({})
    this._fields.name.focus()
  }

  /**
   * Takes a partial agent, so that `{}` empties the form. It also ends any editing, and whoever
   * wants to edit sets the id afterwards.
   */
  private _fill(agent: Partial<AgentRecord>): void {
    const { name, icon, description, pluginPath, memoryRules } = this._fields
    this._editedId = undefined
    $('.editing', this._form).hidden = true
    name.value = agent.name ?? ''
    icon.value = agent.icon ?? ''
    description.value = agent.description ?? ''
    // `||` also catches an empty path. The marker for no program is shown in the user's language,
    // and `_program` turns that text back into the marker.
    const program = agent.pluginPath || NO_PROGRAM
    pluginPath.value = program === NO_PROGRAM ? say(program) : program
    memoryRules.value = agent.memoryRules ?? ''
    const { modelConfigId = '', modelKind = 'chat' } = agent
    this._model.value = { modelConfigId, modelKind }
    const { skillIds = [], kbIds = [], tvKbIds = [], pluginIds = [], pluginId, toolIds = [] } = agent
    // Older agents name a single resource.
    const resourceIds = pluginIds.length === 0 && pluginId ? [pluginId] : pluginIds
    const bound: Record<BindingField, string[]> = { skillIds, kbIds, tvKbIds, pluginIds: resourceIds, toolIds }
    for (const [field, ids] of Object.entries(bound)) this._bindings[field as BindingField].ids = ids
    // Setting the files sends the input event that brings the group titles up to date, so the
    // fields and bindings above must be filled by then.
    this._memory.files = agent.memoryFiles ?? []
    // What was filled in by code is no edit of the user, so it must not lead to a question about
    // discarding.
    forgetEdits(this._form)
  }

  /**
   * `pluginId` repeats the first of `pluginIds`: `['a', 'b']` gives `'a'`, and an empty list gives
   * `''`. `memoryFiles` is the list itself and not a copy, which `_save` relies on.
   */
  private _entered() {
    const { name, icon, description, memoryRules } = this._fields
    const { skillIds, kbIds, tvKbIds, pluginIds, toolIds } = this._bindings
    return {
      id: this._editedId,
      name: name.value.trim(),
      icon: icon.value.trim(),
      description: description.value.trim(),
      ...this._model.value,
      skillIds: skillIds.ids,
      kbIds: kbIds.ids,
      tvKbIds: tvKbIds.ids,
      pluginIds: pluginIds.ids,
      pluginId: pluginIds.ids[0] ?? '',
      toolIds: toolIds.ids,
      pluginPath: this._program(),
      memoryRules: memoryRules.value.trim(),
      memoryFiles: this._memory.files,
    } satisfies FormOf<AgentInput, 'system' | 'createdAt' | 'updatedAt' | 'importedAt' | 'arrival'>
  }

  /** The field says in the user's language that there is none. */
  private _program(): string {
    const program = this._fields.pluginPath.value.trim()
    // Both the translated phrase and an empty field mean that there is no program.
    return program === say(NO_PROGRAM) ? NO_PROGRAM : program || NO_PROGRAM
  }

  private async _save(): Promise<void> {
    const agent = this._entered()
    // The agent was read before this wait, but a running upload pushes into the same array that
    // the agent holds. So its files are saved too, while text typed during the wait is not.
    await this._memory.complete
    const answer = await API.agentSave(agent)
    if (!answer.ok) {
      toast(answer.error.message, 'error')
      // Without a name the focus goes to the name, and with a name but no model to the model
      // select. For other errors it stays where it is.
      const missing = agent.name ? !agent.modelConfigId && $('#agent-model', this._form) : this._fields.name
      if (missing) missing.focus()
      return
    }
    // Asked of the old list, before the answer replaces it. If the chosen id fits no agent and
    // this one is new, the last agent of the answer becomes the chosen one.
    const isAnyChosen = state.agents.some(({ id }) => id === state.singleAgentId)
    state.agents = answer.value
    // Whoever makes a first agent wants to use it.
    if (!isAnyChosen && !agent.id) state.singleAgentId = answer.value.at(-1)?.id ?? ''
    toast('Agent 已保存', 'success')
    void refreshAgents()
    // Where something was typed since, it stays.
    if (this._form.isConnected && JSON.stringify(this._entered()) === JSON.stringify(agent)) {
      this._reset()
      // The reset has left an empty model choice. With undefined, the select offers the active
      // connection again for the next agent.
      this._model.value = undefined
    }
    // Runs even when the form keeps its text, because the lists have changed in either case.
    this._onSaved()
  }

  private async _pickProgram(): Promise<void> {
    const path = await apiPickFile('选择本地软件程序')
    // No path means that nothing was picked, and the field keeps what it had.
    if (!path) return
    fillIn(this._fields.pluginPath, path)
    this._showChosen()
  }

  /** Each folded group says what has been chosen in it. */
  private _showChosen(): void {
    const { skillIds, kbIds, tvKbIds, pluginIds, toolIds } = this._bindings
    const program = this._program()
    // Empty rules give an empty string, which `_showIn` leaves out.
    const rules = this._fields.memoryRules.value.trim().slice(0, MOST_SHOWN)
    this._showIn('skills', [skillIds])
    this._showIn('knowledge', [kbIds, tvKbIds])
    this._showIn('access', [pluginIds, toolIds], program === NO_PROGRAM ? [] : [program])
    this._showIn('memory', [], [rules, ...this._memory.files.map(({ name }) => name)])
    // Those of the agent backend can always write files.
    const { modelConfigId, modelKind } = this._model.value
    // A model that isn't found counts as routed as well, so the notice stays hidden while no model
    // is chosen.
    const isRouted = modelKind !== 'chat' || !modelOf(modelConfigId)?.standalone
    // `kbIds` is left out on purpose of this test: a binding there doesn't hide the notice, but
    // one in `tvKbIds` does.
    const isAble = [skillIds, tvKbIds, pluginIds, toolIds].some(({ ids }) => ids.length > 0)
    $('.text-only', this._form).hidden = isRouted || isAble
  }

  /**
   * Joins the names of the bindings with the other texts and adds a count for what has no name.
   * Two names and one unnamed give both names followed by the text for 1; no names but two unnamed
   * give just the text for 2. With neither, the title says that nothing is chosen and gets the
   * class `none`.
   */
  private _showIn(group: string, bindings: BindingList[], others: string[] = []): void {
    const chosen = bindings.map(binding => binding.chosen)
    const names = listed([...chosen.flatMap(({ names }) => names), ...others].filter(Boolean))
    const unnamed = chosen.reduce((sum, { unnamed }) => sum + unnamed, 0)
    const element = $(`[data-group=${group}] .chosen`, this._form)
    element.classList.toggle('none', !names && unnamed === 0)
    setMarkup(
      element,
      names || unnamed > 0
        ? html`${verbatim(names)} ${unnamed > 0 && numbered('agents.bound', unnamed)}`
        : html`未选择`,
    )
  }
}

/**
 * Toggle events also come when a group closes, hence the test. They don't bubble, so the form
 * listens in the capture phase. `nearest` moves nothing when the group is in view already.
 */
function showOpened(group: HTMLDetailsElement): void {
  if (group.open) group.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
}
