/*
 * Checks in which order the scheduler starts, ends and skips work, with plans written as short
 * strings. Each plan becomes a list of assignments, and the callbacks given to the scheduler note
 * what happens instead of doing any work. The notes, joined by spaces, are compared with the
 * expected text, so both the order and the overlap of runs are tested.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { TeamAssignment } from '../round'
import { runAssignmentsScheduled } from './scheduler'

/** "C<AB" is member C, who depends on A and B. With "!" it fails, with "=" it is done already, with "." it stops the round. */
async function story(plan: string, maxParallel: number, byDependencies = true): Promise<string> {
  const told: string[] = []
  // Each letter after "<" is one member: "C<AB" gives memberId "C", dependsOn ["A", "B"] and the
  // status pending.
  const assignments = plan.split(' ').map(text => ({
    text,
    memberId: text[0]!,
    dependsOn: [...(/<(\w+)/.exec(text)?.[1] ?? '')],
    status: (text.includes('=') ? 'done' : 'pending') as TeamAssignment['status'],
  }))
  let isStopped = false
  await runAssignmentsScheduled({
    assignments,
    maxParallel,
    byDependencies,
    isStopped: () => isStopped,
    async run(assignment) {
      told.push(`+${assignment.memberId}`)
      // Without this pause a run would note its start and end in one go, and "+A +B -A -B" could
      // never appear.
      await nextTurn()
      told.push(`-${assignment.memberId}`)
      assignment.status = assignment.text.includes('!') ? 'failed' : 'done'
      isStopped ||= assignment.text.includes('.')
    },
    reopen: async () => [],
    skip(assignment) {
      assignment.status = 'skipped'
      told.push(`skip${assignment.memberId}`)
    },
    onDeadlock: () => told.push('deadlock'),
  })
  return told.join(' ')
}

// In 'C<B B<A A! D' the failed A dooms B, and the skipped B then dooms C. Both skips come before
// "+D", since the scheduler looks for the doomed before it starts the next.
test.each([
  ['one at a time', 'A B', 1, '+A -A +B -B'],
  ['the third takes the first free place', 'A B C', 2, '+A +B -A +C -B -C'],
  ['a dependant waits for all, wherever it stands', 'C<AB A B', 4, '+A +B -A -B +C -C'],
  ['a failure passes along the chain, and the rest run', 'C<B B<A A! D', 1, '+A -A skipB skipC +D -D'],
  ['a cycle', 'A<B B<A C', 2, '+C -C deadlock +A +B -A -B'],
  ['somebody without an assignment, and oneself', 'A<X B<B', 2, 'deadlock +A +B -A -B'],
  ['what is done is not begun', 'A= B<A', 2, '+B -B'],
  ['two of one member run in order, also after a failure', 'A! A B', 4, '+A +B -A +A -B -A'],
  ['what builds on later work of the same member waits for that', 'A<A A!', 2, '+A -A skipA'],
  ['writer, reviewer, writer again is no cycle', 'A B<A A<B', 4, '+A -A +B -B +A -A'],
  ['after a stop the running end and nobody starts', 'A. B C', 2, '+A +B -A -B'],
])('%s', async (_what, plan, maxParallel, expected) => {
  expect(await story(plan, maxParallel)).toBe(expected)
})

// B starts beside A although it names A, and C takes the place that the failed A leaves.
test('without dependencies nobody waits and nobody is skipped', async () => {
  expect(await story('A! B<A C<C', 2, false)).toBe('+A +B -A +C -B -C')
})
