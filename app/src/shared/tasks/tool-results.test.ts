/*
 * Feeds `readToolResult` one raw answer per shape that tools give, and compares what it makes of
 * them: name, failure, output and path.
 */
import { expect, test } from 'vitest'
import { readToolResult } from './tool-results'

// Each row holds a title, the raw answer and the expected members. In the failed script, stdout
// `一半` comes last, since message and stderr are joined before it; the `pid` row succeeds, yet its
// path must come out empty.
test.each([
  [
    'the backend’s',
    { name: 'bash', ok: true, output: '/data/a.md' },
    { name: 'bash', failed: false, output: '/data/a.md' },
  ],
  ['a failure of the backend', { name: 'bash', ok: false, output: '拒绝' }, { failed: true, output: '拒绝' }],
  ['an output one level deeper', { result: { output: '完成' } }, { name: '', failed: false, output: '完成' }],
  [
    'a saved file',
    { success: true, path: '/data/我的 清单.md', message: '已保存' },
    { failed: false, output: '已保存', path: '/data/我的 清单.md' },
  ],
  [
    'a file that was refused',
    { success: false, path: '/etc/passwd', message: '越界' },
    { failed: true, output: '越界', path: '' },
  ],
  [
    'a script that failed',
    { success: false, exitCode: 1, message: '退出码 1', stdout: '一半', stderr: 'Traceback' },
    { failed: true, output: '退出码 1\nTraceback\n一半' },
  ],
  ['an HTTP answer', { success: true, status: 200, response: '{"a":1}' }, { failed: false, output: '{"a":1}' }],
  [
    'an HTTP service that is away',
    { success: false, status: 0, error: 'refused' },
    { failed: true, output: 'refused' },
  ],
  ['a tool of a plug-in', { success: true, tool: 'search', result: '三条' }, { name: 'search', output: '三条' }],
  ['an error alone', { error: '没有权限' }, { failed: true, output: '没有权限' }],
  ['a program that was started', { success: true, path: '/opt/cad', pid: 7, message: '已启动' }, { path: '' }],
  ['nothing at all', undefined, { name: '', failed: false, output: '', path: '' }],
])('a tool’s result is read: %s', (_what, data, expected) => {
  // `toMatchObject` checks only the members that a row lists, so a wrong `path` goes unnoticed
  // where the row leaves it out, as the HTTP rows do.
  expect(readToolResult(data)).toMatchObject(expected)
})
