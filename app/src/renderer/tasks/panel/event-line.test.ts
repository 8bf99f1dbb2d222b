/*
 * Checks how one event of a task's process becomes a line of text, and when it becomes none. A
 * table pairs event types and data with the exact line expected from eventText, a second one lists
 * events for which eventLine must answer null, and a last test compares the look that eventLine
 * gives to failures and successes. The cases share one fixed time and a small builder for
 * messages.
 */
import { expect, test } from 'vitest'
import '../../i18n'
import { eventLine, eventText } from './event-line'

/**
 * Built from local date parts, so the clock time 14:05:09 holds in whatever time zone the tests
 * run. Months count from 0, which makes this 31 January.
 */
const time = new Date(2026, 0, 31, 14, 5, 9).getTime()
/**
 * Each text becomes a content part of its own, which lets a case check that parts are joined
 * without a gap: "你好" and "！" read as "你好！".
 */
const message = (role: string, ...texts: string[]) => ({
  message: { role, content: texts.map(text => ({ type: 'text', text })) },
})

// Several rows fix limits: of 999 characters, tool arguments keep 220 and a text chunk 160. A
// result's message of 210 characters stays whole, while the 999 of its stdout are cut to 199.
// Others fix shapes: a call's name may stand directly in the data or under call, string arguments
// appear as they are and objects as JSON, and a stderr that the message already contains isn't
// told twice.
test.each([
  ['turn/start', { turn: 2 }, '▶ 回合开始（turn 2）'],
  ['turn/end', {}, '■ 回合结束（done）'],
  ['turn/end', { reason: { kind: 'error', error: { message: '超时' } } }, '■ 回合结束（error）：超时'],
  ['turn/end', { reason: { kind: 'error', error: { code: 5 } } }, '■ 回合结束（error）：{"code":5}'],
  ['tool/call', { name: 'save_file', arguments: { path: 'a' } }, '🔧 调用工具：save_file {"path":"a"}'],
  ['tool/call', { call: { name: 'bash', arguments: 'ls' } }, '🔧 调用工具：bash ls'],
  ['tool/call', { name: 'x', arguments: 'y'.repeat(999) }, `🔧 调用工具：x ${'y'.repeat(220)}`],
  ['tool/progress', {}, '⏳ 工具 执行中…已等待 0s（插件/软件在处理，请勿关闭窗口）'],
  ['tool/result', { name: 'bash', ok: true, output: '完成' }, '📦 工具返回：bash 完成'],
  ['tool/result', { name: 'bash', ok: false, output: '拒绝' }, '📦 工具返回：bash （失败） 拒绝'],
  ['tool/result', { success: false, message: '路径越界' }, '📦 工具返回：（失败） 路径越界'],
  [
    'tool/result',
    { success: false, message: '启动失败：找不到', stderr: '找不到' },
    '📦 工具返回：（失败） 启动失败：找不到',
  ],
  ['tool/result', { success: true, message: '已保存：/a（1 字节）', path: '/a' }, '📦 工具返回：已保存：/a（1 字节）'],
  [
    'tool/result',
    { success: true, message: `已保存：/${'长'.repeat(199)}（1 字节）`, stdout: '二'.repeat(999) },
    `📦 工具返回：已保存：/${'长'.repeat(199)}（1 字节）\n${'二'.repeat(199)}`,
  ],
  ['tool/result', { success: true, message: '成功', stdout: '一\n二' }, '📦 工具返回：成功\n一\n二'],
  ['assistant/chunk', { chunk: { type: 'text-delta', text: '甲'.repeat(999) } }, `✍ ${'甲'.repeat(160)}`],
  ['assistant/chunk', { chunk: { type: 'usage', usage: { total: 3 } } }, '📊 Token {"total":3}'],
  ['assistant/chunk', { chunk: { type: 'finish', reason: { kind: 'length' } } }, '🏁 完成（length）'],
  ['assistant/message', message('assistant', '你好', '！'), '💬 助手：你好！'],
  ['user/message', message('user', '写标书'), '👤 用户：写标书'],
  ['request/header', { header: { config: { provider: 'glm', model: 'glm-4.7' } } }, '📡 请求：glm / glm-4.7'],
  ['ev/meta', { text: '已合并' }, 'ℹ️ 已合并'],
])('%s %j reads as one line', (type, data, line) => {
  // The time stands directly before the line's icon, with no space between them.
  expect(eventText({ type, data, time })).toBe(`14:05:09${line}`)
})

// "constructor" is a name that plain objects inherit, so a lookup by type that didn't check for
// own keys would find something for it. The last two rows keep the plain "message" type quiet for
// thoughts alone and for the user's words, although "user/message" does get a line.
test.each([
  ['an unknown type', 'constructor', {}],
  ['no type', undefined, {}],
  ['a chunk of another kind', 'assistant/chunk', { chunk: { type: 'constructor' } }],
  [
    'an answer of thoughts alone',
    'message',
    { message: { role: 'assistant', content: [{ type: 'reasoning', text: '想' }] } },
  ],
  ['a message of the user', 'message', message('user', '写标书')],
])('%s gives no line', (_what, type, data) => {
  // The cast lets the row without a type through the type check.
  expect(eventLine({ type: type as string, data, time })).toBeNull()
})

// A failed tool and a turn that ended in error share one look, and a successful result must keep a
// different one.
test('failures look like failures', () => {
  const looks = [
    eventLine({ type: 'tool/result', data: { success: false, message: '越界' }, time }),
    eventLine({ type: 'turn/end', data: { reason: { kind: 'error' } }, time }),
    eventLine({ type: 'tool/result', data: { success: true, message: '已保存' }, time }),
  ]
  expect(looks.map(line => line?.look)).toEqual(['error', 'error', 'result'])
})
