/** The table of a tool's parameters. An entry keeps all that its row doesn't show, or that nobody has changed. */
import { PARAM_TYPES, PARAMS_MAX, type ToolParam } from '../../../shared/tools'
import { $, actsOn, html, pressed, say, setMarkup, toast } from '../../common'

export const newParam = (name: string, desc = '', required = false): ToolParam => ({
  name,
  type: 'string',
  required,
  desc,
  default: '',
  options: [],
})

const row = ({ name, type, desc, required }: ToolParam, index: number) => html`
  <div class="tool-param" ${actsOn(index, name)}>
    <input class="input" data-member="name" value="${name}" placeholder="${say('参数名')}" spellcheck="false">
    <select class="input" data-member="type" aria-label="${say('类型')}">${PARAM_TYPES.map(
      each => html`<option ${each === type && 'selected'}>${each}</option>`,
    )}</select>
    <input class="input" data-member="desc" value="${desc}" placeholder="${say('参数说明（给模型看）')}">
    <label class="check"><input type="checkbox" data-member="required" ${required && 'checked'}>必填</label>
    <button type="button" class="btn-icon" data-do="drop" title="${say('删除该参数')}">✕</button>
  </div>`

export class ParamTable {
  entries: ToolParam[] = []

  constructor(private readonly _rows: HTMLElement) {
    _rows.addEventListener('input', event => {
      const { dataset, type, checked, value } = event.target as HTMLInputElement
      const entry = this.entries[Number(pressed(event).id)]
      if (entry) Object.assign(entry, { [dataset.member!]: type === 'checkbox' ? checked : value })
    })
    _rows.addEventListener('click', event => {
      const { action, id } = pressed(event)
      if (action === 'drop') this.show(this.entries.toSpliced(Number(id), 1))
    })
  }

  show(entries: ToolParam[]): void {
    this.entries = entries
    const none = html`<div class="hint">还没有参数（无参数工具也可以，例如“生成当天日期文件”）</div>`
    setMarkup(this._rows, entries.length > 0 ? html`${entries.map(row)}` : none)
  }

  add(): void {
    if (this.entries.length < PARAMS_MAX) {
      this.show([...this.entries, newParam(`param${this.entries.length + 1}`)])
      $<HTMLInputElement>('.tool-param:last-child input', this._rows).select()
    } else toast(`参数最多 ${PARAMS_MAX} 个`, 'warn')
  }
}
