/*
 * Checks how a failure is sorted into a kind, whether a step may go on by itself after it, and
 * what the user is told when it does. The small builders make failures in the three shapes that
 * occur: an abort, a fault reported by a server, and a network error with a cause.
 */
import { expect, test } from 'vitest'
import { type FailureKind, kindOf, kindOfRefusal, kindSaid, ModelFailure } from '../connections/chat-models/failure'
import { autoResumeNotice, autoResumeReason, isAutoResumableError } from './resume'

const abort = Object.assign(new Error('This operation was aborted'), { name: 'AbortError' })
/**
 * The message is left empty, so the kind can come only from the status and the body.
 */
const fault = (body: string, status = 502) => new ModelFailure('', kindOfRefusal(status, body))
const network = (message: string, cause: object) => new TypeError(message, { cause })

// Similar words are judged differently by their origin: 'upstream terminated' permits going on
// with status 502 but not with 503, and a bare 'terminated' from a gateway doesn't. A spent
// balance outweighs the mention of a broken connection beside it.
test.each<[string, unknown, FailureKind | undefined, boolean]>([
  ['our time limit', abort, 'time limit', true],
  ['a lost connection', network('terminated', { code: 'UND_ERR_SOCKET' }), 'connection lost', true],
  ['a wrong address', network('Failed to parse URL from x', { code: 'ERR_INVALID_URL' }), undefined, false],
  ['a server that names a passing cause', fault('{"message":"upstream terminated"}'), 'broken off', true],
  ['a server that was busy for long', fault('{"message":"upstream terminated"}', 503), 'busy', false],
  ['a gateway that says nothing', fault('terminated'), 'timed out', false],
  ['a server that names another cause', fault('{"error":{"msg":"model withdrawn"}}', 500), 'refused', false],
  ['a spent balance', fault('{"message":"余额不足，连接中断"}'), 'refused', false],
  ['a refusal that only speaks of such causes', fault('{"message":"aborted"}', 400), 'refused', false],
  ['a conversation that is too long', fault('{"message":"上下文超长"}', 400), 'window full', false],
  ['the same from an outside backend', new ModelFailure('', kindSaid('prompt is too long')!), 'window full', false],
  ['a failure of ours that quotes one', new Error('已停止本步：「run_script」…fetch failed…中断'), undefined, false],
])('%s is known by its kind', (_what, failure, kind, mayGoOn) => {
  expect([kindOf(failure), isAutoResumableError(failure)]).toEqual([kind, mayGoOn])
})

test('who reads the process hears why the step goes on, and how to end it', () => {
  // The attempt equals the maximum, which is why the notice adds that this is the last one.
  expect(autoResumeNotice(3, 3, autoResumeReason(abort), { calls: 1, chars: 3 })).toBe(
    '\n\n【软件自动续接 3/3】因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）。\n' +
      '软件已自动继续执行本步，不需要您点「🔄 续接修改」：本步已完成工具操作 1 次，已生成约 3 字，正在从中断处接着做（本次为最后一次自动续接）。\n' +
      '如需中止：直接点击界面上的「停止」按钮即可立即停止。\n',
  )
})
