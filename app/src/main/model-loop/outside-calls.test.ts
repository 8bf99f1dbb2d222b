import { expect, test } from 'vitest'
import type { HttpBinding, McpBinding } from '../../shared/tools'
import { type DescribedTool, toolActs } from './outside-calls'

const http = (method: string) => ({ runtime: 'http', http: { method } as HttpBinding }) as const
const mcp = (toolName: string, isReadOnly?: true) =>
  ({ runtime: 'mcp', mcp: { toolName, isReadOnly } as McpBinding }) as const

test.each<[string, DescribedTool, boolean]>([
  ['an interface by its method, not by its name', { name: '查询库存', ...http('POST') }, true],
  ['one that only reads', { name: '发送记录', ...http('get') }, false],
  ['a plug-in’s tool by its own name', { name: '发送邮件', ...mcp('mail_searchMessages') }, false],
  ['one of which the plug-in says that it only reads', { name: '发送记录', ...mcp('run', true) }, false],
  ['one of which nothing is known', { name: '查询', ...mcp('run') }, true],
  ['a script that says so', { name: '周报', desc: '把周报发送给客户', runtime: 'node' }, true],
  ['a script that calculates', { name: '工程量', runtime: 'node' }, false],
])('%s is known to change something outside, or not to', (_what, tool, acts) => {
  expect(toolActs(tool)).toBe(acts)
})
