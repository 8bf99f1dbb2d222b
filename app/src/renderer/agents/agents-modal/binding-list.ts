/** The boxes of one kind of binding in the agent form. */
import { nameOfAbsentTool } from '../../../shared/agents'
import { $, html, type Markup, namedGroup, numbered, redraw, say, titled, verbatim } from '../../common'
import { BINDINGS, type Binding, type BindingField } from './bindings'
import type { Choices, Option, OptionGroup } from './choices'
import { DELETED, whyAbsent } from './external'

/**
 * Leaves the options empty: BindingList looks the box up by its data-binding and fills it, so this
 * markup has to be in the form first.
 */
export const bindingField = (field: BindingField, { label, hint }: Binding = BINDINGS[field]): Markup => html`
  <div class="binding" data-binding="${field}">
    <span id="label-${field}">${titled(label)}</span>
    <div class="options" role="group" aria-labelledby="label-${field}"></div>
    ${hint && html`<span class="hint">${hint}</span>`}
  </div>`

/**
 * The set of bound ids is what counts; the boxes only show it. Whoever loads a list has to call
 * draw afterwards, since nothing here notices its arrival.
 */
export class BindingList {
  private readonly _box: HTMLElement
  /** What the agent is bound to, whether or not there is a box for it. */
  private _bound = new Set<string>()
  /**
   * The options that the last draw gave a box, which decides what counts as ticked and what as
   * unlisted.
   */
  private _options: Option[] = []

  constructor(
    form: HTMLElement,
    field: BindingField,
    private readonly _choices: Choices,
    private readonly _binding = BINDINGS[field],
  ) {
    this._box = $(`[data-binding=${field}] .options`, form)
    // Listens on the container, because each draw replaces the boxes in it. A cleared box isn't
    // removed at once, so a deleted entry can be ticked again until the next draw.
    this._box.addEventListener('input', ({ target }) => {
      const { value, checked } = target as HTMLInputElement
      if (checked) this._bound.add(value)
      else this._bound.delete(value)
    })
    this.draw()
  }

  /** In the order of the boxes. Bindings have none while their list is late or can't be had. */
  get ids(): string[] {
    // With x, b and a bound and boxes for a and b, this gives a, b, x: nothing is lost for want of
    // a box.
    return [...this._ticked.map(({ id }) => id), ...this._unlisted]
  }

  set ids(ids: readonly string[]) {
    this._bound = new Set(ids)
    this.draw()
  }

  /** The names of what is bound, and how many there are whose names can't be had. */
  get chosen(): { names: string[]; unnamed: number } {
    return { names: this._ticked.map(({ name, off }) => name + say(off ?? '')), unnamed: this._unlisted.length }
  }

  private get _ticked(): Option[] {
    return this._options.filter(({ id }) => this._bound.has(id))
  }

  /**
   * Empty once the list is complete, as draw then gives every bound id a box.
   */
  private get _unlisted(): string[] {
    const listed = new Set(this._options.map(({ id }) => id))
    return [...this._bound].filter(id => !listed.has(id))
  }

  draw(): void {
    const { list, groups, whenEmpty } = this._binding
    const present = groups(this._choices)
    // An entry that is off keeps its box only for an agent bound to it, so others can't pick it.
    const shown = [...present, this._gone(present)]
      .map(group => ({ ...group, options: group.options.filter(({ id, off }) => !off || this._bound.has(id)) }))
      .filter(({ options }) => options.length > 0)
    // Has to be set before the markup is built, which reads it directly and through _unlisted.
    this._options = shown.flatMap(({ options }) => options)
    const problem = this._choices.problem(list)
    redraw(
      this._box,
      html`
        ${problem && html`<p class="hint warn">${problem}${this._unlisted.length > 0 && numbered('agents.kept', this._unlisted.length)}</p>`}
        ${shown.map(group => this._group(group))}
        ${this._options.length === 0 && this._choices.isComplete(list) && html`<p class="hint">${whenEmpty}</p>`}`,
    )
  }

  /** It may come back, so it stays bound until somebody clears its box. */
  private _gone(present: OptionGroup[]): OptionGroup {
    // Taken before draw filters the entries, so one that is merely switched off isn't mistaken for
    // a deleted one. Until the list is complete nothing counts as gone; otherwise a late list
    // would make all bindings look deleted.
    const ids = new Set(present.flatMap(({ options }) => options.map(({ id }) => id)))
    const gone = this._choices.isComplete(this._binding.list) ? [...this._bound].filter(id => !ids.has(id)) : []
    const isTool = this._binding.list === 'tools'
    const absent = (id: string) =>
      isTool ? { name: nameOfAbsentTool(id), off: whyAbsent(id) } : { name: '', off: DELETED }
    return { options: gone.map(id => ({ id, ...absent(id) })) }
  }

  private _group({ title, options }: OptionGroup): Markup {
    const boxes = options.map(
      ({ id, name, icon, note, off }) => html`
        <label class="check" data-id="${id}">
          <input type="checkbox" value="${id}" ${this._bound.has(id) && 'checked'}>
          <span class="clamp">${icon && `${icon}\u00a0`}${verbatim(name)} ${off && html`<span class="hint">${off}</span>`}${note && html`<span class="hint">${note}</span>`}</span>
        </label>`,
    )
    // A group without a title, such as that of the deleted entries, adds its boxes without a
    // frame.
    if (!title) return html`${boxes}`
    return html`<div class="options-group" ${namedGroup(say(title))}><p class="options-title">${title}</p>${boxes}</div>`
  }
}
