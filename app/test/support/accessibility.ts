/** What stands in the way of people who listen to the window, or go through it by keyboard. */
import type { CDPSession, Page } from 'playwright-core'

interface Heard {
  nodeId: string
  parentId?: string
  ignored: boolean
  role?: { value: string }
  name?: { value: string }
}

const CONTROLS = new Set('button textbox searchbox combobox listbox checkbox radio switch spinbutton tab'.split(' '))

const sessions = new WeakMap<Page, Promise<CDPSession>>()

/**
 * As the browser tells it to screen readers: controls without a name, and those that nobody can tell apart because they
 * have the same name and stand in the same group.
 */
export async function unclearControls(page: Page): Promise<string[]> {
  if (!sessions.has(page)) sessions.set(page, page.context().newCDPSession(page))
  const session = await sessions.get(page)!
  const { nodes } = (await session.send('Accessibility.getFullAXTree')) as { nodes: Heard[] }
  const byId = new Map(nodes.map(node => [node.nodeId, node]))
  const placeOf = (node: Heard | undefined): string => {
    if (!node) return ''
    const { ignored, role, name } = node
    const names =
      !ignored && name?.value && !['StaticText', 'RootWebArea'].includes(role!.value) ? ` › ${name.value}` : ''
    return placeOf(byId.get(node.parentId!)) + names
  }
  const heard = nodes
    .filter(({ ignored, role }) => !ignored && CONTROLS.has(role!.value))
    .map(node => ({
      node,
      sound: `${node.role!.value}${placeOf(byId.get(node.parentId!))} › ${node.name?.value.trim()}`,
    }))
  const counts = Map.groupBy(heard, ({ sound }) => sound)
  return [
    ...heard.filter(({ node }) => !node.name?.value.trim()).map(({ sound }) => `no name: ${sound}`),
    ...[...counts].flatMap(([sound, { length }]) => (length > 1 ? `${length} alike: ${sound}` : [])),
  ]
}

/**
 * Where Tab leads back or up. The page must be high enough that nothing in it scrolls; a canvas always does, and has an
 * order of its own.
 */
export const jumpsOfTab = (page: Page, within = '#modal-root > .mask:not([inert])'): Promise<string[]> =>
  page.evaluate(selector => {
    const fields = 'a[href], button, input, select, textarea, summary, [tabindex]'
    const reached = [...document.querySelectorAll<HTMLElement>(selector)]
      .flatMap(part => [...part.querySelectorAll<HTMLElement>(fields)])
      .filter(
        element => element.tabIndex >= 0 && !element.matches(':disabled, .flow-main *') && element.checkVisibility(),
      )
    const called = (element: HTMLElement) =>
      `${element.tagName} ${element.textContent || element.title || element.getAttribute('name')}`.slice(0, 60)
    return reached.flatMap((element, index) => {
      if (element.tabIndex > 0) return `tabindex: ${called(element)}`
      const before = reached[index - 1]
      if (!before || before.contains(element)) return []
      const [from, to] = [before, element].map(each => each.getBoundingClientRect()) as [DOMRect, DOMRect]
      const isAbove = to.bottom <= from.top
      const isLeft = to.right <= from.left && to.top < from.bottom && to.bottom > from.top
      return isAbove || isLeft ? `${called(before)} → ${called(element)}` : []
    })
  }, within)

/** The same of the presses themselves, from a field to the end of what it stands in: styles can change the order too. */
export async function jumpsOfPresses(page: Page, field: string, within: string): Promise<string[]> {
  const focused = () =>
    page.evaluate(selector => {
      const element = document.activeElement!
      const { left, right, top, bottom } = element.getBoundingClientRect()
      const isWithin = element.closest(selector) !== null
      return { name: element.id || element.textContent, left, right, top, bottom, isWithin }
    }, within)
  await page.locator(field).focus()
  const jumps: string[] = []
  for (let from = await focused(); ; ) {
    await page.keyboard.press('Tab')
    const to = await focused()
    if (!to.isWithin) return jumps
    const isLeft = to.right <= from.left && to.top < from.bottom && to.bottom > from.top
    if (to.bottom <= from.top || isLeft) jumps.push(`${from.name} → ${to.name}`)
    from = to
  }
}

/** What is said from now on to those who listen, as it comes. */
export const listen = (page: Page) =>
  page.evaluateHandle(() => {
    const heard: string[] = []
    const listener = new MutationObserver(changes => {
      for (const { addedNodes } of changes) heard.push(...[...addedNodes].map(words => words.textContent!.trim()))
    })
    listener.observe(document.querySelector('#spoken')!, { childList: true })
    return heard
  })
