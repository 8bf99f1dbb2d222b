/** Where the user writes into a group's chat. */
import { $, html, keepDraft, type Markup, noteSent, say, toast, wasJustSent, whileBusy } from '../../common'

export const composerHtml = (
  placeholder: string,
  { above, tools }: { above?: Markup; tools?: Markup } = {},
): Markup => html`
  <div class="group-composer">
    ${above}
    <div class="ask-box">
      <textarea class="group-input" rows="1" placeholder="${say(placeholder)}"></textarea>
      <div class="row">${tools}<button type="button" class="btn main push group-send">${__i18n.t('send')}</button></div>
    </div>
  </div>`

interface Sending {
  /** To whom it is written. */
  group: string
  /** Said when there is nothing to send. */
  whenEmpty: string
  /** Answers whether the text was taken. */
  send(text: string): Promise<boolean>
}

/** Sends one text at a time. Answers a function that sends another text than that in the box, which stays there. */
export function watchComposer(chat: HTMLElement, { group, whenEmpty, send }: Sending): (text: string) => void {
  const input = $<HTMLTextAreaElement>('.group-input', chat)
  const button = $<HTMLButtonElement>('.group-send', chat)
  const write = keepDraft(input, group)
  button.addEventListener('click', async () => {
    const typed = input.value
    if (!typed.trim()) return wasJustSent() ? undefined : toast(whenEmpty, 'warn')
    noteSent()
    const isTaken = await whileBusy(button, () => send(typed.trim()))
    // The answer may take minutes, in which the user has written on.
    if (isTaken && input.value.startsWith(typed)) write(input.value.slice(typed.length))
  })
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
    event.preventDefault()
    button.click()
  })
  return text => {
    if (!button.disabled) void whileBusy(button, () => send(text))
  }
}
