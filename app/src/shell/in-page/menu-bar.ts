/** The application's menu bar, at the top of the window. It works with the mouse and from the keyboard. */
import { $$ } from '../../drawing/dom'
import { elementOf, html, setMarkup } from '../../drawing/html'
import type { MenuView } from '../overlay-protocol'
import type { ShellWindow } from './shell-window'

/** The page keeps clear of the bar, and can place things below it by this name. */
const PAGE_STYLES = `
  :root { --menu-bar-height: 30px; }
  body { height: calc(100% - var(--menu-bar-height)) !important; margin-top: var(--menu-bar-height) !important; }`

export function createMenuBar({ root, translate, requests }: ShellWindow): { show(menus: MenuView[]): void } {
  const bar = elementOf(html`<nav class="menu-bar" role="menubar" hidden></nav>`)
  root.append(bar)
  let menus: MenuView[] = []
  let opened = -1
  /** Where the user was before the keys went to the menu. */
  let before: HTMLElement | null = null

  const titles = () => $$('.menu-title', bar)
  const itemsOf = (menu: number) => $$(`.menu-item[data-menu="${menu}"]`, bar)

  function open(index: number): void {
    opened = index
    for (const [position, title] of titles().entries()) {
      title.setAttribute('aria-expanded', String(position === index))
      title.nextElementSibling?.toggleAttribute('hidden', position !== index)
    }
  }

  function close(): void {
    open(-1)
    before?.focus()
    before = null
  }

  function choose(item: HTMLElement): void {
    // The page's field has the focus again before the menu does something to it.
    close()
    void requests.runMenuItem(Number(item.dataset.menu), Number(item.dataset.item))
  }

  function focus(element: HTMLElement | undefined): void {
    if (!root.activeElement) before = document.activeElement as HTMLElement | null
    element?.focus()
  }

  function openByKey(index: number): void {
    open(index)
    focus(itemsOf(index)[0])
  }

  function onKey(event: KeyboardEvent): void {
    const focused = root.activeElement as HTMLElement | null
    const isOpen = opened >= 0
    if (!isOpen && !titles().includes(focused!)) return
    const current = isOpen ? opened : titles().indexOf(focused!)
    const sideways = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const upDown = { ArrowUp: -1, ArrowDown: 1 }[event.key]
    const presses = event.key === 'Enter' || event.key === ' '
    if (event.key === 'Escape') close()
    else if (sideways) {
      const next = neighbour(titles(), titles()[current], sideways)
      if (isOpen) openByKey(titles().indexOf(next!))
      else focus(next)
    } else if (upDown && isOpen) focus(neighbour(itemsOf(opened), focused, upDown))
    else if (presses && focused?.matches('.menu-item')) choose(focused)
    else if (presses || upDown) openByKey(current)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  // Heard before the page, which still has the focus when the mouse opened the menu.
  addEventListener('keydown', onKey, true)
  // Pressing the menu leaves the focus, and what is selected, in the page.
  bar.addEventListener('mousedown', event => {
    event.preventDefault()
    const index = titles().indexOf((event.target as HTMLElement).closest('.menu-title') as HTMLElement)
    if (index >= 0) open(index === opened ? -1 : index)
  })
  bar.addEventListener('mouseover', event => {
    const index = titles().indexOf((event.target as HTMLElement).closest('.menu-title') as HTMLElement)
    if (opened >= 0 && index >= 0) open(index)
  })
  bar.addEventListener('mouseup', event => {
    const item = (event.target as HTMLElement).closest<HTMLElement>('.menu-item')
    if (item) choose(item)
  })
  addEventListener('mousedown', event => {
    if (opened >= 0 && !event.composedPath().includes(bar)) open(-1)
  })
  addEventListener('blur', () => open(-1))
  addEventListener('keydown', event => {
    if (event.key !== 'F10' || event.shiftKey || bar.hidden) return
    event.preventDefault()
    focus(titles()[0])
  })

  return {
    show(next) {
      menus = next
      bar.hidden = menus.length === 0
      setMarkup(bar, html`${menus.map((menu, index) => menuMarkup(menu, index, translate))}`)
      const sheet = new CSSStyleSheet()
      sheet.replaceSync(menus.length > 0 ? PAGE_STYLES : '')
      document.adoptedStyleSheets = [sheet]
    },
  }
}

/** The next one in either direction, round the end. */
function neighbour(
  elements: HTMLElement[],
  element: HTMLElement | null | undefined,
  by: number,
): HTMLElement | undefined {
  const position = elements.indexOf(element!)
  return elements.at(position < 0 && by < 0 ? -1 : (position + by) % elements.length)
}

const menuMarkup = ({ label, items }: MenuView, menu: number, translate: ShellWindow['translate']) =>
  items
    ? html`
      <div class="menu">
        <button class="menu-title" role="menuitem" aria-haspopup="menu" aria-expanded="false" tabindex="-1">${label}</button>
        <div class="menu-items" role="menu" hidden>${items.map((item, index) =>
          item === 'separator'
            ? html`<hr>`
            : html`
              <button class="menu-item" role="menuitem" tabindex="-1" data-menu="${menu}" data-item="${index}">
                <span>${translate(item.label)}</span><kbd>${item.shortcut}</kbd>
              </button>`,
        )}</div>
      </div>`
    : html`<span class="menu-label">${label}</span>`
