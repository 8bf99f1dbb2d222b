/**
 * Who works when. An assignment starts as soon as those that it builds on have succeeded and a place is free. Two of one
 * member run in the plan's order, unless the first builds on the second.
 */
import type { TeamAssignment } from '../round'

type Scheduled = Pick<TeamAssignment, 'memberId' | 'dependsOn' | 'status'>

interface Schedule<Assignment extends Scheduled> {
  assignments: readonly Assignment[]
  maxParallel: number
  /** Without it nobody waits for another member, and nobody is skipped. */
  byDependencies: boolean
  isStopped(): boolean
  /** Leaves the outcome in the assignment's status. Never fails. */
  run(assignment: Assignment): Promise<void>
  /** Of those that are over, the ones that are to work again. Asked before anybody starts, so it may take its time. */
  reopen(over: readonly Assignment[]): Promise<readonly Assignment[]>
  /** What it builds on has not succeeded. */
  skip(assignment: Assignment): void
  /** Those that are left wait for each other, or for somebody who has no assignment. From now on they don't. */
  onDeadlock(): void
}

/** A member stands for its assignments earlier in the plan, or for all of them where none is earlier. */
export function predecessorsOf<Assignment extends Scheduled>(
  assignments: readonly Assignment[],
  assignment: Assignment,
): Assignment[][] {
  const earlier = assignments.slice(0, assignments.indexOf(assignment))
  return assignment.dependsOn.map(memberId => {
    const isMeant = (other: Assignment) => other.memberId === memberId && other !== assignment
    return (earlier.some(isMeant) ? earlier : assignments).filter(isMeant)
  })
}

/** Ends when all have ended; after a stop, when those have that were running. */
export async function runAssignmentsScheduled<Assignment extends Scheduled>(
  schedule: Schedule<Assignment>,
): Promise<void> {
  const { assignments, byDependencies } = schedule
  const limit = Math.max(1, Math.floor(schedule.maxParallel) || 1)
  const waiting = new Set(assignments.filter(({ status }) => status !== 'done'))
  const running = new Map<Assignment, Promise<unknown>>()

  const isOpen = (assignment: Assignment) => waiting.has(assignment) || running.has(assignment)
  const hasSucceeded = (assignment: Assignment) => !isOpen(assignment) && assignment.status === 'done'
  const needsOf = (assignment: Assignment) => (byDependencies ? predecessorsOf(assignments, assignment) : [])
  const isDoomed = (assignment: Assignment) =>
    needsOf(assignment)
      .flat()
      .some(other => !isOpen(other) && other.status !== 'done')
  const isNext = (assignment: Assignment) =>
    assignments.find(
      other => other.memberId === assignment.memberId && isOpen(other) && !needsOf(other).flat().includes(assignment),
    ) === assignment
  const isReady = (assignment: Assignment) =>
    isNext(assignment) && needsOf(assignment).every(others => others.length > 0 && others.every(hasSucceeded))

  while (!schedule.isStopped()) {
    for (const again of await schedule.reopen(assignments.filter(each => !isOpen(each)))) waiting.add(again)
    if (schedule.isStopped() || waiting.size + running.size === 0) break
    const doomed = [...waiting].find(isDoomed)
    const next = running.size < limit ? [...waiting].find(isReady) : undefined
    if (doomed) {
      waiting.delete(doomed)
      schedule.skip(doomed)
    } else if (next) {
      waiting.delete(next)
      running.set(
        next,
        schedule.run(next).then(() => running.delete(next)),
      )
    } else if (running.size > 0) await Promise.race(running.values())
    else {
      for (const assignment of waiting) assignment.dependsOn = []
      schedule.onDeadlock()
    }
  }
  await Promise.all(running.values())
}
