/** Many tasks may begin or end in one moment. Each that asks for a turn of the event loop has it alone. */
import { setImmediate as nextTurn } from 'node:timers/promises'

let last = Promise.resolve()

export function ownTurn(): Promise<void> {
  last = last.then(() => nextTurn())
  return last
}
