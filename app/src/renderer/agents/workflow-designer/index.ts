/** The workflow designer, a part of the agents dialog: steps that run one after another, and a memory that they share. */
import type { WorkflowInput, WorkflowStep, WorkflowSummary } from '../../../shared/agents/workflows'
import type { FormOf } from '../../../shared/form'
import {
  $,
  API,
  apiPickFile,
  confirmBox,
  fileName,
  fillIn,
  forgetEdits,
  html,
  mayDiscard,
  noteEdit,
  onSubmit,
  pressed,
  redraw,
  setMarkup,
  shortened,
  state,
  toast,
  verbatim,
} from '../../common'
import { refreshWorkflows } from '../refresh'
import { stepRows } from './view'

export { designerFields, workflowRows } from './view'

/**
 * The keys must match the `name` attributes in the designer's markup. The fields of the steps are
 * not among them, as they write to `_steps`.
 */
type Fields = Record<'name' | 'icon' | 'description' | 'memoryText' | 'memoryFile', HTMLInputElement>

const newStep = (): WorkflowStep => ({
  type: 'agent',
  agentId: '',
  stepName: '',
  modelConfigId: '',
  skillIds: [],
  pluginId: '',
  pluginPath: '',
})

/**
 * Removing has no entry here, and that is how `_onButton` tells it from a move.
 */
const MOVES: Record<string, number> = { up: -1, down: 1 }

/**
 * `_steps` is what gets saved, and the rows are drawn from it. Typing in a row writes straight to
 * its step, while adding, moving and removing change the array and draw all rows anew, since their
 * indexes shift.
 */
export class WorkflowDesigner {
  private readonly _form: HTMLFormElement
  private readonly _fields: Fields
  private readonly _box: HTMLElement
  /** A step keeps what was chosen for the type that it hasn't at the moment. */
  private _steps: WorkflowStep[] = []
  private _editedId: string | undefined
  /** With a path when it was picked, by its name alone when it is stored already. */
  private _memoryFile: { name: string; path?: string } | null = null

  constructor(
    mask: HTMLElement,
    private readonly _onChanged: () => void,
  ) {
    this._form = $<HTMLFormElement>('.designer', mask)
    this._fields = this._form.elements as unknown as Fields
    this._box = $('.steps', mask)

    // The rows come and go with each drawing, so the box listens for them.
    this._box.addEventListener('input', ({ target }) => this._onField(target as HTMLInputElement))
    this._box.addEventListener('click', event => this._onButton(event))
    this._box.addEventListener('mousedown', toggleOption)
    // The list of workflows lies outside the form, so the whole panel is watched. Presses on the
    // designer's own buttons arrive here too and are sorted out in `_onRow`.
    $('[data-panel=workflows]', mask).addEventListener('click', event => this._onRow(event))
    $('.add-step', this._form).addEventListener('click', () => {
      this._steps.push(newStep())
      // A pushed step is no typing, so the edit has to be noted by hand, or leaving the form would
      // lose it unasked.
      noteEdit(this._box)
      this.renderWfSteps()
      // Needs the drawing before it: the new row is the last child of the box.
      $('[name=agentId]', this._box.lastElementChild!).focus()
    })
    $('.pick-file', this._form).addEventListener('click', () => this._pickMemoryFile())
    $('.remove-file', this._form).addEventListener('click', () => this._setMemoryFile(null))
    $('.reset', this._form).addEventListener('click', () => this._fill())
    onSubmit(this._form, () => this._save())
    this.renderWfSteps()
  }

  renderWfSteps(): void {
    redraw(this._box, stepRows(this._steps))
  }

  private _onField(field: HTMLInputElement | HTMLSelectElement): void {
    // Changes the step in place. The row's `data-index` is its place in `_steps`, which holds
    // because each change of order is followed by a drawing.
    const step = this._steps[indexOf(field)]!
    // The `value` of a multiple select is merely its first chosen option, so the skills are
    // gathered one by one.
    if (field.name === 'skillIds') {
      step.skillIds = [...(field as HTMLSelectElement).selectedOptions].map(({ value }) => value)
    } else Object.assign(step, { [field.name]: field.value })
    // The type decides what a row shows. Other fields need no drawing, which would replace the
    // control that is being typed in.
    if (field.name === 'type') this.renderWfSteps()
  }

  private _onButton(event: Event): void {
    const { action } = pressed(event)
    if (!action) return
    const index = indexOf(event.target as Element)
    // The step is taken out for every action, and a move then puts it back at its new place. With
    // A, B, C, moving A down leaves B, C and inserts A at 1, which gives B, A, C.
    const [step] = this._steps.splice(index, 1)
    const move = MOVES[action]
    if (move) this._steps.splice(index + move, 0, step!)
    noteEdit(this._box)
    this.renderWfSteps()
    // Removing the last of three steps has index 2 but two steps left, so the place becomes 1.
    // When no step remains it is -1, no button is found, and the focus goes to the button that
    // adds a step.
    const place = Math.min(index + (move ?? 0), this._steps.length - 1)
    // The next press moves the same step further, or removes the next one.
    const button = $<HTMLButtonElement>(`[data-index="${place}"] [data-do=${action}]`, this._box)
    // A disabled button can't take the focus, so a step that has reached the end gets it on its
    // type field instead.
    const next = button?.disabled ? $('[name=type]', this._box.children[place]) : button
    ;(next ?? $('.add-step', this._form)).focus()
  }

  private async _pickMemoryFile(): Promise<void> {
    const filters = [{ name: 'Markdown 文件', extensions: ['md', 'markdown'] }]
    const path = await apiPickFile('选择记忆文件（必须 MD 格式）', filters)
    if (!path) return
    const name = fileName(path)
    this._setMemoryFile({ name, path })
    toast(html`已选择记忆文件：${verbatim(shortened(name))}`)
  }

  /**
   * The one way to change the file after the start, so that the name on show and the file to be
   * saved agree.
   */
  private _setMemoryFile(file: { name: string; path?: string } | null): void {
    this._memoryFile = file
    fillIn(this._fields.memoryFile, file?.name ?? '')
  }

  /**
   * Without a workflow it empties the form and ends the editing; this serves the reset button and
   * the time after a save.
   */
  private _fill(workflow?: WorkflowSummary): void {
    const { name, icon, description, memoryText } = this._fields
    this._editedId = workflow?.id
    name.value = workflow?.name ?? ''
    icon.value = workflow?.icon ?? ''
    description.value = workflow?.description ?? ''
    memoryText.value = workflow?.memoryText ?? ''
    // A deep copy, because the fields write into the steps. Otherwise unsaved edits would show in
    // `state` and outlast a reset. Steps without a list of skills get an empty one.
    this._steps = structuredClone(workflow?.steps ?? []).map(step => ({ ...step, skillIds: step.skillIds ?? [] }))
    this._setMemoryFile(workflow?.memoryFile ?? null)
    const editing = $('.editing', this._form)
    editing.hidden = !workflow
    setMarkup(editing, html`正在编辑编排「${verbatim(shortened(name.value))}」；要新建请点「重置」`)
    this.renderWfSteps()
    // Comes after all the filling, so that the form counts as unchanged with its new content.
    forgetEdits(this._form)
    name.focus({ preventScroll: true })
  }

  private async _save(): Promise<void> {
    const { name, icon, description, memoryText } = this._fields
    const problem = this._problem()
    // An incomplete workflow isn't sent, and the form keeps all that was entered.
    if (problem) return toast(problem, 'error')
    const workflow: FormOf<WorkflowInput, 'createdAt' | 'updatedAt'> = {
      id: this._editedId,
      name: name.value.trim(),
      icon: icon.value.trim(),
      description: description.value.trim(),
      steps: this._steps,
      memoryText: memoryText.value.trim(),
      memoryFile: this._memoryFile ?? undefined,
    }
    const answer = await API.workflowSave(workflow)
    if (!answer.ok) return toast(answer.error.message, 'error', 5000)
    state.workflows = answer.value
    // Reads the id before `_fill` clears it; afterwards each save would be announced as a new
    // workflow.
    toast(this._editedId ? '多Agent编排已更新' : '多Agent编排创建成功', 'success')
    void refreshWorkflows()
    this._fill()
    this._onChanged()
  }

  /**
   * Gives the first problem found, or undefined when the workflow can be saved. The name comes
   * first, then the number of steps, then the steps in order.
   */
  private _problem(): string | undefined {
    if (!this._fields.name.value.trim()) return '请填写编排名称'
    if (this._steps.length === 0) return '请至少添加一个执行步骤'
    for (const { type, agentId, modelConfigId } of this._steps) {
      // Each type is tested for its own choice alone. An agent left over from before a step became
      // manual neither helps nor hurts.
      if (type === 'agent' && !agentId) return '存在未选择 Agent 的步骤，请补全或删除'
      if (type === 'manual' && !modelConfigId) return '存在未选择模型的手动组合步骤'
    }
  }

  private async _onRow(event: Event): Promise<void> {
    const { action, id } = pressed(event)
    const workflow = state.workflows.find(workflow => workflow.id === id)
    // Without a known workflow or an action, the press was meant for something else in the panel.
    if (!workflow || !action) return
    if (action === 'remove') return this._remove(workflow)
    // Any action but removing starts editing, which replaces what the designer holds, so the user
    // is asked first.
    if (!(await mayDiscard(this._form))) return
    this._fill(workflow)
    this._fields.name.scrollIntoView({ block: 'center', behavior: 'smooth' })
  }

  private async _remove({ id }: WorkflowSummary): Promise<void> {
    if (!(await confirmBox('确定删除该多Agent编排？'))) return
    const answer = await API.workflowRemove(id)
    if (!answer.ok) return toast(answer.error.message, 'error')
    // The answer is the list without the removed workflow. What the designer holds at the moment
    // is left as it is.
    state.workflows = answer.value
    toast('编排已删除', 'success')
    void refreshWorkflows()
    this._onChanged()
  }
}

/**
 * The element must lie within a row, as there is no answer for one outside. `data-index="2"` gives
 * 2.
 */
const indexOf = (element: Element): number => Number(element.closest<HTMLElement>('[data-index]')!.dataset.index)

/** A plain press adds or removes one skill. By itself it would drop all the others. */
function toggleOption(event: MouseEvent): void {
  const option = event.target
  if (!(option instanceof HTMLOptionElement)) return
  const select = option.closest('select')
  if (!select?.multiple) return
  // Stops the browser's own selecting, and with it the focus that a press would bring, hence the
  // call of `focus` below.
  event.preventDefault()
  option.selected = !option.selected
  select.focus()
  // Setting `selected` by code sends no event. This one bubbles to the box, where `_onField` reads
  // the skills into the step.
  select.dispatchEvent(new Event('input', { bubbles: true }))
}
