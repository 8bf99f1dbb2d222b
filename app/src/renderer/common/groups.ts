/**
 * Rows of a list, for those who hear them: without a name around them the buttons say "edit, delete, edit, delete".
 * Each stands in the tag of the element around the buttons: <div class="card" ${actsOn(id, name)}>
 */
import { html, type Markup } from '../../drawing/html'

export const namedGroup = (name: string): Markup => html`role="group" aria-label="${name}"`

/** With the id by which `pressed` finds what a press means. */
export const actsOn = (id: string | number, name: string): Markup => html`data-id="${id}" ${namedGroup(name)}`
