/** When no answer comes, what was asked for may have been done all the same. */

const CHANGES_NOTHING = ['GET', 'HEAD', 'OPTIONS']

/** What a gateway says that has lost the answer of the service behind it. */
const LOST_BEHIND = [502, 504]

const WARNING = '。请求已经发出，对方可能已经执行了这次操作：请先查询核实结果，确认没有执行再重试，不要直接重复提交'

export const changesSomething = (method: string): boolean => !CHANGES_NOTHING.includes(method.toUpperCase())

/** What a failed call answers. */
interface LostAnswer {
  error: string
  /** The operation may have been carried out all the same. */
  mayBeDone?: true
}

export const afterSending = (method: string, reason: string): LostAnswer =>
  changesSomething(method) ? { error: reason + WARNING, mayBeDone: true } : { error: reason }

export const isLostBehind = (status: number): boolean => LOST_BEHIND.includes(status)

/** The other side has said itself that it hasn't taken the request. */
export class NotTakenError extends Error {}

const NEVER_SENT = /ECONNREFUSED|CONNECT_TIMEOUT|EPROTO|CERT|ERR_(TLS|SSL|INVALID)|UNABLE_TO/

/** Whether a request has failed before anything came of it. */
export function neverSent(error: unknown): boolean {
  if (error instanceof NotTakenError) return true
  const { code, syscall, cause } = error as NodeJS.ErrnoException
  if (syscall === 'connect' || syscall === 'getaddrinfo' || NEVER_SENT.test(String(code))) return true
  return cause instanceof Error && neverSent(cause)
}
