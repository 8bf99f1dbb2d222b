/*
 * Records what the page, a follower and the log receive in arrays, then checks their order.
 */
import { expect, test } from 'vitest'
import { createTaskEvents } from './task-events'

test('the page comes first, and a follower that fails keeps nobody from the event', () => {
  const seen: string[] = []
  const log: string[] = []
  const events = createTaskEvents(
    name => void seen.push(`page ${name}`),
    message => void log.push(message),
  )
  // Joins first, so that it throws before the other has its turn.
  events.follow('[teams] onTaskEvent', () => {
    throw new Error('队伍已解散')
  })
  events.follow('[remote] forward', ({ taskId }) => void seen.push(`remote ${taskId}`))
  events.emit('task', { taskId: 't' })
  // Followers get `task` only: no `remote a`, and no second failure in the log.
  events.emit('taskAnswer', { askId: 'ask', taskId: 'a' })
  expect(seen).toEqual(['page task', 'remote t', 'page taskAnswer'])
  expect(log).toEqual(['[teams] onTaskEvent failed: 队伍已解散'])
})
