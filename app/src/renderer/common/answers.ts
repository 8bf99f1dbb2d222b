import type { IpcResult } from '../../shared/ipc-result'

export type Answer<Value> = { ok: true; value: Value } | { ok: false; message: string }

/** Has words for every failure, also for a request that couldn't be sent. */
export const answerOf = <Value>(request: Promise<IpcResult<Value>>, failed: string): Promise<Answer<Value>> =>
  request.then(
    answer => (answer.ok ? answer : { ok: false, message: answer.error.message || failed }),
    error => ({ ok: false, message: `${failed}：${error?.message ?? error}` }),
  )
