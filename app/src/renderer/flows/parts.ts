/** What the dialogs about flows have in common. Two page scripts bundle it, so it knows neither `state` nor the slot. */
import { $ } from '../../drawing/dom'
import { html, type Markup, verbatim } from '../../drawing/html'
import { type FlowGraph, KINDS, type NodeKind } from '../../shared/flows'
import type { IpcResult } from '../../shared/ipc-result'
import { textOrJson } from '../../shared/json'
import { type Answer, answerOf } from '../common/answers'
import { say } from '../common/say'

export interface EditorOptions {
  /** What the user should look at in a plan. */
  notice?: readonly string[]
  /** A plan that can't be saved as it is. */
  draft?: FlowGraph & { name: string; desc: string }
}

export const ICON: Record<NodeKind, string> = { tool: '🔧', vars: '📦', branch: '🔀', loop: '🔁', llm: '🤖' }

/** For a message that follows words of our own: a request that couldn't be sent gives its bare reason. */
export const answerOrReason = <Value>(request: Promise<IpcResult<Value>>): Promise<Answer<Value>> =>
  answerOf(
    request.catch(error => ({ ok: false, error: { message: String(error?.message ?? error), code: 'error' } })),
    '未知错误',
  )

/** An exported skill follows its flow, unless somebody has edited it. */
export function tellEdited(skills: readonly string[]): void {
  if (skills.length === 0) return
  const names = verbatim(skills.join('、'))
  window.toast(html`技能「${names}」已被改过，没有跟着这次保存更新。需要时请重新「封装成技能」`, 'warn', 9000)
}

export function kindsText(counts: Record<NodeKind, number>, modelWord: string): string {
  const words = { tool: '个工具', vars: '个变量', branch: '个分支', loop: '个循环', llm: modelWord }
  return KINDS.flatMap(kind => (counts[kind] ? `${counts[kind]} ${words[kind]}` : [])).join('、')
}

/** Nothing when the user has gone to another dialog meanwhile, which a late answer must not replace. */
export async function unlessMovedOn<Loaded>(loading: Promise<Loaded>): Promise<Loaded | undefined> {
  const before = $('#modal-root').firstChild
  const loaded = await loading
  return $('#modal-root').firstChild === before ? loaded : undefined
}

export const code = (text: string): Markup => html`<code translate="no">${text}</code>`

export const joined = (parts: readonly Markup[], sign: string): Markup =>
  html`${parts.map((part, index) => html`${index > 0 && sign}${part}`)}`

/** Fields are named by the way to their value in a node, such as "inputs.0.path". */
export const textField = (name: string, value: unknown, placeholder = ''): Markup =>
  html`<input class="input" name="${name}" value="${textOrJson(value)}" placeholder="${say(placeholder)}">`

export type Choice = readonly [value: string, text: string, hover?: string]

/** Their texts are shown as they are: they may hold names. One that no label stands around needs its own. */
export const choiceField = (
  name: string,
  chosen: string | undefined,
  choices: readonly Choice[],
  label = '',
): Markup => html`
  <select class="input" name="${name}" translate="no" ${label && html`aria-label="${say(label)}"`}>${choices.map(
    ([value, text, hover]) =>
      html`<option value="${value}" title="${hover}" ${value === chosen && 'selected'}>${text}</option>`,
  )}</select>`

export const said = (...choices: Choice[]): Choice[] =>
  choices.map(([value, text, hover = '']) => [value, say(text), say(hover)])

export function writeField(node: object, { name, type, value, checked }: HTMLInputElement): void {
  const way = name.split('.')
  const last = way.pop()!
  let holder = node as Record<string, unknown>
  for (const step of way) {
    holder[step] ??= {}
    holder = holder[step] as typeof holder
  }
  holder[last] = type === 'checkbox' ? checked : type === 'number' ? Number(value) : value
}
