/** The side panel is as wide as the user drags it, until the chat is opened again. */
import { $ } from '../../common'

const NARROWEST_SIDE = 180
/**
 * In pixels, like the side's limit, and the stronger of the two: in a body 450 wide the side gets
 * 450 - 320 = 130, although that is below 180.
 */
const NARROWEST_CHAT = 320

export function watchSplitter(chat: HTMLElement): void {
  const [splitter, body, side] = [$('.group-splitter', chat), $('.group-body', chat), $('.group-side', chat)]
  let press: { x: number; width: number } | undefined
  splitter.addEventListener('pointerdown', ({ clientX, pointerId }) => {
    press = { x: clientX, width: side.offsetWidth }
    splitter.setPointerCapture(pointerId)
    chat.classList.add('resizing')
  })
  splitter.addEventListener('pointermove', ({ clientX }) => {
    if (!press) return
    // The side lies to the right, so a drag to the left widens it: pressed at 900 with a width of
    // 300 and now at 850, it wants 350.
    const wanted = Math.max(NARROWEST_SIDE, press.width + press.x - clientX)
    side.style.width = `${Math.min(body.offsetWidth - NARROWEST_CHAT, wanted)}px`
  })
  splitter.addEventListener('lostpointercapture', () => {
    press = undefined
    chat.classList.remove('resizing')
  })
}
