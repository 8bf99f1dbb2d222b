/*
 * Two turns are asked for at once, and an immediate queued during the first must run before the
 * second begins.
 */
import { expect, test } from 'vitest'
import { ownTurn } from './turns'

test('between two turns there is room for others', async () => {
  const order: string[] = []
  const first = ownTurn().then(() => {
    order.push('first')
    setImmediate(() => order.push('other'))
  })
  await Promise.all([first, ownTurn().then(() => order.push('second'))])
  expect(order).toEqual(['first', 'other', 'second'])
})
