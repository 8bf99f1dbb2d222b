import type { IpcResult } from '../../src/shared/ipc-result'

/** The value of a request that must have succeeded. */
export function answered<T>(answer: IpcResult<T>): T {
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.value
}
