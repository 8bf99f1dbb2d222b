/** What the wizards and editors are made of. */

import type { FormOf } from '../../../shared/form'
import type { PmInput, TeamPmConfig } from '../../../shared/teams'
import { BindingList, bindingField } from '../../agents/agents-modal/binding-list'
import { BINDINGS, type Binding } from '../../agents/agents-modal/bindings'
import type { Choices } from '../../agents/agents-modal/choices'
import { externalGroups } from '../../agents/agents-modal/external'
import { $, displayModelName, html, type Markup, nameOption, say, state } from '../../common'

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/**
 * The name goes into the selector without quotes, so it has to be a plain identifier such as
 * 'bridgeType'. The element type is the caller's claim and isn't checked at run time.
 */
export const controlOf = <Element extends Control = HTMLInputElement>(root: HTMLElement, name: string) =>
  $<Element>(`[name=${name}]`, root)

/**
 * Blanks alone count as nothing typed: '  ' gives ''.
 */
export const typedIn = (root: HTMLElement, name: string): string => controlOf(root, name).value.trim()

export const textInput = (name: string, value = '', placeholder = ''): Markup =>
  html`<input name="${name}" value="${value}" placeholder="${say(placeholder)}" autocomplete="off">`

export const textBox = (name: string, rows: number, value = '', placeholder = ''): Markup =>
  html`<textarea name="${name}" rows="${rows}" placeholder="${say(placeholder)}" translate="no">${value}</textarea>`

/** Entries are the user's own words. `whenEmpty` stands alone where there is nothing to choose. */
export const select = (
  name: string,
  entries: { id: string; name: string }[],
  chosen: string | null | undefined,
  prompt: string,
  whenEmpty = prompt,
): Markup => html`
  <select name="${name}">
    <option value="">${entries.length > 0 ? prompt : whenEmpty}</option>
    ${entries.map(({ id, name }) => nameOption(id, name, id === chosen))}
  </select>`

/**
 * Reads the state at each call, so a form built later gets the models of that moment.
 */
export const modelEntries = () =>
  state.models.configs.map(config => ({ id: config.id, name: displayModelName(config) }))

/**
 * The control is named modelConfigId, so a form that holds two of these can't tell them apart by
 * name.
 */
export const modelSelect = (chosen: string | null | undefined, whenEmpty = '⚠️ 暂无已连通模型'): Markup =>
  select('modelConfigId', modelEntries(), chosen, '— 请选择 —', whenEmpty)

export const NO_MODEL_YET = '⚠️ 暂无已连通模型（请先到大模型设置保存/连接）'

/** Of a project manager or a group's manager. */
export function skillBoxes(choices: Choices, ids: string[] = [], label = '技能库（勾选可用技能）') {
  // The label is spread in last and replaces the one from BINDINGS. The shared binding itself
  // stays unchanged.
  return boxes('skillIds', { ...BINDINGS.skillIds, label }, choices, ids)
}

export function resourceBoxes(choices: Choices, bound: Partial<TeamPmConfig> | undefined, whenEmpty: string) {
  const binding: Binding = {
    list: 'external',
    label: '调用插件 / 外部接口（可多选：既能调 MCP 插件，也能启动本地软件）',
    whenEmpty,
    groups: () => externalGroups(['🌐 HTTP 服务', '🖥️ 本地软件', '🔌 MCP 插件']),
  }
  // A filled pluginIds wins. Otherwise the single pluginId becomes a list of one, 'a' giving
  // ['a'], and an empty or absent one gives [].
  const ids = bound?.pluginIds?.length ? bound.pluginIds : [bound?.pluginId ?? ''].filter(Boolean)
  const { markup, wire } = boxes('pluginIds', binding, choices, ids)
  return {
    markup,
    wire(mask: HTMLElement): () => FormOf<Pick<PmInput, 'pluginId' | 'pluginIds'>> {
      const ticked = wire(mask)
      // Both forms are written from the same ticks: with x and y ticked, pluginId is 'x', the
      // first of them. With none it is an empty string.
      return () => ({ pluginIds: ticked(), pluginId: ticked()[0] ?? '' })
    },
  }
}

/**
 * The two halves go together: the markup has to be in the dialog before `wire` is called with it,
 * under the same name. The function that `wire` answers reads the list when called, so it gives
 * the ticks at saving time and not those at the start.
 */
function boxes(name: 'skillIds' | 'pluginIds', binding: Binding, choices: Choices, ids: string[]) {
  return {
    markup: bindingField(name, binding),
    wire(mask: HTMLElement): () => string[] {
      const list = new BindingList(mask, name, choices, binding)
      list.ids = ids
      return () => list.ids
    },
  }
}
