import { $$, type Markup, setMarkup } from '../common'

const CONTROLS = 'button, input, select, textarea'

/** Draws the element anew. Who stood in it with the keyboard stands at the same place afterwards. */
export function redraw(element: HTMLElement, markup: Markup): void {
  const place = $$<Element>(CONTROLS, element).indexOf(document.activeElement ?? document.body)
  setMarkup(element, markup)
  __i18n.fillKeyedTexts(element)
  $$(CONTROLS, element)[place]?.focus()
}
