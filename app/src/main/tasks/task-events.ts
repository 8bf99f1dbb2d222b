/**
 * Task events reach the page first, then the services that follow tasks. Those are built after the task runner and join
 * here; none of them can keep the next, or the task, from going on.
 */
import type { TaskEvent } from '../../shared/tasks'
import type { Emit, Log } from '../../system/common'
import { errorText } from '../../system/util'

interface TaskEvents {
  emit: Emit
  /** The label opens the line that the log gets when the follower fails. */
  follow(label: string, follower: (event: TaskEvent) => void): void
}

export function createTaskEvents(push: Emit, log: Log): TaskEvents {
  const followers: [label: string, follower: (event: TaskEvent) => void][] = []
  return {
    emit(event, payload) {
      push(event, payload)
      if (event !== 'task') return
      for (const [label, follower] of followers) {
        try {
          follower(payload as TaskEvent)
        } catch (error) {
          log(`${label} failed: ${errorText(error)}`)
        }
      }
    },
    follow: (label, follower) => void followers.push([label, follower]),
  }
}
