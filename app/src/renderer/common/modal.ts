/**
 * The page's dialogs. One is in front. The one that it was opened from, or that it has come before, waits behind it as
 * it was left, and comes back when it closes. So nothing is lost when a menu or an event opens another.
 *
 * Whoever closes a dialog in which something was typed is asked first. Forms need nothing for that: `edits.ts` knows
 * what has been changed in a dialog since it was opened or saved.
 */
import { $ } from '../../drawing/dom'
import { elementOf, html, type Markup, sameMarkup } from '../../drawing/html'
import { isWriting } from './drafts'
import { hasEdits, watchEdits } from './edits'

interface ModalOptions {
  /** 720 px wide. */
  lg?: boolean
  /** 420 px wide. */
  sm?: boolean
  /** A press beside the dialog doesn't close it. */
  noClose?: boolean
  /** The dialog whose place it takes: the same one, drawn anew. */
  instead?: HTMLElement
  onMount?: (mask: HTMLElement) => void
  /** Another dialog has closed that was opened above this one, and may have changed what it shows. */
  onReturn?: () => unknown
  /** Asked when the user closes the dialog, after the question for unsaved changes. False keeps it open. */
  mayClose?: () => boolean | Promise<boolean>
}

interface OpenDialog extends Pick<ModalOptions, 'onReturn' | 'mayClose'> {
  mask: HTMLElement
  dialog: Markup
  /** What had the focus before. */
  opener: Element | null
}

const UNSAVED = '这里填写或修改的内容还没有保存，确定放弃？'
const UNSENT = '输入框里还有没发送的内容，确定放弃？'

/** The one in front is the first. */
let dialogs: OpenDialog[] = []

export const frontDialog = (): HTMLElement | undefined => dialogs[0]?.mask

export function openModal(dialog: Markup, options: ModalOptions = {}): HTMLElement {
  const { lg, sm, noClose, instead, onMount, onReturn, mayClose } = options
  const replaced = dialogs.find(({ mask }) => mask === instead) ?? sameInFront(dialog)
  const mask = elementOf(html`
    <div class="mask ${dialogs.length === 0 && 'first'}">
      <div class="dialog ${lg ? 'large' : sm ? 'small' : ''}" role="dialog" aria-modal="true"
        aria-labelledby="dialog-title" tabindex="-1">${dialog}</div>
    </div>`)
  if (!noClose) {
    mask.addEventListener('mousedown', event => {
      if (event.target === mask) void leaveModal()
    })
  }
  __i18n.fillKeyedTexts(mask)
  watchEdits(mask)
  const opened = { mask, dialog, onReturn, mayClose, opener: replaced ? replaced.opener : document.activeElement }
  if (replaced) {
    dialogs = dialogs.map(other => (other === replaced ? opened : other))
    replaced.mask.replaceWith(mask)
  } else {
    dialogs.unshift(opened)
    // What refers to an id finds the first, which is the one in front.
    $('#modal-root').prepend(mask)
  }
  keepFocusInFront()
  onMount?.(mask)
  if (mask === frontDialog() && !mask.contains(document.activeElement)) $('.dialog', mask).focus()
  return mask
}

/** Many people press everything twice, and the second press may come before what the first one opens. */
const sameInFront = (dialog: Markup): OpenDialog | undefined =>
  dialogs.slice(0, 1).find(open => sameMarkup(open.dialog, dialog) && !hasEdits(open.mask) && !isAtWork(open.mask))

const isAtWork = (mask: HTMLElement): boolean => mask.querySelector('[aria-busy=true]') !== null

/** Closes a dialog, without a question: the one in front, or the given one if it is still there. */
export function closeModal(mask = frontDialog()): void {
  const closed = dialogs.find(dialog => dialog.mask === mask)
  if (!closed) return
  const wasInFront = closed === dialogs[0]
  dialogs = dialogs.filter(dialog => dialog !== closed)
  closed.mask.remove()
  keepFocusInFront()
  if (!wasInFront) return
  if (closed.opener instanceof HTMLElement) closed.opener.focus()
  const next = dialogs[0]
  if (next && !next.mask.contains(document.activeElement)) $('.dialog', next.mask).focus()
  next?.onReturn?.()
}

/** Clears the way to what lies below the dialogs. Those in which something was typed stay, or may be under way. */
export function closeDialogs(): void {
  // The one in front goes last, or each of the others would come back for a moment.
  for (const { mask, mayClose } of dialogs.toReversed()) if (!hasEdits(mask) && !mayClose) closeModal(mask)
}

/** The question before the page is left. None where nothing would be lost. */
const questionBeforeLeaving = (): string =>
  dialogs.some(({ mask }) => hasEdits(mask)) ? UNSAVED : isWriting() ? UNSENT : ''

/** Asks in the browser's own words, because no others can be shown while the page is closed or loaded anew. */
export function watchLeaving(): void {
  addEventListener('beforeunload', event => {
    if (questionBeforeLeaving()) event.preventDefault()
  })
}

/** Asks before the application ends. */
export async function mayLeavePage(): Promise<boolean> {
  const question = questionBeforeLeaving()
  return !question || confirmBox(question, '放弃')
}

/** Asks where something unsaved was typed: in a dialog that closes, or in a form that is filled with something else. */
export async function mayDiscard(part: Element): Promise<boolean> {
  return !hasEdits(part) || confirmBox(UNSAVED, '放弃')
}

/** The user closes the dialog in front. */
async function leaveModal(): Promise<void> {
  const left = dialogs[0]
  if (!left) return
  if (!(await mayDiscard(left.mask))) return
  if (left.mayClose && !(await left.mayClose())) return
  closeModal(left.mask)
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

/** The keyboard reaches the foremost of page, dialogs and question alone. */
function keepFocusInFront(): void {
  const asking = $('.mask.above') !== null
  $('#modal-root').inert = asking
  $('#page').inert = asking || dialogs.length > 0
  for (const [index, { mask }] of dialogs.entries()) mask.inert = index > 0
}

/** Whatever is marked `data-close` closes the dialog in front. */
export function watchCloseButtons(): void {
  document.addEventListener('click', event => {
    if (event.target instanceof Element && event.target.closest('[data-close]')) void leaveModal()
  })
}

/** Asks before something that can't be undone. Enter agrees, Escape doesn't. */
export const confirmBox = async (question: string | Markup, agree = '确定'): Promise<boolean> =>
  (await choiceBox(question, [agree])) === agree

let questions: Markup[] = []

/**
 * Asks above the open dialog. Enter means the last answer; Escape means none, and so does the button before them. A
 * question that stands there already isn't asked again.
 */
export async function choiceBox(given: string | Markup, answers: readonly string[]): Promise<string | undefined> {
  const question = html`${given}`
  if (questions.some(other => sameMarkup(other, question))) return undefined
  questions.push(question)
  const focused = document.activeElement
  const mask = elementOf(html`
    <div class="mask above first">
      <div class="dialog small" role="alertdialog" aria-modal="true" aria-labelledby="question">
        <div class="dialog-body"><div class="question" id="question">${question}</div></div>
        <footer class="dialog-foot">
          <button type="button" class="btn">取消</button>
          ${answers.map((text, index) => html`<button type="button" class="btn ${index === answers.length - 1 && 'main'}" data-answer="${index}">${text}</button>`)}
        </footer>
      </div>
    </div>`)
  return new Promise(resolve => {
    const answer = (chosen?: string) => {
      questions = questions.filter(other => other !== question)
      mask.remove()
      keepFocusInFront()
      if (focused instanceof HTMLElement) focused.focus()
      resolve(chosen === undefined ? undefined : answers[Number(chosen)])
    }
    mask.addEventListener('click', event => {
      if (event.target instanceof HTMLElement && event.target.matches('.btn')) answer(event.target.dataset.answer)
    })
    // A press beside the buttons would take the keyboard away from them.
    mask.addEventListener('mousedown', event => event.preventDefault())
    mask.addEventListener('keydown', event => {
      if (event.key === 'Escape') answer()
    })
    document.body.append(mask)
    keepFocusInFront()
    $('.main', mask).focus()
  })
}
