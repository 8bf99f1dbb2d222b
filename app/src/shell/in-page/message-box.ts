/*
 * Draws a modal box from a MessageBox, waits for a button or for the dialog's cancel event, and
 * takes the box out of the shadow root again. The buttons may stand in another order than the
 * caller gave them, so a place on the screen is turned back into the caller's index before the
 * promise resolves.
 */
import { $$ } from '../../drawing/dom'
import { elementOf, html } from '../../drawing/html'
import type { MessageBox } from '../contract'
import type { ShellWindow } from './shell-window'

const SIGNS: Record<MessageBox['kind'], string> = { info: 'i', warning: '!', error: '×' }

/** Answers the index of the chosen button. */
export function askQuestion({ root }: Pick<ShellWindow, 'root'>, box: MessageBox): Promise<number> {
  const { kind, title, message, detail, buttons, defaultButton = 0, cancelButton = buttons.length - 1 } = box
  // The main button is the last one, as in every dialog.
  const order = [...buttons.keys()].sort(
    (one, other) => Number(one === defaultButton) - Number(other === defaultButton),
  )
  const dialog = elementOf<HTMLDialogElement>(html`
    <dialog class="message" aria-label="${title}">
      <header>${title}</header>
      <section>
        <span class="sign ${kind}" aria-hidden="true">${SIGNS[kind]}</span>
        <div>
          <p class="message-text">${message}</p>
          ${detail && html`<p class="detail">${detail}</p>`}
        </div>
      </section>
      <footer>
        ${order.map(index => html`<button class="${index === defaultButton && 'main'}">${buttons[index]}</button>`)}
      </footer>
    </dialog>`)
  root.append(dialog)
  // showModal throws for a dialog that isn't in the document, so the append comes first.
  dialog.showModal()
  const choices = $$('footer button', dialog)
  choices.at(-1)?.focus()
  return new Promise(resolve => {
    const close = (answer: number) => {
      // Gives the keyboard back to where it was.
      dialog.close()
      dialog.remove()
      resolve(answer)
    }
    // Of three buttons with defaultButton 0 the order is 1, 2, 0, so a click on the last one
    // answers 0.
    for (const [place, button] of choices.entries()) button.addEventListener('click', () => close(order[place]!))
    dialog.addEventListener('cancel', () => close(cancelButton))
  })
}
