/**
 * The page's one dialog. Opening another discards the one that is open, so code that waits for an answer keeps the
 * element that `openModal` gave it, and closes or changes that one alone.
 */
import { $ } from '../../drawing/dom'
import { elementOf, html, type Markup } from '../../drawing/html'

interface ModalOptions {
  /** 720 px wide. */
  lg?: boolean
  /** 420 px wide. */
  sm?: boolean
  /** A press beside the dialog doesn't close it. */
  noClose?: boolean
  onMount?: (mask: HTMLElement) => void
}

/** What had the focus before the first dialog opened. */
let opener: Element | null = null

export function openModal(dialog: Markup, { lg, sm, noClose, onMount }: ModalOptions = {}): HTMLElement {
  const root = $('#modal-root')
  const first = !root.hasChildNodes()
  if (first) opener = document.activeElement
  const mask = elementOf(html`
    <div class="mask ${first && 'first'}">
      <div class="dialog ${lg ? 'large' : sm ? 'small' : ''}" role="dialog" aria-modal="true"
        aria-labelledby="dialog-title" tabindex="-1">${dialog}</div>
    </div>`)
  if (!noClose) {
    mask.addEventListener('mousedown', event => {
      if (event.target === mask) closeModal(mask)
    })
  }
  __i18n.fillKeyedTexts(mask)
  root.replaceChildren(mask)
  keepFocusInFront()
  onMount?.(mask)
  if (!mask.contains(document.activeElement)) $('.dialog', mask).focus()
  return mask
}

/** Shows a dialog again that another one has replaced, as it was left. */
export function showAgain(mask: HTMLElement): void {
  $('#modal-root').replaceChildren(mask)
  keepFocusInFront()
  $('.dialog', mask).focus()
}

/** Closes the open dialog. Given the mask of one, it leaves a dialog that has replaced it alone. */
export function closeModal(mask?: HTMLElement): void {
  const root = $('#modal-root')
  if (mask ? !root.contains(mask) : !root.hasChildNodes()) return
  root.replaceChildren()
  keepFocusInFront()
  if (opener instanceof HTMLElement) opener.focus()
  opener = null
}

export function modalShell(
  title: string | Markup,
  body: Markup,
  foot?: Markup,
  { noClose }: { noClose?: boolean } = {},
): Markup {
  return html`
    <header class="dialog-head">
      <h2 id="dialog-title">${title}</h2>
      ${!noClose && html`<button type="button" class="btn-icon" data-close data-i18n-title="dialog.close">✕</button>`}
    </header>
    <div class="dialog-body">${body}</div>
    ${foot && html`<footer class="dialog-foot">${foot}</footer>`}`
}

/** The keyboard reaches the foremost of page, dialog and question alone. */
function keepFocusInFront(): void {
  const asking = $('.mask.above') !== null
  $('#modal-root').inert = asking
  $('#page').inert = asking || $('#modal-root').hasChildNodes()
}

/** Whatever is marked `data-close` closes the open dialog. */
export function watchCloseButtons(): void {
  document.addEventListener('click', event => {
    if (event.target instanceof Element && event.target.closest('[data-close]')) closeModal()
  })
}

/** Asks before something that can't be undone, above the open dialog. Enter agrees, Escape doesn't. */
export function confirmBox(question: string | Markup, agree = '确定'): Promise<boolean> {
  const focused = document.activeElement
  const mask = elementOf(html`
    <div class="mask above first">
      <div class="dialog small" role="alertdialog" aria-modal="true" aria-labelledby="question">
        <div class="dialog-body question" id="question">${question}</div>
        <footer class="dialog-foot">
          <button type="button" class="btn">取消</button>
          <button type="button" class="btn main">${agree}</button>
        </footer>
      </div>
    </div>`)
  return new Promise(resolve => {
    const answer = (agreed: boolean) => {
      mask.remove()
      keepFocusInFront()
      if (focused instanceof HTMLElement) focused.focus()
      resolve(agreed)
    }
    mask.addEventListener('click', event => {
      if (event.target instanceof Element && event.target.matches('.btn')) answer(event.target.matches('.main'))
    })
    // A press beside the buttons would take the keyboard away from them.
    mask.addEventListener('mousedown', event => event.preventDefault())
    mask.addEventListener('keydown', event => {
      if (event.key === 'Escape') answer(false)
    })
    document.body.append(mask)
    keepFocusInFront()
    $('.main', mask).focus()
  })
}
