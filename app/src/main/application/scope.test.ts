/*
 * Plays a guest with agents, tasks and teams who signs in as one account and then changes to
 * another, and compares what the services list after each change of scope.
 */
import { expect, test, vi } from 'vitest'
import { teamAtWork } from '../../../test/support/team-round'
import { changeScope } from './scope'

test('who signs in takes the guest’s agents, tasks and teams along, though one merge fails; the next gets none', async () => {
  const team = await teamAtWork()
  await team.run('写标书', { skipPreReview: true })
  const services = team.services()
  const counts = () => [services.agents.list().length, services.run.listTasks().length, services.teams.list().length]
  const [before, chat] = [counts(), team.chat()]
  const logged: string[] = []
  // Skills merge first, so this failure would stop agents, tasks and teams if the loop gave up.
  vi.spyOn(services.skills, 'mergeFromGuest').mockImplementationOnce(() => {
    throw new Error('disk full')
  })
  changeScope(services, 'first', line => logged.push(line))
  expect([counts(), team.chat(), logged]).toEqual([before, chat, ['[main] mergeFromGuest(skills) failed: disk full']])
  changeScope(services, 'second', line => logged.push(line))
  expect(counts()).toEqual([0, 0, 0])
  changeScope(services, 'first', line => logged.push(line))
  expect(counts()).toEqual(before)
})
