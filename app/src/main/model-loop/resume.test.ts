import { expect, test } from 'vitest'
import { httpErrorMessage } from '../connections/chat-models/error-messages'
import { autoResumeNotice, autoResumeReason, isAutoResumableError } from './resume'

const abort = Object.assign(new Error('This operation was aborted'), { name: 'AbortError' })
const fault = (body: string, status = 502) => ({
  message: httpErrorMessage({ status, body, baseURL: 'http://127.0.0.1' }),
})

test.each([
  ['a time limit', abort, true],
  ['a lost connection', { message: 'read ECONNRESET' }, true],
  ['a server that names a passing cause', fault('{"message":"upstream terminated"}'), true],
  ['a server that was busy for long', fault('{"message":"upstream terminated"}', 503), false],
  ['a server that names another', fault('{"error":{"msg":"model withdrawn"}}'), false],
  ['a server that says nothing', fault('terminated'), false],
  ['a call that failed three times', { message: '已停止本步：「run_script」…fetch failed…中断' }, false],
  ['a spent balance', { message: '余额不足，连接中断' }, false],
])('%s may be resumed: %#', (_what, failure, expected) => {
  expect(isAutoResumableError(failure)).toBe(expected)
})

test('who reads the process hears why the step goes on, and how to end it', () => {
  expect(autoResumeNotice(3, 3, autoResumeReason(abort), { calls: 1, chars: 3 })).toBe(
    '\n\n【软件自动续接 3/3】因单次请求达到 20 分钟上限被中断（已自动保存已生成部分）。\n' +
      '软件已自动继续执行本步，不需要您点「🔄 续接修改」：本步已完成工具操作 1 次，已生成约 3 字，正在从中断处接着做（本次为最后一次自动续接）。\n' +
      '如需中止：直接点击界面上的「停止」按钮即可立即停止。\n',
  )
})
