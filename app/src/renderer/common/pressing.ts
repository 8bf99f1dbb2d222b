import { pressed } from '../../drawing/dom'

/** Told the `data-id` around the control that was pressed. */
export type Actions<Control extends HTMLElement = HTMLButtonElement> = Partial<
  Record<string, (id: string, control: Control) => unknown>
>

/** Gives each `data-do` below the root its work. */
export function onPress<Control extends HTMLElement = HTMLButtonElement>(
  root: HTMLElement,
  actions: Actions<Control>,
): void {
  root.addEventListener('click', event => {
    const { action = '', id = '' } = pressed(event)
    return actions[action]?.(id, event.target as Control)
  })
}
