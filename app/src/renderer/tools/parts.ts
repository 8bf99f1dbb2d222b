/** What the dialogs about tools have in common. */
import type { ModelList } from '../../shared/connections/chat-models'
import { modelForTools, type ToolParam } from '../../shared/tools'
import { API, answerOf, bracketed, html, listed, type Markup, nameOption, say, state, toast, verbatim } from '../common'

export const fieldOf = (root: HTMLElement, name: string) => root.querySelector<HTMLInputElement>(`[name="${name}"]`)!

/** One below the other, without those that are left out. */
export const lines = (...parts: (Markup | string | false | undefined)[]): Markup =>
  html`${parts.map(part => part && html`<div>${part}</div>`)}`

export const problem = (message: string): Markup => html`<div class="hint bad">${message}</div>`

export const paramsText = (params: readonly (Pick<ToolParam, 'name' | 'required'> & { type?: string })[]): Markup => {
  const items = params.map(({ name, required, type }) => name + (required ? '*' : '') + (type ? bracketed(type) : ''))
  return items.length > 0 ? html`参数：${verbatim(listed(items))}` : html`参数：无`
}

/** A changed tool may lack a parameter that steps of flows and skills still fill. */
export function tellLost(lostBy: readonly string[]): void {
  if (lostBy.length === 0) return
  toast(html`这些编排和技能里的步骤用了已经去掉的参数，请核对：${verbatim(lostBy.join('、'))}`, 'warn', 12_000)
}

/** Nothing when they can't be read. */
export async function freshModels(): Promise<ModelList | undefined> {
  const answer = await answerOf(API.modelList(), '')
  if (answer.ok) state.models = answer.value
  return answer.ok ? answer.value : undefined
}

export function modelOptions(models: ModelList, none: string, chosen = modelForTools(models)?.id): Markup {
  if (models.configs.length === 0) return html`<option value="">${none}</option>`
  return html`${models.configs.map(({ id, name, model, standalone }) =>
    nameOption(id, name + bracketed(model) + say(standalone ? '【独立直连】' : '【后台同步】'), id === chosen),
  )}`
}
