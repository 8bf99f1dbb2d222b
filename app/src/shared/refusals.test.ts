/*
 * Holds the rules for telling a refusal from an answer to sample answers in three tables, sorted
 * by how much depends on the `changes` flag of `refusalIn`. The first table yields nothing with
 * the flag on or off, the second a whole refusal both ways, and the third a refusal only when
 * something was to change. A last test covers `reportedFailure`, which takes no such flag. A new
 * answer shape belongs in the table whose outcome it must have.
 */
import { expect, test } from 'vitest'
import { refusalIn, reportedFailure } from './refusals'

/**
 * Near misses count here as much as plain successes: `failed: 0` and `errors: []` are empty, so
 * they are no errors, and the code "W12" is ignored because its list stands beside an `id` and no
 * item has a good code.
 */
const DONE = [
  { code: 0, msg: 'success', data: { id: 7 } },
  { code: 200, message: '操作成功', data: null },
  { code: '00000', msg: '一切ok', data: {} },
  { code: 1, msg: '已删除', data: null },
  { errcode: 0, errmsg: 'ok' },
  { success: true, errorCode: '', errorMessage: '', data: [] },
  { return_code: 'SUCCESS', return_msg: 'OK' },
  { ret: 0, msg: '' },
  { Response: { RequestId: 'a', InstanceId: 'b' } },
  { message: 'Order created' },
  { id: 5, status: 'rejected' },
  { id: 5, state: 'failure' },
  { id: 5, name: '张三', error: null, errors: [] },
  { code: 0, data: { success: 3, failed: 0 } },
  { errors: false, items: [{ index: { _id: '1', status: 201 } }] },
  { action: { id: 1, status: 'running', error: { message: 'Action failed' } } },
  { ok: false, issues: [{ id: 'a' }], dependencyCount: 31 },
  { id: 7, warnings: [{ code: 'W12', message: 'Address was changed' }] },
]

test.each(DONE)('%j was done, and answers a question', answer => {
  // One call gets the object and the other its JSON text, so parsing is covered as well.
  expect([refusalIn(answer, true), refusalIn(JSON.stringify(answer), false)]).toEqual([undefined, undefined])
})

// No row holds data beside its error. In the `pay_response` row `sign` is passed over, so the
// inner object is judged.
test.each<[answer: object, reason: string]>([
  [{ code: 1001, msg: '余额不足', data: null }, '余额不足'],
  [{ code: 401, msg: '登录已过期', data: null }, '登录已过期'],
  [{ errcode: 310000, errmsg: 'keywords not in content' }, 'keywords not in content'],
  [{ success: false, errorCode: 'NO_STOCK', errorMessage: '库存不足', data: null }, '库存不足'],
  [{ error: { code: 400, message: 'Bad request' } }, 'Bad request'],
  [{ errors: [{ message: 'No field x' }], data: null }, 'No field x'],
  [{ status: 'error', message: 'No database' }, 'No database'],
  [{ type: 'about:blank', title: 'Not found', status: 404 }, 'Not found'],
  [{ Response: { Error: { Code: 'AuthFailure', Message: '签名错误' }, RequestId: 'a' } }, '签名错误'],
  [{ status: '0', info: 'INVALID_USER_KEY', infocode: '10001' }, 'INVALID_USER_KEY'],
  [{ status: 240, message: 'APP 服务被禁用' }, 'APP 服务被禁用'],
  [{ ret: -1, msg: 'token 过期' }, 'token 过期'],
  [{ jsonrpc: '2.0', id: 1, error: { code: -32601, message: 'No method x' } }, 'No method x'],
  [{ pay_response: { code: '40004', msg: 'Business Failed', sub_code: 'X' }, sign: 'x' }, 'Business Failed'],
])('%j is a refusal, whatever was asked', (answer, reason) => {
  expect([refusalIn(answer, true), refusalIn(JSON.stringify(answer), false)]).toEqual(
    Array(2).fill({ reason, isPartial: false }),
  )
})

// `isPartial` needs something done beside the failure: one refused item of two gives true, a list
// with a single refused item false.
test.each<[answer: object, reason: string, isPartial: boolean]>([
  [[{ id: 'a1', error: 'conflict' }], 'conflict', false],
  [{ results: [{ error: '号码停机' }, { id: 5 }] }, '2 项里有 1 项没有成功：号码停机', true],
  [{ data: [{ code: 0 }, { code: 4001, msg: '号码停机' }] }, '2 项里有 1 项没有成功：号码停机', true],
  [
    { errors: true, items: [{ index: { status: 409, error: { reason: 'conflict' } } }, { index: { status: 201 } }] },
    '2 项里有 1 项没有成功：conflict',
    true,
  ],
  [{ succeeded: ['a'], failed: ['b'] }, '["b"]', true],
  [{ code: 0, data: { successCount: 2, failCount: 1 } }, '1 项没有成功', true],
  [{ errcode: 0, errmsg: 'ok', invaliduser: 'zhang' }, 'zhang', false],
  [{ code: 0, msg: 'ok', data: { success: false, msg: '库存不足', order: { id: 7 } } }, '库存不足', false],
  [{ result: false, msg: '没有权限' }, '没有权限', false],
  [{ data: { addUser: { user: null, userErrors: [{ message: 'Name is taken' }] } } }, 'Name is taken', false],
  [{ Response: { Statuses: [{ Phone: '1', Code: 'Failed.X', Message: '停机' }], RequestId: 'a' } }, '停机', false],
  [{ id: 'p1', status: 'failed' }, '工具自己返回了失败（没有写原因）', false],
  [{ id: 7, orders: [{ id: 1, error: 'timeout' }] }, 'timeout', false],
])('of what was to change something, %j is a refusal, and for a question an answer', (answer, reason, isPartial) => {
  expect([refusalIn(answer, true), refusalIn(answer, false)]).toEqual([{ reason, isPartial }, undefined])
})

test('a report that something isn’t in order is a no, though it has been made', () => {
  // `refusalIn` takes the same shape for done, since `ok: false` without words but with data is a
  // report.
  expect(reportedFailure({ ok: false, checks: [{ name: 'disk' }] })).not.toBe('')
  expect(reportedFailure({ ok: true, checks: [] })).toBe('')
})
