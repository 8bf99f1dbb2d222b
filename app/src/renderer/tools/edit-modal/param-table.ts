/** The table of a tool's parameters. An entry keeps all that its row doesn't show, or that nobody has changed. */
import { withoutLimits } from '../../../shared/service-descriptions'
import { PARAM_TYPES, PARAMS_MAX, type ToolParam } from '../../../shared/tools'
import { $, actsOn, html, limitsOf, noteEdit, pressed, say, setMarkup, toast, verbatim } from '../../common'

export const newParam = (name: string, desc = '', required = false): ToolParam => ({
  name,
  type: 'string',
  required,
  desc,
  default: '',
  options: [],
})

const outsideField = ({ orig }: ToolParam) => html`
  <input class="input" data-member="orig" value="${orig}" placeholder="${say('对方用的名字')}" title="${say('调用时对方收到的名字。对方改了名，在这里改')}" spellcheck="false">`

/** A list that is wrong would keep every call from leaving. */
const limitsRow = (limits: string) => html`
  <div class="hint tool-limits"><span class="path">${verbatim(limits)}</span>
    <button type="button" class="btn small" data-do="unlimit" title="${say('说明写错了或已过时，就不再按它检查')}">不限制</button>
  </div>`

const row = (param: ToolParam, index: number, isImported: boolean) => {
  const { name, orig, type, desc, required } = param
  const hasOutsideName = isImported || Boolean(orig)
  const limits = limitsOf(param)
  return html`
  <div class="tool-param ${hasOutsideName && 'imported'}" ${actsOn(index, name)}>
    <input class="input" data-member="name" value="${name}" placeholder="${say('参数名')}" spellcheck="false">
    ${hasOutsideName && outsideField(param)}
    <select class="input" data-member="type" aria-label="${say('类型')}">${PARAM_TYPES.map(
      each => html`<option ${each === type && 'selected'}>${each}</option>`,
    )}</select>
    <input class="input" data-member="desc" value="${desc}" placeholder="${say('参数说明（给模型看）')}">
    <label class="check"><input type="checkbox" data-member="required" ${required && 'checked'}>必填</label>
    <button type="button" class="btn-icon" data-do="drop" title="${say('删除该参数')}">✕</button>
    ${limits && limitsRow(limits)}
  </div>`
}

export class ParamTable {
  entries: ToolParam[] = []

  /** Of an imported tool, whose parameters have a second name: the one by which its service or plug-in knows them. */
  constructor(
    private readonly _rows: HTMLElement,
    private readonly _isImported: boolean,
  ) {
    _rows.addEventListener('input', event => {
      const { dataset, type, checked, value } = event.target as HTMLInputElement
      const entry = this.entries[Number(pressed(event).id)]
      if (entry) Object.assign(entry, { [dataset.member!]: type === 'checkbox' ? checked : value })
    })
    _rows.addEventListener('click', event => {
      const { action, id } = pressed(event)
      if (action === 'drop') this._change(this.entries.toSpliced(Number(id), 1))
      if (action === 'unlimit') this._change(this.entries.with(Number(id), withoutLimits(this.entries[Number(id)]!)))
    })
  }

  show(entries: ToolParam[]): void {
    this.entries = entries
    const none = html`<div class="hint">还没有参数（无参数工具也可以，例如“生成当天日期文件”）</div>`
    setMarkup(
      this._rows,
      entries.length > 0 ? html`${entries.map((entry, index) => row(entry, index, this._isImported))}` : none,
    )
  }

  /** What was typed into a row isn't known of the row that takes its place. */
  private _change(entries: ToolParam[]): void {
    this.show(entries)
    noteEdit(this._rows)
  }

  add(): void {
    if (this.entries.length < PARAMS_MAX) {
      const added = newParam(`param${this.entries.length + 1}`)
      // Said to be empty, or it would count as the one whose place it may have taken.
      this._change([...this.entries, this._isImported ? { ...added, orig: '' } : added])
      $<HTMLInputElement>('.tool-param:last-child input', this._rows).select()
    } else toast(`参数最多 ${PARAMS_MAX} 个`, 'warn')
  }
}
