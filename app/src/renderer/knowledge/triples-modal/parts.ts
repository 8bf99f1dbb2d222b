/** Pieces of markup and behaviour that several panes use. */

import { $ } from '../../../drawing/dom'
import { elementOf, html, type Markup, verbatim } from '../../../drawing/html'
import { button } from '../../common/controls'
import { onPress as watchPresses } from '../../common/pressing'
import { say } from '../../common/say'
import { titled } from '../../common/titled'
import { complain, confirmDone } from './state'

/**
 * Six digits each, as drawNode appends two more for the opacity.
 */
const TYPE_COLORS =
  '#4f8ef7 #2fb37c #f2a33c #ef6a6a #a77bf3 #2bb8cf #ec74b3 #8fbf3f #f58549 #7c86f5 #c9a227 #8da2bd'.split(' ')

export function colorOf(type: string): string {
  const text = type || '未分类'
  let hash = 0
  // The same type gets the same colour every time. 'ab' gives 97, then 97 * 31 + 98 = 3105, and
  // 3105 % 12 = 9 picks the tenth colour. The remainder keeps the number small enough to stay
  // exact.
  for (let index = 0; index < text.length; index++) hash = (hash * 31 + text.charCodeAt(index)) % 100_000
  return TYPE_COLORS[hash % TYPE_COLORS.length]!
}

export const typeName = (type: string): string => type || say('未分类')

/**
 * Not to be handed to map by itself: the index would land in icon.
 */
export const entityHead = ({ name, type, degree }: { name: string; type: string; degree: number }, icon = '') => html`
  <span translate="no">${icon}${name}</span>
  <span class="tag tv-type" style="--type: ${colorOf(type)}" translate="no">${typeName(type)}</span>
  <span class="chip">${degree} 条关系</span>`

export const arrow = (predicate: string) => html`<span class="tv-predicate" translate="no">—${predicate}→</span>`

export const relationLine = ({ sName, p, oText }: { sName: string; p: string; oText: string }) =>
  html`<div class="card-text">${verbatim(sName)} ${arrow(p)} ${verbatim(oText)}</div>`

export const emptyNote = (text: string | Markup) => html`<div class="empty">${text}</div>`

export const heading = (title: string, explanation: string | Markup = '') =>
  html`<h3>${title} <small>${explanation}</small></h3>`

/**
 * list must equal the id given to suggestions; left empty, it names no datalist.
 */
export const field = (name: string, label: string, value = '', placeholder = '', list = '') => html`
  <label class="field"><span>${titled(label)}</span>
    <input name="${name}" value="${value}" placeholder="${say(placeholder)}" list="${list}" autocomplete="off">
  </label>`

export const suggestions = (id: string, names: string[]) =>
  html`<datalist id="${id}">${names.map(name => html`<option value="${name}"></option>`)}</datalist>`

/**
 * The name stands unquoted in the selector, so it has to be a plain identifier. Selects are
 * fetched this way too, despite the type.
 */
export const control = (name: string, root: ParentNode) => $<HTMLInputElement>(`[name=${name}]`, root)

/** What the fields hold, trimmed, by their names. */
export const valuesOf = (form: HTMLFormElement): Record<string, string> =>
  Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value).trim()]))

/** As everywhere, and the button shows that its work goes on. */
export function onPress(root: HTMLElement, actions: Record<string, (id: string) => unknown>): void {
  // Wraps an action so that its button is busy until the promise settles; an action that returns
  // no promise passes through await as well.
  const showing = (work: (id: string) => unknown) => async (id: string, button: HTMLButtonElement) => {
    button.ariaBusy = 'true'
    try {
      await work(id)
    } finally {
      // Runs after a throw too, so a failed action does not leave the button busy; the error still
      // goes on.
      button.ariaBusy = null
    }
  }
  watchPresses(root, Object.fromEntries(Object.entries(actions).map(([name, work]) => [name, showing(work)])))
}

export function onEnter(input: HTMLElement, work: () => unknown): void {
  // With an input method, Enter first of all chooses a word.
  input.addEventListener('keydown', event => (event.key === 'Enter' && !event.isComposing ? work() : undefined))
}

/** A form in its place within a pane, instead of the one that was there. */
export async function openForm(
  place: HTMLElement,
  fields: Markup,
  save: (values: Record<string, string>, close: () => void) => unknown,
  caption = '保存',
): Promise<void> {
  // A refusal leaves the form that is there untouched, and no new one is built.
  if (!(await window.mayDiscard(place))) return
  const form = elementOf<HTMLFormElement>(html`
    <form class="card tv-form"><div class="stack">${fields}
      <div class="row form-end">${button('cancel', '取消')}<button class="btn main">${caption}</button></div>
    </div></form>`)
  // Asks nothing itself; cancel asks first. save gets it as well and decides when to call it, so
  // the form can stay open after a failure.
  const close = () => form.remove()
  onPress(form, { cancel: async () => (await window.mayDiscard(form)) && close() })
  form.addEventListener('submit', event => {
    event.preventDefault()
    return save(valuesOf(form), close)
  })
  // The form has to be in the document before focus and scrolling can work.
  place.replaceChildren(form)
  $('input', form).focus()
  form.scrollIntoView({ block: 'nearest' })
}

export async function copy(text: string, done: string, refused = '复制失败'): Promise<void> {
  // As the second argument of then, complain answers a refused write alone, not an error thrown by
  // confirmDone.
  await navigator.clipboard.writeText(text).then(
    () => confirmDone(done),
    () => complain(refused),
  )
}
