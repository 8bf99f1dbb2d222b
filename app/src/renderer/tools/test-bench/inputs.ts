/** A field for each parameter, and the values that they hold. */
import { parseJson } from '../../../shared/json'
import type { ToolParam, ToolRuntime, ToolValues, ToolView } from '../../../shared/tools'
import { $, $$, actsOn, apiPickFile, apiPickFolder, html, limitsOf, type Markup, say, verbatim } from '../../common'

/** Where two buttons may spare the typing of a path. */
const PATH_LIKE = /路径|目录|文件|path|dir|file|folder/i

function control({ name, type, desc, default: preset = '' }: ToolParam): Markup {
  const text = typeof preset === 'string' ? preset : JSON.stringify(preset)
  if (type === 'boolean') return html`<label class="check"><input type="checkbox" data-value>是</label>`
  if (type === 'array' || type === 'object') {
    const example = type === 'array' ? '["a","b"]' : '{"k":"v"}'
    return html`<textarea class="input code" data-value rows="2" spellcheck="false" aria-label="${name}" placeholder="${example}">${text}</textarea>`
  }
  const pickers = html`
    <button type="button" class="btn" data-do="folder" title="${say('在电脑上选择这个文件夹')}">📁 选文件夹</button>
    <button type="button" class="btn" data-do="file" title="${say('在电脑上选择这个文件')}">📄 选文件</button>`
  return html`
    <div class="with-button">
      <input class="input" data-value ${type === 'number' && html`type="number" step="any"`} value="${text}" aria-label="${name}" placeholder="${__i18n.translateRemarks(desc)}">
      ${type === 'string' && PATH_LIKE.test(`${name} ${desc}`) && pickers}
    </div>`
}

export function inputs(params: readonly ToolParam[]): Markup {
  if (params.length === 0) return html`<div class="hint">本工具没有参数，直接点「运行测试」。</div>`
  return html`${params.map(
    param => html`
      <div class="tool-input" ${actsOn(param.name, param.name)}>
        <div>${verbatim(param.name)} <small>${param.type}${param.required && '，必填'}${param.desc && html`｜${verbatim(__i18n.translateRemarks(param.desc))}`}${limitsOf(param) && html`｜${verbatim(limitsOf(param))}`}</small></div>
        ${control(param)}
      </div>`,
  )}`
}

/** Whether an empty field says nothing: what a plug-in or a described interface hears of, it goes by. */
function saysNothing(param: ToolParam, runtime: ToolRuntime, { type, checked, value }: HTMLInputElement): boolean {
  // A script may well count from 0, but no service means the order with that number.
  if (param.type === 'number' && value === '') return param.required || runtime !== 'node'
  const isSilent = !param.required && (runtime === 'mcp' || param.place !== undefined)
  return isSilent && (type === 'checkbox' ? !checked : value === '')
}

/** `bad` names a parameter whose text is no JSON. */
export function valuesIn(
  bench: HTMLElement,
  { params, runtime }: Pick<ToolView, 'params' | 'runtime'>,
): { values: ToolValues; bad?: string } {
  const fields = $$<HTMLInputElement>('[data-value]', bench)
  const entries = params.flatMap((param, index): [string, unknown][] => {
    const { name, type } = param
    const field = fields[index]
    if (!field || saysNothing(param, runtime, field)) return []
    const { checked, value } = field
    if (type === 'boolean') return [[name, checked]]
    // A long number would lose digits here, and keeps them where the text is read.
    const kept = (read: unknown) => (read !== undefined && /\d{16}/.test(value) ? value : read)
    if (type === 'number') return [[name, kept(Number(value))]]
    if (type === 'string') return [[name, value]]
    return value.trim() ? [[name, kept(parseJson(value))]] : []
  })
  return { values: Object.fromEntries(entries), bad: entries.findLast(([, value]) => value === undefined)?.[0] }
}

export async function pickPath(button: HTMLElement, name: string): Promise<void> {
  const path =
    button.dataset.do === 'folder'
      ? await apiPickFolder(say(`选择「${name}」要用的文件夹`))
      : await apiPickFile(say(`选择「${name}」要用的文件`))
  if (path) $<HTMLInputElement>('input', button.parentElement!).value = path
}
